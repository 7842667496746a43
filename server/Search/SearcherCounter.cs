using System.Runtime.InteropServices;
using Velmora.Sim;

namespace Velmora.Server;

/// <summary>Searches whose players may meet each other.</summary>
/// <param name="IsLowPriority">whether the searches are for players who have recently spoiled matches</param>
[GenerateSerializer, Immutable]
readonly record struct SearchPool(MatchModeType Mode, bool IsLowPriority);

/// <summary>
/// Counts players. An account counts once, however many seats it has. A pool includes players who are searching in it,
/// and players in a match that they found in it, because they will search again.
/// </summary>
sealed class SearcherCounter
{
    /// <summary>The number of seats of each account in a pool, and in all rooms if the pool is null.</summary>
    readonly Dictionary<(string AccountId, SearchPool? Pool), int> seatCounts = [];
    readonly Dictionary<SearchPool, int> searcherCounts = [];

    /// <summary>The number of players in all rooms.</summary>
    public int PlayerCount { get; private set; }

    public int CountSearching(SearchPool pool) => searcherCounts.GetValueOrDefault(pool);

    /// <summary>
    /// Adds the players of a room, or removes them. When a room changes, its old state is removed and the new one
    /// added.
    /// </summary>
    public void AddOrRemove(RoomSummary room, bool isAdded)
    {
        // Players in a search room are counted in their team rooms.
        if (room.Search != null) return;
        int change = isAdded ? 1 : -1;
        foreach (var seat in room.Seats)
        {
            if (seat.IsAway) continue;
            bool isOnlySeat = UpdateSeats(seat.User, null, isAdded);
            if (isOnlySeat) PlayerCount += change;
            if (room.Pool is not { } pool) continue;
            bool isOnlySeatInPool = UpdateSeats(seat.User, pool, isAdded);
            if (isOnlySeatInPool) CollectionsMarshal.GetValueRefOrAddDefault(searcherCounts, pool, out _) += change;
        }
    }

    /// <returns>
    /// whether this was the account's first seat in the pool, or its last one; without a pool, in all rooms
    /// </returns>
    bool UpdateSeats(string accountId, SearchPool? pool, bool isAdded)
    {
        ref int seatCount = ref CollectionsMarshal.GetValueRefOrAddDefault(seatCounts, (accountId, pool), out _);
        seatCount += isAdded ? 1 : -1;
        if (isAdded) return seatCount == 1;
        if (seatCount > 0) return false;
        return seatCounts.Remove((accountId, pool));
    }
}
