using Velmora.Screen.Scenes;

namespace Velmora.Screen.Motion;

/// <summary>
/// The animation states of a node, and triggers that start them. A state calls its step
/// function with the progress, from 0 to 1. Values from <see cref="SetBool"/> are only stored.
/// </summary>
public sealed class Animator : Component
{
    sealed record State(float Seconds, Action<float> Step, bool Loops);

    readonly Dictionary<string, State> states = [];
    readonly Dictionary<string, string> triggers = [];
    readonly Dictionary<string, bool> switches = [];
    State? current;
    float elapsed;

    public bool IsOn { get; set; } = true;
    public string CurrentState { get; private set; } = "";

    /// <summary>The progress of the current state, from 0 to 1.</summary>
    public float Progress => current == null ? 0 : Math.Min(elapsed / current.Seconds, 1);

    public Animator Add(string state, float seconds, Action<float> step, bool loops = false)
    {
        states[state] = new(seconds, step, loops);
        return this;
    }

    /// <summary>Makes a trigger start a state.</summary>
    public Animator AddTrigger(string trigger, string state)
    {
        triggers[trigger] = state;
        return this;
    }

    public void Play(string state)
    {
        if (!states.TryGetValue(state, out current)) return;
        CurrentState = state;
        elapsed = 0;
        current.Step(0);
    }

    public void SetTrigger(string trigger)
    {
        if (triggers.TryGetValue(trigger, out var state)) Play(state);
    }

    public void SetBool(string name, bool value) => switches[name] = value;
    internal bool GetBool(string name) => switches.GetValueOrDefault(name);

    protected override void OnUpdate(float time) => Advance(time);

    public void Advance(float time)
    {
        if (!IsOn || current == null || elapsed >= current.Seconds && !current.Loops) return;
        elapsed += time;
        if (current.Loops) elapsed %= current.Seconds;
        current.Step(Progress);
    }
}
