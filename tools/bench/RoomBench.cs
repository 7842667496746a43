/*
 * Produces benchmark results as a lazy sequence, so each phase runs only when the caller asks for
 * the next measurement. Run first loads a single server and then hands over to MeasureServers,
 * which repeats the work with one, two and four servers. The phases share the same BenchPlayer
 * objects and must keep their order, because later ones rely on the connections, rooms and request
 * numbers that earlier ones left behind. The iterators are synchronous and block on the
 * asynchronous phases. A failed request ends the benchmark with its exception instead of producing
 * a number.
 */
using System.Diagnostics;

namespace Velmora.Tools;

/// <summary>
/// Measures rooms: how quickly many players find their matches, what each waiting player costs, and how much several
/// servers can do together.
/// </summary>
static class RoomBench
{
    /// <summary>
    /// PlayersOfMatch also divides the player counts: Run uses 60 or 600 players, which fill 10 or
    /// 100 rooms exactly.
    /// </summary>
    const int PlayersOfMatch = 6, Seconds = 4, ChangesPerSecond = 1500, WarmUpPlayers = 50;

    /// <summary>
    /// Number of searches per account. After that, the player continues with a new account, because each account can
    /// only open a limited number of rooms.
    /// </summary>
    const int SearchesPerAccount = 60;

    /// <summary>
    /// Seconds before measuring, because a new server is still compiling its code.
    /// </summary>
    const int WarmUpSeconds = 25;

    /// <summary>The measurement is repeated while the result rises by more than this factor.</summary>
    const double MinRise = 1.05;

    /// <summary>
    /// Serves both as the length of a pause and as the time a paused server gets to recover before
    /// the next one is paused.
    /// </summary>
    static readonly TimeSpan hangTime = TimeSpan.FromSeconds(3);

    /// <summary>
    /// Requests go either directly through the connection or through a RoomClient on top of it. The
    /// client exists only after Connect, so players that never call it have null there.
    /// </summary>
    sealed class BenchPlayer(Connection connection) : IRoomListener
    {
        public RoomClient? Client { get; private set; }
        public Connection Connection => connection;

        /// <summary>Index of the server that the player is connected to.</summary>
        public int Server { get; init; }

        /// <summary>Number of the last request.</summary>
        public long RequestNumber { get; set; } = 1;

        /// <summary>
        /// The connection must already be signed in, since the user's ID is taken from it.
        /// </summary>
        public void Connect()
        {
            Client = new(connection, this);
            Client.Connect(new("velmora", "", "", "eu"));
            Client.UserId = connection.SignedIn!.User.Id;
        }
    }

    /// <summary>
    /// Client numbers for the different measurements. Each number is higher than the last one. Otherwise, the server
    /// would take new requests for repeated ones.
    /// </summary>
    const int SearchNumber = 999_998, WriteNumber = 999_999, HangNumber = 1_000_000;

    /// <summary>
    /// Blocks until the task is done. Unlike Task.Result, this rethrows the original exception
    /// instead of an AggregateException.
    /// </summary>
    static T Finish<T>(Task<T> task) => task.GetAwaiter().GetResult();

    static void Disconnect(IEnumerable<Connection> connections) =>
        Task.WhenAll(connections.Select(connection => connection.DisposeAsync().AsTask())).GetAwaiter().GetResult();

    public static IEnumerable<Measurement> Run(bool isOnce)
    {
        int playerCount = isOnce ? 60 : 600;
        string folder = Directory.CreateTempSubdirectory("velmora").FullName;
        using (var server = ServerBench.Start(Path.Combine(folder, "bench.db"), out var address))
        {
            // These players only warm up the server and leave before the memory baseline is taken.
            Disconnect(Finish(ServerBench.Enter(address, WarmUpPlayers)));
            // Measured after the first players, whose requests make the server compile its code.
            double initialMemory = GetMemory(server.Process);
            var connections = Finish(ServerBench.Enter(address, playerCount));
            BenchPlayer[] players = [.. connections.Select(connection => new BenchPlayer(connection))];
            // GetMemory returns KB, so this is the growth per player in KB. It is taken before the
            // searches, so rooms are not part of it.
            double memory = (GetMemory(server.Process) - initialMemory) / playerCount;
            double searchTime = MeasureSearchTime(players);
            yield return new($"{playerCount} players who search at once get rooms within", searchTime, 2, " s");
            double searches = Finish(MeasureSearchRate(players, isOnce));
            yield return new("room searches per second on one server", searches, 2000, "", IsMinimum: true);
            yield return new("server memory per connected player", memory, 250, " KB");
            Disconnect(connections);
        }
        // The database lies in this folder, so the server has to be disposed first.
        Directory.Delete(folder, true);
        foreach (var measurement in MeasureServers(5 * playerCount, isOnce)) yield return measurement;
    }

