using Velmora.Sim;

namespace Velmora.Tools;

/// <summary>Tricks against players in the same room, or against rooms of others.</summary>
static class RoomTricks
{
    static Task<RoomState> Seek(Connection who, long number, Seeking how, string room, MatchModeType mode, Properties has, int seats = 3) =>
        who.Ask(new SeekRoom(Tricks.Guest(who), number, how, room,
            Options: new(seats) { IsVisible = false, Properties = [.. has, new(InRoom.Mode.Name, (int)mode)] }));

    /// <summary>Leaves when the match begins, and searches with another player while the others wait.</summary>
    public static async Task<string?> LeaveAsItBegins(Uri server)
    {
        await using var honest = await Tricks.Enter(server);
        await using var other = await Tricks.Enter(server);
        string home = InRoom.NewName();
        var friends = new Properties { { InRoom.Kind, InRoom.OfFriends } };
        foreach (var one in (Connection[])[honest, other]) await one.Ask(new ComeIn());
        await Seek(honest, 1, Seeking.Create, home, MatchModeType.Matching, friends);
        await honest.Ask(new WriteRoom(Tricks.Guest(honest), home, [new(2, new() { { InRoom.Invited, [other.SignedIn!.User.Id] } })]));
        await Seek(other, 1, Seeking.Join, home, MatchModeType.Matching, friends);
        await honest.Ask(new WriteRoom(Tricks.Guest(honest), home, [new(3, new() { { InRoom.IsSearching, true } })]));
        string room = "";
        foreach (var one in (Connection[])[honest, other])
            room = (await one.Ask(new SeekRoom(Tricks.Guest(one), 4, Seeking.Match, Match: new((int)MatchModeType.Matching, home)))).Name;
        for (bool hasBegun = false; !hasBegun; await Task.Delay(100))
            foreach (var one in (Connection[])[honest, other])                // players who send nothing count as absent
                hasBegun = (await one.Ask(new HearRooms(Tricks.Guest(one), room, 0))).Room?.Properties.Get(InRoom.HasBegun) == true;
        await other.Ask(new LeaveRoom(Tricks.Guest(other), room, ComesBack: false));
        var again = Tricks.Works(other, new SeekRoom(Tricks.Guest(other), 5, Seeking.Match, Match: new((int)MatchModeType.Matching)));
        using var link = await NetworkLink.Enter(honest, new(Tricks.Guest(honest), room), new MatchRules());
        var tick = new Engine.TickInput();
        for (; !again.IsCompleted; await Task.Delay(4))
        {
            link.Update(.004);
            while (link.Receive(tick)) { }
            link.Flush();
        }
        return await again ? "another match while the others wait" : null;
    }

    /// <summary>
    /// Opens a room under the name that another player's room would get. Names were once predictable: the creator's ID and the current second.
    /// </summary>
    public static async Task<string?> OpenTheirs(Uri server)
    {
        await using var leader = await Tricks.Enter(server);
        await using var stranger = await Tricks.Enter(server);
        string room = leader.SignedIn!.User.Id + DateTimeOffset.UtcNow.ToUnixTimeSeconds();
        try { await Seek(stranger, 1, Seeking.JoinOrCreate, room, MatchModeType.Matching, new() { { InRoom.Kind, InRoom.OfFriends } }); }
        catch (CloudException) { return null; }
        return "the lead of a room that belongs to others";
    }

    /// <summary>Opens a room twice with the same access code, as friends do each evening. The second match must be a new one.</summary>
    public static async Task<string?> PlayAgain(Uri server)
    {
        await using var player = await Tricks.Enter(server);
        string key = $"{Random.Shared.Next(100_000, 1_000_000)}", room = InRoom.NameBy(key), before = "";
        for (int i = 1; i <= 2; i++)
        {
            var has = new Properties
                { { InRoom.Lock, key }, { InRoom.HasBots, true }, { InRoom.HasBegun, true }, { InRoom.SideOf(player.SignedIn!.User.Id), 0 } };
            await Seek(player, i, Seeking.Create, room, MatchModeType.CreateRoom, has, seats: 10);
            string match = (await player.Ask(new EnterMatch(Tricks.Guest(player), room))).Match;
            if (match == before) return "the previous match instead of a new one";
            before = match;
            await player.Ask(new LeaveRoom(Tricks.Guest(player), room, ComesBack: false));
        }
        return null;
    }

