/*
 * Tests the client's LobbyFacts against the server's ServerRoom, both held in memory. Friends
 * joins three clients and one room: Play applies an event to the facts of a client or to the room
 * and then lets one client talk to the room, while Synchronize repeats Exchange for all clients
 * until nothing changes. Exchange stands for the traffic: it takes the player into the room,
 * reports the room's state to the client and sends what follows from it. The last test needs no
 * Friends and builds the facts by hand.
 */
using System.Text.Json;
using Velmora.Client.Lobby;
using Velmora.Server;
using Velmora.Sim;

namespace Velmora.Client.Tests.Lobby;

/// <summary>
/// Three friends and their team room, without a network: what each client shows after the events on the way from the
/// room into a match and back.
/// </summary>
public sealed class LobbyFactsTests
{
    /// <param name="events">see <see cref="Friends.Play"/>; the friends are a, who leads the room, b and c</param>
    /// <param name="states">what a, b and c do afterwards</param>
    [Theory]
    [InlineData("start, start", "Search Search Search")]
    [InlineData("start, found", "Match Match Match")]
    [InlineData("start, cancel b", "Team Team Team")]
    [InlineData("start, home b", "Team Home Team")]
    [InlineData("start, offline b, cancel b, online b", "Team Team Team")]
    [InlineData("start, offline b, cancel b, found, online b", "Match Match Match")]
    [InlineData("start, offline b, home b, found, online b", "Match Match Match")]
    [InlineData("start, cancel b, start", "Search Search Search")]
    [InlineData("start, found, back a, back b, home c", "Team Team Home")]
    [InlineData("start, found, back a, back b, home c, start", "Search Search Home")]
    [InlineData("start, found, back a, start", "Team Match Match")]
    [InlineData("start, found, called-off", "Search Search Search")]
    [InlineData("start, found, offline c, called-off", "Team Team Match")]
    [InlineData("start, found, offline c, called-off, online c, called-off", "Search Search Search")]
    [InlineData("start, found, called-off, cancel b", "Team Team Team")]
    [InlineData("start, found, offline c, back a, back b, start", "Search Search Match")]
    [InlineData("start, found, offline c, back a, back b, start, cancel b, start, online c, found, back c",
        "Match Match Team")]
    [InlineData("start, restart b", "Search Search Search")]
    [InlineData("start, found, restart b", "Match Match Match")]
    [InlineData("start, found, back b, restart b", "Match Team Match")]
    [InlineData("home b, start", "Search Home Search")]
    [InlineData("home b, start, invite b", "Search Home Search")]
    [InlineData("home b, start, found, back a, back c, invite b, start", "Search Search Search")]
    public void Friends_go_from_their_room_into_a_match_and_back(string events, string states)
    {
        var friends = new Friends();
        foreach (string step in events.Split(", "))
        {
            friends.Play(step);
            // Each event here meets clients and a room that have settled. The next test leaves
            // this out, so that events also hit the states in between.
            friends.Synchronize();
        }
        Assert.Equal(states, friends.States);
    }

    /// <summary>
    /// After each event, only one client talks to the server. Some of its requests are lost, and some responses.
    /// </summary>
    [Fact]
    public void Clients_and_room_agree_after_events_in_any_order()
    {
        // Seven events have 7! = 5040 orders. As "start" occurs twice, 2520 of them are distinct.
        string[] events = ["start", "cancel b", "home c", "found", "restart a", "back a", "start"];
        foreach (string[] order in Permute(events))
        {
            // The initializer runs after the constructor, so the friends enter the room before
            // messages begin to get lost.
            var friends = new Friends { LosesMessages = true };
            foreach (string step in order) friends.Play(step);
            // From here on every exchange gets through, so a difference that remains isn't just a
            // message still missing.
            friends.LosesMessages = false;
            friends.Synchronize();
            Assert.True(friends.Disagreement == "", $"{string.Join(", ", order)}: {friends.Disagreement}");
        }

        // Puts each event first in turn, followed by every order of the others. An empty list has
        // one order, the empty one; with none at all, the recursion would yield nothing. "x", "y"
        // gives "x, y" and "y, x".
        static IEnumerable<string[]> Permute(string[] events) => events.Length == 0 ? [[]]
            : events.SelectMany((first, i) =>
                Permute([.. events[..i], .. events[(i + 1)..]]).Select(others => (string[])[first, .. others]));
    }

