namespace Velmora.Engine;

/// <summary>
/// The nested states of a bot and the transitions between them. All matches share this object, because it never
/// changes.
/// </summary>
public sealed class BotGraph : Asset
{
    /// <summary>
    /// A transition to another state. It is taken when its event has occurred, its delay has passed and all its
    /// conditions hold.
    /// </summary>
    public sealed class Transition
    {
        /// <summary>Index of the new state; -1 returns to the previous state.</summary>
        public required int Target { get; init; }

        /// <summary>Index of the event that must have occurred; -1: no event is needed.</summary>
        public int Event { get; init; } = -1;
        public Fp Delay { get; init; }

        /// <summary>
        /// Index of the blackboard key that holds the delay in seconds; -1: the delay is <see cref="Delay"/>.
        /// </summary>
        public int DelayKey { get; init; } = -1;

        /// <summary>
        /// Conditions, checked in order up to the first that fails. With IsNot, the decision must be false.
        /// </summary>
        public (BotDecision Decision, bool IsNot)[] Conditions { get; init; } = [];
    }

    public sealed class State
    {
        public required string Name { get; init; }
        public int Parent { get; init; } = -1;

        /// <summary>The inner state that is entered together with this one; -1: none.</summary>
        public int Start { get; init; } = -1;
        public BotAction[] EnterActions { get; init; } = [];
        public BotAction[] UpdateActions { get; init; } = [];
        public Transition[] Transitions { get; init; } = [];

        /// <summary>Number of states that contain this one.</summary>
        public int Depth { get; internal set; }
    }

    public const int MaxDepth = 10, MaxKeys = 10;

    public State[] States { get; }

    /// <summary>Index of the state in which every bot starts.</summary>
    public int Start { get; }
    public string[] Events { get; }

    /// <summary>Names of the values on the blackboard.</summary>
    public string[] Keys { get; }

    public BotGraph(State[] states, int start, string[] events, string[] keys)
    {
        States = states;
        Start = start;
        Events = events;
        Keys = keys;
        if (events.Length > 32 || keys.Length > MaxKeys)
            throw new ArgumentException($"a bot can have at most 32 events and {MaxKeys} keys");
        foreach (var state in states)
            for (int outer = state.Parent; outer >= 0; outer = states[outer].Parent)
            {
                state.Depth++;
                if (state.Depth >= MaxDepth)
                    throw new ArgumentException($"{state.Name} is nested too deeply, or inside itself");
            }
    }
}
