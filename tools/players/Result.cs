using System.Globalization;
using Velmora.Client;
using Velmora.Client.Core;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Tools;

// The result of a match: settled as in the window, and printed with what the server has saved for the player.
sealed partial class PlayerWithoutWindow
{
    void Settle(Frame frame, int winner)
    {
        // Find the hero by account ID, because the player may have got another slot after returning late.
        var localHero = EntityRef.None;
        foreach (var hero in frame.With<PlayerData, Score>())
            if (frame.Get<PlayerData>(hero).UserId.ToString() == UserManager.Instance.ObjectId) localHero = hero;
        Result = new(MatchScores.Of(frame, winner, localHero), IsWatching, app.Preferences, matchId);
        Result.Settle();
        this.winner = winner;
    }

    async Task PrintResult()
    {
        var scores = Result!.Scores;
        // All players of the match print the heroes in the same order.
        var heroes = scores.Heroes.OrderByDescending(hero => (hero.Team == scores.WinTeam, hero.Score));
        Print($"after {scores.Seconds} s, {scores.KillScore}: {string.Join(", ", heroes.Select(Describe))}");

        string Describe(HeroResult hero)
        {
            string score = string.Create(CultureInfo.InvariantCulture, $"{hero.Nickname} {hero.Score:0.00}");
            return scores.Mode != MatchModeType.LadderMatching ? score
                : $"{score} gets {scores.GetCashIncome(hero) + hero.Stake}";
        }
        if ((await Result.ServerRewards)?.Rank is { After: var rank } change)
            Print($"rank {rank.Level} with {rank.Stars} stars and {rank.Integral} points: {change.Kind}");
        var store = TapDataStorage.Instance;
        await store.WaitForWrites();
        await store.GetUserData();
        var level = await store.GetPlayerXpInfo();
        var leaderboard = await TapLeaderboard.Instance.GetOwnerLeaderboard(UserManager.Instance.ObjectId);
        var points = leaderboard is [var ownRow, ..] ? ownRow.Value : 0;
        Print($"has {UserManager.Instance.Coin} coins, {UserManager.Instance.Cash} tickets, "
            + $"level {level?.xpLevel} with {level?.xpValue} experience, "
            + $"{store.GetOwn<HeirloomInventory>().keyCount} keys, {points} ladder points");
    }
}
