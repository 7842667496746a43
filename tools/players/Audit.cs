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
        public Row Row => new(new(Class, Id, 0, 0, Read<Dictionary<string, JsonElement>>()));
    }

    /// <returns>the errors</returns>
    public static async Task<string[]> Check(string database)
    {
        await using var books = Database.Create(database);
        var rows = (await books.Read(static c => c.QueryAsync<Line>($"""
            select class, id, owner, data from record
            where class in ('{MatchResult.Class}', '{MatchOutcome.Class}', '{Account.Class}', '{HeirloomInventory.Class}')
            """))).ToLookup(static line => line.Class);
        var results = rows[MatchResult.Class].Select(line => line.Read<MatchResult>()).ToArray();
        var booked = rows[MatchOutcome.Class].ToDictionary(line => line.Id, line => line.Read<MatchOutcome>());
        var errors = results.SelectMany(match => match.Seats, (match, seat) => $"{match.Match}:{seat.Player}")
            .Where(id => !booked.ContainsKey(id))
            .Select(id => $"{id}: the match wasn't settled for this player").ToList();
        foreach (var line in rows[Account.Class])
        {
            var (accountId, account) = (line.Owner, line.Row.As<Account>());
            var own = results.Where(match => match.FindSeat(accountId) != null)
                .Select(match => (Match: match, Gains: booked.GetValueOrDefault($"{match.Match}:{accountId}") ?? new()))
                    .ToArray();
            // In ladder matches, the player's own tickets are returned with the winnings.
            int cash = own.Sum(m =>
                (m.Gains.Cash ?? 0) + (m.Gains.Cash != null && m.Match.Mode == MatchModeType.LadderMatching
                    ? m.Match.GetScoresFor(accountId).GetLocalInvestmentCash() - HeroResult.HouseStake : 0));
            int lesson = account.isCompletedNoviceGuidance ? RewardCalculator.TutorialReward.Coin : 0;
            Compare("coins", account.coin, PlayerLoader.TesterCoins + lesson + own.Sum(m => m.Gains.Coin ?? 0));
            Compare("tickets", account.cash, PlayerLoader.TesterTickets + cash);
            Compare("keys", rows[HeirloomInventory.Class].FirstOrDefault(gear =>
                gear.Owner == accountId)?.Row.As<HeirloomInventory>().keyCount ?? 0,
                own.Sum(m => m.Gains.Keys ?? 0));

            void Compare(string name, int actual, int expected)
            {
                if (actual != expected)
                    errors.Add($"{accountId} has {actual} {name} instead of {expected}, after {own.Length} matches");
            }
        }
        Console.WriteLine($"{results.Length} matches were settled, with {booked.Count} results for players");
        return [.. errors];
    }
}
