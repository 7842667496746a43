using Velmora.Sim;

namespace Velmora.Tools;

/// <summary>Players who meet in a room and begin at once, without a lobby.</summary>
static class Meeting
{
    /// <param name="rules">their fingerprint; without it nobody finds his match again once the server has others</param>
    /// <param name="room">its name; null: one that nobody guesses</param>
    /// <returns>what each of them enters the match with</returns>
    public static async Task<EnterMatch[]> Of(IReadOnlyList<Connection> players, MatchModeType mode, Properties? has = null, string rules = "",
        string? room = null)
    {
        room ??= InRoom.NewName();
        var properties = new Properties { { InRoom.Mode, mode }, { InRoom.HasBots, true }, { InRoom.HasBegun, true } };
        for (int i = 0; i < players.Count; i++) properties.Add(InRoom.SideOf(players[i].SignedIn!.User.Id), i % 2);
        properties.Take(has ?? []);
        var guests = players.Select(player => new RoomGuest("eu", rules, player.Id, 1)).ToArray();
        for (int i = 0; i < players.Count; i++)
            await players[i].Ask(new SeekRoom(guests[i], Next(), i == 0 ? Seeking.Create : Seeking.Join, room,
                Options: new(Math.Max(MatchMode.Of(mode).Seats, players.Count)) { Properties = properties, PlayerTtl = 60_000, EmptyRoomTtl = 60_000 }));
        return [.. guests.Select(guest => new EnterMatch(guest, room))];
    }

    static readonly Lock turn = new();
    static long last;

    /// <summary>A question's number: higher than the one before, also where the clock stands between them. The same one would lead to the same room.</summary>
    public static long Next()
    {
        lock (turn) return last = Math.Max(last + 1, Environment.TickCount64);
    }
}
