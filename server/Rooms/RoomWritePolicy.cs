using Velmora.Sim;

namespace Velmora.Server;

/// <summary>
/// What players may write in a room, and what the room gives them itself: sides in rooms that players open, seats among friends. So it never gives more
/// than it has, however many ask at once.
/// </summary>
static class RoomWritePolicy
{
    /// <summary>How far search numbers are apart. Clients count on by themselves when their search goes on in another room.</summary>
    const int SearchNumberStep = 1000;

    /// <summary>Returns the first properties of a room. For a room of friends the player only says what it is for; others get the player's name.</summary>
    public static Properties GetInitialProperties(Properties said, string maker)
    {
        if (said.Get(RoomProperties.RoomType) == RoomProperties.TeamRoomType)
            return [.. said.Where(static p => p.Key == RoomProperties.RoomType.Name || p.Key == RoomProperties.Mode.Name)];
        var has = said.Copy();
        if (has.Has(RoomProperties.Title)) has.Add(RoomProperties.Title, maker);
        return has;
    }

    /// <summary>Returns how many seats a room has. Friends who search together are one side: more of them would only meet each other.</summary>
    public static int GetSeatCount(RoomOptions said) =>
        said.Properties.Get(RoomProperties.RoomType) == RoomProperties.TeamRoomType
            ? Math.Min(said.MaxPlayers, RoomProperties.FriendSeats.Length) : said.MaxPlayers;

    public static bool HasMessage(RoomUpdate write) =>
        write.Properties is { } set && Array.Exists(PlayerProperties.MessageProperties, key => set.Get(key) != "");

    /// <summary>Returns what a player says of themselves, with the answer in place of a wish.</summary>
    public static Properties FilterPlayerChange(ServerRoom room, RoomOccupant by, Properties said)
    {
        // Only the leader of friends says what hinders them.
        if (!room.IsTeamRoom || by.Number != room.Master) said = [.. said.Where(static p => p.Key != PlayerProperties.SearchObstacle.Name)];
        if (room.Search != null) return [.. said.Where(static p => p.Key != PlayerProperties.Side.Name)];
        var mode = MatchMode.Of(room.Properties.Get(RoomProperties.Mode));
        if (mode.Opponents != Opponents.Guests || !(said.Has(PlayerProperties.WantedSide) || said.Has(PlayerProperties.Side))) return said;
        int now = by.Properties.Get(PlayerProperties.Side, PlayerProperties.SpectatorSide), wish = said.Get(PlayerProperties.WantedSide, now);
        // A player who comes after the beginning watches.
        int side = room.Properties.Get(RoomProperties.HasStarted) ? now : said.Get(PlayerProperties.Entrance) switch
        {
            TeamSelectEntrance.SetTeam => now,
            TeamSelectEntrance.SwitchTeam => wish == PlayerProperties.SpectatorSide || wish is 0 or 1 && HasSeat(wish) ? wish : now,
            _ => HasSeat(0) ? 0 : HasSeat(1) ? 1 : PlayerProperties.SpectatorSide
        };
        return [.. said, new(PlayerProperties.Side.Name, side), new(PlayerProperties.Entrance.Name, (int)TeamSelectEntrance.SetTeam)];

        bool HasSeat(int side) =>
            room.Members.Count(m => m != by && m.Properties.Get(PlayerProperties.Side, PlayerProperties.SpectatorSide) == side) < mode.TeamSize;
    }

    /// <summary>Returns what a player may write of the room. The leader decides about a room that players have opened; all else the room does itself.</summary>
    public static Properties FilterRoomChange(ServerRoom room, RoomOccupant by, Properties said, long now)
    {
        // All clients write it as they enter the match. The first write counts, with the server's time.
        var begun = new Properties();
        if (said.Has(RoomProperties.StartTime) && room.Properties.Get(RoomProperties.HasStarted) && room.Properties.Get(RoomProperties.StartTime) == 0)
            begun.Add(RoomProperties.StartTime, now);
        if (room.IsTeamRoom) return [.. ApplySearch(room, by, said), .. ApplyInvitations(room, by, said)];
        bool leads = room.Search == null && by.Number == room.Master;
        return [.. begun, .. said.Where(p => leads && p.Key != RoomProperties.StartTime.Name && p.Key != RoomProperties.Title.Name)];
    }

    /// <summary>Friends invite each other. The leader sends players out, and a player who has read that takes their own name off the list.</summary>
    static Properties ApplyInvitations(ServerRoom room, RoomOccupant by, Properties said)
    {
        string[] before = room.Properties.Get(RoomProperties.KickedPlayers), now = before, called = said.Get(RoomProperties.Invited);
        if (said.Has(RoomProperties.KickedPlayers))
            now = by.Number == room.Master ? said.Get(RoomProperties.KickedPlayers) : [.. before.Where(accountId => accountId != by.User)];
        foreach (string friend in called) room.Invite(friend);
        string[] after = [.. now.Except(called)];
        return after.SequenceEqual(before) ? [] : new() { { RoomProperties.KickedPlayers, after } };
    }

    /// <summary>The leader begins a search for all members, even those who are away for a moment. Each of them can end it.</summary>
    static Properties ApplySearch(ServerRoom room, RoomOccupant by, Properties said)
    {
        var has = room.Properties;
        if (!said.Has(RoomProperties.IsSearching) || said.Get(RoomProperties.IsSearching) == has.Get(RoomProperties.IsSearching)) return [];
        if (!has.Get(RoomProperties.IsSearching)) return by.Number != room.Master ? [] : new()
        {
            { RoomProperties.IsSearching, true }, { RoomProperties.SearchingPlayers, [.. room.Members.Select(static m => m.User)] },
            { RoomProperties.SearchLeader, by.User },
            { RoomProperties.SearchNumber, Math.Max(room.StateNumber, has.Get(RoomProperties.SearchNumber) + SearchNumberStep) }
        };
        return said.Get(RoomProperties.SearchNumber) == has.Get(RoomProperties.SearchNumber) ? room.EndSearch(by.User) : [];
    }

    /// <summary>Gives free seats to friends who have none. Players keep theirs while they are away.</summary>
    /// <returns>what changes; null: nothing</returns>
    public static Properties? AssignFriendSeats(ServerRoom room)
    {
        if (!room.IsTeamRoom) return null;
        string[] before = [.. RoomProperties.FriendSeats.Select(room.Properties.Get)], now = [.. before.Select(user => room.Find(user) == null ? "" : user)];
        foreach (var member in room.Members)
            if (!now.Contains(member.User) && Array.IndexOf(now, "") is >= 0 and var free) now[free] = member.User;
        var changes = new Properties();
        for (int i = 0; i < now.Length; i++)
            if (now[i] != before[i]) changes.Add(RoomProperties.FriendSeats[i], now[i]);
        return changes.Count > 0 ? changes : null;
    }
}
