using Velmora.Sim;

namespace Velmora.Server;

/// <summary>
/// Decides what players may write in a room. The room assigns sides and friends' seats itself, so that simultaneous
/// requests can't get the same seat.
/// </summary>
static class RoomWritePolicy
{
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
    /// on the same side.
    /// </summary>
    public static int GetSeatCount(RoomOptions options)
    {
        if (options.Properties.Get(RoomProperties.RoomType) != RoomProperties.TeamRoomType) return options.MaxPlayers;
        bool isForFriends = MatchMode.Of(options.Properties.Get(RoomProperties.Mode)).HasTeamRoom;
        return Math.Min(options.MaxPlayers, isForFriends ? RoomProperties.FriendSeats.Length : 1);
    }

    public static bool HasMessage(RoomUpdate update) =>
        update.Properties is { } properties && properties.Get(PlayerProperties.ChatText) != "";

    /// <summary>
    /// Returns the properties that a player may set for themselves. If they ask for a side, the result contains the
    /// side that they get.
    /// </summary>
    public static Properties FilterPlayerChange(ServerRoom room, RoomOccupant member, Properties changes)
    {
        var mode = MatchMode.Of(room.Properties.Get(RoomProperties.Mode));
        if (mode.Opponents != Opponents.RoomMembers) return changes;
        if (!changes.Has(PlayerProperties.RequestedSide) && !changes.Has(PlayerProperties.Side)) return changes;
        int currentSide = member.Properties.Get(PlayerProperties.Side, PlayerProperties.SpectatorSide);
        int wantedSide = changes.Get(PlayerProperties.RequestedSide, currentSide);
        // After the start of the match, nobody changes sides, and newcomers are spectators.
        bool hasStarted = room.Properties.Get(RoomProperties.HasStarted);
        int side = hasStarted ? currentSide : changes.Get(PlayerProperties.Entrance) switch
        {
            TeamSelectEntrance.SetTeam => currentSide,
            TeamSelectEntrance.SwitchTeam when wantedSide == PlayerProperties.SpectatorSide => wantedSide,
            TeamSelectEntrance.SwitchTeam => wantedSide is 0 or 1 && HasFreeSeat(wantedSide) ? wantedSide : currentSide,
            _ when HasFreeSeat(0) => 0,
            _ when HasFreeSeat(1) => 1,
            _ => PlayerProperties.SpectatorSide
        };
        return
        [
            .. changes,
            new(PlayerProperties.Side.Name, side),
            new(PlayerProperties.Entrance.Name, (int)TeamSelectEntrance.SetTeam)
        ];

        bool HasFreeSeat(int side)
        {
            int otherCount = room.Members.Count(m =>
                m != member && m.Properties.Get(PlayerProperties.Side, PlayerProperties.SpectatorSide) == side);
            return otherCount < mode.TeamSize;
        }
    }

    /// <summary>
    /// Returns the properties that a player may set for a room that players have created. Only its leader can change it
    /// freely.
    /// </summary>
    public static Properties FilterRoomChange(ServerRoom room, RoomOccupant member, Properties changes, long now)
    {
        var allowedForAll = new Properties();
        // All clients write the start time when they enter the match. The first write counts, but with the server's
        // time.
        if (changes.Has(RoomProperties.StartTime) && room.Properties.Get(RoomProperties.HasStarted)
            && room.Properties.Get(RoomProperties.StartTime) == 0)
            allowedForAll.Add(RoomProperties.StartTime, now);
        if (changes.Get(RoomProperties.HasStarted) && HasOpponentInDuel(room, member))
            allowedForAll.Add(RoomProperties.HasStarted, true);
        if (member.Number != room.Master) return allowedForAll;
        var allowedForMaster = changes.Where(static p =>
            p.Key != RoomProperties.StartTime.Name && p.Key != RoomProperties.Title.Name);
        return [.. allowedForAll, .. allowedForMaster];
    }

    /// <summary>
    /// Returns whether the member has an opponent in a duel. Both players can start it, because the host may have gone
    /// away, and everybody who chooses this mode comes to the same room.
    /// </summary>
    static bool HasOpponentInDuel(ServerRoom room, RoomOccupant member)
    {
        if (room.Properties.Get(RoomProperties.Mode) != MatchModeType.Solo) return false;
        int side = GetSide(member);
        return side is 0 or 1 && room.Members.Exists(other => GetSide(other) == 1 - side);

        static int GetSide(RoomOccupant player) =>
            player.Properties.Get(PlayerProperties.Side, PlayerProperties.SpectatorSide);
    }

