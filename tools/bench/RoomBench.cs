using System.Diagnostics;

namespace Velmora.Tools;

/// <summary>
/// Measures rooms: how quickly many players find their matches, what each waiting player costs, and how much several
/// servers can do together.
/// </summary>
static class RoomBench
{
    const int PlayersOfMatch = 6, Seconds = 4, Writes = 1500, First = 50;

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
    const double Rises = 1.05;

    static readonly TimeSpan hangTime = TimeSpan.FromSeconds(3);

    sealed class BenchPlayer(Connection connection) : IRoomListener
    {
        public RoomClient? Client { get; private set; }
        public Connection Connection => connection;

        /// <summary>Index of the server that the player is connected to.</summary>
        public int Server { get; init; }

        /// <summary>Number of the last request.</summary>
        public long Number { get; set; } = 1;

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
    const int Searching = 999_998, Writing = 999_999, Hanging = 1_000_000;

    public static IEnumerable<Measurement> Run(bool isOnce)
    {
        int crowd = isOnce ? 60 : 600;
        string folder = Directory.CreateTempSubdirectory("velmora").FullName;
        using (var server = ServerBench.Start(Path.Combine(folder, "bench.db"), out var address))
        {
            foreach (var connection in ServerBench.Enter(address, First).GetAwaiter().GetResult())
                connection.DisposeAsync().AsTask().GetAwaiter().GetResult();
            // Measured after the first players, whose requests make the server compile its code.
            double before = Memory(server.Process);
            var connections = ServerBench.Enter(address, crowd).GetAwaiter().GetResult();
            BenchPlayer[] players = [.. connections.Select(connection => new BenchPlayer(connection))];
            double memory = (Memory(server.Process) - before) / crowd;
            double gathering = MeasureSearch(players);
            yield return new($"{crowd} players who search at once get rooms within", gathering, 2, " s");
            double searches = Search(players, isOnce).GetAwaiter().GetResult();
            yield return new("room searches per second on one server", searches, 2000, "", IsLeast: true);
            yield return new("server memory per connected player", memory, 250, " KB");
            foreach (var player in players) player.Connection.DisposeAsync().AsTask().GetAwaiter().GetResult();
        }
        Directory.Delete(folder, true);
        foreach (var bar in Together(5 * crowd, isOnce)) yield return bar;
    }

    static IEnumerable<Measurement> Together(int crowd, bool isOnce)
    {
        double alone = 0;
        foreach (int count in (int[])[1, 2, 4])
        {
            using var servers = new Servers(count, areMeasured: true);
            var entering = servers.Addresses.Select(address => ServerBench.Enter(address, crowd / count));
            var connections = Task.WhenAll(entering).GetAwaiter().GetResult();
            BenchPlayer[] players = [.. connections.SelectMany((own, i) =>
                own.Select(connection => new BenchPlayer(connection) { Server = i }))];
            string these = (count == 1 ? "one server" : $"{count} servers")
                + (servers.HaveCores ? ", a core each" : "");
            double found = Search(players, isOnce).GetAwaiter().GetResult();
            int least = count switch { 1 => servers.HaveCores ? 900 : 1500, 2 => 1500, _ => 2500 };
            yield return new($"searches per second by {crowd} players, {these}", found, least, "", IsLeast: true);
            if (count == 1) alone = found;
            if (count == 4)
            {
                int leastGain = servers.HaveCores ? 2 : 1;
                yield return new("searches per second on four servers, times one", found / alone, leastGain, "x",
                    IsLeast: true);
            }
            var rooms = EnterRooms(players).GetAwaiter().GetResult();
            double response = Write(rooms, TimeSpan.FromSeconds(Seconds), _ => true).GetAwaiter().GetResult();
            yield return new($"median response, {Writes} room changes per second, {these}", response, 20, " ms");
            if (count == 4)
            {
                var ending = Task.Run(async () =>
                {
                    servers.Hang(count - 1, true);
                    await Task.Delay(hangTime);
                    servers.Hang(count - 1, false);
                });
                double others = Write(rooms, hangTime, player => player.Server != count - 1).GetAwaiter().GetResult();
                yield return new("median response of the others while one server hangs", others, 100, " ms");
                ending.GetAwaiter().GetResult();
                double longest = SearchWhileOneHangs(servers, players, count).GetAwaiter().GetResult();
                yield return new("longest search on the others while one server hangs", longest, 4, " s");
            }
            Task.WhenAll(players.Select(player => player.Connection.DisposeAsync().AsTask())).GetAwaiter().GetResult();
        }
    }

    /// <summary>Puts the players into rooms of six, wherever they are connected.</summary>
    static async Task<(BenchPlayer Player, RoomClientIdentity Guest, string Room)[]> EnterRooms(BenchPlayer[] players)
    {
        Random.Shared.Shuffle(players);
        var options = new RoomOptions(PlayersOfMatch) { PlayerTtl = 60_000 };
        return await Task.WhenAll(players.Select(async (player, i) =>
        {
            var client = new RoomClientIdentity("eu", "", player.Connection.Id, Writing);
            string room = "room" + i / PlayersOfMatch;
            await player.Connection.Request(new JoinRoom(client, 1, JoinMethod.JoinOrCreate, room, null, options));
            return (player, client, room);
        }));
    }