    /// <summary>
    /// In a room that goes on without the player, friends could start a search that the player doesn't see.
    /// </summary>
    /// <param name="room">what the room of the open match reports; empty if the player has lost their seat</param>
    /// <param name="isDecided">whether the player looks at the result</param>
    /// <param name="staysInRoom">whether the client stays in the room while the match is open</param>
    /// <param name="nextState">what the player does after a restart of the client</param>
    [Theory]
    [InlineData("match", false, true, "Match"), InlineData("match", true, true, "Team")]
    [InlineData("next search", false, false, "Match"), InlineData("next search", true, false, "Search")]
    [InlineData("others return", false, false, "Match"), InlineData("others return", true, false, "Team")]
    [InlineData("", false, false, "Match"), InlineData("", true, false, "Team")]
    public void Player_with_an_open_match_is_in_no_other_room_and_returns_after_a_restart(string room, bool isDecided,
        bool staysInRoom, string nextState)
    {
        var match = new RoomActivity(MatchModeType.Matching, "room", ["a", "b"], "a", Search: 1, "match");
        // The client still has match 1 open, while its room has moved on: it either runs search 2
        // without a match, or no longer counts b among the players.
        var activity = room switch
        {
            "next search" => match with { Search = 2, Match = "" },
            "others return" => match with { Players = ["a"] },
            _ => match
        };
        var place = new LobbyState.Team(match.Mode, match.Room);
        // The seat carries what the room reports, the last argument the match that is open on the
        // client. The two can differ, and without a seat only the open match is left.
        var facts = new LobbyFacts(place, room == "" ? null : new(place.Key, match.Room, Activity: activity), match);
        if (isDecided) facts = facts.EndMatch();
        // The player is b. They see the match in every row, decided or not; only the destination
        // tells whether they keep their place in the room meanwhile.
        Assert.Equal((staysInRoom, nameof(LobbyState.Match)),
            (facts.GetDestination("b") == place.Key, facts.GetState("b").GetType().Name));
        // Without the open match, the state follows from the seat and the place. In "next search",
        // b is led back into an undecided match, but joins the new search after a decided one.
        Assert.Equal(nextState, facts.CloseMatch("b").GetState("b").GetType().Name);
    }

    sealed class Friends
    {
        const string RoomName = "room";

        sealed class Client
        {
            public required string Id { get; init; }
            /// <summary>
            /// Starts with the room as the goal but without a seat. The first Exchange sees the
            /// difference and takes the player in.
            /// </summary>
            public LobbyFacts Facts { get; set; } = new(new LobbyState.Team(MatchModeType.Matching, RoomName));
            public bool IsOnline { get; set; } = true;
            public LobbyState State => Facts.GetState(Id);
        }

        /// <summary>
        /// The order matters: States lists the clients in it, a is the first to enter the room, and
        /// Play picks the next client by index.
        /// </summary>
        readonly Client[] clients = [new() { Id = "a" }, new() { Id = "b" }, new() { Id = "c" }];
        /// <summary>
        /// Each call that takes a time passes now: 1, so no time goes by for this room.
        /// </summary>
        readonly ServerRoom room = new()
        {
            Name = RoomName, Rules = "", Options = new(3) { PlayerTtl = 60_000 }, StateNumber = 100,
            Properties = new()
            {
                { RoomProperties.RoomType, RoomProperties.TeamRoomType },
                { RoomProperties.Mode, MatchModeType.Matching }
            }
        };
        /// <summary>
        /// messageCount decides who talks next and what gets lost, matchCount gives each match a
        /// name of its own, and updateCount numbers the updates.
        /// </summary>
        int messageCount, matchCount, updateCount;

        public Friends()
        {
            foreach (var client in clients) room.Invite(client.Id);
            Synchronize();
        }

