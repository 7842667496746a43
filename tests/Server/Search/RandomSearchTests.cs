/*
 * Runs complete searches against real server processes that are killed and restarted in turn. The
 * test creates accounts, connects them and starts Play for each team, while one loop restarts
 * servers and DecideMatches ends the matches that all their players have entered. Play puts the
 * team into a private room, starts a search, disturbs it and lets the players enter the match that
 * was found. The tasks share the entries, which Play adds and DecideMatches reads, and isOver,
 * which is set after the games and stops the polling. Requests go through Retry, except the
 * background polls, which simply try again a second later.
 */
using System.Collections.Concurrent;
using Velmora.Sim;
using Velmora.Tools;

namespace Velmora.Server.Tests;

/// <summary>
/// Teams search again and again, while servers are killed. At random moments, players cancel, go home, lose the
/// connection or restart their client. To run it for longer, increase <see cref="Searches"/>.
/// </summary>
[Trait("Long", "")]
public sealed class RandomSearchTests
{
    const int Searches = 4;
    const MatchModeType Mode = MatchModeType.Matching;

    static readonly int[] teamSizes = [1, 1, 1, 1, 2, 2, 2, 3, 3];

    /// <summary>
    /// The minimum time between two failures on the <see cref="FairClock"/>. On a busy machine, players would otherwise
    /// never reach a server before it is killed.
    /// </summary>
    static readonly TimeSpan recoveryTime = TimeSpan.FromSeconds(3);

    /// <summary>
    /// The key and the id stay the same for the whole test. The other values belong to the running
    /// client and change when it reconnects, enters a room or finds a match.
    /// </summary>
    sealed class Player
    {
        public required DeviceKey Key { get; init; }
        public required string Id { get; init; }
        public Connection Connection { get; set; } = null!;
        public int Run { get; set; }
        public string LastMatch { get; set; } = "";
        /// <summary>
        /// Built anew on each access, so a request that is created after a reconnection or a new
        /// Run carries the current identity.
        /// </summary>
        public RoomClientIdentity Guest => new("eu", "", Connection.Id, Run);
    }

    /// <summary>
    /// Teams add to it at the same time while DecideMatches reads it, hence a concurrent
    /// collection.
    /// </summary>
    readonly ConcurrentBag<(string Match, string Player)> entries = [];
    ServerProcesses servers = null!;
    bool isOver;

    [Fact]
    public async Task Searches_end_and_all_players_get_into_their_match_while_servers_are_killed()
    {
        var teams = new List<Player[]>();
        TestServer storage = null!;
        // The field gives the other methods access to the servers, and the local variable disposes
        // them at the end. The callback fills teams and storage, which the steps below rely on.
        await using var runningServers = servers = await ServerProcesses.Start(async server =>
        {
            storage = server;
            foreach (int size in teamSizes)
                teams.Add(await Task.WhenAll(Enumerable.Range(0, size).Select(_ => CreateAccount(server))));
        });
        foreach (var (i, player) in teams.SelectMany(static team => team).Index()) await Connect(player, i);
        // Each team has its own Random, which must not be shared between concurrent tasks. Its
        // seed is the team's index, so a team's choices repeat from run to run, although the
        // timing differs.
        var games = Task.WhenAll(teams.Select((team, i) => Task.Run(() => Play(team, new(i)))));
        var decisions = DecideMatches();
        // One server is down at a time, because the loop waits for Start before it goes on to the
        // next. The two waiting periods overlap: recoveryEnd is set before the delay, so the
        // longer one counts.
        for (int i = 0; !games.IsCompleted; i++)
        {
            var server = servers.All[i % servers.All.Length];
            var recoveryEnd = FairClock.Read() + recoveryTime;
            await Task.Delay(10_000);                               // real time: the searches go on meanwhile
            await Wait.Until(() => games.IsCompleted || FairClock.Read() > recoveryEnd);
            server.Dispose();
            await server.Start();
        }
        // IsCompleted is also true if a team has failed. The exception surfaces here, before the
        // test waits for matches that might remain undecided.
        await games;
        isOver = true;
        await Wait.For(decisions, "all players have entered their matches");
        // There are 16 players, so more than 16 entries prove that somebody has entered more than
        // once, that is, that searching works again after a first match.
        Assert.True(entries.Count > teamSizes.Sum(), $"only {entries.Count} players have found a match");
        foreach (var player in teams.SelectMany(static team => team)) await player.Connection.DisposeAsync();

        // A match ends as soon as all its players have entered it. Until then, they can't search again.
        async Task DecideMatches()
        {
            var undecided = new List<string>();
            do
            {
                undecided.Clear();
                foreach (var row in await storage.Sql<StoredRow>(StoredRow.SelectFrom<RunningMatch>()))
                {
                    var match = row.Read<RunningMatch>();
                    if (match.IsDecided) continue;
                    // One seat without an entry keeps the match undecided. After the games, the
                    // loop then doesn't end and the wait in the test fails, which reveals a player
                    // who has not got into the match.
                    if (match.Seats.All(seat => entries.Contains((row.Id, seat.Player))))
                        await storage.Change<RunningMatch>(row.Id, static match => match with { IsDecided = true });
                    else undecided.Add(row.Id);
                }
                await Task.Delay(100);                               // real time: servers need the database, too
            }
            while (!isOver || undecided.Count > 0);
        }
    }

