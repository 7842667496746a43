/*
 * Plays the lobby of one real client against a test server, together with other people who exist
 * only as requests. The player acts through the client's own singletons, reached by Own, Menu and
 * Game; a Mate speaks to the server over his own connection and has no screen. Preparations build
 * on one another: Open shows the menu, Gather goes on to a team room, Call brings a friend there,
 * and Search takes both into the room of a search. Many scenes are entries of the dictionary
 * roads, which On_the_road plays one by one under their keys; the others are tests of their own.
 * Since answers take time, device.Until repeats a condition until it holds.
 */
using Velmora.Client.Heroes;
using Velmora.Client.Lobby;
using Velmora.Client.Match;
using Velmora.Client.Settings;
using Velmora.Client.Tests.Core;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Tests.Lobby;

/// <summary>The lobby at a server, from room to room: over broken lines, with second presses and late answers.</summary>
[Trait("Needs", "server")]
public sealed class RoomRoadTests
{
    /// <summary>Bots wait longest for who has played so much.</summary>
    const int Countless = 1_000_000, HighestRank = 26;

    static UserManager Own => UserManager.Instance;
    /// <summary>
    /// Read anew at each use, because the menu comes and goes with its scene: Instance is null
    /// while another scene is shown, and a new MainMenu brings a new one. Don't keep it in a local
    /// across device.Show.
    /// </summary>
    static MenuManager Menu => MenuManager.Instance!;
    static GameLobby Game => GameLobby.Instance;
    /// <summary>
    /// Null without a room and also while the line is broken, even if the client means to return.
    /// Conditions such as Room != home therefore need Room != null beside them.
    /// </summary>
    static string? Room => Game.Guide.Room?.Name;

    /// <summary>Home, for somebody who may meet others.</summary>
    static async Task Open(Device device, int level = MatchLevel.Highest, int played = Countless)
    {
        Own.isCompletedNoviceGuidance = true;
        // Rank and experience are stored before the menu is shown, so that it starts with them.
        // With the default of a million matches the player counts as experienced; tests about
        // newcomers pass played: 0.
        await device.Have((PlayerRank rank) => rank.level = HighestRank);
        await device.Have(Battles.Class, Experience(level, played));
        device.Show(new MainMenu());
        LineBand.ShowIn(device.Screen.App);
    }

    /// <summary>
    /// The same record serves the player, through device.Have, and everybody else, through
    /// Server.Give.
    /// </summary>
    static Fields Experience(int level, int played) => new() { ["matchData"] = new Dictionary<string, int> { ["totalField"] = played, ["level"] = level } };

    /// <summary>Somebody else, without a lobby of his own.</summary>
    sealed class Mate(Connection road, User user)
    {
        /// <summary>
        /// The time between two questions of Stay.
        /// </summary>
        static readonly TimeSpan pause = TimeSpan.FromSeconds(1);

        /// <summary>His game says one thing after the other.</summary>
        readonly SemaphoreSlim turn = new(1);
        /// <summary>
        /// run counts his stays and goes up with each Leave, so that the server can tell a new
        /// visit from the old one. asked numbers his requests: each search and each written change
        /// takes the next number.
        /// </summary>
        int run = 1, asked;
        /// <summary>
        /// The number of the room's last change when he entered. Hear doesn't move it forward, so
        /// each call returns everything since his arrival, and a condition can be tested repeatedly
        /// without missing a change.
        /// </summary>
        long heard;
        /// <summary>
        /// The room he is in, or null after Leave. Stay compares it with its own room to learn when
        /// to stop.
        /// </summary>
        string? here;

        public string Id => user.Id;
        /// <summary>
        /// His number in the room, as the server gave it on entering; Write needs it to address his
        /// own properties.
        /// </summary>
        public int Place { get; private set; }

        /// <summary>
        /// Signs somebody in and gives him his experience directly on the server, as he has no
        /// client that could play matches or report them.
        /// </summary>
        public static async Task<Mate> Come(Device device, int played = Countless)
        {
            var (road, user) = await device.Server.Enter();
            await road.Ask(new ComeIn());
            await device.Server.Give(user.Id, "BattleData", Experience(MatchLevel.Highest, played));
            return new(road, user);
        }

        /// <summary>His region is another one: that parts nobody.</summary>
        RoomGuest Guest => new("sa", GameData.Content.Fingerprint, road.Id, run);

        /// <summary>
        /// Asks for a room and, if the server agrees, remembers his place, the change from which he
        /// listens, and the name. A refusal comes out as a CloudException and leaves these three as
        /// they were; the turn is released either way.
        /// </summary>
        public async Task<RoomState> Enter(Seeking how, string? name, RoomOptions? options = null, MatchSearch? match = null)
        {
            await turn.WaitAsync();
            try
            {
                var room = await road.Ask(new SeekRoom(Guest, ++asked, how, name, null, options, match));
                (Place, heard, here) = (room.You, room.Number, room.Name);
                // Not awaited, because Stay lasts as long as he is in the room. It can't block
                // this method: it pauses first and then waits for the turn, which is free once
                // Enter returns.
                _ = Task.Run(() => Stay(room.Name));
                return room;
            }
            finally { turn.Release(); }
        }

        /// <summary>Every game asks now and then what is new in its room: whose doesn't has gone, however slow the machine is.</summary>
        async Task Stay(string room)
        {
            while (true)
            {
                // The pause comes before the turn is taken, so his other requests can go through
                // in the meantime.
                await Task.Delay(pause);
                await turn.WaitAsync();
                // A refusal that may pass is swallowed and asked again after the next pause;
                // another refusal or a cancellation ends the loop. The turn is given back in each
                // case, also on the return inside.
                try
                {
                    // Checked while holding the turn, since Enter and Leave change here under it.
                    // Without this check he would go on asking about a room that he has left.
                    if (here != room) return;
                    await Hear(room);
                }
                catch (CloudException refusal) when (refusal.MayPass) { }
                catch (Exception end) when (end is CloudException or OperationCanceledException) { return; }
                finally { turn.Release(); }
            }
        }

        /// <summary>
        /// Really enters when he is let in, so a true result also means that he has a place. Only
        /// GameClosed counts as "not yet"; any other refusal passes through and fails the test
        /// instead of being retried.
        /// </summary>
        public async Task<bool> IsLetInto(string room)
        {
            try { return await Enter(Seeking.Join, room) != null; }
            catch (CloudException early) when (early.Code == (int)JoinFailure.GameClosed) { return false; }
        }

        /// <summary>
        /// Number 0 addresses the room's own properties, and his Place those that belong to him.
        /// </summary>
        public Task Write(string room, Properties changes, bool ofHimself = false) => WriteOf(ofHimself ? Place : 0, room, changes);
        /// <summary>
        /// Takes any player's number, so a test can also let a master write into somebody else's
        /// properties.
        /// </summary>
        public Task WriteOf(int player, string room, Properties changes) => road.Ask(new WriteRoom(Guest, room, [new(++asked, player, changes)]));

