using Velmora.Client.Match;

namespace Velmora.Client.Ranks;

/// <summary>The player's rank in the records: read, and moved by matches. Without an answer of the server nothing is settled, and nothing is written over it.</summary>
public static class Qualifying
{
    const string Season = "第一赛季";

    static UserManager Player => UserManager.Instance;
    static TapDataStorage Store => TapDataStorage.Instance;

    /// <summary>What a level asks for. Null: nobody knows this level.</summary>
    public static Tier? TierOf(int level) => Tier.Of(Player.qualifyingConfigData, level);

    /// <summary>The player's rank; a newcomer gets his first one. Null: nobody can say.</summary>
    public static async Task<Rank?> Load()
    {
        if (Player.ObjectId.Length == 0 || !await KnowTiers()) return null;
        var row = await Store.GetQualifyingData();
        if (row == null)
        {
            if (Store.HasFailed("QualifyingForm")) return null;
            var first = Rank.First;
            if (await Cloud.OrNone(() => Store.InitQualifyingData(Season, first.Level, first.Integral, first.Stars, first.ConsecutiveWins)!) == null) return null;
        }
        var rank = row == null ? Rank.First : Rank.Of(row);
        Player.qualifyingLevel = rank.Level;
        return rank;
    }

    static async Task<bool> KnowTiers()
    {
        if (Player.qualifyingConfigData.Count == 0 && await Cloud.OrNone(Store.GetQualifyingConfigData!) is { } tiers) Player.qualifyingConfigData = [.. tiers];
        return Player.qualifyingConfigData.Count > 0;
    }

    /// <summary>After a match that the player has seen to its end.</summary>
    /// <returns>null: he has no rank yet, or nobody can say</returns>
    public static async Task<RankChange?> Settle(MatchScores scores)
    {
        if (!await KnowTiers() || await Store.GetQualifyingData() is not { } row) return null;
        var rank = Rank.Of(row);
        if (TierOf(rank.Level) is not { } tier) return null;
        var change = RankRules.AfterMatch(rank, tier, scores.IsWin, wins => RankRules.GetIntegral(scores, wins));
        _ = Save(change.After, change.After.Integral);
        return change;
    }

    /// <summary>After one that he left: the menu has found out how it ended.</summary>
    public static async Task UpdateQualifyingData(bool isWon)
    {
        if (await Load() is not { } rank) return;
        var now = RankRules.AfterRestart(rank, isWon, TierOf);
        if (now != rank) await Save(now, integral: -1);
    }

    /// <param name="integral">-1: as they are</param>
    static Task Save(Rank rank, int integral)
    {
        Player.qualifyingLevel = Math.Min(rank.Level, Rank.Highest);
        return Store.SaveQualifyingData(rank.Level, rank.MaxLevel, rank.Stars, rank.ConsecutiveWins, integral);
    }
}
