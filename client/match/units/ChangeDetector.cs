namespace Velmora.Client.Match;

/// <summary>
/// Detects changes of a value that is read for every rendered frame, so that a sound, a message or an animation can
/// follow. It ignores changes that the player missed, and those that only come from following another hero.
/// </summary>
public struct ChangeDetector<T> where T : struct, IEquatable<T>
{
    T? last;

    public readonly T Now => last.GetValueOrDefault();

    /// <summary>Returns whether the value has just changed before the player's eyes.</summary>
    public bool DetectChange(T now)
    {
        bool changes = last is { } before && !before.Equals(now) && EntityViews.Instance is { HasJumped: false };
        last = now;
        return changes;
    }
}