        /// <summary>
        /// A friend names the team's room as home, which leads him to the search of his team; a
        /// stranger leaves it out.
        /// </summary>
        public Task<RoomState> Search(string home = "") => Enter(Seeking.Match, null, match: new((int)MatchModeType.Matching, home));

        /// <summary>
        /// The request must still carry the old run, so the number goes up only afterwards. Setting
        /// here to null in the same turn lets Stay end at its next look.
        /// </summary>
        public async Task Leave(string room, bool comesBack = false, bool goesHome = false)
        {
            await turn.WaitAsync();
            await road.Ask(new LeaveRoom(Guest, room, comesBack, goesHome));
            (run, here) = (run + 1, null);
            turn.Release();
        }

        /// <summary>
        /// Tests each written set by itself: a condition on two properties holds only if both were
        /// written together.
        /// </summary>
        public async Task<bool> HasHeard(string room, Func<Properties, bool> what) => (await Hear(room)).Any(what);

        /// <summary>All that was written there since he came.</summary>
        public async Task<IEnumerable<Properties>> Hear(string room) =>
            (await road.Ask(new HearRooms(Guest, room, heard))).Changes.OfType<PropertiesWritten>().Select(static change => change.Set);

        /// <summary>Who has a place in his room: the answer to an old question is what holds now.</summary>
        public async Task<string[]> See(string room) =>
            [.. (await road.Ask(new SeekRoom(Guest, 0, Seeking.Join, room))).Players.Select(static player => player.UserId)];
    }

    /// <summary>Somebody whom the player has called into his team's room, and who has come.</summary>
    static async Task<Mate> Call(Device device, int played = Countless)
    {
        // Checks first that somebody who wasn't invited is refused, so that the later success can
        // only come from the invitation. The invitation takes a moment to reach the server, hence
        // the repeated attempts.
        var friend = await Mate.Come(device, played);
        var home = Game.Guide.Room!;
        Assert.Equal((int)JoinFailure.GameClosed, (await Assert.ThrowsAsync<CloudException>(() => friend.Enter(Seeking.Join, home.Name))).Code);
        home.SetProperties(new() { { InRoom.Invited, [friend.Id] } });
        await device.Until(() => friend.IsLetInto(home.Name));
        return friend;
    }

    /// <summary>In his team room, from where he may search.</summary>
    static async Task<string> Gather(Device device, int played = Countless)
    {
        await Open(device, played: played);
        Menu.PlayGame((int)MatchModeType.Matching);
        Menu.PlayGame((int)MatchModeType.Matching);                                     // a second press opens no second room
        // Returns only when the player has his seat and may start, so callers can begin a search
        // at once and rely on the room's name.
        await device.Until(static () => Menu.Team.CanStart && Menu.Team.Seats[0] != null);
        return Room!;
    }

    /// <summary>On his way into the open room of a stranger, whom it returns.</summary>
    static async Task<Mate> JoinSomebody(Device device)
    {
        // Returns as soon as the button is pressed. The player may not be in the room yet, so
        // callers wait for Room or for the teams to be filled.
        await Open(device);
        var host = await Mate.Come(device);
        var has = new Properties
            { { InRoom.Mode, MatchModeType.CreateRoom }, { InRoom.Channel, 0 }, { InRoom.Lock, "0" }, { InRoom.Version, MenuManager.matchVersion },
                { InRoom.HasBegun, false }, { InRoom.HasBots, true } };
        await host.Enter(Seeking.Create, "open", new(10) { Properties = has, LobbyProperties = InRoom.ShownInList });
        Menu.PlayGame((int)MatchModeType.CreateRoom);
        // Quick joining chooses from the list of rooms, so the lobby has to be reached first.
        await device.Until(static () => Menu.IsInLobby);
        Menu.OnQuicklyJoinRoomClick();
        return host;
    }

    /// <summary>With a friend in the room of a search: he has found it by asking like everybody.</summary>
    static async Task<(string Home, string Search, Mate Friend)> Search(Device device)
    {
        // The order matters: the friend must have his seat before the search begins, or the player
        // would set out without him. The friend then searches by himself with the team's room as
        // home, and the equal names prove that both were led to one place.
        string home = await Gather(device);
        var friend = await Call(device);
        await device.Until(() => Menu.Team.Seats.Any(seat => seat?.UserId == friend.Id));
        Menu.Team.OnStartMatching();
        // The second press must neither stop the search nor begin another one.
        Menu.Team.OnStartMatching();
        // Between leaving the team's room and entering that of the search, Room is null, so both
        // comparisons are needed.
        await device.Until(() => Menu.isMatching && Room != null && Room != home);
        Assert.Equal(Room, (await friend.Search(home)).Name);
        await device.Until(static () => Game.Guide.Room?.PlayerCount == 2);
        return (home, Room!, friend);
    }

    /// <summary>
    /// One of the ways to take the menu off the screen, used together with SeeAgain by the roads
    /// that go elsewhere.
    /// </summary>
    static void ChooseLanguage(App app) => app.Scenes.Load(new LoginScene());

    /// <summary>
    /// Shows a replay without a recorded match at hand: 900 ticks are closed one after the other
    /// without any input, and the log of that relay is what the scene plays.
    /// </summary>
    static void SeeAgain(App app)
    {
        var old = new Relay(new MatchRules());
        for (int tick = 0; tick < 900; tick++) old.Close();
        app.Scenes.Load(new GameScene(new ReplaySession(GameData.Content.NewMatch(GameData.Content.NewConfig()), old.Log)));
    }

    /// <summary>
    /// Searches all rows of messages for a part of the localized text, not just the newest one. A
    /// term such as "03:" is therefore enough to find a time whose seconds are still running.
    /// </summary>
    static bool Reads(string term) => Menu.MessagesUI!.Rows.Any(row => ((Widget)row).Text.Contains(MenuManager.Localization(term)));

