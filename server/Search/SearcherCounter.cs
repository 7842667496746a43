using System.Runtime.InteropServices;
using Velmora.Sim;

namespace Velmora.Server;

/// <summary>Searches whose players may meet each other.</summary>
/// <param name="IsLowPriority">whether they are for players who have recently spoiled matches</param>
[GenerateSerializer, Immutable]
readonly record struct SearchPool(MatchModeType Mode, bool IsLowPriority);

/// <summary>
/// Counts players. An account counts once, however many seats it has. A pool includes players who are searching there,
/// and those in a match that they found there, because they will search again.
/// </summary>
sealed class SearcherCounter
{
    readonly Dictionary<(string Who, SearchPool? In), int> seats = [];
    readonly Dictionary<SearchPool, int> searching = [];

    /// <summary>The number of players in all rooms.</summary>
    public int PlayerCount { get; private set; }

    public int CountSearching(SearchPool pool) => searching.GetValueOrDefault(pool);

    /// <summary>
    /// Adds the players of a room, or removes them. When a room changes, its old state is removed and the new one
    /// added.
    /// </summary>
    public void Count(RoomSummary room, bool isNow)
    {
        // The players of a search room are in their team rooms.
        if (room.Search != null) return;
        int change = isNow ? 1 : -1;
        foreach (var seat in room.Seats)
        {
            if (seat.IsAway) continue;
            bool isOnlySeat = UpdateSeats(seat.User, null, isNow);
            if (isOnlySeat) PlayerCount += change;
            if (room.Pool is not { } pool) continue;
            bool isOnlySeatInPool = UpdateSeats(seat.User, pool, isNow);
            if (isOnlySeatInPool) CollectionsMarshal.GetValueRefOrAddDefault(searching, pool, out _) += change;
        }
    }

    /// <returns>whether it was the account's first seat there, or the last one</returns>
    bool UpdateSeats(string accountId, SearchPool? where, bool isNow)
    {
        ref int held = ref CollectionsMarshal.GetValueRefOrAddDefault(seats, (accountId, where), out _);
        held += isNow ? 1 : -1;
        if (isNow) return held == 1;
        if (held > 0) return false;
        return seats.Remove((accountId, where));
    }
}