    /// <returns>the median response time in milliseconds; unfinished requests count with the time until now</returns>
    static async Task<double> Write((BenchPlayer Player, RoomClientIdentity Guest, string Room)[] rooms, TimeSpan time,
        Func<BenchPlayer, bool> counts)
    {
        var all = new List<(long Start, Task<double> Took)>();
        var watch = Stopwatch.StartNew();
        for (int written = 0; watch.Elapsed < time; await Task.Delay(5))
        {
            for (; written < watch.Elapsed.TotalSeconds * Writes; written++)
            {
                var (player, client, room) = rooms[Random.Shared.Next(rooms.Length)];
                if (!counts(player)) continue;
                player.Number++;
                var change = new UpdateRoom(client, room, [new(player.Number, new() { { "n", written } })]);
                long start = Stopwatch.GetTimestamp();
                all.Add((start, Took(start, player.Connection.Request(change))));
            }
        }
        var times = all.Select(one => one.Took.IsCompletedSuccessfully ? one.Took.Result
            : Stopwatch.GetElapsedTime(one.Start).TotalMilliseconds);
        double[] took = [.. times.Order()];
        await Task.WhenAll(all.Select(one => one.Took));
        return took[took.Length / 2];

        static async Task<double> Took(long start, Task answer)
        {
            await answer;
            return Stopwatch.GetElapsedTime(start).TotalMilliseconds;
        }
    }

    static async Task<double> SearchWhileOneHangs(Servers servers, BenchPlayer[] players, int count)
    {
        const int Few = 50;
        double maxTime = 0;
        for (int one = 0; one < count; one++)
        {
            await Task.Delay(hangTime);        // until the server that hung last has rejoined the others
            servers.Hang(one, true);
            var searches = players.Where(player => player.Server != one).Take(Few).Select(Took);
            double[] times = await Task.WhenAll(searches);
            maxTime = Math.Max(maxTime, times.Max());
            servers.Hang(one, false);
        }
        return maxTime;

        static async Task<double> Took(BenchPlayer player)
        {
            player.Number++;
            var client = new RoomClientIdentity("eu", "", player.Connection.Id, Hanging);
            var search = new JoinRoom(client, player.Number, JoinMethod.JoinRandomOrCreate, null,
                new(PlayersOfMatch, []), new(PlayersOfMatch));
            long start = Stopwatch.GetTimestamp();
            await player.Connection.Request(search);
            return Stopwatch.GetElapsedTime(start).TotalSeconds;
        }
    }

    static double Memory(Process server)
    {
        server.Refresh();
        return server.WorkingSet64 / 1024.0;
    }

    static void Serve(BenchPlayer[] players, Func<BenchPlayer, bool> until)
    {
        for (var watch = Stopwatch.StartNew(); !players.All(until); Thread.Sleep(1))
        {
            foreach (var player in players) player.Client!.DispatchEvents();
            if (watch.Elapsed.TotalMinutes > 5)
                throw new InvalidOperationException("some players are still waiting after five minutes");
        }
    }

    static double MeasureSearch(BenchPlayer[] players)
    {
        foreach (var player in players) player.Connect();
        Serve(players, p => p.Client!.IsConnected);
        long start = Stopwatch.GetTimestamp();
        var room = new RoomOptions(PlayersOfMatch) { Properties = new() { { "C0", 0 } }, LobbyProperties = ["C0"] };
        foreach (var player in players)
            player.Client!.JoinRandomOrCreateRoom(new(PlayersOfMatch, new() { { "C0", 0 } }), room);
        Serve(players, p => p.Client!.InRoom);
        double seconds = Stopwatch.GetElapsedTime(start).TotalSeconds;
        int rooms = players.Select(p => p.Client!.CurrentRoom!.Name).Distinct().Count();
        return rooms == players.Length / PlayersOfMatch ? seconds
            : throw new InvalidOperationException($"{players.Length} players are in {rooms} rooms");
    }

    /// <summary>Lets all players go from room to room without a pause, and returns the searches per second.</summary>
    static async Task<double> Search(BenchPlayer[] players, bool isOnce)
    {
        foreach (var player in players) player.Client?.Close();
        int found = 0;
        bool goesOn = true;
        var options = new RoomOptions(PlayersOfMatch) { Properties = new() { { "C0", 4 } }, LobbyProperties = ["C0"] };
        var searching = players.Select(async player =>
        {
            var client = new RoomClientIdentity("eu", "", player.Connection.Id, Searching);
            for (long number = 1; goesOn; number++)
            {
                if (number % SearchesPerAccount == 0)
                {
                    using var next = DeviceKey.Create();
                    await player.Connection.SignIn(next, isNew: true);
                }
                var search = new JoinRoom(client, number, JoinMethod.JoinRandomOrCreate, null,
                    new(PlayersOfMatch, new() { { "C0", 4 } }), options);
                await player.Connection.Request(search);
                Interlocked.Increment(ref found);
            }
        }).ToArray();
        await Task.Delay(TimeSpan.FromSeconds(isOnce ? 1 : WarmUpSeconds));
        double each = await Count();
        double before;
        do
        {
            before = each;
            if (!isOnce) each = await Count();
        }
        while (each > before * Rises);
        goesOn = false;
        await Task.WhenAll(searching);
        return Math.Max(each, before);

        async Task<double> Count()
        {
            int start = found;
            var watch = Stopwatch.StartNew();
            await Task.Delay(Seconds * 1000);
            return (found - start) / watch.Elapsed.TotalSeconds;
        }
    }
}