    /// <summary>
    /// The key is both the sentence that names the test case and the way to find its function.
    /// Nothing runs while the dictionary is built, and each road gets a device of its own.
    /// </summary>
    static readonly Dictionary<string, Func<Device, Task>> roads = new()
    {
        ["who searches goes on in the same room when his line is back"] = async device =>
        {
            var (_, room, _) = await Search(device);
            foreach (var cause in new[] { DisconnectCause.ClientTimeout, DisconnectCause.ExceptionOnConnect })
            {
                UIMain.Client!.Disconnect(cause);
                // Waits until the break has taken effect. Otherwise the last wait could be
                // satisfied by the old state, before the client had lost anything.
                await device.Until(static () => Room == null);
                Assert.True(Menu is { isMatching: true, PopUp.IsShown: true });
                await device.Until(() => Room == room);
            }
        },
        ["a newcomer's first match begins at once, in the room of its search"] = async device =>
        {
            string home = await Gather(device, played: 0);
            Menu.Team.OnStartMatching();
            // Nobody else is searching, and yet the match begins: for somebody with no matches
            // played, the search room doesn't wait for people.
            await device.Until(static () => Game.State is LobbyState.Match);
            Assert.NotEqual(home, Room);
        },
        ["a newcomer is led to no strangers, whoever was there first, nor are his friends"] = async device =>
        {
            var stranger = await Mate.Come(device);
            string first = (await stranger.Search()).Name;
            // Two matches played still make a newcomer: he gets another room, although an
            // experienced stranger is already waiting in one that he could have joined.
            var newcomer = await Mate.Come(device, played: 2);
            Assert.NotEqual(first, (await newcomer.Search()).Name);
            await Gather(device);
            // Here the player himself is experienced and only his friend is new. That is enough to
            // keep both away from the stranger, and the friend still has to find the same room as
            // the player.
            var friend = await Call(device, played: 2);
            await device.Until(() => Menu.Team.Seats.Any(seat => seat?.UserId == friend.Id));
            string home = Room!;
            Menu.Team.OnStartMatching();
            await device.Until(() => Menu.isMatching && Room != null && Room != home);
            Assert.NotEqual(first, Room);
            Assert.Equal(Room, (await friend.Search(home)).Name);
        },
        ["friends read who can't search, and for how long, before a search begins"] = async device =>
        {
            await Gather(device);
            var friend = await Call(device);
            await device.Until(() => Menu.Team.Seats.Any(seat => seat?.UserId == friend.Id));
            // 239 seconds are 3 minutes and 59 seconds. The message shows "03:" until fewer than
            // 180 are left, so a slow run has 59 seconds to spare.
            await friend.Write(Room!, new() { { InPlayer.WaitsUntil, DateTimeUtil.GetSecondsTimestamp() + 239 } }, ofHimself: true);
            // The start must be pressed after the client has learned of the waiting time, because
            // the message is about what the client knows.
            await device.Until(() => Game.Guide.Room!.Player(friend.Id)!.Properties.Get(InPlayer.WaitsUntil) > 0);
            Menu.Team.OnStartMatching();
            await device.Until(static () => Reads("03:"));
            Assert.False(Menu.isMatching);
        },
        ["a server that starts anew ends no search"] = async device =>
        {
            string home = await Gather(device);
            Menu.Team.OnStartMatching();
            await device.Until(() => Menu.isMatching && Room != null && Room != home);
            await device.Server.Restart();
            // The break may be over before the test looks, so either sign will do: the client is
            // disconnected, or it is already in a room again. The next wait then demands the room.
            await device.Until(static () => UIMain.Client!.State == RoomClientState.Disconnected || Room != null);
            await device.Until(static () => Room != null);
            Assert.True(Menu is { isMatching: true, PopUp.IsShown: true });
        },
        ["a friend who stops the search ends it for both, and they meet in their room"] = async device =>
        {
            var (home, room, friend) = await Search(device);
            await friend.Leave(room);
            await device.Until(() => Room == home && !Menu.isMatching && Reads("不再匹配，搜索结束了"));
            Assert.False(Menu.Team.CanStart);                                           // the friend may still come
            // The mate never enters the team's room again in this scene, so the wait ends only
            // when the client no longer counts on him.
            await device.Until(static () => Menu.Team.CanStart);
        },
        ["who plays by other rules than the server reads that he has to update"] = async device =>
        {
            await Open(device);
            // The hook can refuse as well as delay: throwing here looks to the client like the
            // server's own refusal. It is limited to SeekRoom and set after Open, so everything
            // else goes through.
            device.Delay = asked => asked.Name == nameof(SeekRoom) ? throw new CloudException(Refused.Outdated, "here other rules hold") : Task.CompletedTask;
            Menu.AIMatchPlay();
            await device.Until(static () => Menu.IsAtHome && Reads(Reason.Outdated));
        },
        ["whom he has called he hears as any other once that friend has come or was silent for long"] = async device =>
        {
            var (road, user) = await device.Befriend();
            await road.Ask(new SetPresence(Online: true, Keys: new() { ["appVersion"] = MenuManager.matchVersion }));
            // Made from the befriended connection and not by Come, because the scene needs both a
            // friend who reads the player's presence and somebody who enters the room.
            var friend = new Mate(road, user);
            string room = await Gather(device);
            // Looks at the invitation from the friend's side: while it stands, the player's
            // presence carries the key of an invitation.
            async Task<bool> IsCalled() => (await road.Ask(new ListFriends(0, 1))).Single().RichPresence?.ContainsKey(Invitation.Key) == true;
            async Task Invite()
            {
                // Until repeats this until Invite agrees. The pattern comes first, so no
                // invitation is tried before the client knows the friend's presence.
                await device.Until(() => TapFriendsAPI.Instance.GetFriendInfo(user.Id) is { RichPresence: not null } known && Menu.Team.Invite(known));
                await device.Until(IsCalled);
            }

            await Invite();
            // Thirty-one seconds in steps of one: the friend stays silent, and the invitation has
            // to disappear by itself. The second invitation ends in the other way, by the friend's
            // coming.
            device.Screen.Run(31, 1);
            await device.Until(async () => !await IsCalled());
            await Invite();
            await device.Until(() => friend.IsLetInto(room));
            await device.Until(async () => !await IsCalled());
            await friend.Leave(room);
            // Now the friend invites in turn. His invitation must be shown, which proves that the
            // player's earlier call to him no longer stands in its way.
            await road.Ask(new SetPresence(true, new() { ["opType"] = Invitation.Key, [Invitation.Key] = $"theirs/{Own.ObjectId}/0" }));
            await device.Until(() => device.IsShown("invitation"));
        },
        ["a friend who goes home as the search begins ends it at once"] = async device =>
        {
            string home = await Gather(device);
            var friend = await Call(device);
            await device.Until(() => Menu.Team.Seats.Any(seat => seat?.UserId == friend.Id));
            // Holds back the client's request for a room, so that the friend surely leaves after
            // the search has begun and before it has found a place. LeaveRoom isn't held, so his
            // farewell gets through.
            var gone = new TaskCompletionSource();
            device.Delay = asked => asked.Name == nameof(SeekRoom) ? gone.Task : Task.CompletedTask;
            Menu.Team.OnStartMatching();
            await device.Until(static () => Menu.isMatching);
            await friend.Leave(home, goesHome: true);
            gone.SetResult();
            await device.Until(static () => Reads("有好友离开了，匹配已取消"));
            // The player has to be back in the team's room and able to start again, not merely out
            // of the search.
            await device.Until(() => Room == home && Menu.Team.CanStart);
        },
        ["who signs out says farewell: his friends don't search for him"] = async device =>
        {
            var (_, room, friend) = await Search(device);
            // Kept before signing out, since Own may no longer name this player when the condition
            // below is evaluated.
            string me = Own.ObjectId;
            await LoginManager.Instance!.Leave();
            await device.Until(() => friend.HasHeard(room, has => has.Get(InRoom.Stopped).Contains(me)));
        },
        ["what he says in his room without a line is heard once, and what he presses there is refused in words"] = async device =>
        {
            string room = await Gather(device);
            var friend = await Call(device);
            await device.Until(() => Menu.Team.Seats.Any(seat => seat?.UserId == friend.Id));
            Menu.Say("one");
            Menu.Say("two");
            // From here on the line is cut, but the client learns of it only through Disconnect.
            // "three" falls between the two, and "four" is said when the loss is already known.
            device.IsCutOff = true;
            Menu.Say("three");
            UIMain.Client!.Disconnect(DisconnectCause.ClientTimeout);
            await device.Until(() => device.IsShown("lineBand"));
            Menu.Say("four");
            Assert.Contains("four", Menu.RoomTalk[^1]);
            Menu.Team.OnStartMatching();
            await device.Until(static () => Reads(Reason.NoLine));
            device.IsCutOff = false;
            // Lines that are still unconfirmed end with the closing tag. Once none does, the part
            // after the last tag is the bare message.
            await device.Until(() => Room == room && !Menu.RoomTalk.Any(static line => line.EndsWith("</color>", StringComparison.Ordinal)));
            Assert.Equal(["one", "two", "three", "four"], Menu.RoomTalk.Select(static line => line.Split("</color>")[^1]));
            // The friend's record is built from the single writes, so a message that was sent
            // twice would appear twice here. Writes without a message are filtered out.
            Assert.Equal(["one", "two", "three", "four"],
                (await friend.Hear(room)).Select(static set => set.Get(InPlayer.Says)).Where(static said => said != ""));
        },
        ["whatever he presses in a room while his line breaks is told, or done as soon as it is back"] = async device =>
        {
            // Gathers what was pressed, for the comparison with the gallery's list at the end.
            // Whoever adds a button to the rooms has to press it here too.
            var pressed = new SortedSet<string>(StringComparer.Ordinal);
            var (road, friend) = await device.Befriend();
            await road.Ask(new SetPresence(Online: true, Keys: new() { ["appVersion"] = MenuManager.matchVersion }));
            var mate = await Mate.Come(device);
            string room = await Gather(device);
            // Puts somebody who isn't a friend among the people met recently, so that there is a
            // person to add after recentlyToggle has been tapped.
            Own.recentlyInfos.Add(new(new(mate.Id, "met", "", "", "", false), true, null));
            await Press("team", "inviteBtn", () => Game.Team.HasCalled(friend.Id));
            device.Tap("recentlyToggle");
            // The request waits in the outbox while the line is cut; after Press has restored it,
            // the outbox has to empty itself.
            await Press("team", "addFriendBtn", static () => Outbox.Instance.Waiting.Count == 1);
            await device.Until(static () => Outbox.Instance.Waiting.Count == 0);
            await Press("team", "startMatchingBnt", static () => !Menu.isMatching);
            await device.Until(static () =>
            {
                if (!Menu.isMatching) Menu.Team.OnStartMatching();                          // it had set out already, and was lost: he presses again
                return Menu.isMatching && Room != null;
            });
            await Press("team", "lobbyReturnBtn", () => !device.IsShown("friendsView"));
            await device.Press("roomReturnBtn");
            await device.Until(static () => Menu.PopUp.CanCancel);
            await Press("team", "matchCancelBtn", static () => !Menu.isMatching);
            await device.Until(() => Room == room);

            Game.GoHome();
            // The player must have given up the old room before the list of rooms is opened, or
            // the second half would begin in the wrong place.
            await device.Until(static () => Menu.IsAtHome && Game.Guide.Here == null);
            var door = new Properties { { InRoom.Mode, MatchModeType.CreateRoom }, { InRoom.Channel, 0 }, { InRoom.Lock, "123456" },
                { InRoom.Version, MenuManager.matchVersion }, { InRoom.HasBegun, false }, { InRoom.HasBots, true } };
            // The name comes from the same digits that are typed below, and the properties carry
            // them as the lock, so the mate's room is the one that the player's digits open.
            await mate.Enter(Seeking.Create, InRoom.NameBy("123456"), new(10) { Properties = door, LobbyProperties = InRoom.ShownInList });
            Menu.PlayGame((int)MatchModeType.CreateRoom);
            await Press("rooms", "joinRoom", () => device.IsShown("joinPrivateRoomView"));
            device.Type("joinPrivateRoomInputField", "123456");
            pressed.Add("rooms/joinPrivateRoomInputField");
            await Press("rooms", "joinPrivateRoomBtn", () => device.IsShown("goHomeBtn"));
            await device.Until(static () => Menu.Page == MenuPage.Room && Game.Guide.Room?.PlayerCount == 2);
            Assert.Equal(Gallery.PressTests.InRooms, pressed);

            // The line is cut only around the press and its outcome. isTold must come true before
            // it returns, by a message or by a change on the screen; what depends on the server is
            // awaited by the caller after Press has returned.
            async Task Press(string table, string button, Func<bool> isTold)
            {
                await device.Until(() => device.Screen.App.Scenes.All[^1].Root.FindAll<Node>(button).Exists(static node => node.IsShown));
                device.IsCutOff = true;
                await device.Press(button);
                await device.Until(isTold);
                device.IsCutOff = false;
                pressed.Add($"{table}/{button}");
            }
        },
        ["whom he invites while his line breaks may come as soon as he reads it"] = async device =>
        {
            string room = await Gather(device);
            var friend = await Mate.Come(device);
            device.IsCutOff = true;
            // The client still thinks that it is connected and accepts the invitation. It must
            // survive the loss that is noticed next, and open the room to the friend after the
            // return.
            Assert.True(Menu.Team.Invite(new(new(friend.Id, "friend", "", "", "", false), true, new() { ["appVersion"] = MenuManager.matchVersion })));
            await device.Until(static () => UIMain.Client!.State == RoomClientState.Disconnected);
            device.IsCutOff = false;
            await device.Until(() => friend.IsLetInto(room));
        },
        ["who comes back from a match that didn't begin reads which friend wasn't ready"] = async device =>
        {
            string home = await Gather(device, played: 0);
            var friend = await Call(device, played: 0);
            await device.Until(() => Menu.Team.Seats.Any(seat => seat?.UserId == friend.Id));
            Menu.Team.OnStartMatching();
            await device.Until(() => Menu.isMatching && Room != null && Room != home);
            // The friend's own search must lead him out of the team's room as well, so that
            // neither of them is at home when the match is given up.
            Assert.NotEqual(home, (await friend.Search(home)).Name);
            await device.Until(static () => RunningMatches.Current != null);
            // Leaves the match as if it hadn't begun because of this friend: the way back names
            // him as not ready and asks for no new search. The next menu turns that into the
            // message.
            Game.Leave(Menu.WayFromHere([friend.Id], searchesAgain: false));
            device.Show(new MainMenu());
            await device.Until(static () => Reads("没有及时准备"));
        },
        ["practice begins without a server"] = async device =>
        {
            await Open(device);
            device.IsCutOff = true;
            Menu.PlayGame((int)MatchModeType.Practice);
            await device.Until(static () => RunningMatches.Current != null);
            // Even a match without a server makes the player unavailable to others, and leaving it
            // brings the lobby home at once.
            Assert.False(Game.Doing.IsFree);
            Game.Leave(null);
            Assert.IsType<LobbyState.Home>(Game.State);
        },
        ["a private room is played again with the same digits"] = async device =>
        {
            await Open(device);
            string? first = null;
            // The second round uses the same digits and must get another match. In the first one
            // the comparison is with null, so it passes in any case.
            for (int evening = 0; evening < 2; evening++)
            {
                Menu.PlayGame((int)MatchModeType.CreateRoom);
                await device.Until(static () => Menu.IsInLobby);
                Menu.CreateRoom("123456");
                // A room alone isn't enough: the player must also have a side, which the sum of
                // both teams shows as 1, before the bots are switched on and the game is started.
                await device.Until(static () => MenuManager.Room != null && Menu.CountTeam(0) + Menu.CountTeam(1) == 1);
                Menu.ChangeFillAiState();
                await device.Until(static () => MenuManager.Room!.Properties.Get(InRoom.HasBots));
                Menu.StartGame();
                await device.Press("confirmLabel");
                await device.Until(static () => RunningMatches.Current != null);
                string match = Client.Match.ServerMatch.IdOf(RunningMatches.Current!)!;
                Assert.NotEqual(first, match);
                first = match;
                Game.Leave(null);
                device.Show(new MainMenu());
                // The old room has to be given up before the next round asks for one with the same
                // digits.
                await device.Until(static () => Game.Guide.Here == null);
            }
        },
        ["who stops without a line is out at once, and his friends hear of it when it is back"] = async device =>
        {
            var (home, room, friend) = await Search(device);
            device.IsCutOff = true;
            UIMain.Client!.Disconnect(DisconnectCause.ClientTimeout);
            await device.Until(static () => Menu.PopUp is { CanCancel: true } search && search.Content.Contains(MenuManager.Localization("匹配暂停中")));
            Menu.PopUp.Cancel();
            // Cancelling twice has to end like cancelling once, and the assertion follows without
            // a wait: stopping doesn't depend on the line.
            Menu.PopUp.Cancel();
            Assert.Equal((false, false), (Menu.isMatching, Menu.PopUp.IsShown));
            device.IsCutOff = false;
            await device.Until(() => Room == home);
            // The friend hears of it through the list of those who stopped, written to the room of
            // the search although the player had left it while offline.
            await device.Until(() => friend.HasHeard(room, static set => set.Get(InRoom.Stopped).Contains(Own.ObjectId)));
            Assert.False(Menu.isMatching);                                              // the room that still searched hasn't drawn him in again
        },
        ["who goes home without a line stays there, and has left his room when it is back"] = async device =>
        {
            string room = await Gather(device);
            var friend = await Call(device);
            device.IsCutOff = true;
            UIMain.Client!.Disconnect(DisconnectCause.ClientTimeout);
            await device.Until(() => device.IsShown("lineBand"));
            // Closing the panel is what the player's way back does. He has to be home at once,
            // without an answer from the server.
            Panel.In(device.Screen.App.Scenes.All[0], "team")!.Close();
            Assert.True(Menu is { IsAtHome: true, Page: MenuPage.Home });
            device.IsCutOff = false;
            await device.Until(static () => UIMain.Client!.State == RoomClientState.Disconnected && Game.Guide.Here == null);
            // Asked by the friend, the server lists him alone: the player's departure was
            // delivered after the reconnection.
            Assert.Equal([friend.Id], await friend.See(room));
            Assert.True(Menu.IsAtHome);
        },
        ["who can't reach his server reads so, and what he calls off doesn't happen later"] = async device =>
        {
            await Open(device);
            device.IsCutOff = true;
            Menu.PlayGame((int)MatchModeType.Matching);
            await device.Until(() => device.IsShown("goHomeBtn"));
            device.Tap("goHomeBtn");
            device.IsCutOff = false;
            // One hundred frames let the client try again, the real pause of 200 milliseconds lets
            // answers arrive, and twenty more frames let them take effect. Only then does staying
            // at home prove that the request was dropped.
            device.Screen.Run(5, .05f);
            await Task.Delay(200);
            device.Screen.Run(1, .05f);
            Assert.Equal((true, true), (Menu.IsAtHome, Game.Guide.Here == null));
        },
        ["who is at home without a line reads so as soon as he asks for something"] = async device =>
        {
            await Open(device);
            var line = new TaskCompletionSource();
            // Holds every request of the device without refusing it, so the line looks silent
            // rather than broken.
            device.Delay = _ => line.Task;
            // The task is awaited only after line.SetResult(), because it can't end sooner. That
            // it then brings the mail shows that waiting hasn't lost the request.
            var mail = TapDataStorage.Instance.GetMail(isNewMail: true);
            await device.Until(() => device.IsShown("lineBand"));
            Assert.True(Menu.IsAtHome);
            line.SetResult();
            Assert.NotNull(await mail);
        },
        ["another scene ends no search"] = async device =>
        {
            var (home, _, _) = await Search(device);
            bool IsSearching() => Room != null && Room != home;
            // The same search goes through all three scenes in turn, so each round also begins
            // with a search that has survived the one before.
            foreach (var elsewhere in (Action<App>[])[LayoutVisit.Begin, ChooseLanguage, SeeAgain])
            {
                elsewhere(device.Screen.App);
                device.Screen.Run(.2f, .05f);
                // With the menu gone, the search must be carried on by the lobby itself, and even
                // the reconnection below has to work without it.
                Assert.Null(MenuManager.Instance);
                UIMain.Client!.Disconnect(DisconnectCause.ClientTimeout);
                await device.Until(IsSearching);
                device.Show(new MainMenu());
                await device.Until(() => IsSearching() && Menu is { isMatching: true, PopUp.IsShown: true, Page: MenuPage.TeamRoom });
            }
        },
        ["a match that was found fetches its player from wherever he is"] = async device =>
        {
            await Open(device);
            foreach (var elsewhere in (Action<App>[])[ChooseLanguage, SeeAgain])
            {
                Menu.AIMatchPlay();
                // The player goes away only when the search is on; the match then has to replace
                // whatever scene he has opened meanwhile.
                await device.Until(static () => Menu.isMatching);
                elsewhere(device.Screen.App);
                await device.Until(static () => ServerMatch.IdOf(RunningMatches.Current) != "");
                GameManager.Leave(device.Screen.App);
                await device.Until(static () => Menu.IsAtHome && Game.Guide.Here == null);
            }
        },
        ["who has begun too many matches is let into his next one a moment later"] = async device =>
        {
            int asked = 0;
            // Only EnterMatch is counted, since the name is compared before asked++ runs. The
            // first two attempts see 0 and 1 and are refused, the third sees 2 and goes through,
            // so the client must have tried again by itself.
            device.Delay = question => question.Name == nameof(EnterMatch) && asked++ < 2
                ? throw new CloudException(Refused.TooOften, "a moment") : Task.CompletedTask;
            await Gather(device, played: 0);
            Menu.Team.OnStartMatching();
            await device.Until(static () => RunningMatches.Current != null);
        },
        ["who accepts an invitation sees his friend's room and nothing else, then and afterwards"] = async device =>
        {
            await Open(device);
            var (road, user) = await device.Befriend();
            await new Mate(road, user).Enter(Seeking.Create, "theirs", new(3));
            var scene = device.Screen.App.Scenes.All[0];
            // From here to the name view, the scene opens one thing after another above the menu.
            // Accepting the invitation has to clear them all away, and they mustn't come back when
            // the rooms are closed.
            scene.Root.Component<NoticeView>()?.ShowNotice();
            Panel.Of(scene, "gear")!.Open();
            SelectionHero.Of(scene, static _ => { }).ChangeActive();
            device.Screen.App.Stage.Root.ComponentBelow<LanguageView>()!.OnChangeActive();
            PopUpUI.Of(scene).ShowPopUp("", "?", "yes", "no");
            NewNameView.Of(scene).Show("code", static _ => { });
            await road.Ask(new SetPresence(true, new() { ["opType"] = "inviteable", ["inviteable"] = $"theirs/{Own.ObjectId}/0" }));
            await device.Until(() => device.IsShown("invitation"));
            device.Screen.App.Stage.Tap(scene.Root.Find("invitation").Find("confirmLabel"));
            await device.Until(static () => Room == "theirs");
            // Half a second lets panels that are closing disappear before the visible ones are
            // listed.
            device.Screen.Run(.5f, .05f);
            Assert.Equal(["data/screens/team.json"], Seen());
            Panel.In(scene, "team")!.Close();
            Panel.In(scene, "modes")!.Close();                                          // one step back from each room
            device.Screen.Run(.5f, .05f);
            Assert.Equal(["data/screens/menu.json"], Seen());

            // Lists the visible children of the scene's root by their table, or by name if they
            // have none. Nodes without a name and the messages are left out, as they may be there
            // at any time.
            string[] Seen() =>
                [.. scene.Root.Kids.Where(static kid => kid.Visible && kid.Name is not ("" or "messages")).Select(static kid => kid.Table ?? kid.Name)];
        },
        ["somebody new in the room of a duel gets the free side, and the third one watches"] = async device =>
        {
            await Open(device);
            Menu.PlayGame((int)MatchModeType.Solo);
            await device.Until(static () => Room != null);
            Mate[] both = [await Mate.Come(device), await Mate.Come(device)];
            // Both enter at the same moment, so the order in which the server takes them is open,
            // and the scene doesn't rely on it.
            await Task.WhenAll(both.Select(mate => mate.Enter(Seeking.Join, Room)));
            // Both newcomers ask for the same side, 2, yet the three players must end up on 0, 1
            // and 2: one of the two is moved to the side that is free, and the other keeps 2 and
            // watches.
            var wish = new Properties { { InPlayer.WantedSide, 2 }, { InPlayer.Entrance, TeamSelectEntrance.OnJoin }, { InPlayer.Message, "RoomSetTeam" } };
            await Task.WhenAll(both.Select(mate => mate.Write(Room!, wish, ofHimself: true)));
            // A player without a side counts as -1, so the condition can't hold before everyone
            // has been given one.
            await device.Until(static () => Game.Guide.Room!.Players.Select(static player => player.Properties.Get(InPlayer.Side, -1)).Order()
                .SequenceEqual([0, 1, 2]));
        },
        ["two who come in the same moment both get a seat"] = async device =>
        {
            await Gather(device);
            await Task.WhenAll(Call(device), Call(device));
            // Three different people: the player and both friends. Distinct keeps somebody who
            // appears in two seats from being counted twice.
            await device.Until(static () => Menu.Team.Seats.Select(static seat => seat?.UserId).Distinct().Count(static id => id != null) == 3);
        },
        ["strangers don't wait for ever for a team whose friend is away: it looks for another room"] = async device =>
        {
            var (_, room, friend) = await Search(device);
            // He says that he will come back, so his place remains his, but he never returns. The
            // four strangers fill the room around it, and the player's client has to move on by
            // itself.
            await friend.Leave(room, comesBack: true);
            Mate[] strangers = [await Mate.Come(device), await Mate.Come(device), await Mate.Come(device), await Mate.Come(device)];
            // They come one after the other, and each must be led to this room; only then is it
            // sure that the room was held up by the missing friend and not by missing players.
            foreach (var stranger in strangers) Assert.Equal(room, (await stranger.Search()).Name);
            await device.Until(() => Room != null && Room != room);
            Assert.True(Menu.isMatching);
        },
        ["his room's choices hold when the one who made them leaves"] = async device =>
        {
            var host = await JoinSomebody(device);
            await device.Until(static () => Room == "open");
            await host.Leave("open");
            await device.Until(static () => MenuManager.IsMaster);
            Menu.ChangeFillAiState();
            // The default of true matters: a property that was lost with the host would read as
            // "has bots" and keep this waiting, so only a written false ends it.
            await device.Until(static () => !MenuManager.Room!.Properties.Get(InRoom.HasBots, true));
            Menu.Leave();
            // The player was the last one in the room, so after he leaves the list has to be
            // empty.
            await device.Until(() => Menu is { IsInLobby: true, Page: MenuPage.RoomList } && device.IsShown("emptyRooms"));
        },
        ["who stops watching is in the room again, as long as its players are"] = async device =>
        {
            await Open(device);
            var host = await Mate.Come(device);
            var has = new Properties
                { { InRoom.Mode, MatchModeType.CreateRoom }, { InRoom.Channel, 0 }, { InRoom.Lock, "0" }, { InRoom.Version, MenuManager.matchVersion },
                    { InRoom.HasBegun, false }, { InRoom.HasBots, true } };
            await host.Enter(Seeking.Create, "open", new(10) { Properties = has, LobbyProperties = InRoom.ShownInList });
            await host.Write("open",
                new() { { InPlayer.WantedSide, 0 }, { InPlayer.Entrance, TeamSelectEntrance.OnJoin }, { InPlayer.Message, "RoomSetTeam" } }, ofHimself: true);
            Menu.PlayGame((int)MatchModeType.CreateRoom);
            await device.Until(static () => Menu.IsInLobby);
            Menu.OnQuicklyJoinRoomClick();
            // One player on each side or both on one: the sum is 2 as soon as the host and the
            // player have their sides, and only then can the player change to watching.
            await device.Until(static () => Menu.CountTeam(0) + Menu.CountTeam(1) == 2);
            Menu.SwitchObserver();
            await device.Until(static () => Menu.TeamID == MenuManager.ObserverTeamId);
            // The host begins the match by writing to the room, without a client of his own. The
            // player is taken along as a watcher.
            await host.Write("open", new() { { InRoom.HasBegun, true } });
            await device.Until(static () => RunningMatches.Current != null);
            GameManager.StopWatching(device.Screen.App);
            await device.Until(static () => Menu.Page == MenuPage.Room && Room == "open" && RunningMatches.Current == null);
            Assert.True(device.IsShown("observers"));
            // The other half of the rule: when the last player leaves, the watcher alone doesn't
            // keep the room, and he goes back to the list.
            await host.Leave("open");
            await device.Until(static () => Menu.Page == MenuPage.RoomList);
        },
        ["a master who is silent keeps nobody from his hero, and chooses for nobody"] = async device =>
        {
            var host = await JoinSomebody(device);
            await device.Until(static () => Menu.CountTeam(0) == 1);
            await host.Write("open", new() { { InRoom.HasBegun, true } });
            await device.Until(static () => RunningMatches.Current?.Verified.GetPlayerData(0) != null);
            var choice = device.Screen.App.Scenes.All[^1].Root.ComponentBelow<CharacterSelectionManager>()!;
            // The first and the last hero that the player owns. They have to differ for the scene
            // to mean anything, which needs at least two heroes.
            int wanted = Array.FindIndex(GameData.Heroes, static hero => Wardrobe.Has(hero)),
                other = Array.FindLastIndex(GameData.Heroes, static hero => Wardrobe.Has(hero));
            // The host writes a hero into the player's own properties, as if the player had
            // confirmed it. The test waits until this has arrived, so that the -1 below shows a
            // choice that was ignored and not one that is still on its way.
            await host.WriteOf(UIMain.Client!.LocalPlayer.Number, "open", new() { { InPlayer.Hero, other }, { InPlayer.Message, "ConfirmChosenHero" } });
            await device.Until(() => UIMain.Client!.LocalPlayer.Properties.Get(InPlayer.Hero) == other);
            Assert.Equal(-1, choice.CurrentHeroIndex);
            choice.OnHeroSelection(wanted, isLock: false, playSound: false);
            // Verified data shows that the player's choice has been accepted by the match, though
            // the host has done nothing for it.
            await device.Until(() => RunningMatches.Current!.Verified.GetPlayerData(0)!.HeroIndex == wanted);
        },
        ["a search can be called off before there is a room"] = async device =>
        {
            await Open(device);
            Menu.AIMatchPlay();
            await device.Until(static () => Menu.PopUp.IsShown);
            // Cancelled as soon as the popup appears, without waiting for a room. The popup closes
            // at once, and the client then has to give up the connection and stay at home.
            Menu.PopUp.Cancel();
            Assert.False(Menu.PopUp.IsShown);
            await device.Until(static () => UIMain.Client!.State == RoomClientState.Disconnected);
            Assert.True(Menu.IsAtHome);
        },
        ["who calls a search off in the moment in which its match begins plays it"] = async device =>
        {
            await Open(device);
            var other = await Mate.Come(device);
            Menu.AIMatchPlay();
            await device.Until(static () => Room != null);
            // The second person joins the same kind of search and so lets the match begin on the
            // server.
            string room = (await other.Enter(Seeking.Match, null, match: new((int)MatchModeType.AIMatching))).Name;
            Assert.Equal(Room, room);
            // His game stands still, and hears nothing of it.
            while (!await other.HasHeard(room, static has => has.Get(InRoom.HasBegun))) device.Time.Passing.Live();
            // The room has begun, but the client doesn't know it, because the loop above let time
            // pass without playing its frames. The cancel is therefore accepted on the screen and
            // still comes too late for the server, whose match wins.
            Menu.PopUp.Cancel();
            Assert.True(Menu.IsAtHome);
            await device.Until(static () => RunningMatches.Current != null);
        },
        ["who has to wait can't search before his record says so"] = async device =>
        {
            // A suspension that ends in an hour, far enough away to last through the test. It is
            // given before the menu opens, and only its delivery is delayed.
            await device.Server.Give(Own.ObjectId, Suspension.Class,
                new() { ["endSuspensionTime"] = $"{DateTimeUtil.GetBeiJingSecondsTimestamp() + 3600}", ["suspensionCount"] = 31 });
            var late = new TaskCompletionSource();
            // Recognizes the request by its body rather than by its name, and holds just this one,
            // so the menu opens without knowing the suspension.
            device.Delay = asked => asked.Body.GetRawText().Contains("SuspensionForm") ? late.Task : Task.CompletedTask;
            await Open(device);
            // Pressed while the record is still missing. The client must wait for it instead of
            // letting the player search, and then show the suspension.
            Menu.PlayGame((int)MatchModeType.Matching);
            late.SetResult();
            await device.Until(() => device.IsShown("suspension"));
            Assert.True(Menu.IsAtHome);
        }
    };

