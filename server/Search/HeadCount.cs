using System.Runtime.InteropServices;
using Velmora.Sim;

namespace Velmora.Server;

/// <summary>Whoever searches in it may meet the others.</summary>
/// <param name="IsApart">of those who have spoilt matches lately</param>
readonly record struct Pool(MatchModeType Mode, bool IsApart);

/// <summary>
/// How many people are about: each account once, in however many rooms it has a seat. For a search only those count who search for the same,
/// or play what they have found: they will search again.
/// </summary>
sealed class HeadCount
{
    readonly Dictionary<(string Who, Pool? In), int> seats = [];
    readonly Dictionary<Pool, int> searching = [];

    /// <summary>Wherever they are.</summary>
    public int All { get; private set; }

    public int In(Pool pool) => searching.GetValueOrDefault(pool);

    /// <summary>A room isn't any more as it was, or it is like that now.</summary>
    public void Count(Sight room, bool isNow)
    {
        foreach (var seat in room.Seats)
        {
            if (seat.IsAway) continue;
            if (Changes(seat.User, null, isNow)) All += isNow ? 1 : -1;
            // Nobody meets them.
            if (room.Search is { MeetsNobody: false, Pool: var pool } && Changes(seat.User, pool, isNow))
                CollectionsMarshal.GetValueRefOrAddDefault(searching, pool, out _) += isNow ? 1 : -1;
        }
    }

    /// <returns>whether that was his first seat there, or his last</returns>
    bool Changes(string who, Pool? where, bool isNow)
    {
        ref int held = ref CollectionsMarshal.GetValueRefOrAddDefault(seats, (who, where), out _);
        if (isNow) return held++ == 0;
        if (--held > 0) return false;
        return seats.Remove((who, where));
    }
}
