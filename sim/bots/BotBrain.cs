using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>
/// Chooses a bot's behaviour graph by its strength. This depends only on the match settings, so all clients agree.
/// </summary>
public sealed partial class AIBlackboardInitializer
{
    public required AssetRef<BotGraph> Gentle { get; init; }
    public required AssetRef<BotGraph> Normal { get; init; }
    public required AssetRef<BotGraph> Strong { get; init; }

    /// <summary>Graphs for ranked matches, from the lowest level to the highest.</summary>
    public required (AssetRef<BotGraph> Foe, AssetRef<BotGraph> Friend)[] Ranked { get; init; }

    /// <param name="isFoe">whether the bot plays in a team without players</param>
    public AssetRef<BotGraph> ChooseGraph(RuntimeConfig config, bool isFoe) => config.Mode.BotStrength switch
    {
        BotSkill.Gentle => Gentle,
        _ when IsForNewcomer(config) => isFoe ? Gentle : Normal,
        BotSkill.Strong => Strong,
        BotSkill.ByRank => ChooseRankedGraph(config.MatchLevel, isFoe),
        _ => config.MatchLevel is 3 or 4 ? Strong : Normal,
    };

    AssetRef<BotGraph> ChooseRankedGraph(int level, bool isFoe)
    {
        var (foe, friend) = Ranked[Math.Clamp(level, 1, Ranked.Length) - 1];
        return isFoe ? foe : friend;
    }

    /// <summary>
    /// Whether the match is for a new player: one of the first matches, or a match of level 1. Players leave this level
    /// with the first three wins in a row.
    /// </summary>
    static bool IsForNewcomer(RuntimeConfig config) => config.TotalField < FirstMatches.Count
        || config.MatchModeType == MatchModeType.Matching && config.MatchLevel == 1;
}

/// <summary>Starts a bot's behaviour graph, and reads and writes its blackboard.</summary>
public static class BotBrain
{
    public static void Init(Frame frame, EntityRef hero)
    {
        if (!frame.Has<HFSMAgent>(hero) || !frame.Has<AiConfig>(hero)) return;
        if (frame.Assets.Find(frame.Get<AiConfig>(hero).BlackboardInitializer) is not { } initializer) return;
        bool hasPlayers = HasPlayers(frame, frame.Get<CharacterData>(hero).TeamID);
        HFSM.Init(frame, hero, initializer.ChooseGraph(frame.Config, isFoe: !hasPlayers));
        SetDefendTime(frame, hero, 1);
    }

    /// <summary>Whether a team has any players, even if they are absent.</summary>
    internal static bool HasPlayers(Frame frame, int team)
    {
        for (int slot = 0; slot < frame.PlayerCount; slot++)
            if (frame.GetPlayerData(slot)?.TeamID == team) return true;
        return false;
    }

    /// <summary>Returns the enemy that the bot hunts, or none.</summary>
    public static EntityRef Target(Frame frame, EntityRef hero) => HFSM.GetEntity(frame, hero, "Target");
    public static void SetTarget(Frame frame, EntityRef hero, EntityRef target) =>
        HFSM.SetEntity(frame, hero, "Target", target);

    /// <summary>Sets for how many seconds the bot stays out of a tower's range.</summary>
    public static void SetDefendTime(Frame frame, EntityRef hero, int seconds) =>
        HFSM.SetInt(frame, hero, "DefendTime", seconds);
}