    /// <summary>
    /// Hands out the keys and not the functions, so that the test runner lists each road under its
    /// sentence.
    /// </summary>
    public static TheoryData<string> Roads => [.. roads.Keys];

    [Theory]
    [MemberData(nameof(Roads))]
    public void On_the_road(string what) => Device.Play(roads[what]);

    /// <summary>He has come first, and does nothing more.</summary>
    [Fact]
    public void An_idler_keeps_nobody_from_his_match() => Device.Play(async device =>
    {
        await Open(device, level: 1);
        var idler = await Mate.Come(device);
        // Replaces the experience that Come has given him, which has the highest level, by level 1
        // like the player's, so that the search can put the two together.
        await device.Server.Give(idler.Id, Battles.Class, Experience(1, Countless));
        string trap = (await idler.Search()).Name;
        Menu.PlayGame((int)MatchModeType.Matching);
        await device.Until(static () => Menu.Team.CanStart);
        Menu.Team.OnStartMatching();
        // The player must land in the idler's room, and the match must begin there although the
        // idler only keeps his place and answers nothing.
        await device.Until(() => MenuManager.Room is { } room && room.Name == trap && room.Properties.Get(InRoom.HasBegun));
    });

    [Theory]
    [InlineData(MatchModeType.CreateRoom)]
    [InlineData(MatchModeType.Solo)]
    public void A_newcomer_can_be_found_where_he_waits_for_people(MatchModeType mode) => Device.Play(async device =>
    {
        Own.matchData.totalField = 0;
        device.Show(new MainMenu());
        Menu.PlayGame((int)mode);
        // Only this mode goes through the list of rooms, from where quick joining opens a room if
        // there is none. A duel leads to its room directly.
        if (mode == MatchModeType.CreateRoom)
        {
            await device.Until(static () => Menu.IsInLobby);
            Menu.OnQuicklyJoinRoomClick();
        }
        await device.Until(static () => MenuManager.Room != null);
        Assert.True(MenuManager.Room!.IsVisible);
    });

