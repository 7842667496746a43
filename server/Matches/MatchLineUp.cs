using Velmora.Sim;

namespace Velmora.Server;

/// <param name="Properties">The player's own properties.</param>
/// <param name="HasFriends">Whether the player has come with friends.</param>
[GenerateSerializer, Immutable]
readonly record struct MatchMember(string AccountId, Properties Properties, bool HasFriends);

/// <summary>A seat of a match.</summary>
readonly record struct MatchSeat(string Player, int Side, bool HasFriends);

/// <summary>A room whose match begins.</summary>
/// <param name="Key">
/// The key of the room's grain, which contains the fingerprint of the match rules and the room's name.
/// </param>
/// <param name="Id">Different from the IDs of earlier rooms with the same name.</param>
/// <param name="Members">The members. The first one leads the room.</param>
/// <param name="IsFromMatchmaking">
/// True if matchmaking has chosen the members, false if they have entered the room themselves.
/// </param>
[GenerateSerializer, Immutable]
sealed record MatchLineUp(string Key, Guid Id, Properties Properties, MatchMember[] Members, bool IsFromMatchmaking)
{
    public MatchMode Mode => MatchMode.Of(Properties.Get(RoomProperties.Mode));

    public bool HasMember(string player) => Members.Any(p => p.AccountId == player);

    /// <summary>
    /// Returns the seats. Every member who has chosen a side gets one until all are taken. The other members are
    /// spectators.
    /// </summary>
    public MatchSeat[] AssignSeats()
    {
        var mode = Mode;
        var seats = new List<MatchSeat>();
        foreach (var (player, properties, hasFriends) in Members)
        {
            int side = mode.Opponents == Opponents.Bots ? 0
                : Properties.Get(RoomProperties.GetSideKey(player), properties.Get(PlayerProperties.Side, -1));
            if (side is not (0 or 1) && mode.Opponents == Opponents.RoomMembers) continue;
            // The client has sent an invalid side, or a full one.
            if (side is not (0 or 1) || IsFull(side)) side = IsFull(0) ? 1 : 0;
            if (!IsFull(side)) seats.Add(new(player, side, hasFriends));
        }
        return [.. seats];

        bool IsFull(int side) => seats.Count(s => s.Side == side) >= mode.TeamSize;
    }
}
