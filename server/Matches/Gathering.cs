using Velmora.Sim;

namespace Velmora.Server;

/// <param name="Has">what he says of himself</param>
/// <param name="HasFriends">he came with them</param>
[GenerateSerializer, Immutable]
readonly record struct Gathered(string Player, Properties Has, bool HasFriends);

/// <summary>A seat of a match.</summary>
readonly record struct MatchSeat(string Player, int Side, bool HasFriends);

/// <summary>A room, as the match that begins in it knows it.</summary>
/// <param name="Key">no other room is called so, wherever its players come from</param>
/// <param name="Id">no other room has it, also if it was called the same</param>
/// <param name="People">its members; who leads the room is the first</param>
/// <param name="IsSearched">the server has brought them together, not they themselves</param>
[GenerateSerializer, Immutable]
sealed record Gathering(string Key, Guid Id, Properties Has, Gathered[] People, bool IsSearched)
{
    public MatchMode Mode => MatchMode.Of(Has.Get(InRoom.Mode));

    public bool Knows(string player) => People.Any(p => p.Player == player);

    /// <summary>Everybody with a side has a seat, as long as it has room for him. The others watch.</summary>
    public MatchSeat[] Seats()
    {
        var (mode, seats) = (Mode, new List<MatchSeat>());
        foreach (var (player, has, hasFriends) in People)
        {
            int side = mode.Foes == Foes.Bots ? 0 : Has.Get(InRoom.SideOf(player), has.Get(InPlayer.Side, -1));
            if (side is not (0 or 1) && mode.Foes == Foes.Guests) continue;
            // A side that somebody has made up.
            if (side is not (0 or 1) || IsFull(side)) side = IsFull(0) ? 1 : 0;
            if (!IsFull(side)) seats.Add(new(player, side, hasFriends));
        }
        return [.. seats];

        bool IsFull(int side) => seats.Count(s => s.Side == side) >= mode.TeamSize;
    }
}
