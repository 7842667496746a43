using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>
/// Validates the settings of a match. They come from another player's client and apply to everybody, so invalid ones
/// are rejected before anybody joins.
/// </summary>
static unsafe class SettingsCheck
{
    /// <summary>Returns what is wrong, in one line, or null if the settings are valid.</summary>
    public static string? FindError(Assets assets, RuntimeConfig config)
    {
        if (!Enum.IsDefined(config.MatchModeType)) return $"there is no mode {(int)config.MatchModeType}";
        if (config.PlayersCount < 1 || config.PlayersCount > Frame.MaxPlayers)
            return $"a match has 1 to {Frame.MaxPlayers} players, not {config.PlayersCount}";
        if (assets.Find(config.Map) is not { UserAsset: LanePaths }) return "the settings have no valid map";
        if (assets.Find(config.ShopInfo) == null) return "the settings have no valid shop";
        if (!IsSkillObject(config.Lvlup)) return "the settings have no valid effect for a new level";
        if (!IsSkillObject(config.Recall)) return "the settings have no valid effect for a recall";
        if (config.BotPrototypes.Length == 0) return "the settings have no heroes";
        if (config.BotName.Length != config.BotPrototypes.Length)
            return $"the settings have {config.BotName.Length} names for {config.BotPrototypes.Length} heroes";
        int invalidIndex = Array.FindIndex(config.BotPrototypes, hero => !HeroCreation.IsHero(assets, hero));
        return invalidIndex < 0 ? null : $"hero {invalidIndex} in the settings isn't a hero";

        bool IsSkillObject(AssetRefEntityPrototype prototype) =>
            assets.Find(prototype) is { } found && found.Find<ItemData>() != null;
    }
}
