namespace Velmora.Client.Ranks;

/// <summary>The player's rank, as matches have moved it.</summary>
public static class Qualifying
{
    static UserManager Player => UserManager.Instance;
    static TapDataStorage Store => TapDataStorage.Instance;

    /// <summary>What a level asks for. Null: nobody knows this level.</summary>
    public static Tier? TierOf(int level) => Tier.Of(Player.qualifyingConfigData, level);

    /// <summary>The player's rank; who hasn't played for it yet has the first one. Null: nobody can say.</summary>
    public static async Task<Rank?> Load()
    {
        if (Player.ObjectId.Length == 0 || !await KnowTiers()) return null;
        var own = await Store.GetQualifyingData();
        return own == null && Store.HasFailed<PlayerRank>() ? null : own?.Rank ?? Rank.First;
    }

    /// <summary>Asks for the ranks if they aren't there yet, and says whether they are now.</summary>
    internal static async Task<bool> KnowTiers() => await Cloud.OrNone(Store.GetQualifyingConfigData!) is { Count: > 0 };
}