    /// <summary>
    /// Applies a member's changes to a team room, in which members control the search and the invitations.
    /// </summary>
    /// <returns>the properties that change because of that</returns>
    public static Properties ApplyTeamRoomChange(ServerRoom room, RoomOccupant member, Properties changes, long now)
    {
        // Clients report the return from a match by writing the match's name.
        bool hasReturned = changes.Has(RoomProperties.Match)
            && changes.Get(RoomProperties.Match) == room.Properties.Get(RoomProperties.Match);
        if (hasReturned) room.ReturnFromMatch(member.User);
        var search = StartSearch(room, member, changes, now);
        var invitations = ApplyInvitations(room, member, changes, now);
        return [.. search, .. invitations];
    }

    /// <summary>
    /// Applies invitations, which every member can send, and kicks, which only the leader can. A kicked player confirms
    /// by removing themselves from the list.
    /// </summary>
    static Properties ApplyInvitations(ServerRoom room, RoomOccupant member, Properties changes, long now)
    {
        bool isLeader = member.Number == room.Master;
        string[] lastKicked = room.Properties.Get(RoomProperties.KickedPlayers);
        string[] kicked = lastKicked;
        string[] invited = changes.Get(RoomProperties.InvitedPlayers);
        if (changes.Has(RoomProperties.KickedPlayers))
            kicked = isLeader ? changes.Get(RoomProperties.KickedPlayers)
                : [.. lastKicked.Where(accountId => accountId != member.User)];
        // Only the leader's invitations may replace older ones. Otherwise a guest could keep the leader's friends out.
        foreach (string friend in invited)
            if (isLeader || !room.HasMaxInvited) room.Invite(friend);
        string[] newKicked = [.. kicked.Except(invited)];
        foreach (string accountId in newKicked.Except(lastKicked))
            if (room.Find(accountId) is { } kickedMember) kickedMember.KickedAt = now;
        return newKicked.SequenceEqual(lastKicked) ? [] : new() { { RoomProperties.KickedPlayers, newKicked } };
    }

    /// <summary>
    /// Starts a search for all members, even those who are briefly away. Only the leader can do that, and only when
    /// nobody is still in the last match.
    /// </summary>
    static Properties StartSearch(ServerRoom room, RoomOccupant member, Properties changes, long now)
    {
        if (!changes.Get(RoomProperties.IsSearching) || room.IsSearching || member.Number != room.Master) return [];
        long number = room.Properties.Get(RoomProperties.SearchNumber);
        // A repeated request mustn't start another search.
        if (changes.Get(RoomProperties.SearchNumber, number) != number) return [];
        var mode = MatchMode.Of(room.Properties.Get(RoomProperties.Mode));
        var playingMembers = room.Members.FindAll(m => room.IsPlaying(m.User));
        if (mode.Opponents == Opponents.RoomMembers || playingMembers.Exists(static m => !m.IsAway)) return [];
        // The team goes on without players who are away and haven't returned from its last match. If they kept their
        // seats, the next search would include them although they may still be looking at that match.
        foreach (var playingMember in playingMembers) room.Remove(playingMember, now);
        room.SearchingSince = now;
        return new()
        {
            { RoomProperties.IsSearching, true },
            { RoomProperties.SearchingPlayers, [.. room.Members.Select(static m => m.User)] },
            { RoomProperties.SearchLeader, member.User },
            { RoomProperties.SearchNumber, Math.Max(room.StateNumber, number + 1) },
            { RoomProperties.Match, "" },
            { RoomProperties.FoundPlayers, room.Members.Count },
            { RoomProperties.IsLowPriority, false }
        };
    }

    /// <summary>Returns whether a member ends the room's current search with this update.</summary>
    public static bool EndsSearch(ServerRoom room, RoomOccupant member, RoomUpdate update) =>
        room.IsSearchingFor(member.User) && update is { IsAboutPlayer: false, Properties: { } properties }
            && properties.Has(RoomProperties.IsSearching) && !properties.Get(RoomProperties.IsSearching)
            && properties.Get(RoomProperties.SearchNumber) == room.Properties.Get(RoomProperties.SearchNumber);

    /// <summary>Assigns free seats to friends who have none. Players keep theirs while they are away.</summary>
    /// <returns>the changed properties; null if nothing changes</returns>
    public static Properties? AssignFriendSeats(ServerRoom room)
    {
        if (!room.IsTeamRoom) return null;
        string[] lastSeats = [.. RoomProperties.FriendSeats.Select(room.Properties.Get)];
        string[] newSeats = [.. lastSeats.Select(user => room.Find(user) == null ? "" : user)];
        foreach (var member in room.Members)
        {
            if (newSeats.Contains(member.User)) continue;
            int freeSeat = Array.IndexOf(newSeats, "");
            if (freeSeat >= 0) newSeats[freeSeat] = member.User;
        }
        var changes = new Properties();
        for (int i = 0; i < newSeats.Length; i++)
            if (newSeats[i] != lastSeats[i]) changes.Add(RoomProperties.FriendSeats[i], newSeats[i]);
        return changes.Count > 0 ? changes : null;
    }
}
