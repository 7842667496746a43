namespace Velmora.Online;

/// <summary>
/// A request to enter the match that a room has begun, or to return to it. The server knows the players, their seats
/// and the settings.
/// </summary>
/// <param name="Language">Language of the bots' names. The language of the first player who enters is used.</param>
/// <param name="IsSpectator">Whether the player only watches.</param>
/// <param name="KnownTicks">
/// Number of closed ticks that the client has. If it has any, it may get the others even if the match is decided.
/// </param>
/// <param name="AbandonedMatch">
/// ID of an earlier match that the player gives up for this one, or empty. An account plays only one match at a time.
/// If the player has a seat in a running match that isn't named here, the server responds with
/// <see cref="CloudError.AlreadyDone"/> and the ID of that match. Null gives up any match: older clients send it,
/// because they can't ask the player.
/// </param>
public sealed record EnterMatch(RoomClientIdentity Guest, [MaxSize(MaxSize.Id)] string Room,
    [MaxSize(20)] string Language = "en", bool IsSpectator = false, [MaxSize(1_000_000)] int KnownTicks = 0,
    [MaxSize(MaxSize.Id)] string? AbandonedMatch = null) : IRequest<MatchTicket>
{
    /// <summary>
    /// The error message if no server can continue a match after an update. Older clients only show that the match is
    /// over.
    /// </summary>
    public const string OutdatedMatchMessage = "the server has been updated since this match began";

    /// <summary>
    /// The error message if a player has given up a match for another one, and tries to return to it.
    /// </summary>
    public const string JoinedOtherMatchMessage = "this player has gone on to another match";
}

/// <summary>
/// A request for the ID of the match in which the player has a seat, on any device. The response is empty if there is
/// none.
/// </summary>
public sealed record GetCurrentMatch : IRequest<string>;

/// <summary>Reports that the player has left a match. While it runs, they can enter it again.</summary>
public sealed record LeaveMatch([MaxSize(MaxSize.Id)] string Match) : IQueuedChange<bool>;

/// <summary>The address of a match, and a pass to enter it. Valid for a short time and for one connection.</summary>
/// <param name="Match">The match's ID, which also identifies its result.</param>
/// <param name="Host">Empty: the server's own host.</param>
/// <param name="Slot">-1 for spectators.</param>
/// <param name="Config">The match settings, the same for all clients.</param>
/// <param name="PacketKey">See <see cref="PacketCipher"/>. Only the player and the servers know it.</param>
public sealed record MatchTicket(string Match, string Host, int Port, byte[] Pass, int Slot, byte[] Config,
    byte[] PacketKey);
