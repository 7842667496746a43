namespace Velmora.Client.Core;

/// <summary>The result of a deed or of a purchase.</summary>
public enum Outcome
{
    Done,

    /// <summary>The server didn't answer, or nobody is signed in.</summary>
    Failed,

    Refused, Outdated, InsufficientBalance,

    /// <summary>
    /// Something has changed since the player saw it, such as the price. Nothing was paid, and the client has loaded the new state.
    /// </summary>
    Changed,

    /// <summary>The player already had it, perhaps from another device. Nothing was paid.</summary>
    AlreadyDone
}