    [Fact]
    public void A_duel_to_which_nobody_comes_is_played_against_a_bot() => Device.Play(async device =>
    {
        device.Show(new MainMenu());
        Menu.PlayGame((int)MatchModeType.Solo);
        // The player is the only one with a side when he starts, so the match can come about only
        // with a bot opposite him.
        await device.Until(static () => Menu.CountTeam(0) + Menu.CountTeam(1) == 1);
        Menu.StartGame();
        await device.Until(static () => Game.State is LobbyState.Match);
    });

    /// <summary>Somebody else has opened a room, and this player is called there.</summary>
    [Fact]
    public void A_room_that_has_gone_on_without_a_player_tells_him_so() => Device.Play(async device =>
    {
        await Open(device);
        var host = await Mate.Come(device);
        string me = Own.ObjectId;
        // Each case holds the state of the room when the player arrives, the message that he has
        // to read, and where he must end up. A null room was never opened; null words mean that no
        // message is expected.
        var cases = new (Properties? Room, string? Reads, Func<bool> Then)[]
        {
            (new(), null, static () => Menu.Page == MenuPage.TeamRoom && MenuManager.Room!.PlayerCount == 2),
            (new() { { InRoom.IsSearching, true }, { InRoom.LineUp, [host.Id] } }, "该房间已开始匹配", IsHome),
            (new() { { InRoom.IsSearching, true }, { InRoom.LineUp, [host.Id, me] }, { InRoom.Leader, host.Id } }, "开始匹配了", static () => Menu.isMatching),
            (new() { { InRoom.SentOut, [host.Id, me] } }, "由于您游戏未准备，已被踢出该房间", IsHome),
            (new() { { InRoom.HasBegun, true } }, "该房间已开始游戏", IsHome),
            (null, "该房间已解散", IsHome)
        };
        for (int i = 0; i < cases.Length; i++)
        {
            var (room, words, then) = cases[i];
            if (room != null) await host.Enter(Seeking.Create, "room" + i, new(3) { Properties = room });
            Menu.Follow("room" + i, MatchModeType.Matching);
            bool isTold = words == null;
            // A message can vanish before the player is where he should be, so isTold keeps it
            // once it was seen. Both needn't be true in the same moment.
            await device.Until(() => (isTold |= Reads(words!)) && then());
            Game.GoHome();
            await device.Until(IsHome);
            // The host leaves before the next case, as he opens a new room each time. The names
            // run from "room0" to "room5", and the last is never created.
            if (room != null) await host.Leave("room" + i);
        }

        static bool IsHome() => Menu.IsAtHome && Game.Guide.Here == null;
    });

