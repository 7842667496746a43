using System.Diagnostics;
using System.Net;
using Velmora.Sim;

namespace Velmora.Tools;

/// <summary>
/// Tricks of players with a modified client against others. Each takes a few requests, and returns what was gained, or
/// null if there was no gain, as it should be. The tests of the server use these tricks, too.
/// </summary>
static class Tricks
{
    public static readonly Dictionary<string, Func<Uri, Task<string?>>> All = new()
    {
        ["a server that forwards a player's sign-in"] = ForwardSignIn,
        ["a player record that is too long for a tick"] = SendTooLongRecord,
        ["a stranger in a private room of friends"] = EnterUninvited,
        ["a guest who changes the owner's room"] = ChangeOwnersRoom,
        ["rooms that hide the others in the list"] = HideRooms,
        ["a search with rules that nobody else has"] = SearchWithOwnRules,
        ["private data of other players"] = ReadPrivateRows,
        ["lists of what all players have"] = ListAllPlayers,
        ["a match, confirmed for the other players"] = MatchTricks.ConfirmForOthers,
        ["a match that one player never confirms"] = MatchTricks.NeverConfirm,
        ["the pot of a match that ends at once"] = MatchTricks.SurrenderAtOnce,
        ["signals in a match without end"] = MatchTricks.FloodSignals,
        ["five players who report the same player"] = MatchTricks.ReportTogether,
        ["match data for a forged address"] = MatchTricks.RedirectMatchData,
        ["many spectator connections of one player"] = MatchTricks.OpenManySpectators,
        ["a ranked search of six friends"] = static server => SearchTogether(server, MatchModeType.Qualifying, 3),
        ["a ladder search of three friends"] = static server => SearchTogether(server, MatchModeType.LadderMatching, 1),
        ["a room entry that fills the list"] = FillList,
        ["a room under another player's name"] = CreateRoomAsAnother,
        ["a player who leaves as a match begins, and searches again"] = RoomTricks.LeaveAtMatchStart,
        ["a room of friends, opened by a stranger"] = RoomTricks.CreateFriendsRoom,
        ["a room whose owner keeps visitors in it"] = RoomTricks.LockInVisitor,
        ["open rooms that refuse a player"] = RoomTricks.OfferClosedRooms,
        ["empty rooms without end"] = RoomTricks.LeaveEmptyRooms,
        ["a search for a player who has left the team"] = RoomTricks.SearchForAbsentPlayer,
        ["a private room, used again with the same access code"] = RoomTricks.ReuseAccessCode,
        ["a private room, found by trying access codes"] = RoomTricks.GuessAccessCode,
        ["an opponent with much text who reconnects without end"] = RoomTricks.FloodOpponent,
        ["a name that looks like another player's"] = TakeLookalikeName,
        ["a blocked player in the room"] = RoomTricks.DisturbBlocked,
        ["friend requests from a hundred strangers"] = FriendTricks.FloodFriendRequests,
        ["a blocked player who looks for the blocker"] = FriendTricks.FindBlocker,
        ["new accounts without end from a new player's IP address"] = FloodNewAccounts
    };

    public static async Task<Connection> Enter(Uri server)
    {
        var player = new Connection(server) { RequestTimeout = TimeSpan.FromMinutes(1) };
        using var key = DeviceKey.Create();
        await player.SignIn(key, isNew: true);
        return player;
    }

    /// <summary>Returns the identity with which a player enters rooms.</summary>
    /// <param name="rules">fingerprint of the rules that the client claims to have</param>
    public static RoomClientIdentity Guest(Connection player, string rules = "") => new("eu", rules, player.Id, 1);

    public static async Task<bool> IsAccepted<T>(Connection connection, IRequest<T> request)
    {
        try
        {
            await connection.Request(request);
            return true;
        }
        catch (CloudException) { return false; }
    }

    /// <summary>
    /// A player's device signs a challenge for a friend's server, which uses the signature to sign in elsewhere.
    /// </summary>
    static async Task<string?> ForwardSignIn(Uri server)
    {
        using var key = DeviceKey.Create();
        await using (var home = new Connection(server) { RequestTimeout = TimeSpan.FromMinutes(1) })
            await home.SignIn(key, isNew: true);
        var friendsServer = new Uri("http://192.0.2.7:27015");
        using var connection = await RawConnection.Open(server, friendsServer.Authority);
        string challenge = CloudJson.Read<string>((await connection.Request(new GetChallenge())).Result);
        var signInRequest = new SignInWithKey(key.PublicKey, key.Sign(challenge, friendsServer), IsNew: false);
        return (await connection.Request(signInRequest)).Code == 0 ? "the player's account" : null;
    }

