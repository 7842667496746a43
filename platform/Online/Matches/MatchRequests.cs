namespace Velmora.Online;

/// <summary>
/// Takes a seat in the match of that name, or the same seat again. The first to come brings its settings; everybody gets
/// those.
/// </summary>
/// <param name="New">Null: the match must exist.</param>
/// <param name="Watches">Sees everything and does nothing.</param>
public sealed record EnterMatch(string Name, NewMatch? New = null, bool Watches = false) : IRequest<MatchTicket>;

/// <param name="Config">The settings that all players' programs start from. The server refuses those that no match can be played with.</param>
/// <param name="Wait">The first tick waits so many seconds for players who aren't there yet.</param>
public sealed record NewMatch(byte[] Config, int Players, double Wait);

/// <summary>Where a match runs and what opens it. Good for one connection, and not for long.</summary>
/// <param name="Host">Empty: where the server is.</param>
/// <param name="Slot">-1: only watches.</param>
public sealed record MatchTicket(string Host, int Port, byte[] Pass, int Slot, int Players, byte[] Config);