    /// <summary>A server may go down between the room's start and the first player's way into the match; and he may close his game.</summary>
    [Fact]
    public void A_match_waits_for_who_has_closed_his_game_and_its_room_for_his_line() => Device.Play(async device =>
    {
        await Open(device);
        device.Loses = "room/";                                                        // and he asks again
        Menu.AIMatchPlay();
        await device.Until(static () => RunningMatches.Current != null);
        string room = Room!;
        UIMain.Client!.Disconnect(DisconnectCause.ClientTimeout);
        // The match goes on while the line is broken, and the client has to find its way into the
        // same room again.
        await device.Until(() => Room == room);
        var preferences = device.Screen.App.Preferences;
        device.Show(new MainMenu());                                                   // whatever takes the match from the screen says no farewell
        Game.Close();                                                                  // as when somebody else signs in
        // What was saved survives the closing of the lobby, and it alone takes the next menu back
        // into the match. After GameManager.Leave it must be gone, or the player would be drawn
        // into a match that he has left.
        Assert.NotNull(Guide.Recall(preferences));
        device.Show(new MainMenu());
        await device.Until(() => RunningMatches.Current != null && Room == room);
        GameManager.Leave(device.Screen.App);
        await device.Until(static () => Menu.IsAtHome && Game.Guide.Here == null);
        Assert.Null(Guide.Recall(preferences));
    });

