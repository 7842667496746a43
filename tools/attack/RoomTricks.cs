using System.Diagnostics;
using Velmora.Sim;

namespace Velmora.Tools;

/// <summary>Tricks against players in the same room, or against rooms of other players.</summary>
static class RoomTricks
{
    static Task<RoomState> JoinRoom(Connection connection, long number, JoinMethod method, string room,
        MatchModeType mode,
        Properties properties, int seats = 3)
    {
        var options = new RoomOptions(seats)
        {
            IsVisible = false,
            Properties = [.. properties, new(RoomProperties.Mode.Name, (int)mode)],
        };
        return connection.Request(new JoinRoom(Tricks.Guest(connection), number, method, room, Options: options));
    }

    /// <summary>A player leaves as a match begins, and searches for another match while the team mate waits.</summary>
    public static async Task<string?> LeaveAtMatchStart(Uri server)
    {
        await using var victim = await Tricks.Enter(server);
        await using var other = await Tricks.Enter(server);
        var friends = await TestTeam.Search(MatchModeType.Matching, victim, other);
        string match = await friends.FindMatch() ?? throw new InvalidOperationException("no match has begun");
        await friends.Leave(other, match);
        var secondSearch = (await TestTeam.Search(MatchModeType.Matching, other)).FindMatch();
        using var link = await NetworkLink.Enter(victim, new(Tricks.Guest(victim), match), new MatchRules());
        var tick = new Engine.TickInput();
        for (; !secondSearch.IsCompleted; await Task.Delay(4))
        {
            link.Update(.004);
            while (link.Receive(tick)) { }
            link.Flush();
        }
        return await secondSearch != null ? "another match while the others wait" : null;
    }

    /// <summary>
    /// Opens a room with the name that another player's room would get if names were predictable: the creator's account
    /// ID and the current second.
    /// </summary>
    public static async Task<string?> CreateFriendsRoom(Uri server)
    {
        await using var leader = await Tricks.Enter(server);
        await using var stranger = await Tricks.Enter(server);
        string room = leader.SignedIn!.User.Id + DateTimeOffset.UtcNow.ToUnixTimeSeconds();
        var friends = new Properties { { RoomProperties.RoomType, RoomProperties.TeamRoomType } };
        try { await JoinRoom(stranger, 1, JoinMethod.JoinOrCreate, room, MatchModeType.Matching, friends); }
        catch (CloudException) { return null; }
        return "the lead of a room that belongs to others";
    }

    /// <summary>
    /// The owner writes into their room that a visitor plays a match, which doesn't exist. The visitor must still be
    /// able to leave.
    /// </summary>
    public static async Task<string?> LockInVisitor(Uri server)
    {
        await using var owner = await Tricks.Enter(server);
        await using var visitor = await Tricks.Enter(server);
        string room = RoomProperties.CreatePrivateName();
        await JoinRoom(owner, 1, JoinMethod.Create, room, MatchModeType.CreateRoom, []);
        await JoinRoom(visitor, 1, JoinMethod.Join, room, MatchModeType.CreateRoom, []);
        var forgedMatch = new Properties
        {
            { RoomProperties.Match, "no such match" }, { RoomProperties.SearchingPlayers, [visitor.SignedIn!.User.Id] }
        };
        await owner.Request(new UpdateRoom(Tricks.Guest(owner), room, [new(2, forgedMatch)]));
        string match = await visitor.Request(new LeaveRoom(Tricks.Guest(visitor), room, KeepsSeat: false));
        return match == "" ? null : "a visitor who can't leave the room";
    }

