using Velmora.Sim;

namespace Velmora.Server;

/// <summary>
/// What a room gives its players itself, as it hears of them: sides where guests play, seats among friends. So there are never
/// more than it has, however many ask at once.
/// </summary>
static class RoomRights
{
    /// <summary>Players count on by themselves when their search goes on in another room.</summary>
    const int Between = 1000;

    /// <summary>What a room has from the start. Of a room of friends its maker says only what it is for; others are called after him.</summary>
    public static Properties Open(Properties said, string maker)
    {
        if (said.Get(InRoom.Kind) == InRoom.OfFriends) return [.. said.Where(static p => p.Key == InRoom.Kind.Name || p.Key == InRoom.Mode.Name)];
        var has = said.Copy();
        if (has.Has(InRoom.Title)) has.Add(InRoom.Title, maker);
        return has;
    }

    /// <summary>Friends who search together are one side: more of them would only meet each other.</summary>
    public static int Seats(RoomOptions said) =>
        said.Properties.Get(InRoom.Kind) == InRoom.OfFriends ? Math.Min(said.MaxPlayers, InRoom.Seats.Length) : said.MaxPlayers;

    public static bool Speaks(RoomWrite write) => write.Set is { } set && Array.Exists(InPlayer.Spoken, key => set.Get(key) != "");

    /// <summary>Returns what a player says of themselves, with the answer in place of a wish.</summary>
    public static Properties Answer(HeldRoom room, Member by, Properties said)
    {
        // Who leads friends says what hinders them, and strangers in a search nothing of that kind.
        if (!room.IsOfFriends || by.Number != room.Master) said = [.. said.Where(static p => p.Key != InPlayer.Hinders.Name)];
        if (room.Search != null) return [.. said.Where(static p => p.Key != InPlayer.Side.Name)];
        var mode = MatchMode.Of(room.Properties.Get(InRoom.Mode));
        if (mode.Foes != Foes.Guests || !(said.Has(InPlayer.WantedSide) || said.Has(InPlayer.Side))) return said;
        int now = by.Properties.Get(InPlayer.Side, InPlayer.Watches), wish = said.Get(InPlayer.WantedSide, now);
        // Who comes after the beginning watches.
        int side = room.Properties.Get(InRoom.HasBegun) ? now : said.Get(InPlayer.Entrance) switch
        {
            TeamSelectEntrance.SetTeam => now,
            TeamSelectEntrance.SwitchTeam => wish == InPlayer.Watches || wish is 0 or 1 && HasSeat(wish) ? wish : now,
            _ => HasSeat(0) ? 0 : HasSeat(1) ? 1 : InPlayer.Watches
        };
        return [.. said, new(InPlayer.Side.Name, side), new(InPlayer.Entrance.Name, (int)TeamSelectEntrance.SetTeam)];

        bool HasSeat(int side) => room.Members.Count(m => m != by && m.Properties.Get(InPlayer.Side, InPlayer.Watches) == side) < mode.TeamSize;
    }

    /// <summary>
    /// What somebody says of the room, as far as it is his to say: who leads a room that players have opened decides about it, and
    /// all else is the room's own business.
    /// </summary>
    public static Properties AnswerOfRoom(HeldRoom room, Member by, Properties said, long now)
    {
        // All say it as they enter the match. The first is right, and no clock but the server's.
        var begun = new Properties();
        if (said.Has(InRoom.Begun) && room.Properties.Get(InRoom.HasBegun) && room.Properties.Get(InRoom.Begun) == 0) begun.Add(InRoom.Begun, now);
        if (room.IsOfFriends) return [.. Search(room, by, said), .. Call(room, by, said)];
        bool leads = room.Search == null && by.Number == room.Master;
        return [.. begun, .. said.Where(p => leads && p.Key != InRoom.Begun.Name && p.Key != InRoom.Title.Name)];
    }

    /// <summary>Friends call each other in. Who isn't to stay, their leader says, and whoever reads that he isn't may say that he has.</summary>
    static Properties Call(HeldRoom room, Member by, Properties said)
    {
        string[] before = room.Properties.Get(InRoom.SentOut), now = before, called = said.Get(InRoom.Invited);
        if (said.Has(InRoom.SentOut)) now = by.Number == room.Master ? said.Get(InRoom.SentOut) : [.. before.Where(who => who != by.User)];
        foreach (string friend in called) room.Invite(friend);
        string[] after = [.. now.Except(called)];
        return after.SequenceEqual(before) ? [] : new() { { InRoom.SentOut, after } };
    }

    /// <summary>Friends begin a search: all members go along, also who is away for a moment. Whoever is among them ends it.</summary>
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

    /// <summary>Who has a seat keeps it, also while he is away.</summary>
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