    [Fact]
    public void Who_begins_without_a_server_has_at_home_what_others_have_whichever_try_succeeds() => Device.Play(async device =>
    {
        await device.Have((Account account) => account.userName = "Mimi");
        var (friend, _) = await device.Befriend();
        await Open(device);
        Menu.AIMatchPlay();
        await device.Until(static () => RunningMatches.Current != null);
        string room = Room!, face = Own.Avatar;
        // Writes down the way to the running match, which the second start reads without having a
        // server to ask.
        device.Screen.App.Preferences.Save();
        await device.Again(isCutOff: true, play: async device =>
        {
            device.Show(new MainMenu());
            Menu.AIMatchPlay();                                                        // impatient
            await device.Press("confirmLabel");                                        // "try again"
            // Trying again while still cut off has to end in a known failure; only then is the
            // line restored, and the next try must succeed.
            await device.Until(static () => LoginManager.Instance!.IsCutOff);
            device.IsCutOff = false;
            await device.Press("confirmLabel");
            await device.Until(() => RunningMatches.Current != null && Room == room);
            var home = device.Screen.App.Scenes.Find<MainMenu>()!.Root;
            // The home screen below the match has to fill up as after an ordinary start: name,
            // avatar, the one friend and the rankings.
            await device.Until(() => home.Find<Widget>("NameText").Text == "Mimi" && home.Find<Widget>("Avatar").Look == face
                && home.Find<Rows>("friendStateContent").Count == 1 && home.Component<Client.Ranks.Rankings>()!.AreKnown);
            await friend.Ask(new SetPresence(true, new() { ["opType"] = Invitation.Key, [Invitation.Key] = $"theirs/{Own.ObjectId}/0" }));
            // The player is in his match, so the invitation is declined for him, and the friend
            // reads that in the player's presence.
            await device.Until(async () => (await friend.Ask(new ListFriends(0, 1))).Single().RichPresence?.ContainsKey("declined") == true);
        });
    });
}