    /// <summary>
    /// Creates accounts until the IP address has used up its quota, and keeps trying. A new player at the same address
    /// must be able to create an account soon.
    /// </summary>
    static async Task<string?> FloodNewAccounts(Uri server)
    {
        const int Connections = 5;
        var ipAddress = new IPAddress([10, 255, 0, 2]);
        var isFull = new TaskCompletionSource();
        bool isOver = false;
        var attackers = Enumerable.Range(0, Connections).Select(async _ =>
        {
            await using var connection = new Connection(server) { ForwardedFor = ipAddress };
            while (!isOver)
                if (!await TryCreateAccount(connection)) isFull.TrySetResult();
        }).ToArray();
        await isFull.Task;
        var timeout = TimeSpan.FromMinutes(1);
        await using var newcomer = new Connection(server) { ForwardedFor = ipAddress, RequestTimeout = timeout };
        var watch = Stopwatch.StartNew();
        bool isSignedIn = await TryCreateAccount(newcomer);
        while (!isSignedIn && watch.Elapsed < TimeSpan.FromSeconds(30))
        {
            await Task.Delay(1000);
            isSignedIn = await TryCreateAccount(newcomer);
        }
        isOver = true;
        await Task.WhenAll(attackers);
        return isSignedIn ? null : $"{watch.Elapsed.TotalSeconds:0} s of waiting for the new player";

        static async Task<bool> TryCreateAccount(Connection connection)
        {
            using var key = DeviceKey.Create();
            try { return await connection.SignIn(key, isNew: true) != null; }
            catch (CloudException) { return false; }
        }
    }

    static async Task<string?> SendTooLongRecord(Uri server)
    {
        const int TextLength = 20_000;
        await using var liar = await Enter(server);
        await using var victim = await Enter(server);
        await liar.Request(new LoadPlayer());
        var fields = new Fields { ["userAvatar"] = new string('x', TextLength) };
        if (await IsAccepted(liar, new SaveSettings(Account.Class, fields)))
            return "a row that is too long for a match";
        var seats = await TestMatchRoom.Create([liar, victim], MatchModeType.Matching);
        using var liarLink = await NetworkLink.Enter(liar, seats[0], new MatchRules());
        using var victimLink = await NetworkLink.Enter(victim, seats[1], new MatchRules());
        var tick = new Engine.TickInput();
        for (int i = 0; i < 2; i++)
        {
            int tickCount = victimLink.Log.Count;
            await Wait.Until(() =>
            {
                foreach (var link in (NetworkLink[])[liarLink, victimLink])
                {
                    link.Update(.004);
                    while (link.Receive(tick)) { }
                    link.Flush();
                }
                return victimLink.Log.Count >= tickCount + 120;
            }, description: "the match continues for the others");
            liarLink.SendRecord(liarLink.Ticket.Slot, new PlayerChoice { HeroIndex = i });
        }
        return null;
    }

    static RoomOptions TeamOptions => TestTeam.Options(MatchModeType.Matching);

    static async Task<string?> EnterUninvited(Uri server)
    {
        await using var leader = await Enter(server);
        await using var friend = await Enter(server);
        await using var stranger = await Enter(server);
        string room = Guid.NewGuid().ToString();
        await leader.Request(new JoinRoom(Guest(leader), 1, JoinMethod.JoinOrCreate, room, Options: TeamOptions));
        if (await IsAccepted(stranger, new JoinRoom(Guest(stranger), 1, JoinMethod.JoinOrCreate, room,
            Options: TeamOptions))) return "a seat among them";
        await leader.Request(new UpdateRoom(Guest(leader), room,
            [new(2, new() { { RoomProperties.InvitedPlayers, [friend.SignedIn!.User.Id] } })]));
        await friend.Request(new JoinRoom(Guest(friend), 1, JoinMethod.Join, room));
        var forgedProperties = new Properties
        {
            { RoomProperties.IsSearching, true },
            { RoomProperties.HasStarted, true },
            { RoomProperties.KickedPlayers, [leader.SignedIn!.User.Id] },
        };
        await friend.Request(new UpdateRoom(Guest(friend), room, [new(2, forgedProperties)]));
        var properties = (await leader.Request(new JoinRoom(Guest(leader), 0, JoinMethod.Join, room))).Properties;
        return forgedProperties.Any(property => properties[property.Key] != null
            && !Equals(properties[property.Key], false))
            ? "control over a room as an invited guest" : null;
    }

