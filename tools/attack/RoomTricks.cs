using Velmora.Sim;

namespace Velmora.Tools;

/// <summary>What somebody tries on those who are in a room with him, or would like to be in theirs.</summary>
static class RoomTricks
{
    static Task<RoomState> Seek(Connection who, long number, Seeking how, string room, MatchModeType mode, Properties has, int seats = 3) =>
        who.Ask(new SeekRoom(Tricks.Guest(who), number, how, room,
            Options: new(seats) { IsVisible = false, Properties = [.. has, new(InRoom.Mode.Name, (int)mode)] }));

    /// <summary>He has gone when the others begin, and searches with somebody else while they wait for him.</summary>
    public static async Task<string?> LeaveAsItBegins(Uri server)
    {
        await using var honest = await Tricks.Enter(server);
        await using var other = await Tricks.Enter(server);
        string home = InRoom.NewName();
        var friends = new Properties { { InRoom.Kind, InRoom.OfFriends } };
        foreach (var one in (Connection[])[honest, other]) await one.Ask(new ComeIn());
        await Seek(honest, 1, Seeking.Create, home, MatchModeType.Matching, friends);
        await honest.Ask(new WriteRoom(Tricks.Guest(honest), home, [new(2, 0, new() { { InRoom.Invited, [other.SignedIn!.User.Id] } })]));
        await Seek(other, 1, Seeking.Join, home, MatchModeType.Matching, friends);
        await honest.Ask(new WriteRoom(Tricks.Guest(honest), home, [new(3, 0, new() { { InRoom.IsSearching, true } })]));
        string room = "";
        foreach (var one in (Connection[])[honest, other])
            room = (await one.Ask(new SeekRoom(Tricks.Guest(one), 4, Seeking.Match, Match: new((int)MatchModeType.Matching, home)))).Name;
        for (bool hasBegun = false; !hasBegun; await Task.Delay(100))
            foreach (var one in (Connection[])[honest, other])                // who says nothing isn't there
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
        return await again ? "the next match, while they wait for him" : null;
    }

    /// <summary>By the number of who makes it, and the second.</summary>
    public static async Task<string?> OpenTheirs(Uri server)
    {
        await using var leader = await Tricks.Enter(server);
        await using var stranger = await Tricks.Enter(server);
        string room = leader.SignedIn!.User.Id + DateTimeOffset.UtcNow.ToUnixTimeSeconds();
        try { await Seek(stranger, 1, Seeking.JoinOrCreate, room, MatchModeType.Matching, new() { { InRoom.Kind, InRoom.OfFriends } }); }
        catch (CloudException) { return null; }
        return "the lead in a room that others come to";
    }

    /// <summary>Friends meet by the same digits each evening.</summary>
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
            if (match == before) return "the match before in place of the next one";
            before = match;
            await player.Ask(new LeaveRoom(Tricks.Guest(player), room, ComesBack: false));
        }
        return null;
    }

    /// <summary>All that a player may write of himself, and of a room that he leads: he goes on until it is too much.</summary>
    static async Task Fill(Connection who, string room, params int[] about)
    {
        const int Part = 1900;
        foreach (int one in about)
        {
            int i = 0;
            while (await Tricks.Works(who, new WriteRoom(Tricks.Guest(who), room,
                [new(Meeting.Next(), one, new() { { "text" + i++, new string('r', Part) } })]))) { }
        }
    }

    /// <summary>He is away for a moment, and back by asking what is new.</summary>
    static async Task ComeAgain(Connection who, string room)
    {
        var guest = Tricks.Guest(who);
        await who.Ask(new LeaveRoom(guest, room, ComesBack: true));
        if (!await Tricks.Works(who, new HearRooms(guest, room, After: long.MaxValue)))
            await who.Ask(new SeekRoom(guest, Meeting.Next(), Seeking.Rejoin, room));
    }

    /// <summary>Two fill a room, and the server has to store it each time that one of them comes.</summary>
    /// <returns>what each of them does for that</returns>
    public static async Task<Dictionary<Connection, Func<Task>>> ComeToText(Connection[] both)
    {
        string room = InRoom.NewName();
        foreach (var one in both)                   // whoever says anything by chance may have blocked the other
            await Tricks.Works(one, new BlockPlayer(both[one == both[0] ? 1 : 0].SignedIn!.User.Id, false));
        foreach (var one in both)
        {
            int seat = (await one.Ask(new SeekRoom(Tricks.Guest(one), Meeting.Next(), one == both[0] ? Seeking.Create : Seeking.Join, room,
                Options: new(both.Length) { PlayerTtl = 60_000 }))).You;
            await Fill(one, room, one == both[0] ? [0, seat] : [seat]);
        }
        return both.ToDictionary(static one => one, one => (Func<Task>)(() => ComeAgain(one, room)));
    }

    /// <summary>He has written much of himself, and his opponent's game is told all of it each time that he comes.</summary>
    public static async Task<string?> FillTheirLines(Uri server)
    {
        const int Seconds = 4, Most = 50;
        await using var honest = await Tricks.Enter(server);
        await using var other = await Tricks.Enter(server);
        string room = (await Meeting.Of([honest, other], MatchModeType.CreateRoom))[0].Room;
        await Fill(other, room, (await other.Ask(new SeekRoom(Tricks.Guest(other), 0, Seeking.Join, room))).You);
        long told = 0;
        honest.Hear<RoomNotice>(notice => Interlocked.Add(ref told, CloudJson.Write(notice).GetRawText().Length));
        long end = Environment.TickCount64 + Seconds * 1000;
        while (Environment.TickCount64 < end) await ComeAgain(other, room);
        return told >> 10 > Most * Seconds ? $"{(told >> 10) / Seconds} KB a second for his opponent's game to read" : null;
    }

    /// <summary>Who leads a room has blocked somebody before he comes, and somebody else when he was there already.</summary>
    public static async Task<string?> DisturbBlocked(Uri server)
    {
        const int Longest = 30_000;
        await using var leader = await Tricks.Enter(server);
        await using var early = await Tricks.Enter(server);
        await using var late = await Tricks.Enter(server);
        string room = InRoom.NewName();
        await Seek(leader, 1, Seeking.Create, room, MatchModeType.CreateRoom, []);
        int seat = (await Seek(early, 1, Seeking.Join, room, MatchModeType.CreateRoom, [])).You;
        foreach (var one in (Connection[])[early, late]) await leader.Ask(new BlockPlayer(one.SignedIn!.User.Id, IsBlocked: true));
        if (await Tricks.Works(late, new SeekRoom(Tricks.Guest(late), 1, Seeking.Join, room))) return "a seat where he was blocked";
        var says = new Properties { { InPlayer.Message, "RoomChat" }, { InPlayer.Says, "meow" } };
        await Tricks.Works(early, new WriteRoom(Tricks.Guest(early), room, [new(2, seat, says)]));
        for (long end = Environment.TickCount64 + Longest; Environment.TickCount64 < end; await Task.Delay(500))
        {
            var there = (await leader.Ask(new HearRooms(Tricks.Guest(leader), room, 0))).Room!.Players.FirstOrDefault(player => player.Number == seat);
            if (there == null) return null;
            if (there.Properties.Get(InPlayer.Says) != "") return "the ear of who has blocked him";
            await Tricks.Works(early, new HearRooms(Tricks.Guest(early), room));               // he is still there
        }
        return "a seat for as long as he likes";
    }
}