    static async Task<Player> CreateAccount(TestServer server)
    {
        var key = DeviceKey.Create();
        // This connection serves to set up the account. The player gets another one in Connect,
        // which needs no more than the key to sign in to the same account.
        var connection = server.Connect();
        string id = (await connection.SignIn(key, isNew: true)).Id;
        await connection.Request(new LoadPlayer());
        await server.ChangeRow(id, (MatchStatistics statistics) => statistics.matchData.totalField = 10);
        return new() { Key = key, Id = id };
    }

    async Task Connect(Player player, int number)
    {
        // Replaces the connection without closing the previous one, so a caller who restarts a
        // client has to dispose that first. Run starts at 1 again, as in a new client.
        player.Connection = new(servers.GetAddressesFor(number))
        {
            Clock = FairClock.Read, RequestTimeout = Wait.Timeout, FailoverTimeout = TimeSpan.FromMinutes(1)
        };
        player.Run = 1;
        await Retry(() => player.Connection.SignIn(player.Key));
    }

    async Task Play(Player[] team, Random random)
    {
        string room = RoomProperties.CreatePrivateName();
        // Polling starts as soon as a player has entered, so that those who are already in the
        // room don't count as away while the others follow.
        foreach (var player in team)
        {
            await Enter(player);
            _ = KeepPolling(player);
        }
        for (int i = 0; i < Searches; i++)
        {
            long number = (await Poll(team[0])).Properties.Get(RoomProperties.SearchNumber);
            await Write(team[0], new()
            {
                { RoomProperties.IsSearching, true }, { RoomProperties.SearchNumber, number }
            });
            await Task.Delay(random.Next(5000));                    // real time: the search goes on meanwhile
            await Disturb(team[random.Next(team.Length)]);
            RoomState state = null!;
            await Wait.Until(async () =>
            {
                await Task.Delay(100);                              // real time: a player may send 30 requests a second
                state = await Poll(team[0]);
                return !state.Properties.Get(RoomProperties.IsSearching);
            }, () => string.Join(' ', state.Players.Select(static member => $"{member.UserId} {member.IsAway}")),
                "the search ends", timeout: 2 * Wait.Timeout);      // three friends and a stranger search for a minute
            string match = state.Properties.Get(RoomProperties.Match);
            // A search can end without a match, for example after Disturb has cancelled it. It
            // still uses up one of the team's rounds.
            if (match == "") continue;
            string[] players = state.Properties.Get(RoomProperties.SearchingPlayers);
            // A member who had left the room may not be part of the match, so only those whom the
            // search lists enter it.
            foreach (var player in team.Where(player => players.Contains(player.Id)))
            {
                // LastMatch changes after the request has succeeded, so a repeated request still
                // names the previous match. The entry is added afterwards for the same reason:
                // once, however often the request was repeated.
                var ticket = await Retry(() => player.Connection.Request(
                    new EnterMatch(player.Guest, match, AbandonedMatch: player.LastMatch)));
                player.LastMatch = ticket.Match;
                entries.Add((ticket.Match, player.Id));
                await Write(player, new() { { RoomProperties.Match, match } });
            }
        }

        async Task Disturb(Player player)
        {
            // Draws of 4 and 5 leave the search undisturbed, in about a third of the rounds.
            switch (random.Next(6))
            {
                case 0:
                    long number = (await Poll(player)).Properties.Get(RoomProperties.SearchNumber);
                    await Write(player, new()
                    {
                        { RoomProperties.IsSearching, false }, { RoomProperties.SearchNumber, number }
                    });
                    break;
                case 1:
                    // If the answer names a match, the player stays out for now. A later Poll or
                    // Write that fails with Gone brings them back through Request.
                    string match = await Leave(player, keepsSeat: false);
                    if (match == "") await Enter(player);
                    break;
                case 2:
                    await Leave(player, keepsSeat: true);
                    await Enter(player);
                    break;
                case 3:
                    await player.Connection.DisposeAsync();
                    await Connect(player, random.Next(teamSizes.Length));
                    await Enter(player);
                    break;
            }
        }

        Task<string> Leave(Player player, bool keepsSeat) =>
            Retry(() => player.Connection.Request(new LeaveRoom(player.Guest, room, keepsSeat)));

        // As a client does: returns to the player's seat, or requests a new one.
        async Task Enter(Player player)
        {
            var options = TestTeam.Options(Mode);
            // Any member may be the one who creates the room again, so each of them sends the
            // invitations for the whole team.
            options.Properties.Add(RoomProperties.InvitedPlayers, [.. team.Select(static member => member.Id)]);
            var method = JoinMethod.Rejoin;
            await Wait.Until(async () =>
            {
                // Each attempt counts as a new run, whereas repeats within Retry keep the number.
                // After Connect, the first attempt is run 2 with Rejoin; if that is refused, run 3
                // uses JoinOrCreate, and so on in turn.
                player.Run++;
                try
                {
                    await Retry(() => player.Connection.Request(new JoinRoom(player.Guest, TestMatchRoom.NextNumber(),
                        method, room, Options: options)));
                    return true;
                }
                catch (CloudException exception) when (Enum.IsDefined((JoinFailure)exception.Code))
                {
                    method = method == JoinMethod.Rejoin ? JoinMethod.JoinOrCreate : JoinMethod.Rejoin;
                    return false;
                }
            }, description: "the player gets a seat");
        }

        // Enters the room again if the player has lost the seat.
        async Task<T> Request<T>(Player player, Func<IRequest<T>> createRequest)
        {
            // The request is created again for each attempt, because Enter changes Run and thus
            // the Guest that the request contains.
            while (true)
                try { return await Retry(() => player.Connection.Request(createRequest())); }
                catch (CloudException exception) when (exception.Code == CloudError.Gone) { await Enter(player); }
        }

        async Task<RoomState> Poll(Player player) =>
            (await Request(player, () => new PollRooms(player.Guest, room))).Room!;

        Task Write(Player player, Properties changes)
        {
            // Taken once, outside the lambda, so that a repeated update carries the same number as
            // the first attempt.
            long number = TestMatchRoom.NextNumber();
            return Request(player, () => new UpdateRoom(player.Guest, room, [new(number, changes)]));
        }

        async Task KeepPolling(Player player)
        {
            // Calls the connection directly. Request would enter the room again on Gone, and so
            // bring back a player whom Disturb has just made leave.
            for (; !isOver; await Task.Delay(1000))                 // real time: players who send nothing count as away
                try { await player.Connection.Request(new PollRooms(player.Guest, room)); }
                catch (Exception exception) when (exception is CloudException or OperationCanceledException) { }
        }
    }

    /// <summary>Repeats a request while another server takes over.</summary>
    static async Task<T> Retry<T>(Func<Task<T>> request)
    {
        T response = default!;
        string? error = null;
        await Wait.Until(async () =>
        {
            // A request may have taken effect although its answer was lost, so what is passed here
            // must tolerate being executed twice. Errors that aren't transient go to the caller at
            // once; Enter and Request depend on that to see a refused seat or Gone.
            try
            {
                response = await request();
                return true;
            }
            catch (CloudException exception) when (exception.IsTransient)
            {
                error = exception.Message;
                await Task.Delay(200);                              // real time: another server needs a moment
                return false;
            }
        }, () => error!, "a server responds");
        return response;
    }
}
