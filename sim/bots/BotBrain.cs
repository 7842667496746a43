using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Which mind a bot has: one for each strength. The match's settings alone decide, so all clients agree.</summary>
public sealed partial class AIBlackboardInitializer
{
    public required AssetRef<BotGraph> Gentle { get; init; }
    public required AssetRef<BotGraph> Normal { get; init; }
    public required AssetRef<BotGraph> Strong { get; init; }

    /// <summary>In ranked play, from the lowest level to the highest.</summary>
    public required (AssetRef<BotGraph> Foe, AssetRef<BotGraph> Friend)[] Ranked { get; init; }

    /// <param name="isFoe">he plays for a side without people</param>
    public AssetRef<BotGraph> For(RuntimeConfig config, bool isFoe) => config.Mode.Bots switch
    {
        Minds.Gentle => Gentle,
        _ when IsForNewcomer(config) => isFoe ? Gentle : Normal,
        Minds.Strong => Strong,
        Minds.ByRank => Ranked[Math.Clamp(config.MatchLevel, 1, Ranked.Length) - 1] is var step && isFoe ? step.Foe : step.Friend,
        _ => config.MatchLevel is 3 or 4 ? Strong : Normal,
    };

    /// <summary>He has hardly played; or not long, and has never won three times in a row, which lifts him a level.</summary>
    static bool IsForNewcomer(RuntimeConfig config) => config.TotalField < FirstMatches.Count
        || config.MatchModeType == MatchModeType.Matching && config.MatchLevel == 1;
}

/// <summary>A hero's mind and what stands on its blackboard.</summary>
public static class BotBrain
{
    public static void Init(Frame frame, EntityRef hero)
    {
        if (!frame.Has<HFSMAgent>(hero) || !frame.Has<AiConfig>(hero)) return;
        if (frame.Assets.Find(frame.Get<AiConfig>(hero).BlackboardInitializer) is not { } start) return;
        HFSM.Init(frame, hero, start.For(frame.Config, isFoe: !HasPeople(frame, frame.Get<CharacterData>(hero).TeamID)));
        SetDefendTime(frame, hero, 1);
    }

    /// <summary>Somebody has chosen this side, also if he is away.</summary>
    internal static bool HasPeople(Frame frame, int team)
    {
        for (int slot = 0; slot < frame.PlayerCount; slot++)
            if (frame.GetPlayerData(slot)?.TeamID == team) return true;
        return false;
    }

    public static EntityRef Target(Frame frame, EntityRef hero) => HFSM.GetEntity(frame, hero, "Target");
    public static void SetTarget(Frame frame, EntityRef hero, EntityRef target) => HFSM.SetEntity(frame, hero, "Target", target);

    /// <summary>Seconds to stay out of a tower's reach.</summary>
    public static void SetDefendTime(Frame frame, EntityRef hero, int seconds) => HFSM.SetInt(frame, hero, "DefendTime", seconds);
}