        public bool LosesMessages { get; set; }
        public string States => string.Join(' ', clients.Select(static client => client.State.GetType().Name));

        /// <summary>The differences between the clients and the room; empty if they agree.</summary>
        public string Disagreement
        {
            get
            {
                // Works out each state from the room alone. A player without a seat counts as
                // being at home, and a search is looked for before a match.
                string expectedStates = string.Join(' ', clients.Select(client =>
                {
                    if (room.Find(client.Id) == null) return nameof(LobbyState.Home);
                    if (room.IsSearchingFor(client.Id)) return nameof(LobbyState.Search);
                    return RoomProperties.IsPlaying(room.Properties, client.Id) ? nameof(LobbyState.Match)
                        : nameof(LobbyState.Team);
                }));
                return expectedStates == States ? "" : $"the clients show {States}, the room {expectedStates}";
            }
        }

        /// <summary>Plays an event such as "start" or "cancel b". Then the next client talks to the server.</summary>
        public void Play(string step)
        {
            // "cancel b" names b; a step without a name, such as "start", is played by a.
            string id = step.Split(' ') is [_, var name] ? name : "a";
            var client = Array.Find(clients, client => client.Id == id)!;
            var home = new LobbyState.Home();
            var team = new LobbyState.Team(MatchModeType.Matching, RoomName);
            var facts = client.Facts;
            // A step whose condition doesn't hold changes nothing, but the exchange after the
            // switch still takes place. This lets the events come in any order.
            switch (step.Split(' ')[0])
            {
                // The leader taps the button. The room ignores everybody else.
                case "start" when client.State is LobbyState.Team: Update(client, StartRequest); break;
                // The new name tells this match from an earlier one in the same room. It must be
                // set before the status reports the start.
                case "found" when room.IsSearching:
                    matchCount++;
                    room.SearchRoom = $"match {matchCount}";
                    room.ApplySearchStatus(new(HasStarted: true, Level: 0, PlayerCount: 0));
                    break;
                // Only the client's facts change here. The room learns of it when this client next
                // gets through to it.
                case "cancel" when client.State is LobbyState.Search: client.Facts = facts.GoBack(id); break;
                case "home": client.Facts = facts.LeaveActivity(id).GoTo(home); break;
                case "back" when client.State is LobbyState.Match:
                    client.Facts = facts.LeaveActivity(id).GoTo(team);
                    break;
                // Strangers haven't confirmed the match, so it is called off.
                case "called-off":
                    // Offline players keep their match. After "offline c, called-off", a and b
                    // show Team and c shows Match. The empty Unready makes Exchange search again
                    // once nobody is playing any more.
                    foreach (var player in clients.Where(static player => player is
                        { IsOnline: true, State: LobbyState.Match }))
                        player.Facts = player.Facts.LeaveActivity(player.Id).GoTo(team with { Unready = [] });
                    break;
                case "invite" when client.State is LobbyState.Home:
                    client.Facts = facts.GoTo(team with { IsGuest = true });
                    break;
                case "restart":
                    // Only the place and the seat survive, a missing seat as the JSON text "null".
                    // The open match is dropped, and Exchange has to restore it from the room's
                    // report.
                    string place = JsonSerializer.Serialize(facts.Place), seat = JsonSerializer.Serialize(facts.Seat);
                    client.Facts = new(JsonSerializer.Deserialize<LobbyPlace>(place)!,
                        JsonSerializer.Deserialize<RoomMembership?>(seat));
                    break;
                case "offline":
                    client.IsOnline = false;
                    // The player keeps their seat but is away; Exchange brings them back once they
                    // are online. The player must be in the room at this point.
                    room.MarkAway(room.Find(id)!, now: 1);
                    break;
                case "online": client.IsOnline = true; break;
            }
            messageCount++;
            var nextClient = clients[messageCount % clients.Length];
            var lastFacts = nextClient.Facts;
            Exchange(nextClient);
            // The room keeps what the exchange did, but the client forgets it. In seven steps,
            // this happens to b after the fourth; the requests of b and a are lost after the first
            // and the sixth.
            bool isResponseLost = LosesMessages && messageCount % 5 == 4;
            if (isResponseLost) nextClient.Facts = lastFacts;
        }