    /// <summary>All that a player may write of himself, and of a room that he leads: he goes on until it is too much.</summary>
    static async Task Fill(Connection who, string room, bool leads = false)
    {
        const int Part = 200;
        foreach (bool isOwn in leads ? (bool[])[true, false] : [true])
        {
            int i = 0;
            while (await Tricks.Works(who, new WriteRoom(Tricks.Guest(who), room,
                [new(Meeting.Next(), new() { { "text" + i++, new string('r', Part) } }, IsOwn: isOwn)]))) { }
        }
    }

    /// <summary>Leaves for a moment, and returns with a request for changes.</summary>
    static async Task Reconnect(Connection who, string room)
    {
        var guest = Tricks.Guest(who);
        await who.Ask(new LeaveRoom(guest, room, ComesBack: true));
        if (!await Tricks.Works(who, new HearRooms(guest, room, After: long.MaxValue)))
            await who.Ask(new SeekRoom(guest, Meeting.Next(), Seeking.Rejoin, room));
    }

    /// <summary>Two players fill a room with text, so that the server has to store it each time one of them returns.</summary>
    /// <returns>what each player has to do for that</returns>
    public static async Task<Dictionary<Connection, Func<Task>>> ComeToText(Connection[] both)
    {
        string room = InRoom.NewName();
        foreach (var one in both)                   // random requests of these accounts may have blocked the other one
            await Tricks.Works(one, new BlockPlayer(both[one == both[0] ? 1 : 0].SignedIn!.User.Id, false));
        foreach (var one in both)
        {
            await one.Ask(new SeekRoom(Tricks.Guest(one), Meeting.Next(), one == both[0] ? Seeking.Create : Seeking.Join, room,
                Options: new(both.Length) { PlayerTtl = 60_000 }));
            await Fill(one, room, leads: one == both[0]);
        }
        return both.ToDictionary(static one => one, one => (Func<Task>)(() => Reconnect(one, room)));
    }

    /// <summary>
    /// A player fills their properties with text. The opponent's client must not receive all of it each time the player reconnects.
    /// </summary>
    public static async Task<string?> FillTheirLines(Uri server)
    {
        const int Seconds = 4, Most = 50;
        await using var honest = await Tricks.Enter(server);
        await using var other = await Tricks.Enter(server);
        string room = (await Meeting.Of([honest, other], MatchModeType.CreateRoom))[0].Room;
        await Fill(other, room);
        long told = 0;
        honest.Hear<RoomNotice>(notice => Interlocked.Add(ref told, CloudJson.Write(notice).GetRawText().Length));
        long end = Environment.TickCount64 + Seconds * 1000;
        while (Environment.TickCount64 < end) await Reconnect(other, room);
        return told >> 10 > Most * Seconds ? $"{(told >> 10) / Seconds} KB per second for the opponent's client" : null;
    }

    /// <summary>The leader of a room has blocked one player who wants to enter, and blocks another who is already inside.</summary>
    public static async Task<string?> DisturbBlocked(Uri server)
    {
        const int Longest = 30_000;
        await using var leader = await Tricks.Enter(server);
        await using var early = await Tricks.Enter(server);
        await using var late = await Tricks.Enter(server);
        string room = InRoom.NewName();
        await Seek(leader, 1, Seeking.Create, room, MatchModeType.CreateRoom, []);
        await Seek(early, 1, Seeking.Join, room, MatchModeType.CreateRoom, []);
        foreach (var one in (Connection[])[early, late]) await leader.Ask(new BlockPlayer(one.SignedIn!.User.Id, IsBlocked: true));
        if (await Tricks.Works(late, new SeekRoom(Tricks.Guest(late), 1, Seeking.Join, room))) return "a seat where he was blocked";
        await Tricks.Works(early, new WriteRoom(Tricks.Guest(early), room, [new(2, new() { { InPlayer.Says, "meow" } }, IsOwn: true)]));
        for (long end = Environment.TickCount64 + Longest; Environment.TickCount64 < end; await Task.Delay(500))
        {
            var now = (await leader.Ask(new HearRooms(Tricks.Guest(leader), room))).Room!;
            if (now.Player(early.SignedIn!.User.Id) == null) return null;
            if (now.Said.Length > 0) return "the ear of who has blocked him";
            await Tricks.Works(early, new HearRooms(Tricks.Guest(early), room));               // he is still there
        }
        return "a seat that the block doesn't end";
    }
}
