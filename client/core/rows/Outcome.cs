namespace Velmora.Client.Core;

/// <summary>The result of an action or a purchase.</summary>
public enum Outcome
{
    Done,

    /// <summary>The server didn't respond, or nobody is signed in.</summary>
    Failed,

    Refused, Outdated, InsufficientBalance,

    /// <summary>
    /// Something has changed since the player saw it, such as the price. Nothing was paid, and the client has loaded
    /// the new state.
    /// </summary>
    Changed,

    /// <summary>
    /// The player has already done this or already owns the item, perhaps through another device. Nothing was paid.
    /// </summary>
    AlreadyDone
}
