namespace Velmora.Client.Match;

/// <summary>
/// Detects changes of a value that is read for every rendered frame, for example to play a sound. It ignores changes
/// that the player has missed, and changes because the player follows another hero.
/// </summary>
public struct ChangeDetector<T> where T : struct, IEquatable<T>
{
    T? lastValue;

    /// <summary>The value of the last call.</summary>
    public readonly T Value => lastValue.GetValueOrDefault();

    /// <summary>
    /// Returns whether the value has changed since the last call, and the player has seen the change.
    /// </summary>
    public bool DetectChange(T value)
    {
        bool hasChanged = lastValue is { } before && !before.Equals(value)
            && EntityViews.Instance is { HasJumped: false };
        lastValue = value;
        return hasChanged;
    }
}