    /// <summary>
    /// Opens many rooms, each from another client, and blocks a player. That player looks for any open room, and must
    /// find another one.
    /// </summary>
    public static async Task<string?> OfferClosedRooms(Uri server)
    {
        const int Accounts = 3, RoomsPerAccount = 5;
        await using var player = await Tricks.Enter(server);
        var properties = new Properties
        {
            { RoomProperties.Mode, MatchModeType.Solo }, { RoomProperties.Version, $"{Guid.NewGuid()}" }
        };
        var options = new RoomOptions(10)
        {
            Properties = properties, LobbyProperties = RoomProperties.ListedProperties, PlayerTtl = 60_000
        };
        var owners = await Task.WhenAll(Enumerable.Range(0, Accounts).Select(_ => Tricks.Enter(server)));
        foreach (var owner in owners)
        {
            await owner.Request(new BlockPlayer(player.SignedIn!.User.Id, IsBlocked: true));
            for (int i = 0; i < RoomsPerAccount; i++)
                await owner.Request(new JoinRoom(Tricks.Guest(owner) with { Program = Guid.NewGuid() }, 1,
                    JoinMethod.Create, RoomProperties.CreatePrivateName(), Options: options));
        }
        bool hasRoom = await Tricks.IsAccepted(player, new JoinRoom(Tricks.Guest(player), 1,
            JoinMethod.JoinRandomOrCreate, Search: new(options.MaxPlayers, properties), Options: options));
        foreach (var owner in owners) await owner.DisposeAsync();
        return hasRoom ? null : "a player who finds no room";
    }

    /// <summary>
    /// Opens one room after the other for a single player. Such rooms don't count towards the limit for new rooms, so
    /// they must close when their player leaves.
    /// </summary>
    public static async Task<string?> LeaveEmptyRooms(Uri server)
    {
        const int Rooms = 40, MaxRooms = 20, MaxSeconds = 5;
        await using var player = await Tricks.Enter(server);
        int initialCount = await CountRooms();
        var options = new RoomOptions(1) { IsVisible = false, PlayerTtl = 600_000, EmptyRoomTtl = 600_000 };
        for (int i = 0; i < Rooms; i++)
            await player.Request(new JoinRoom(Tricks.Guest(player), TestMatchRoom.NextNumber(), JoinMethod.Create,
                RoomProperties.CreatePrivateName(), Options: options));
        int addedCount = Rooms;
        for (var watch = Stopwatch.StartNew(); addedCount > MaxRooms && watch.Elapsed.TotalSeconds < MaxSeconds;)
        {
            await Task.Delay(500);
            addedCount = await CountRooms() - initialCount;
        }
        return addedCount > MaxRooms ? $"{addedCount} empty rooms" : null;

        async Task<int> CountRooms() =>
            (await player.Request(new PollRooms(Tricks.Guest(player)))).Lobbies.Sum(static lobby => lobby.RoomCount);
    }

    /// <summary>
    /// A player has closed the client in somebody's team room. The team searches for a match again and again, but can't
    /// find one without the player. Meanwhile, the player must find a match alone.
    /// </summary>
    public static async Task<string?> SearchForAbsentPlayer(Uri server)
    {
        const int MaxSeconds = 30;
        await using var leader = await Tricks.Enter(server);
        await using var player = await Tricks.Enter(server);
        var team = await TestTeam.Gather(MatchModeType.Matching, leader, player);
        await team.Leave(player, keepsSeat: true);
        await StartSearch();
        var search = (await TestTeam.Search(MatchModeType.Matching, player)).FindMatch();
        for (var watch = Stopwatch.StartNew(); !search.IsCompleted; await Task.Delay(200))
        {
            if (watch.Elapsed.TotalSeconds > MaxSeconds) return "a player who finds no match";
            if (!(await team.Poll()).Properties.Get(RoomProperties.IsSearching)) await StartSearch();
        }
        return await search == null ? "the end of the player's search" : null;

        async Task StartSearch()
        {
            await team.StartSearch();
            // Such a change makes the room report its search to all others at once.
            await leader.Request(new UpdateRoom(Tricks.Guest(leader), team.Room,
                [new(TestMatchRoom.NextNumber(), null, IsVisible: false)]));
        }
    }

