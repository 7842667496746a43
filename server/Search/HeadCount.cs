using System.Runtime.InteropServices;
using Velmora.Sim;

namespace Velmora.Server;

/// <summary>Searches whose players may meet each other.</summary>
/// <param name="IsApart">whether they are for players who have recently spoiled matches</param>
readonly record struct Pool(MatchModeType Mode, bool IsApart);

/// <summary>
/// Counts players. An account counts once, however many seats it has. In a pool, those count who search there or
/// play a match that they found there, because they will search again.
/// </summary>
sealed class HeadCount
{
    readonly Dictionary<(string Who, Pool? In), int> seats = [];
    readonly Dictionary<Pool, int> searching = [];

    /// <summary>The number of players in all rooms.</summary>
    public int All { get; private set; }

    public int In(Pool pool) => searching.GetValueOrDefault(pool);

    /// <summary>Adds the players of a room, or removes them. When a room changes, its old state is removed and the new one added.</summary>
    public void Count(Sight room, bool isNow)
    {
        foreach (var seat in room.Seats)
        {
            if (seat.IsAway) continue;
            if (UpdateSeats(seat.User, null, isNow)) All += isNow ? 1 : -1;
            // Their players only play with bots, so they meet nobody.
            if (room.Search is { MeetsNobody: false, Pool: var pool } && UpdateSeats(seat.User, pool, isNow))
                CollectionsMarshal.GetValueRefOrAddDefault(searching, pool, out _) += isNow ? 1 : -1;
        }
    }

    /// <returns>whether it was the account's first seat there, or the last one</returns>
    bool UpdateSeats(string who, Pool? where, bool isNow)
    {
        ref int held = ref CollectionsMarshal.GetValueRefOrAddDefault(seats, (who, where), out _);
        if (isNow) return held++ == 0;
        if (--held > 0) return false;
        return seats.Remove((who, where));
    }
}