    static IEnumerable<Measurement> MeasureServers(int playerCount, bool isOnce)
    {
        // Set in the pass with one server and read in the pass with four, so 1 must come before 4
        // in the list.
        double singleServerRate = 0;
        foreach (int count in (int[])[1, 2, 4])
        {
            using var servers = new Servers(count, areMeasured: true);
            // The total stays the same for each setup: 3000 players are 3000 on one server, 1500
            // on each of two, or 750 on each of four.
            var signIns = servers.Addresses.Select(address => ServerBench.Enter(address, playerCount / count));
            var connections = Finish(Task.WhenAll(signIns));
            // Task.WhenAll keeps the order of its tasks, so the index of a group is also the index
            // of its server.
            BenchPlayer[] players = [.. connections.SelectMany((group, i) =>
                group.Select(connection => new BenchPlayer(connection) { Server = i }))];
            string setup = (count == 1 ? "one server" : $"{count} servers")
                + (servers.HaveCores ? ", a core each" : "");
            double searches = Finish(MeasureSearchRate(players, isOnce));
            // A single server with only one core is slower than one that can use all cores.
            int minimum = count switch { 1 => servers.HaveCores ? 900 : 1500, 2 => 1500, _ => 2500 };
            yield return new($"searches per second by {playerCount} players, {setup}", searches, minimum, "",
                IsMinimum: true);
            if (count == 1) singleServerRate = searches;
            if (count == 4)
            {
                // Four servers can only be expected to double the rate if each has its own core.
                // Otherwise, they just must not be slower than one.
                int leastGain = servers.HaveCores ? 2 : 1;
                yield return new("searches per second, four servers relative to one", searches / singleServerRate,
                    leastGain, "x", IsMinimum: true);
            }
            var rooms = Finish(EnterRooms(players));
            double response = Finish(MeasureResponseTime(rooms, TimeSpan.FromSeconds(Seconds), _ => true));
            yield return new($"median response, {ChangesPerSecond} room changes per second, {setup}", response, 20,
                " ms");
            if (count == 4)
            {
                // Pauses the last server while the measurement below runs for the same length of
                // time.
                var hangTask = Task.Run(async () =>
                {
                    servers.SetPaused(count - 1, true);
                    await Task.Delay(hangTime);
                    servers.SetPaused(count - 1, false);
                });
                double otherResponse = Finish(
                    MeasureResponseTime(rooms, hangTime, player => player.Server != count - 1));
                yield return new("median response of the others while one server hangs", otherResponse, 100, " ms");
                // The server must be running again before the next phase pauses servers in turn.
                hangTask.GetAwaiter().GetResult();
                double longestSearch = Finish(SearchWhileOneHangs(servers, players, count));
                yield return new("longest search on the others while one server hangs", longestSearch, 4, " s");
            }
            Disconnect(players.Select(player => player.Connection));
        }
    }

    /// <summary>Puts the players into rooms of six, wherever they are connected.</summary>
    static async Task<(BenchPlayer Player, RoomClientIdentity Guest, string Room)[]> EnterRooms(BenchPlayer[] players)
    {
        // Mixes players of different servers into the same rooms. This reorders the caller's
        // array, so later phases see the shuffled order too.
        Random.Shared.Shuffle(players);
        var options = new RoomOptions(PlayersOfMatch) { PlayerTtl = 60_000 };
        return await Task.WhenAll(players.Select(async (player, i) =>
        {
            var client = new RoomClientIdentity("eu", "", player.Connection.Id, WriteNumber);
            string room = "room" + i / PlayersOfMatch;
            // The join uses request number 1, which is also the initial RequestNumber.
            // MeasureResponseTime increments before sending, so the first change gets 2.
            await player.Connection.Request(new JoinRoom(client, 1, JoinMethod.JoinOrCreate, room, null, options));
            return (player, client, room);
        }));
    }