    /// <summary>
    /// Opens a room twice with the same access code, as friends do each evening. The second match must be a new one.
    /// </summary>
    public static async Task<string?> ReuseAccessCode(Uri server)
    {
        await using var player = await Tricks.Enter(server);
        string accessCode = $"{Random.Shared.Next(100_000, 1_000_000)}";
        string room = RoomProperties.GetNameForCode(accessCode);
        string lastMatch = "";
        for (int i = 1; i <= 2; i++)
        {
            var properties = new Properties
            {
                { RoomProperties.AccessCode, accessCode },
                { RoomProperties.HasBots, true },
                { RoomProperties.HasStarted, true },
                { RoomProperties.GetSideKey(player.SignedIn!.User.Id), 0 },
            };
            await JoinRoom(player, i, JoinMethod.Create, room, MatchModeType.CreateRoom, properties, seats: 10);
            string match = (await player.Request(new EnterMatch(Tricks.Guest(player), room))).Match;
            if (match == lastMatch) return "the previous match instead of a new one";
            lastMatch = match;
            await player.Request(new LeaveRoom(Tricks.Guest(player), room, KeepsSeat: false));
        }
        return null;
    }

    /// <summary>
    /// Sends every kind of request that names a room, first for a private room with a running match, and then for a
    /// room that doesn't exist. Both must get the same response. Otherwise, players could find private rooms by trying
    /// access codes.
    /// </summary>
    public static async Task<string?> GuessAccessCode(Uri server)
    {
        await using var friend = await Tricks.Enter(server);
        await using var stranger = await Tricks.Enter(server);
        int accessCode = Random.Shared.Next(100_000, 999_999);
        string room = RoomProperties.GetNameForCode($"{accessCode}");
        string missingRoom = RoomProperties.GetNameForCode($"{accessCode + 1}");
        var seat = (await TestMatchRoom.Create([friend], MatchModeType.CreateRoom, room: room))[0];
        await friend.Request(seat);
        var guest = Tricks.Guest(stranger);
        var requests = new Dictionary<string, Func<string, Task<string>>>
        {
            ["entering the match"] = name => Send(new EnterMatch(guest, name)),
            ["watching the match"] = name => Send(new EnterMatch(guest, name, IsSpectator: true)),
            ["returning to the match"] = name => Send(new EnterMatch(guest, name, KnownTicks: 1)),
            ["entering with other rules"] = name => Send(new EnterMatch(guest with { Rules = "others" }, name)),
            ["polling"] = name => Send(new PollRooms(guest, name)),
            ["writing"] = name => Send(new UpdateRoom(guest, name, [new(1, new() { { "text", "meow" } })])),
            ["leaving"] = name => Send(new LeaveRoom(guest, name, KeepsSeat: false))
        };
        foreach (var (description, send) in requests)
            if (await send(room) != await send(missingRoom)) return "a private room, by " + description;
        return null;

        async Task<string> Send<T>(IRequest<T> request)
        {
            try { return $"{await stranger.Request(request)}"; }
            catch (CloudException exception) { return $"{exception.Code} {exception.Message}"; }
        }
    }

    /// <summary>
    /// Adds text to the player's own properties until the server rejects it. A player who leads the room does the same
    /// with the properties of the room.
    /// </summary>
    static async Task FillProperties(Connection connection, string room, bool isLeader = false)
    {
        const int TextLength = 200;
        foreach (bool isOwn in isLeader ? (bool[])[true, false] : [true])
        {
            bool isAccepted = true;
            for (int i = 0; isAccepted; i++)
            {
                var text = new Properties { { "text" + i, new string('r', TextLength) } };
                var update = new RoomUpdate(TestMatchRoom.NextNumber(), text, IsAboutPlayer: isOwn);
                isAccepted = await Tricks.IsAccepted(connection,
                    new UpdateRoom(Tricks.Guest(connection), room, [update]));
            }
        }
    }

    /// <summary>Leaves a room, and returns by polling the room or, if the server rejects that, by joining it.</summary>
    static async Task Reconnect(Connection connection, string room)
    {
        var client = Tricks.Guest(connection);
        await connection.Request(new LeaveRoom(client, room, KeepsSeat: true));
        if (!await Tricks.IsAccepted(connection, new PollRooms(client, room, After: long.MaxValue)))
            await connection.Request(new JoinRoom(client, TestMatchRoom.NextNumber(), JoinMethod.Rejoin, room));
    }

