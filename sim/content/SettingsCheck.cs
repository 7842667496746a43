using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>
/// The settings of a match come from another player's program, and hold for everybody. With broken ones nobody could play, so
/// they are refused before anybody enters.
/// </summary>
static unsafe class SettingsCheck
{
    /// <summary>What is wrong with them, in one line; null: nothing.</summary>
    public static string? Fault(Assets assets, RuntimeConfig config)
    {
        if (!Enum.IsDefined(config.MatchModeType)) return $"there is no mode {(int)config.MatchModeType}";
        if (config.PlayersCount < 1 || config.PlayersCount > Frame.MaxPlayers) return $"no match can have {config.PlayersCount} players";
        if (assets.Find(config.Map) is not { UserAsset: LanePaths }) return "the settings name no map that matches are played on";
        if (assets.Find(config.ShopInfo) == null) return "the settings name no shop";
        if (!IsSkillObject(config.Lvlup)) return "the settings name nothing that shows a new level";
        if (!IsSkillObject(config.Recall)) return "the settings name nothing that shows a recall";
        if (config.BotPrototypes.Length == 0) return "the settings name no heroes";
        if (config.BotName.Length != config.BotPrototypes.Length)
            return $"the settings have {config.BotName.Length} names for {config.BotPrototypes.Length} heroes";
        int strange = Array.FindIndex(config.BotPrototypes, hero => !HeroCreation.IsHero(assets, hero));
        return strange < 0 ? null : $"hero {strange} of the settings is none";

        bool IsSkillObject(AssetRefEntityPrototype prototype) => assets.Find(prototype) is { } found && found.Find<ItemData>() != null;
    }
}
