namespace Velmora.Online;

/// <summary>
/// The own seat in the match that a room has begun, or the same one again. All that it begins with the server knows: who plays,
/// where, and by which settings.
/// </summary>
/// <param name="Language">of bots' names, if he is the first to come</param>
/// <param name="Watches">Sees everything and does nothing.</param>
/// <param name="Has">ticks that he knows already: he may see the rest, also when all is decided</param>
/// <param name="Leaves">
/// An account plays one match: this is the one that he knows to be over for him. While he sits in another he is refused with <see cref="Refused.Already"/>
/// and its id. Null: an older game, which asks nobody before it ends that one.
/// </param>
public sealed record EnterMatch(RoomGuest Guest, [Most(Most.Id)] string Room, [Most(20)] string Language = "en", bool Watches = false,
    [Most(1_000_000)] int Has = 0, [Most(Most.Id)] string? Leaves = null) : IRequest<MatchTicket>
{
    /// <summary>Why a match has ended that no server can go on with: older games read only that it is over.</summary>
    public const string Outlived = "the server has been updated since this match began";

    /// <summary>Why there is no way back into a match that runs.</summary>
    public const string WentOn = "this player has gone on to another match";
}

/// <summary>The id of the match in which he still has a seat, on whichever device; empty: none runs.</summary>
public sealed record AskSeat : IRequest<string>;

/// <summary>Where a match runs and what opens it. Good for one connection, and not for long.</summary>
/// <param name="Match">its id, under which its result is found</param>
/// <param name="Host">Empty: where the server is.</param>
/// <param name="Slot">-1: only watches.</param>
/// <param name="Config">The settings that all players' programs start from.</param>
public sealed record MatchTicket(string Match, string Host, int Port, byte[] Pass, int Slot, byte[] Config);

/// <summary>A match that the player has left before its end is in his books now.</summary>
public sealed record MatchNotice(string Match);
