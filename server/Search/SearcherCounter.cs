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
/// <remarks>
/// In a pool, one team of each IP address counts, because all others may be accounts of the same person. While many
/// players search, matches wait for players instead of bots, so with such accounts one person could keep others
/// waiting.
/// </remarks>
sealed class SearcherCounter
{
    /// <summary>The number of seats of each account in a pool, and in all rooms if the pool is null.</summary>
    readonly Dictionary<(string AccountId, string IpAddress, SearchPool? Pool), int> seatCounts = [];

    /// <summary>The number of accounts with the same IP address in a pool.</summary>
    readonly Dictionary<(string IpAddress, SearchPool Pool), int> neighbourCounts = [];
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
            bool isOnlySeat = UpdateSeats((seat.User, "", null), isAdded);
            if (isOnlySeat) PlayerCount += change;
            if (room.Pool is not { } pool) continue;
            bool isOnlySeatInPool = UpdateSeats((seat.User, seat.IpAddress, pool), isAdded);
            if (isOnlySeatInPool) UpdateSearchers(seat.IpAddress, pool, change);
        }
    }

    /// <param name="key">the pool is null for the account's seats in all rooms</param>
    /// <returns>whether this was the first seat with this key, or the last one</returns>
    bool UpdateSeats((string AccountId, string IpAddress, SearchPool? Pool) key, bool isAdded)
    {
        ref int seatCount = ref CollectionsMarshal.GetValueRefOrAddDefault(seatCounts, key, out _);
        seatCount += isAdded ? 1 : -1;
        if (isAdded) return seatCount == 1;
        if (seatCount > 0) return false;
        seatCounts.Remove(key);
        return true;
    }

    void UpdateSearchers(string ipAddress, SearchPool pool, int change)
    {
        ref int neighbours =
            ref CollectionsMarshal.GetValueRefOrAddDefault(neighbourCounts, (ipAddress, pool), out _);
        int lastCount = SidePlanner.CountThatFit(ipAddress, neighbours);
        neighbours += change;
        CollectionsMarshal.GetValueRefOrAddDefault(searcherCounts, pool, out _) +=
            SidePlanner.CountThatFit(ipAddress, neighbours) - lastCount;
        if (neighbours == 0) neighbourCounts.Remove((ipAddress, pool));
    }
}