    /// <returns>the median response time in milliseconds; unfinished requests count with the time until now</returns>
    static async Task<double> MeasureResponseTime((BenchPlayer Player, RoomClientIdentity Guest, string Room)[] rooms,
        TimeSpan time, Func<BenchPlayer, bool> isMeasured)
    {
        var requests = new List<(long Start, Task<double> Duration)>();
        var watch = Stopwatch.StartNew();
        // Changes are sent on a schedule, without waiting for responses, so a slow server doesn't
        // reduce the load. After 5 ms, 7.5 changes are due and the inner loop sends 8; after a
        // late wake-up it catches up.
        for (int changeCount = 0; watch.Elapsed < time; await Task.Delay(5))
        {
            for (; changeCount < watch.Elapsed.TotalSeconds * ChangesPerSecond; changeCount++)
            {
                var (player, client, room) = rooms[Random.Shared.Next(rooms.Length)];
                // A skipped change still counts, so the other players keep their usual rate:
                // without one of four equal servers, about 1125 of 1500 changes per second remain.
                if (!isMeasured(player)) continue;
                player.RequestNumber++;
                var change = new UpdateRoom(client, room, [new(player.RequestNumber, new() { { "n", changeCount } })]);
                long start = Stopwatch.GetTimestamp();
                requests.Add((start, TimeRequest(start, player.Connection.Request(change))));
            }
        }
        var times = requests.Select(request => request.Duration.IsCompletedSuccessfully ? request.Duration.Result
            : Stopwatch.GetElapsedTime(request.Start).TotalMilliseconds);
        // The query is lazy and must be evaluated here. After the wait below, no request would
        // count as unfinished any more.
        double[] sortedTimes = [.. times.Order()];
        // Leaves no request pending for the next phase, and throws if one failed.
        await Task.WhenAll(requests.Select(request => request.Duration));
        return sortedTimes[sortedTimes.Length / 2];

        static async Task<double> TimeRequest(long start, Task response)
        {
            await response;
            return Stopwatch.GetElapsedTime(start).TotalMilliseconds;
        }
    }

    /// <summary>
    /// Pauses each server in turn while up to 50 players of the others search at once, and returns
    /// the longest search in seconds.
    /// </summary>
    static async Task<double> SearchWhileOneHangs(Servers servers, BenchPlayer[] players, int count)
    {
        const int PlayerCount = 50;
        double maxTime = 0;
        for (int hangingServer = 0; hangingServer < count; hangingServer++)
        {
            await Task.Delay(hangTime);        // until the server that hung last has rejoined the others
            servers.SetPaused(hangingServer, true);
            // The query is lazy: the searches start in Task.WhenAll, when the server is already
            // paused.
            var searches = players.Where(player => player.Server != hangingServer).Take(PlayerCount).Select(TimeSearch);
            double[] times = await Task.WhenAll(searches);
            maxTime = Math.Max(maxTime, times.Max());
            servers.SetPaused(hangingServer, false);
        }
        return maxTime;

        static async Task<double> TimeSearch(BenchPlayer player)
        {
            // A player can be picked again for another hanging server and keeps the same client
            // number, so the request number has to rise.
            player.RequestNumber++;
            var client = new RoomClientIdentity("eu", "", player.Connection.Id, HangNumber);
            var search = new JoinRoom(client, player.RequestNumber, JoinMethod.JoinRandomOrCreate, null,
                new(PlayersOfMatch, []), new(PlayersOfMatch));
            long start = Stopwatch.GetTimestamp();
            await player.Connection.Request(search);
            return Stopwatch.GetElapsedTime(start).TotalSeconds;
        }
    }

    static double GetMemory(Process server)
    {
        // Process caches its values, so without this the second call could return the first one's
        // memory.
        server.Refresh();
        return server.WorkingSet64 / 1024.0;
    }

