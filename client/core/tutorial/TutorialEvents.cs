namespace Velmora.Client.Core;

/// <summary>Events of the tutorial. Other code decides which step comes next.</summary>
public static class TutorialEvents
{
    static readonly PerGame<Action?> loaded = new(), ready = new(), next = new(), complete = new();
    static readonly PerGame<Action<int, int>?> progress = new();
    static readonly PerGame<Action<string, Vector2>?> focus = new();

    /// <summary>Raised when a script has been loaded and must start.</summary>
    public static event Action? OnTutorialLoaded { add => loaded.Value += value; remove => loaded.Value -= value; }

    /// <summary>Raised after each load, also if the script doesn't start yet.</summary>
    public static event Action? OnTutorialReady { add => ready.Value += value; remove => ready.Value -= value; }

    /// <summary>Raised when the player taps the next button.</summary>
    public static event Action? OnTutorialNext { add => next.Value += value; remove => next.Value -= value; }

    /// <summary>Raised after the last step.</summary>
    public static event Action? OnTutorialComplete
    {
        add => complete.Value += value;
        remove => complete.Value -= value;
    }

    /// <summary>Raised at each step, with its index and the number of steps.</summary>
    [PartnerApi]
    public static event Action<int, int>? OnTutorialProgress
    {
        add => progress.Value += value;
        remove => progress.Value -= value;
    }

    /// <summary>
    /// Raised when a step explains a widget, with the widget's ID and its centre relative to the middle of the screen.
    /// </summary>
    [PartnerApi]
    public static event Action<string, Vector2>? OnTutorialFocus
    {
        add => focus.Value += value;
        remove => focus.Value -= value;
    }

    internal static void Loaded() => loaded.Value?.Invoke();
    internal static void Ready() => ready.Value?.Invoke();
    internal static void Next() => next.Value?.Invoke();
    internal static void Complete() => complete.Value?.Invoke();
    internal static void Progress(int step, int count) => progress.Value?.Invoke(step, count);
    internal static void Focus(string target, Vector2 middle) => focus.Value?.Invoke(target, middle);
}