        /// <summary>
        /// Built anew at each use, so it carries the search number that the room has at that
        /// moment.
        /// </summary>
        Properties StartRequest => new()
        {
            { RoomProperties.IsSearching, true },
            { RoomProperties.SearchNumber, room.Properties.Get(RoomProperties.SearchNumber) }
        };

        /// <summary>Lets all clients talk to the server until nothing changes any more.</summary>
        public void Synchronize()
        {
            const int MaxRounds = 10;
            long lastState;
            int rounds = 0;
            do
            {
                lastState = room.StateNumber;
                string lastStates = States;
                foreach (var client in clients) Exchange(client);
                // No state number equals -1, so a change that only the clients show also leads to
                // another round.
                if (lastStates != States) lastState = -1;
                rounds++;
                Assert.True(rounds < MaxRounds, "the clients never stop sending requests");
            }
            while (lastState != room.StateNumber);
        }

        /// <summary>Brings the player to their room, reads its state and reports what the player has left.</summary>
        void Exchange(Client client)
        {
            string id = client.Id, destination = client.Facts.GetDestination(id);
            if (!client.IsOnline || LosesMessages && messageCount % 5 == 1) return;
            // At home without a seat, there is nothing to enter or to leave.
            if (client.Facts.Seat == null && destination == "") return;
            // A player who is away gets their own member back, not a second one. This comes before
            // leaving too, because Leave needs a member to remove.
            if (room.Find(id) is not { IsAway: false }) room.AddMember(room.Find(id) ?? new() { User = id });
            var seat = client.Facts.Seat ?? new(destination, RoomName);
            client.Facts = client.Facts with { Seat = seat };
            if (seat.For != destination)
            {
                Leave(client, seat);
                return;
            }
            Report(client);
            // Comes after the report, since what the player has to say goodbye to depends on the
            // activity just learned.
            if (client.Facts.GetFarewell(id) is { } farewell) Update(client, farewell);
            if (client.State is LobbyState.Match match) client.Facts = client.Facts with { Match = match.Activity };
            // After a called-off match, the search begins again only when the room lists no more
            // players. The first to return waits for the others.
            bool searchesAgain = client.State is LobbyState.Team { Unready: [] }
                && client.Facts.Seat is { Activity.Players.Length: 0 };
            if (searchesAgain) Update(client, StartRequest);
        }

        void Report(Client client) => client.Facts =
            client.Facts.Report(RoomActivity.OfTeamRoom(room.Name, room.Properties.Copy()), client.Id);

        void Update(Client client, Properties changes)
        {
            updateCount++;
            var update = new RoomUpdate(updateCount, changes);
            if (room.Find(client.Id) is not { } member) return;
            // The policy must judge the room as it was before the update, so the search ends
            // before the changes are applied.
            if (RoomWritePolicy.EndsSearch(room, member, update)) room.EndSearch(client.Id, SearchObstacles.HasLeft);
            room.ApplyUpdate(member, update, now: 1);
        }

        /// <summary>Leaves the room, unless it has found a match that the player doesn't know.</summary>
        void Leave(Client client, RoomMembership seat)
        {
            if (room.IsSearchingFor(client.Id)) room.EndSearch(client.Id, SearchObstacles.HasLeft);
            // Known means that the seat has seen a match and that its number isn't above the last
            // one the player left.
            bool knowsMatch = seat.Activity is { Match: not "" } activity && activity.Number <= seat.LastLeft;
            if (RoomProperties.IsPlaying(room.Properties, client.Id) && !knowsMatch)
            {
                // After "start, offline b, home b, found, online b", b wants to go home but is
                // already playing. The report leads b into the match, and the seat stays.
                Report(client);
                return;
            }
            room.ReturnFromMatch(client.Id);
            room.Remove(room.Find(client.Id)!, now: 1);
            client.Facts = client.Facts with { Seat = null };
        }
    }
}
