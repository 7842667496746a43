using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Trials;

/// <summary>A player who chooses heroes by a script and does nothing else.</summary>
sealed class ScriptedPlayer(RuntimePlayer record, RuntimeConfig config, params HeroPick[] choices) : IPlayer
{
    int madeChoices;

    public RuntimePlayer Record { get; private set; } = record;

    public UInt128 NextInput() => 0;
    public INetworkMessage? NextCommand() => null;

    public RuntimePlayer? NextRecord(Frame frame)
    {
        if (madeChoices == choices.Length || frame.Tick < choices[madeChoices].Second * MatchPlan.TickRate) return null;
        var choice = choices[madeChoices];
        madeChoices++;
        Record = Record with
        {
            HeroIndex = choice.Hero, HeroName = config.BotName[choice.Hero],
            HeroPrototype = config.BotPrototypes[choice.Hero], Lock = choice.IsLocked,
        };
        return Record;
    }
}

/// <summary>A player's choice of a hero, and the second of the match in which they make it.</summary>
/// <param name="IsLocked">whether the choice is final</param>
readonly record struct HeroPick(int Second, int Hero, bool IsLocked = false);

/// <summary>Scripted lobbies: their players, and which hero each chooses at which second.</summary>
static class LobbyScript
{
    public static (MatchPlan, IPlayer[]) Create(string name, Content content, int seed)
    {
        var (mode, seats, lobbyTime, picksByPlayer) = name switch
        {
            "matching" => (MatchModeType.Matching, 6, 30, (HeroPick[][])[[new(4, 2)]]),
            "ladder" => (MatchModeType.LadderMatching, 6, 30,   // player 3 doesn't choose
                [[new(3, 7, true)], [new(5, 8), new(8, 9, true)], [new(30, 10, true)], [], [new(32, 11, true)],
                    [new(36, 12, true)]]),
            "clone" => (MatchModeType.CreateRoom, 6, 10,
                [[new(2, 3)], [new(2, 4)], [new(3, 5)], [], [new(5, 3)], [new(6, 6)]]),
            "bots" => (MatchModeType.AIMatching, 6, 30, [[new(1, 2, true)]]),
            "tutorial" => (MatchModeType.NoviceGuidance, 2, 30, [[]]),
            _ => throw new UsageException($"there is no lobby {name}; "
                + "choose one of matching, ladder, clone, bots, tutorial"),
        };
        var plan = MatchPlan.OfClients(content, seed, picksByPlayer.Length, seats, mode);
        plan.Config.LobbyTime = lobbyTime;
        plan.Config.TotalField = 0;
        plan.Config.IsClone = name == "clone";
        var players = picksByPlayer.Select((choices, slot) => new ScriptedPlayer(plan.Records[slot]!, plan.Config,
            choices));
        return (plan, [.. players]);
    }
}
