namespace Velmora.Client.Core;

/// <summary>What the lessons tell: the game decides what is shown next.</summary>
public static class TutorialEvents
{
    public static event Action? OnTutorialLoaded, OnTutorialReady, OnTutorialNext, OnTutorialComplete;

    /// <summary>A step, and how many there are.</summary>
    public static event Action<int, int>? OnTutorialProgress;

    /// <summary>A target, and its middle on the canvas.</summary>
    public static event Action<string, Vector2>? OnTutorialFocus;

    internal static void Loaded() => OnTutorialLoaded?.Invoke();
    internal static void Ready() => OnTutorialReady?.Invoke();
    internal static void Next() => OnTutorialNext?.Invoke();
    internal static void Complete() => OnTutorialComplete?.Invoke();
    internal static void Progress(int step, int count) => OnTutorialProgress?.Invoke(step, count);
    internal static void Focus(string target, Vector2 middle) => OnTutorialFocus?.Invoke(target, middle);
}
