namespace Velmora.Online;

/// <summary>
/// A request for the player's seat in the match that a room has begun, also after a lost connection. The server knows
/// the players, their seats and the settings.
/// </summary>
/// <param name="Language">Language of the bots' names. The first player to enter decides.</param>
/// <param name="IsSpectator">The player is a spectator.</param>
/// <param name="KnownTicks">
/// Number of ticks that the client already has. A client that has some may see the rest even if the match is decided.
/// </param>
/// <param name="AbandonedMatch">
/// The match that is over for this player, because an account plays only one at a time. While the player has a seat in
/// another match, the server responds with <see cref="CloudError.AlreadyDone"/> and that match's ID. Null comes from
/// older clients, which can't ask the player first.
/// </param>
public sealed record EnterMatch(RoomClientIdentity Guest, [MaxSize(MaxSize.Id)] string Room,
    [MaxSize(20)] string Language = "en", bool IsSpectator = false, [MaxSize(1_000_000)] int KnownTicks = 0,
    [MaxSize(MaxSize.Id)] string? AbandonedMatch = null) : IRequest<MatchTicket>
{
    /// <summary>
    /// The reason why a match ended that no server can continue after an update. Older clients only show that it is
    /// over.
    /// </summary>
    public const string OutdatedMatchMessage = "the server has been updated since this match began";

    /// <summary>The reason why a player can't return to a match that is still running.</summary>
    public const string JoinedOtherMatchMessage = "this player has gone on to another match";
}

/// <summary>
/// A request for the ID of the match in which the player still has a seat, on any device. The response is empty if
/// there is none.
/// </summary>
public sealed record GetCurrentMatch : IRequest<string>;

/// <summary>The player has left a match before its end. Entering it again takes that back.</summary>
public sealed record LeaveMatch([MaxSize(MaxSize.Id)] string Match) : IPosted<bool>;

/// <summary>Where a match runs, and the pass that opens it. Valid briefly and for one connection.</summary>
/// <param name="Match">The match's ID, which also identifies its result.</param>
/// <param name="Host">Empty: the server's own host.</param>
/// <param name="Slot">-1 for spectators.</param>
/// <param name="Config">The match settings, the same for all clients.</param>
/// <param name="PacketKey">See <see cref="PacketCipher"/>. Only the player and the servers know it.</param>
public sealed record MatchTicket(string Match, string Host, int Port, byte[] Pass, int Slot, byte[] Config,
    byte[] PacketKey);
