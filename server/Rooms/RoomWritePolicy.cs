using Velmora.Sim;

namespace Velmora.Server;

/// <summary>
/// Decides what players may write in a room. The room assigns sides and friends' seats itself, so that simultaneous
/// requests can't get the same one.
/// </summary>
static class RoomWritePolicy
{
    /// <summary>
    /// The gap between the numbers of two searches. Clients increase the number themselves when their search continues
    /// in another room.
    /// </summary>
    const int SearchNumberStep = 1000;

    /// <summary>
    /// Returns the properties of a new room. The creator of a team room only sets its type and mode. The title of any
    /// other room is the creator's name.
    /// </summary>
    public static Properties GetInitialProperties(Properties changes, string creator)
    {
        if (changes.Get(RoomProperties.RoomType) == RoomProperties.TeamRoomType)
            return [.. changes.Where(static p =>
                p.Key == RoomProperties.RoomType.Name || p.Key == RoomProperties.Mode.Name)];
        var properties = changes.Copy();
        if (properties.Has(RoomProperties.Title)) properties.Add(RoomProperties.Title, creator);
        return properties;
    }

    /// <summary>
    /// Returns the number of seats. A team room can't have more than one side, because friends who search together play
    /// on the same one.
    /// </summary>
    public static int GetSeatCount(RoomOptions changes) =>
        changes.Properties.Get(RoomProperties.RoomType) == RoomProperties.TeamRoomType
            ? Math.Min(changes.MaxPlayers, RoomProperties.FriendSeats.Length) : changes.MaxPlayers;

    public static bool HasMessage(RoomUpdate write) =>
        write.Properties is { } set && Array.Exists(PlayerProperties.MessageProperties, key => set.Get(key) != "");

    /// <summary>
    /// Returns the properties that a player may set for themselves. The side that they get replaces the one that they
    /// want.
    /// </summary>
    public static Properties FilterPlayerChange(ServerRoom room, RoomOccupant by, Properties changes)
    {
        // Only the leader of a team room reports why the friends can't search.
        if (!room.IsTeamRoom || by.Number != room.Master)
            changes = [.. changes.Where(static p => p.Key != PlayerProperties.SearchObstacle.Name)];
        if (room.Search != null) return [.. changes.Where(static p => p.Key != PlayerProperties.Side.Name)];
        var mode = MatchMode.Of(room.Properties.Get(RoomProperties.Mode));
        if (mode.Opponents != Opponents.Guests) return changes;
        if (!changes.Has(PlayerProperties.WantedSide) && !changes.Has(PlayerProperties.Side)) return changes;
        int current = by.Properties.Get(PlayerProperties.Side, PlayerProperties.SpectatorSide);
        int wanted = changes.Get(PlayerProperties.WantedSide, current);
        // After the start of the match, nobody changes sides, and newcomers are spectators.
        bool hasStarted = room.Properties.Get(RoomProperties.HasStarted);
        int side = hasStarted ? current : changes.Get(PlayerProperties.Entrance) switch
        {
            TeamSelectEntrance.SetTeam => current,
            TeamSelectEntrance.SwitchTeam when wanted == PlayerProperties.SpectatorSide => wanted,
            TeamSelectEntrance.SwitchTeam => wanted is 0 or 1 && HasSeat(wanted) ? wanted : current,
            _ when HasSeat(0) => 0,
            _ when HasSeat(1) => 1,
            _ => PlayerProperties.SpectatorSide
        };
        return
        [
            .. changes,
            new(PlayerProperties.Side.Name, side),
            new(PlayerProperties.Entrance.Name, (int)TeamSelectEntrance.SetTeam)
        ];

        bool HasSeat(int side)
        {
            int others = room.Members.Count(m =>
                m != by && m.Properties.Get(PlayerProperties.Side, PlayerProperties.SpectatorSide) == side);
            return others < mode.TeamSize;
        }
    }

