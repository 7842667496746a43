/*
 * Audits the stored records of a run and returns one message per discrepancy. A single query loads
 * four record classes, which are then grouped by class. Seats in match results that have no
 * outcome are reported first. After that, each account's expected coins, tickets and keys are
 * added up from its outcomes and compared with the stored balances. The database is only read.
 */
using System.Text.Json;
using Dapper;
using Velmora.Server;
using Velmora.Sim;

namespace Velmora.Tools;

/// <summary>
/// Checks after a run that each player's account contains exactly what their matches gave, and that each match was
/// settled once for each player.
/// </summary>
static class Audit
{
    sealed record Line(string Class, string Id, string Owner, string Data)
    {
        public T Read<T>() => JsonSerializer.Deserialize<T>(Data, CloudJson.Options)!;
        /// <summary>
        /// Wraps the stored JSON in the server's row type, so that accounts and inventories can be
        /// read through its As method.
        /// </summary>
        public Row Row => new(new(Class, Id, 0, 0, Read<Dictionary<string, JsonElement>>()));
    }

    /// <returns>the errors</returns>
    public static async Task<string[]> Check(string database)
    {
        await using var connection = Database.Create(database);
        var lines = await connection.Read(static c => c.QueryAsync<Line>($"""
            select class, id, owner, data from record
            where class in ('{MatchResult.Class}', '{MatchOutcome.Class}', '{Account.Class}',
                '{HeirloomInventory.Class}')
            """));
        var rows = lines.ToLookup(static line => line.Class);
        var results = rows[MatchResult.Class].Select(line => line.Read<MatchResult>()).ToArray();
        // The keys have the form "match:player", which the seats below and GainsOf build too. Two
        // rows with the same ID would make ToDictionary throw.
        var outcomes = rows[MatchOutcome.Class].ToDictionary(line => line.Id, line => line.Read<MatchOutcome>());
        var seats = results.SelectMany(match => match.Seats, (match, seat) => $"{match.Match}:{seat.Player}");
        var errors = seats.Where(id => !outcomes.ContainsKey(id))
            .Select(id => $"{id}: the match wasn't settled for this player").ToList();
        foreach (var line in rows[Account.Class])
        {
            string accountId = line.Owner;
            var account = line.Row.As<Account>();
            var played = results.Where(match => match.FindSeat(accountId) != null)
                .Select(match => (Match: match, Gains: GainsOf(match))).ToArray();
            // A match whose cash gain is null adds nothing, not even the stake. On the ladder, a
            // gain of 30 with an investment 10 above GameStake adds 40.
            int cash = played.Sum(m => m.Gains.Cash is { } gained ? gained + StakeIn(m.Match) : 0);
            int tutorial = account.isCompletedNoviceGuidance ? RewardCalculator.TutorialReward.Coin : 0;
            Compare("coins", account.coin, PlayerLoader.TesterCoins + tutorial + played.Sum(m => m.Gains.Coin ?? 0));
            Compare("tickets", account.cash, PlayerLoader.TesterTickets + cash);
            var inventory = rows[HeirloomInventory.Class].FirstOrDefault(inventory => inventory.Owner == accountId);
            // A player without an inventory record counts as having 0 keys.
            int keys = inventory?.Row.As<HeirloomInventory>().keyCount ?? 0;
            Compare("keys", keys, played.Sum(m => m.Gains.Keys ?? 0));

            // A missing outcome has already been reported above, so an empty one takes its place
            // here and the balances are still compared.
            MatchOutcome GainsOf(MatchResult match) =>
                outcomes.GetValueOrDefault($"{match.Match}:{accountId}") ?? new();
            // In ladder matches, the player's own tickets are returned with the winnings.
            int StakeIn(MatchResult match) => match.Mode != MatchModeType.LadderMatching ? 0
                : match.GetScoresFor(accountId).GetLocalInvestmentCash() - HeroResult.GameStake;
            void Compare(string name, int actual, int expected)
            {
                if (actual != expected)
                    errors.Add($"{accountId} has {actual} {name} instead of {expected}, after {played.Length} matches");
            }
        }
        Console.WriteLine($"{results.Length} matches were settled, with {outcomes.Count} results for players");
        return [.. errors];
    }
}