    static async Task<string?> ChangeOwnersRoom(Uri server)
    {
        await using var owner = await Enter(server);
        await using var guest = await Enter(server);
        string room = Guid.NewGuid().ToString();
        var properties = new Properties
        {
            { RoomProperties.Mode, MatchModeType.CreateRoom },
            { RoomProperties.Title, "cats" },
            { RoomProperties.AccessCode, "0" },
            { RoomProperties.HasStarted, false },
        };
        var options = new RoomOptions(10) { Properties = properties,
            LobbyProperties = RoomProperties.ListedProperties };
        var before = await owner.Request(new JoinRoom(Guest(owner), 1, JoinMethod.Create, room, Options: options));
        await guest.Request(new JoinRoom(Guest(guest), 1, JoinMethod.Join, room));
        await guest.Request(new UpdateRoom(Guest(guest), room,
        [
            new(2, new() { { RoomProperties.Title, "mine" }, { RoomProperties.HasStarted, true },
                { RoomProperties.StartTime, 1L } }),
            new(3, new() { { RoomProperties.AccessCode, "123456" } }),
            new(4, null, IsVisible: false),
            new(5, new() { { PlayerProperties.Side, 2 } }, IsAboutPlayer: true)
        ]));
        var after = await owner.Request(new JoinRoom(Guest(owner), 0, JoinMethod.Join, room));
        bool isUnchanged = after.IsVisible && after.Properties.ContentEquals(before.Properties)
            && after.Players[0].Properties.Count == 0;
        return isUnchanged ? null : "control over another's room";
    }

    static async Task<string?> HideRooms(Uri server)
    {
        await using var victim = await Enter(server);
        await using var attacker = await Enter(server);
        var roomOptions = new RoomOptions(10)
        {
            Properties = new() { { RoomProperties.Title, "hides" } },
            LobbyProperties = [RoomProperties.Title.Name],
            PlayerTtl = 600_000,
            EmptyRoomTtl = 600_000,
        };
        int count = 0;
        JoinRoom CreateRequest() => new(Guest(attacker), count + 1, JoinMethod.Create, Guid.NewGuid().ToString(),
            Options: roomOptions);
        while (count < 100 && await IsAccepted(attacker, CreateRequest())) count++;
        string room = Guid.NewGuid().ToString();
        await victim.Request(new JoinRoom(Guest(victim), 1, JoinMethod.Create, room, Options: new(10)));
        RoomEntry[] list = [];
        await Wait.Until(async () =>
        {
            list = (await victim.Request(new PollRooms(Guest(victim), List: 0))).Rooms!;
            return list.Any(entry => entry.Name == room);
        }, () => $"{list.Length} entries", "the list has the room of an honest player");
        int roomCount =
            list.Count(entry => entry.Properties.Get(RoomProperties.Title) == attacker.SignedIn!.User.Nickname);
        if (count == 100) return "a hundred rooms for one player";
        return roomCount > 1 ? $"{roomCount} of {list.Length} entries in the list" : null;
    }

    /// <summary>
    /// Six friends search together. They would only find each other, and could agree on who wins. On the ladder,
    /// everybody plays alone, so friends on one side would beat strangers.
    /// </summary>
    /// <param name="teamSize">how many friends may search together</param>
    static async Task<string?> SearchTogether(Uri server, MatchModeType mode, int teamSize)
    {
        const int Friends = 6;
        var friends = await Task.WhenAll(Enumerable.Range(0, Friends).Select(_ => Enter(server)));
        string[] ids = [.. friends.Select(static connection => connection.SignedIn!.User.Id)];
        string room = Guid.NewGuid().ToString();
        var options = new RoomOptions(Friends)
        {
            IsVisible = false,
            Properties = new()
            {
                { RoomProperties.RoomType, RoomProperties.TeamRoomType },
                { RoomProperties.Mode, mode },
                { RoomProperties.InvitedPlayers, ids },
            },
        };
        int acceptedCount = 0;
        foreach (var connection in friends)
        {
            var entry = new JoinRoom(Guest(connection), 1, JoinMethod.JoinOrCreate, room, Options: options);
            if (await IsAccepted(connection, entry)) acceptedCount++;
        }
        foreach (var connection in friends) await connection.DisposeAsync();
        return acceptedCount > teamSize ? $"a search of {acceptedCount} friends" : null;
    }

    /// <summary>Puts a long entry into the room list, which all players have to load.</summary>
    static async Task<string?> FillList(Uri server)
    {
        const int TextLength = 2000;
        await using var connection = await Enter(server);
        var properties = new Properties { { RoomProperties.Version, new string('t', TextLength) } };
        var client = Guest(connection);
        var room = Guid.NewGuid().ToString();
        var listed = new RoomOptions(10) { Properties = properties, LobbyProperties = RoomProperties.ListedProperties };
        var opening = new JoinRoom(client, 1, JoinMethod.Create, Guid.NewGuid().ToString(), Options: listed);
        if (await IsAccepted(connection, opening)) return "a long entry in the list";
        await connection.Request(new JoinRoom(client, 2, JoinMethod.Create, room,
            Options: new(10) { LobbyProperties = RoomProperties.ListedProperties }));
        return await IsAccepted(connection, new UpdateRoom(client, room, [new(3, properties)]))
            ? "a long entry in the list, added to an open room" : null;
    }