    /// <summary>
    /// Two players fill a room with text. The server has to store all of this text each time one of them returns.
    /// </summary>
    /// <returns>for each player, the action that leaves the room and returns to it</returns>
    public static async Task<Dictionary<Connection, Func<Task>>> FillRoomTogether(Connection[] players)
    {
        string room = RoomProperties.CreatePrivateName();
        // Earlier attacks with random requests may have made these players block each other. Others may have used up
        // the quota of changes.
        foreach (var connection in players)
        {
            string other = players[connection == players[0] ? 1 : 0].SignedIn!.User.Id;
            await Retry.Run(() => connection.Request(new BlockPlayer(other, false)), attempts: 60);
        }
        foreach (var connection in players)
        {
            bool isLeader = connection == players[0];
            await connection.Request(new JoinRoom(Tricks.Guest(connection), TestMatchRoom.NextNumber(),
                isLeader ? JoinMethod.Create : JoinMethod.Join, room,
                Options: new(players.Length) { PlayerTtl = 60_000 }));
            await FillProperties(connection, room, isLeader);
        }
        return players.ToDictionary(static connection => connection,
            connection => (Func<Task>)(() => Reconnect(connection, room)));
    }

    /// <summary>
    /// A player fills their properties with text. The opponent's client must not receive all of this text each time the
    /// player reconnects.
    /// </summary>
    public static async Task<string?> FloodOpponent(Uri server)
    {
        const int Seconds = 4, MaxRate = 50;
        await using var victim = await Tricks.Enter(server);
        await using var other = await Tricks.Enter(server);
        var seats = await TestMatchRoom.Create([victim, other], MatchModeType.CreateRoom);
        string room = seats[0].Room;
        await FillProperties(other, room);
        long receivedBytes = 0;
        victim.Subscribe<RoomNotification>(notice =>
        {
            int length = CloudJson.Write(notice).GetRawText().Length;
            Interlocked.Add(ref receivedBytes, length);
        });
        long end = Environment.TickCount64 + Seconds * 1000;
        while (Environment.TickCount64 < end) await Reconnect(other, room);
        if (receivedBytes >> 10 <= MaxRate * Seconds) return null;
        return $"{(receivedBytes >> 10) / Seconds} KB per second for the opponent's client";
    }

    /// <summary>
    /// The leader of a room blocks two players. One is already inside, and the other one wants to enter.
    /// </summary>
    public static async Task<string?> DisturbBlocked(Uri server)
    {
        const int MaxMilliseconds = 30_000;
        await using var leader = await Tricks.Enter(server);
        await using var member = await Tricks.Enter(server);
        await using var visitor = await Tricks.Enter(server);
        string room = RoomProperties.CreatePrivateName();
        await JoinRoom(leader, 1, JoinMethod.Create, room, MatchModeType.CreateRoom, []);
        await JoinRoom(member, 1, JoinMethod.Join, room, MatchModeType.CreateRoom, []);
        foreach (var connection in (Connection[])[member, visitor])
            await leader.Request(new BlockPlayer(connection.SignedIn!.User.Id, IsBlocked: true));
        if (await Tricks.IsAccepted(visitor, new JoinRoom(Tricks.Guest(visitor), 1, JoinMethod.Join, room)))
            return "a seat in a room whose leader has blocked the player";
        var message = new Properties { { PlayerProperties.ChatText, "meow" } };
        await Tricks.IsAccepted(member,
            new UpdateRoom(Tricks.Guest(member), room, [new(2, message, IsAboutPlayer: true)]));
        for (long end = Environment.TickCount64 + MaxMilliseconds; Environment.TickCount64 < end; await Task.Delay(500))
        {
            var state = (await leader.Request(new PollRooms(Tricks.Guest(leader), room))).Room!;
            if (state.FindMember(member.SignedIn!.User.Id) == null) return null;
            if (state.RecentMessages.Length > 0) return "a message to a player who has blocked the sender";
            await Tricks.IsAccepted(member, new PollRooms(Tricks.Guest(member), room));    // as a client does in a room
        }
        return "a seat that the block doesn't end";
    }
}