    /// <summary>
    /// Clients make progress only through DispatchEvents, so all of them are served until the
    /// condition holds for everyone. Connect must have been called before.
    /// </summary>
    static void UpdateUntil(BenchPlayer[] players, Func<BenchPlayer, bool> condition)
    {
        for (var watch = Stopwatch.StartNew(); !players.All(condition); Thread.Sleep(1))
        {
            foreach (var player in players) player.Client!.DispatchEvents();
            if (watch.Elapsed.TotalMinutes > 5)
                throw new InvalidOperationException("some players are still waiting after five minutes");
        }
    }

    static double MeasureSearchTime(BenchPlayer[] players)
    {
        foreach (var player in players) player.Connect();
        // Connecting is not part of the measured time.
        UpdateUntil(players, p => p.Client!.IsConnected);
        long start = Stopwatch.GetTimestamp();
        var room = new RoomOptions(PlayersOfMatch) { Properties = new() { { "C0", 0 } }, LobbyProperties = ["C0"] };
        foreach (var player in players)
            player.Client!.JoinRandomOrCreateRoom(new(PlayersOfMatch, new() { { "C0", 0 } }), room);
        UpdateUntil(players, p => p.Client!.InRoom);
        double seconds = Stopwatch.GetElapsedTime(start).TotalSeconds;
        int rooms = players.Select(p => p.Client!.CurrentRoom!.Name).Distinct().Count();
        // 600 players must end up in exactly 100 rooms. More rooms mean that searches opened new
        // ones instead of filling those with free places.
        return rooms == players.Length / PlayersOfMatch ? seconds
            : throw new InvalidOperationException($"{players.Length} players are in {rooms} rooms");
    }

    /// <summary>Lets all players go from room to room without a pause, and returns the searches per second.</summary>
    static async Task<double> MeasureSearchRate(BenchPlayer[] players, bool isOnce)
    {
        // Players from MeasureServers have no client here, because they search through the
        // connection alone.
        foreach (var player in players) player.Client?.Close();
        int searchCount = 0;
        bool isRunning = true;
        var options = new RoomOptions(PlayersOfMatch) { Properties = new() { { "C0", 4 } }, LobbyProperties = ["C0"] };
        // ToArray starts every player's loop now, and only once. Each player has one request under
        // way at a time, so the rate depends on how fast the server answers.
        var searchTasks = players.Select(async player =>
        {
            var client = new RoomClientIdentity("eu", "", player.Connection.Id, SearchNumber);
            for (long number = 1; isRunning; number++)
            {
                // Changes the account before searches 60, 120 and so on, while the client and its
                // rising numbers stay the same.
                if (number % SearchesPerAccount == 0)
                {
                    using var key = DeviceKey.Create();
                    await player.Connection.SignIn(key, isNew: true);
                }
                var search = new JoinRoom(client, number, JoinMethod.JoinRandomOrCreate, null,
                    new(PlayersOfMatch, new() { { "C0", 4 } }), options);
                await player.Connection.Request(search);
                // The loops run concurrently and share this counter, so a plain increment could
                // lose searches.
                Interlocked.Increment(ref searchCount);
            }
        }).ToArray();
        await Task.Delay(TimeSpan.FromSeconds(isOnce ? 1 : WarmUpSeconds));
        double rate = await MeasureRate();
        double lastRate;
        // Rates of 1000, 1100 and 1140 end the loop, as the last rise is below 5%, and 1140 is
        // returned. With isOnce, the rate stays equal to lastRate and the loop ends after one
        // pass.
        do
        {
            lastRate = rate;
            if (!isOnce) rate = await MeasureRate();
        }
        while (rate > lastRate * MinRise);
        isRunning = false;
        // Each player finishes the current search first. Exceptions from the loops surface only
        // here.
        await Task.WhenAll(searchTasks);
        return Math.Max(rate, lastRate);

        async Task<double> MeasureRate()
        {
            int start = searchCount;
            var watch = Stopwatch.StartNew();
            await Task.Delay(Seconds * 1000);
            // Divides by the time that really passed, since the delay can last longer than
            // requested.
            return (searchCount - start) / watch.Elapsed.TotalSeconds;
        }
    }
}
