namespace Velmora.Engine;

/// <summary>The states of a bot, one inside another, and the ways between them. It is data: all matches share it.</summary>
public sealed class BotGraph : Asset
{
    /// <summary>A way into another state: taken when its event has come, its time has passed and all questions hold.</summary>
    public sealed class Way
    {
        /// <summary>-1: the state that was left last.</summary>
        public required int To { get; init; }
        public int Event { get; init; } = -1;
        public Fp After { get; init; }

        /// <summary>The time is this many seconds as the blackboard has them at that moment.</summary>
        public int AfterKey { get; init; } = -1;

        /// <summary>Asked in their order, up to the first that fails.</summary>
        public (BotDecision Decision, bool IsNot)[] If { get; init; } = [];
    }

    public sealed class State
    {
        public required string Name { get; init; }
        public int Parent { get; init; } = -1;

        /// <summary>The state inside this one that is entered with it.</summary>
        public int Start { get; init; } = -1;
        public BotAction[] Enter { get; init; } = [];
        public BotAction[] Do { get; init; } = [];
        public Way[] Ways { get; init; } = [];
        public int Depth { get; internal set; }
    }

    public const int MostDepth = 10, MostKeys = 10;

    public State[] States { get; }
    public int Start { get; }
    public string[] Events { get; }
    public string[] Keys { get; }

    public BotGraph(State[] states, int start, string[] events, string[] keys)
    {
        States = states;
        Start = start;
        Events = events;
        Keys = keys;
        if (events.Length > 32 || keys.Length > MostKeys) throw new ArgumentException($"a bot knows 32 events and {MostKeys} keys at most");
        foreach (var state in states)
            for (int outer = state.Parent; outer >= 0; outer = states[outer].Parent)
                if (++state.Depth >= MostDepth) throw new ArgumentException($"{state.Name} lies too deep, or inside itself");
    }
}
