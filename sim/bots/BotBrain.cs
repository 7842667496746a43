using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>How well bots play at one point of a player's way from the first match to the best players.</summary>
/// <param name="Foes">opponents of players without bots in their team, with one, and with two</param>
/// <param name="Friend">bots in the teams of players</param>
/// <param name="Matches">number of matches after which the next step begins</param>
public sealed record BotStep(AssetRef<BotGraph>[] Foes, AssetRef<BotGraph> Friend, int Matches);

/// <summary>
/// Chooses a bot's behaviour graph by its strength. This depends only on the match settings and the teams, so all
/// clients agree.
/// </summary>
public sealed partial class AIBlackboardInitializer
{
    public required AssetRef<BotGraph> Gentle { get; init; }
    public required AssetRef<BotGraph> Strong { get; init; }

    /// <summary>
    /// Steps by the number of matches that the player has played. The match level can't decide this, because a few wins
    /// in a row lift beginners to the highest one, and it never falls.
    /// </summary>
    public required BotStep[] Casual { get; init; }

    /// <summary>Steps for ranked matches, from the lowest level to the highest.</summary>
    public required BotStep[] Ranked { get; init; }

    /// <param name="isFoe">whether the bot plays in a team without players</param>
    /// <param name="helpers">number of bots that play beside the players in the other team</param>
    public AssetRef<BotGraph> ChooseGraph(RuntimeConfig config, bool isFoe, int helpers)
    {
        var strength = config.Mode.BotStrength;
        if (strength == BotSkill.Gentle) return Gentle;
        bool isNewcomer = config.TotalField < FirstMatches.Count;
        if (strength == BotSkill.Strong && !isNewcomer) return Strong;
        var step = strength == BotSkill.ByRank && !isNewcomer
            ? Ranked[Math.Clamp(config.MatchLevel, 1, Ranked.Length) - 1]
            : Array.Find(Casual, step => config.TotalField < step.Matches) ?? Casual[^1];
        return isFoe ? step.Foes[Math.Clamp(helpers, 0, step.Foes.Length - 1)] : step.Friend;
    }
}

/// <summary>Starts a bot's behaviour graph, and reads and writes its blackboard.</summary>
public static class BotBrain
{
    public static void Init(Frame frame, EntityRef hero)
    {
        if (!frame.Has<HFSMAgent>(hero) || !frame.Has<AiConfig>(hero)) return;
        if (frame.Assets.Find(frame.Get<AiConfig>(hero).BlackboardInitializer) is not { } initializer) return;
        int team = frame.Get<CharacterData>(hero).TeamID;
        int helpers = frame.Config.TeamSize - CountPlayers(frame, Globals.GetOpposingTeam(team));
        HFSM.Init(frame, hero, initializer.ChooseGraph(frame.Config, isFoe: !HasPlayers(frame, team), helpers));
        SetDefendTime(frame, hero, 1);
    }

    /// <summary>Whether a team has any players, even if they are absent.</summary>
    internal static bool HasPlayers(Frame frame, int team) => CountPlayers(frame, team) > 0;

    static int CountPlayers(Frame frame, int team)
    {
        int count = 0;
        for (int slot = 0; slot < frame.PlayerCount; slot++)
            if (frame.GetPlayerData(slot)?.TeamID == team) count++;
        return count;
    }

    /// <summary>Returns the enemy that the bot hunts, or none.</summary>
    public static EntityRef Target(Frame frame, EntityRef hero) => HFSM.GetEntity(frame, hero, "Target");
    public static void SetTarget(Frame frame, EntityRef hero, EntityRef target) =>
        HFSM.SetEntity(frame, hero, "Target", target);

    /// <summary>Sets for how many seconds the bot stays out of a tower's range.</summary>
    public static void SetDefendTime(Frame frame, EntityRef hero, int seconds) =>
        HFSM.SetInt(frame, hero, "DefendTime", seconds);
}
