namespace Velmora.Client.Match;

/// <summary>
/// Something that is read from the match for every picture, and whose change is told: by a sound, a message, a move. Nobody is told what he has
/// missed, nor what is different only because he looks with the eyes of another hero now.
/// </summary>
public struct Noticed<T> where T : struct, IEquatable<T>
{
    T? last;

    public readonly T Now => last.GetValueOrDefault();

    /// <summary>It has just become so before the player's eyes.</summary>
    public bool Changes(T now)
    {
        bool changes = last is { } before && !before.Equals(now) && EntityViews.Instance is { HasJumped: false };
        last = now;
        return changes;
    }
}
