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
    /// Number of searches per account. After that, a new account continues, because accounts can't open rooms without
    /// end.
    /// </summary>
    const int SearchesPerAccount = 60;

    /// <summary>
    /// Seconds before measuring, because a new server is still compiling its code. Measuring ends when the result rises
    /// by less than <c>Rises</c>.
    /// </summary>
    const int WarmUpSeconds = 25;
    const double Rises = 1.05;

    static readonly TimeSpan hangTime = TimeSpan.FromSeconds(3);

    sealed class BenchPlayer(Connection connection) : IRoomListener
    {
        public RoomClient? Client { get; private set; }
        public Connection Connection => connection;

        /// <summary>Index of the server that the player is connected to, and the number of the last request.</summary>
        public int Server { get; init; }
        public long Number { get; set; } = 1;

        public void Connect()
        {
            Client = new(connection, this);
            Client.Connect(new("velmora", "", "", "eu"));
            Client.UserId = connection.SignedIn!.User.Id;
        }
    }

    /// <summary>
    /// Client numbers for the different measurements. Each one is higher, so that its requests don't count as
    /// repetitions.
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
            // After the first players, because they make the server compile code once.
            double before = Memory(server.Process);
            BenchPlayer[] players = [.. ServerBench.Enter(address, crowd).GetAwaiter().GetResult()
                .Select(connection => new BenchPlayer(connection))];
            double memory = (Memory(server.Process) - before) / crowd;
            yield return new($"{crowd} players who search at once get rooms within", MeasureSearch(players), 2, " s");
            yield return new("room searches per second on one server",
                Search(players, isOnce).GetAwaiter().GetResult(), 2000, "", IsLeast: true);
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
            BenchPlayer[] players = [.. Task.WhenAll(servers.Addresses.Select(address =>
                ServerBench.Enter(address, crowd / count))).GetAwaiter().GetResult()
                .SelectMany((own, i) => own.Select(connection => new BenchPlayer(connection) { Server = i }))];
            string these = (count == 1 ? "one server" : $"{count} servers")
                + (servers.HaveCores ? ", a core each" : "");
            double found = Search(players, isOnce).GetAwaiter().GetResult();
            yield return new($"searches per second by {crowd} players, {these}", found,
                count switch { 1 => servers.HaveCores ? 900 : 1500, 2 => 1500, _ => 2500 }, "", IsLeast: true);
            if (count == 1) alone = found;
            if (count == 4) yield return new("the same, times one server", found / alone, servers.HaveCores ? 2 : 1,
                "x", IsLeast: true);
            var rooms = EnterRooms(players).GetAwaiter().GetResult();
            yield return new($"median response, {Writes} room changes per second, {these}",
                Write(rooms, TimeSpan.FromSeconds(Seconds), _ => true).GetAwaiter().GetResult(), 20, " ms");
            if (count == 4)
            {
                var ending = Task.Run(async () =>
                {
                    servers.Hang(count - 1, true);
                    await Task.Delay(hangTime);
                    servers.Hang(count - 1, false);
                });
                yield return new($"median response of the others while one server hangs",
                    Write(rooms, hangTime, player => player.Server != count - 1).GetAwaiter().GetResult(), 100, " ms");
                ending.GetAwaiter().GetResult();
                yield return new("longest search on the others while one server hangs",
                    SearchWhileOneHangs(servers, players, count).GetAwaiter().GetResult(), 4, " s");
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
            for (; written < watch.Elapsed.TotalSeconds * Writes; written++)
            {
                var (player, client, room) = rooms[Random.Shared.Next(rooms.Length)];
                if (!counts(player)) continue;
                long start = Stopwatch.GetTimestamp();
                all.Add((start, Took(start, player.Connection.Request(new UpdateRoom(client, room,
                    [new(++player.Number, new() { { "n", written } })])))));
            }
        double[] took = [.. all.Select(one => one.Took.IsCompletedSuccessfully
            ? one.Took.Result : Stopwatch.GetElapsedTime(one.Start).TotalMilliseconds)
            .Order()];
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
            await Task.Delay(hangTime);                                // until the last server is back among the others
            servers.Hang(one, true);
            maxTime = Math.Max(maxTime,
                (await Task.WhenAll(players.Where(player => player.Server != one).Take(Few).Select(Took))).Max());
            servers.Hang(one, false);
        }
        return maxTime;

        static async Task<double> Took(BenchPlayer player)
        {
            long start = Stopwatch.GetTimestamp();
            await player.Connection.Request(new JoinRoom(new("eu", "", player.Connection.Id, Hanging), ++player.Number,
                JoinMethod.JoinRandomOrCreate, null, new(PlayersOfMatch, []), new(PlayersOfMatch)));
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

    /// <summary>All players go from room to room without a pause.</summary>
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
                await player.Connection.Request(new JoinRoom(client, number, JoinMethod.JoinRandomOrCreate, null,
                    new(PlayersOfMatch, new() { { "C0", 4 } }),
                    options));
                Interlocked.Increment(ref found);
            }
        }).ToArray();
        await Task.Delay(TimeSpan.FromSeconds(isOnce ? 1 : WarmUpSeconds));
        double each = await Count(), before;
        do before = each; while (!isOnce && (each = await Count()) > before * Rises);
        goesOn = false;
        await Task.WhenAll(searching);
        return Math.Max(each, before);

        async Task<double> Count()
        {
            var (start, watch) = (found, Stopwatch.StartNew());
            await Task.Delay(Seconds * 1000);
            return (found - start) / watch.Elapsed.TotalSeconds;
        }
    }
}
