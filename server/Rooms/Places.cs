using Velmora.Sim;

namespace Velmora.Server;

/// <summary>
/// What a room gives its players itself, as it hears of them: sides where guests play, seats among friends. So there are never
/// more than it has, however many ask at once.
/// </summary>
static class Places
{
    const int Watches = 2;

    /// <summary>What somebody says of himself or another, with the answer in place of his wish.</summary>
    public static Properties Answer(HeldRoom room, Member about, Properties said)
    {
        var mode = MatchMode.Of(room.Properties.Get(InRoom.Mode));
        if (mode.Foes != Foes.Guests || !(said.Has(InPlayer.WantedSide) || said.Has(InPlayer.Side))) return said;
        int now = about.Properties.Get(InPlayer.Side, Watches), wish = said.Get(InPlayer.WantedSide, now);
        int side = said.Get(InPlayer.Entrance) switch
        {
            TeamSelectEntrance.SetTeam => now,
            TeamSelectEntrance.SwitchTeam => wish == Watches || wish is 0 or 1 && HasPlace(wish) ? wish : now,
            _ => HasPlace(0) ? 0 : HasPlace(1) ? 1 : Watches
        };
        return [.. said, new(InPlayer.Side.Name, side), new(InPlayer.Entrance.Name, (int)TeamSelectEntrance.SetTeam)];

        bool HasPlace(int side) => room.Members.Count(m => m != about && m.Properties.Get(InPlayer.Side, Watches) == side) < mode.TeamSize;
    }

    /// <summary>What somebody says of the room, with its own word on who sits where among friends.</summary>
    public static Properties Answer(HeldRoom room, Properties said) => room.Properties.Get(InRoom.Kind) != InRoom.OfFriends ? said
        : [.. said, .. InRoom.Seats.Where(said.Has).Select(seat => new KeyValuePair<string, object>(seat.Name, room.Properties.Get(seat)))];

    /// <summary>Who has a seat keeps it, also while he is away.</summary>
    /// <returns>what changes; null: nothing</returns>
    public static Properties? Seat(HeldRoom room)
    {
        if (room.Properties.Get(InRoom.Kind) != InRoom.OfFriends) return null;
        string[] before = [.. InRoom.Seats.Select(room.Properties.Get)], now = [.. before.Select(user => room.Find(user) == null ? "" : user)];
        foreach (var member in room.Members)
            if (!now.Contains(member.User) && Array.IndexOf(now, "") is >= 0 and var free) now[free] = member.User;
        var changes = new Properties();
        for (int i = 0; i < now.Length; i++)
            if (now[i] != before[i]) changes.Add(InRoom.Seats[i], now[i]);
        return changes.Count > 0 ? changes : null;
    }
}
