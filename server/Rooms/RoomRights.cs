using Velmora.Sim;

namespace Velmora.Server;

/// <summary>
/// What players may write in a room, and what the room gives them itself: sides in rooms that players open, seats among friends. So it never gives more
/// than it has, however many ask at once.
/// </summary>
static class RoomRights
{
    /// <summary>How far search numbers are apart. Clients count on by themselves when their search goes on in another room.</summary>
    const int Between = 1000;

    /// <summary>Returns the first properties of a room. For a room of friends the player only says what it is for; others get the player's name.</summary>
    public static Properties Open(Properties said, string maker)
    {
        if (said.Get(InRoom.Kind) == InRoom.OfFriends) return [.. said.Where(static p => p.Key == InRoom.Kind.Name || p.Key == InRoom.Mode.Name)];
        var has = said.Copy();
        if (has.Has(InRoom.Title)) has.Add(InRoom.Title, maker);
        return has;
    }

    /// <summary>Returns how many seats a room has. Friends who search together are one side: more of them would only meet each other.</summary>
    public static int Seats(RoomOptions said) =>
        said.Properties.Get(InRoom.Kind) == InRoom.OfFriends ? Math.Min(said.MaxPlayers, InRoom.Seats.Length) : said.MaxPlayers;

    public static bool Speaks(RoomWrite write) => write.Set is { } set && Array.Exists(InPlayer.Spoken, key => set.Get(key) != "");

    /// <summary>Returns what a player says of themselves, with the answer in place of a wish.</summary>
    public static Properties Answer(HeldRoom room, Member by, Properties said)
    {
        // Only the leader of friends says what hinders them.
        if (!room.IsOfFriends || by.Number != room.Master) said = [.. said.Where(static p => p.Key != InPlayer.Hinders.Name)];
        if (room.Search != null) return [.. said.Where(static p => p.Key != InPlayer.Side.Name)];
        var mode = MatchMode.Of(room.Properties.Get(InRoom.Mode));
        if (mode.Foes != Foes.Guests || !(said.Has(InPlayer.WantedSide) || said.Has(InPlayer.Side))) return said;
        int now = by.Properties.Get(InPlayer.Side, InPlayer.Watches), wish = said.Get(InPlayer.WantedSide, now);
        // A player who comes after the beginning watches.
        int side = room.Properties.Get(InRoom.HasBegun) ? now : said.Get(InPlayer.Entrance) switch
        {
            TeamSelectEntrance.SetTeam => now,
            TeamSelectEntrance.SwitchTeam => wish == InPlayer.Watches || wish is 0 or 1 && HasSeat(wish) ? wish : now,
            _ => HasSeat(0) ? 0 : HasSeat(1) ? 1 : InPlayer.Watches
        };
        return [.. said, new(InPlayer.Side.Name, side), new(InPlayer.Entrance.Name, (int)TeamSelectEntrance.SetTeam)];

        bool HasSeat(int side) => room.Members.Count(m => m != by && m.Properties.Get(InPlayer.Side, InPlayer.Watches) == side) < mode.TeamSize;
    }

    /// <summary>Returns what a player may write of the room. The leader decides about a room that players have opened; all else the room does itself.</summary>
    public static Properties AnswerOfRoom(HeldRoom room, Member by, Properties said, long now)
    {
        // All clients write it as they enter the match. The first write counts, with the server's time.
        var begun = new Properties();
        if (said.Has(InRoom.Begun) && room.Properties.Get(InRoom.HasBegun) && room.Properties.Get(InRoom.Begun) == 0) begun.Add(InRoom.Begun, now);
        if (room.IsOfFriends) return [.. Search(room, by, said), .. Call(room, by, said)];
        bool leads = room.Search == null && by.Number == room.Master;
        return [.. begun, .. said.Where(p => leads && p.Key != InRoom.Begun.Name && p.Key != InRoom.Title.Name)];
    }

    /// <summary>Friends invite each other. The leader sends players out, and a player who has read that takes their own name off the list.</summary>
    static Properties Call(HeldRoom room, Member by, Properties said)
    {
        string[] before = room.Properties.Get(InRoom.SentOut), now = before, called = said.Get(InRoom.Invited);
        if (said.Has(InRoom.SentOut)) now = by.Number == room.Master ? said.Get(InRoom.SentOut) : [.. before.Where(who => who != by.User)];
        foreach (string friend in called) room.Invite(friend);
        string[] after = [.. now.Except(called)];
        return after.SequenceEqual(before) ? [] : new() { { InRoom.SentOut, after } };
    }

    /// <summary>The leader begins a search for all members, even those who are away for a moment. Each of them can end it.</summary>
    static Properties Search(HeldRoom room, Member by, Properties said)
    {
        var has = room.Properties;
        if (!said.Has(InRoom.IsSearching) || said.Get(InRoom.IsSearching) == has.Get(InRoom.IsSearching)) return [];
        if (!has.Get(InRoom.IsSearching)) return by.Number != room.Master ? [] : new()
        {
            { InRoom.IsSearching, true }, { InRoom.LineUp, [.. room.Members.Select(static m => m.User)] }, { InRoom.Leader, by.User },
            { InRoom.SearchNumber, Math.Max(room.Number, has.Get(InRoom.SearchNumber) + Between) }
        };
        return said.Get(InRoom.SearchNumber) == has.Get(InRoom.SearchNumber) ? room.EndSearch(by.User) : [];
    }

    /// <summary>Gives free seats to friends who have none. Players keep theirs while they are away.</summary>
    /// <returns>what changes; null: nothing</returns>
    public static Properties? Seat(HeldRoom room)
    {
        if (!room.IsOfFriends) return null;
        string[] before = [.. InRoom.Seats.Select(room.Properties.Get)], now = [.. before.Select(user => room.Find(user) == null ? "" : user)];
        foreach (var member in room.Members)
            if (!now.Contains(member.User) && Array.IndexOf(now, "") is >= 0 and var free) now[free] = member.User;
        var changes = new Properties();
        for (int i = 0; i < now.Length; i++)
            if (now[i] != before[i]) changes.Add(InRoom.Seats[i], now[i]);
        return changes.Count > 0 ? changes : null;
    }
}