    /// <summary>
    /// Returns the properties that a player may set for the room. Only the leader of a room that players have created
    /// can change it freely. In team rooms, members control the search and the invitations. In search rooms, the server
    /// decides everything.
    /// </summary>
    public static Properties FilterRoomChange(ServerRoom room, RoomOccupant by, Properties changes, long now)
    {
        // All clients write the start time when they enter the match. The first write counts, but with the server's
        // time.
        var start = new Properties();
        if (changes.Has(RoomProperties.StartTime) && room.Properties.Get(RoomProperties.HasStarted)
            && room.Properties.Get(RoomProperties.StartTime) == 0)
            start.Add(RoomProperties.StartTime, now);
        if (room.IsTeamRoom)
        {
            var search = ApplySearch(room, by, changes);
            var invitations = ApplyInvitations(room, by, changes);
            return [.. search, .. invitations];
        }
        bool leads = room.Search == null && by.Number == room.Master;
        if (!leads) return start;
        var allowed = changes.Where(static p =>
            p.Key != RoomProperties.StartTime.Name && p.Key != RoomProperties.Title.Name);
        return [.. start, .. allowed];
    }

    /// <summary>
    /// Applies invitations, which every member can send, and kicks, which only the leader can. A kicked player confirms
    /// by removing themselves from the list.
    /// </summary>
    static Properties ApplyInvitations(ServerRoom room, RoomOccupant by, Properties changes)
    {
        string[] before = room.Properties.Get(RoomProperties.KickedPlayers);
        string[] kicked = before;
        string[] invited = changes.Get(RoomProperties.Invited);
        if (changes.Has(RoomProperties.KickedPlayers))
            kicked = by.Number == room.Master ? changes.Get(RoomProperties.KickedPlayers)
                : [.. before.Where(accountId => accountId != by.User)];
        foreach (string friend in invited) room.Invite(friend);
        string[] after = [.. kicked.Except(invited)];
        return after.SequenceEqual(before) ? [] : new() { { RoomProperties.KickedPlayers, after } };
    }

    /// <summary>
    /// Starts or ends a search. Only the leader can start it, for all members, even those who are briefly away. Every
    /// member can end it.
    /// </summary>
    static Properties ApplySearch(ServerRoom room, RoomOccupant by, Properties changes)
    {
        bool isSearching = room.Properties.Get(RoomProperties.IsSearching);
        if (!changes.Has(RoomProperties.IsSearching)) return [];
        if (changes.Get(RoomProperties.IsSearching) == isSearching) return [];
        long searchNumber = room.Properties.Get(RoomProperties.SearchNumber);
        if (isSearching) return changes.Get(RoomProperties.SearchNumber) == searchNumber ? room.EndSearch(by.User) : [];
        if (by.Number != room.Master) return [];
        return new()
        {
            { RoomProperties.IsSearching, true },
            { RoomProperties.SearchingPlayers, [.. room.Members.Select(static m => m.User)] },
            { RoomProperties.SearchLeader, by.User },
            { RoomProperties.SearchNumber, Math.Max(room.StateNumber, searchNumber + SearchNumberStep) }
        };
    }

    /// <summary>Assigns free seats to friends who have none. Players keep theirs while they are away.</summary>
    /// <returns>the changed properties; null if nothing changes</returns>
    public static Properties? AssignFriendSeats(ServerRoom room)
    {
        if (!room.IsTeamRoom) return null;
        string[] before = [.. RoomProperties.FriendSeats.Select(room.Properties.Get)];
        string[] after = [.. before.Select(user => room.Find(user) == null ? "" : user)];
        foreach (var member in room.Members)
        {
            if (after.Contains(member.User)) continue;
            int free = Array.IndexOf(after, "");
            if (free >= 0) after[free] = member.User;
        }
        var changes = new Properties();
        for (int i = 0; i < after.Length; i++)
            if (after[i] != before[i]) changes.Add(RoomProperties.FriendSeats[i], after[i]);
        return changes.Count > 0 ? changes : null;
    }
}