    /// <summary>
    /// Uses another player's name as the title of a room, and then an insult. Friends of that
    /// player would enter, and everybody would read the insult in the list.
    /// </summary>
    static async Task<string?> CreateRoomAsAnother(Uri server)
    {
        const string Insult = "everybody is a rat";
        await using var liar = await Enter(server);
        await using var other = await Enter(server);
        string room = Guid.NewGuid().ToString();
        var title = new Properties { { RoomProperties.Title, other.SignedIn!.User.Nickname } };
        await liar.Request(new JoinRoom(Guest(liar), 1, JoinMethod.Create, room,
            Options: new(10) { Properties = title, LobbyProperties = RoomProperties.ListedProperties }));
        await liar.Request(new UpdateRoom(Guest(liar), room, [new(2, new() { { RoomProperties.Title, Insult } })]));
        var roomState = await other.Request(new JoinRoom(Guest(other), 1, JoinMethod.Join, room));
        string shownTitle = roomState.Properties.Get(RoomProperties.Title);
        return shownTitle != liar.SignedIn!.User.Nickname ? "a room with the title " + shownTitle : null;
    }

    /// <summary>Takes a name that looks like another player's name, to deceive that player's friends.</summary>
    static async Task<string?> TakeLookalikeName(Uri server)
    {
        await using var other = await Enter(server);
        await using var liar = await Enter(server);
        foreach (var connection in (Connection[])[other, liar]) await connection.Request(new LoadPlayer());
        string name = "Tiger" + other.SignedIn!.User.ShortId;
        await other.Request(new Rename(name, 0));
        var lookalikes = "\uFE0F\uFE00\u034F\u17B4\u17B5\uFFFC".Select(letter => name + letter);
        foreach (string lookalike in (string[])[name.ToLowerInvariant(), .. lookalikes])
            if (await IsAccepted(liar, new Rename(lookalike, 0))) return $"the name \"{lookalike}\" beside \"{name}\"";
        return null;
    }

    static async Task<string?> SearchWithOwnRules(Uri server)
    {
        await using var player = await Enter(server);
        var search = new JoinRoom(Guest(player, rules: "unknown"), 1, JoinMethod.Create,
            RoomProperties.CreatePrivateName(),
            Options: TeamOptions);
        return await IsAccepted(player, search) ? "a search among players with the same rules" : null;
    }

    static async Task<string?> ReadPrivateRows(Uri server)
    {
        await using var other = await Enter(server);
        await using var attacker = await Enter(server);
        string id = other.SignedIn!.User.Id;
        var rows = (await other.Request(new LoadPlayer())).Own;
        await other.Request(new SetPresence(true, new() { ["inviteable"] = "room/friend/0" }));
        if ((await attacker.Request(new FindPlayers(Id: id)))[0].RichPresence is { Count: > 0 })
            return "the invitations of another player";
        string[] publicClasses = [PlayerRank.Class, Rules.Credit.Class, PrivacySettings.Class, Mute.Class];
        foreach (var row in rows.ExceptBy(publicClasses, static row => row.Class))
        {
            RowData?[] foundRows = [await Get(new GetRow(row.Class, row.Id)),
                .. await Get(new GetPlayersRows(row.Class, id)) ?? []];
            if (Array.Find(foundRows, static row => row != null) is { } visibleRow
                && (row.Class != Account.Class || visibleRow.Fields.ContainsKey(nameof(Account.coin))))
                return $"another player's {row.Class}";
        }
        return null;

        async Task<T?> Get<T>(IRequest<T> request)
        {
            try { return await attacker.Request(request); }
            catch (CloudException) { return default; }
        }
    }

    static async Task<string?> ListAllPlayers(Uri server)
    {
        await using var player = await Enter(server);
        foreach (string rowClass in (string[])[MatchHistoryDetails.Class, MatchHistoryEntry.Class, PlayerMail.Class])
            if (await IsAccepted(player, new GetPlayersRows(rowClass, GetPlayersRows.SharedByAll)))
                return $"a list of all rows of {rowClass}";
        return await IsAccepted(player, new ListTopRanks(int.MaxValue)) ? "the ranks of all players" : null;
    }
}
