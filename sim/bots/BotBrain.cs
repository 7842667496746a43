using Velmora.Simulation;

namespace Velmora.Sim;

/// <summary>Which mind a bot has: one for each strength. The match's settings alone decide, so all clients agree.</summary>
public sealed partial class AIBlackboardInitializer
{
    public required AssetRef<BotGraph> Gentle { get; init; }
    public required AssetRef<BotGraph> Normal { get; init; }
    public required AssetRef<BotGraph> Strong { get; init; }

    public AssetRef<BotGraph> For(RuntimeConfig config) => config.MatchModeType switch
    {
        MatchModeType.NoviceGuidance or MatchModeType.Practice => Gentle,
        _ when config.TotalField < 3 => Gentle,
        MatchModeType.Qualifying or MatchModeType.LadderMatching => Strong,
        _ => config.MatchLevel is 3 or 4 ? Strong : Normal,
    };
}

/// <summary>A hero's mind and what stands on its blackboard.</summary>
public static class BotBrain
{
    public static void Init(Frame frame, EntityRef hero)
    {
        if (!frame.Has<HFSMAgent>(hero) || !frame.Has<AiConfig>(hero)) return;
        if (frame.Assets.Find(frame.Get<AiConfig>(hero).BlackboardInitializer) is not { } start) return;
        HFSM.Init(frame, hero, start.For(frame.Config));
        SetDefendTime(frame, hero, 1);
    }

    public static EntityRef Target(Frame frame, EntityRef hero) => HFSM.GetEntity(frame, hero, "Target");
    public static void SetTarget(Frame frame, EntityRef hero, EntityRef target) => HFSM.SetEntity(frame, hero, "Target", target);

    /// <summary>Seconds to stay out of a tower's reach.</summary>
    public static void SetDefendTime(Frame frame, EntityRef hero, int seconds) => HFSM.SetInt(frame, hero, "DefendTime", seconds);
}
