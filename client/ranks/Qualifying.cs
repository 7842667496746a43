namespace Velmora.Client.Ranks;

/// <summary>The player's rank.</summary>
public static class Qualifying
{
    static UserManager Player => UserManager.Instance;
    static TapDataStorage Store => TapDataStorage.Instance;

    /// <summary>Returns the requirements of a level, or null if the level is unknown.</summary>
    public static RankLevel? TierOf(int level) => RankLevel.Find(Player.qualifyingConfigData, level);

    /// <summary>
    /// Returns the player's rank; the lowest one if the player hasn't played a ranked match yet; null if the server
    /// doesn't respond.
    /// </summary>
    public static async Task<Rank?> LoadRank()
    {
        if (Player.ObjectId.Length == 0 || !await EnsureTiersLoaded()) return null;
        var rank = await Store.GetQualifyingData();
        return rank == null && !Store.IsKnown<PlayerRank>() ? null : rank?.Rank ?? Rank.Initial;
    }

    /// <summary>Loads the ranks if necessary, and returns whether they are available.</summary>
    internal static async Task<bool> EnsureTiersLoaded() =>
        await Cloud.TryRequest(Store.GetQualifyingConfigData!) is { Count: > 0 };
}
