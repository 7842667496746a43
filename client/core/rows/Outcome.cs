namespace Velmora.Client.Core;

/// <summary>What became of a deed, or of what else the player pays for.</summary>
public enum Outcome
{
    Done,

    /// <summary>There was no answer, or nobody to ask.</summary>
    Failed,

    Refused, Outdated, TooLittle,

    /// <summary>It isn't as he saw it any more, as when it has another price. Nothing was paid, and his game knows what holds now.</summary>
    Changed,

    /// <summary>The player had it before, perhaps from another device. Nothing was paid.</summary>
    Already
}
