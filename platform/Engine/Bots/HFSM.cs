using System.Runtime.CompilerServices;

namespace Velmora.Engine;

/// <summary>The complete state of a bot, including its blackboard.</summary>
[Record, State]
public partial struct HFSMAgent
{
    public AssetRef<BotGraph> Graph;
    public int State;               // index of the innermost active state
    public int PreviousState;       // index of the innermost active state before that
    public int Tick;                // tick of the last update
    public int OccurredEvents;      // since the last update, one bit each
    public Array10<int> Entered;    // ticks in which the active states were entered, outermost first
    public Array10<long> Blackboard;
}

/// <summary>
/// Runs bots as hierarchical finite state machines. Each tick, a bot takes at most one transition: the first possible
/// one, searched from the outermost active state inwards. Then it performs the actions of its innermost state and
/// forgets all events.
/// </summary>
public static class HFSM
{
    public static void Init(Frame frame, EntityRef entity, AssetRef<BotGraph> graph)
    {
        ref var agent = ref frame.Get<HFSMAgent>(entity);
        agent = new() { Graph = graph, Tick = -1 };
    }

    public static void TriggerEvent(Frame frame, EntityRef entity, string name)
    {
        if (!frame.Has<HFSMAgent>(entity)) return;
        ref var agent = ref frame.Get<HFSMAgent>(entity);
        int eventIndex = frame.Assets.Find(agent.Graph) is { } graph ? Array.IndexOf(graph.Events, name) : -1;
        if (eventIndex >= 0) agent.OccurredEvents |= 1 << eventIndex;
    }

    public static void Update(Frame frame, EntityRef entity)
    {
        ref var agent = ref frame.Get<HFSMAgent>(entity);
        if (frame.Assets.Find(agent.Graph) is not { } graph) return;
        // If the bot missed a tick, a player has controlled its hero. The bot then starts in its first state.
        if (agent.Tick != frame.Tick - 1)
        {
            agent.OccurredEvents = 0;
            agent.State = -1;
            agent.PreviousState = -1;
            ChangeState(frame, entity, ref agent, graph, graph.Start);
        }
        else if (FindTransition(frame, entity, ref agent, graph) is { } transition)
        {
            bool leadsBack = transition.Target < 0;
            int target = leadsBack ? agent.PreviousState : transition.Target;
            ChangeState(frame, entity, ref agent, graph, target);
        }
        agent.Tick = frame.Tick;
        foreach (var action in graph.States[agent.State].UpdateActions) action.Update(frame, entity);
        agent.OccurredEvents = 0;
    }

    static BotGraph.Transition? FindTransition(Frame frame, EntityRef entity, ref HFSMAgent agent, BotGraph graph)
    {
        Span<int> chain = stackalloc int[BotGraph.MaxDepth];
        for (int state = agent.State; state >= 0; state = graph.States[state].Parent)
            chain[graph.States[state].Depth] = state;
        for (int depth = 0; depth <= graph.States[agent.State].Depth; depth++)
            foreach (var transition in graph.States[chain[depth]].Transitions)
                if (CanTake(frame, entity, ref agent, transition, agent.Entered[depth])) return transition;
        return null;
    }

    static bool CanTake(Frame frame, EntityRef entity, ref HFSMAgent agent, BotGraph.Transition transition,
        int startTick)
    {
        if (transition.Event >= 0 && ((agent.OccurredEvents >> transition.Event) & 1) == 0) return false;
        Fp delay = transition.DelayKey >= 0 ? (int)agent.Blackboard[transition.DelayKey] : transition.Delay;
        if (delay > 0 && (frame.Tick - startTick) * frame.DeltaTime < delay) return false;
        foreach (var (decision, isNot) in transition.Conditions)
            if (decision.Decide(frame, entity) == isNot) return false;
        return true;
    }

    /// <summary>
    /// Enters a state and the inactive states that contain it, and then the state's initial inner states.
    /// </summary>
    static void ChangeState(Frame frame, EntityRef entity, ref HFSMAgent agent, BotGraph graph, int target)
    {
        if (target < 0) target = graph.Start;
        int activeState = agent.State;
        if (IsActive(graph, activeState, target))
        {
            agent.Entered[graph.States[target].Depth] = frame.Tick;   // the state is active: only its timer restarts
            return;
        }
        agent.PreviousState = activeState;
        while (true)
        {
            Enter(frame, entity, ref agent, graph, target, activeState);
            agent.State = target;
            if (graph.States[target].Start < 0) return;
            (activeState, target) = (target, graph.States[target].Start);
        }
    }

    static void Enter(Frame frame, EntityRef entity, ref HFSMAgent agent, BotGraph graph, int target, int activeState)
    {
        var state = graph.States[target];
        if (state.Parent >= 0 && !IsActive(graph, activeState, state.Parent))
            Enter(frame, entity, ref agent, graph, state.Parent, activeState);
        agent.Entered[state.Depth] = frame.Tick;
        foreach (var action in state.EnterActions) action.Update(frame, entity);
    }

    static bool IsActive(BotGraph graph, int innermost, int state)
    {
        for (int s = innermost; s >= 0; s = graph.States[s].Parent)
            if (s == state) return true;
        return false;
    }

    // ---- blackboard

    public static int GetInt(Frame frame, EntityRef entity, string key) => (int)GetBlackboardValue(frame, entity, key);

    public static void SetInt(Frame frame, EntityRef entity, string key, int value) =>
        GetBlackboardValue(frame, entity, key) = value;

    public static EntityRef GetEntity(Frame frame, EntityRef entity, string key) =>
        Unsafe.BitCast<long, EntityRef>(GetBlackboardValue(frame, entity, key));

    public static void SetEntity(Frame frame, EntityRef entity, string key, EntityRef value) =>
        GetBlackboardValue(frame, entity, key) = Unsafe.BitCast<EntityRef, long>(value);

    static ref long GetBlackboardValue(Frame frame, EntityRef entity, string key)
    {
        ref var agent = ref frame.Get<HFSMAgent>(entity);
        int keyIndex = frame.Assets.Find(agent.Graph) is { } graph ? Array.IndexOf(graph.Keys, key) : -1;
        if (keyIndex < 0) throw new KeyNotFoundException($"the blackboard has no {key}");
        return ref agent.Blackboard[keyIndex];
    }
}
