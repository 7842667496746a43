using System.Diagnostics;
using Velmora.Online;

namespace Velmora.Tools;

/// <summary>Rooms: how fast a crowd finds its matches, and what each waiting player costs.</summary>
static class RoomBench
{
    const int Crowd = 600, PlayersOfMatch = 6, Seconds = 4;

    sealed class Player(Connection connection) : IRoomListener
    {
        public RoomClient Client { get; private set; } = null!;
        public Connection Connection => connection;

        public void Connect()
        {
            Client = new(connection, this);
            Client.Connect(new("velmora", "", "bench", "eu"), "cat");
            Client.UserId = connection.SignedIn!.User.Id;
        }
    }

    public static IEnumerable<Bar> Run()
    {
        string folder = Directory.CreateTempSubdirectory("velmora").FullName;
        using (var server = ServerBench.Start(Path.Combine(folder, "bench.db"), out var address))
        {
            double before = Memory(server.Process);
            Player[] players = [.. ServerBench.Enter(address, Crowd).GetAwaiter().GetResult().Select(connection => new Player(connection))];
            double memory = (Memory(server.Process) - before) / Crowd;
            yield return new($"{Crowd} players who search at once are in rooms", Gather(players), 2, " s");
            yield return new("searches for a room that a server answers in a second", Search(players).GetAwaiter().GetResult(), 2000, "", IsLeast: true);
            yield return new("memory of the server for a connected player", memory, 250, " KB");
            foreach (var player in players) player.Connection.DisposeAsync().AsTask().GetAwaiter().GetResult();
        }
        Directory.Delete(folder, true);
    }

    static double Memory(Process server)
    {
        server.Refresh();
        return server.WorkingSet64 / 1024.0;
    }

    static void Serve(Player[] players, Func<Player, bool> until)
    {
        for (var watch = Stopwatch.StartNew(); !players.All(until); Thread.Sleep(1))
        {
            foreach (var player in players) player.Client.Service();
            if (watch.Elapsed.TotalMinutes > 5) throw new InvalidOperationException("some players wait for ever");
        }
    }

    static double Gather(Player[] players)
    {
        foreach (var player in players) player.Connect();
        Serve(players, p => p.Client.IsConnected);
        long start = Stopwatch.GetTimestamp();
        var room = new RoomOptions(PlayersOfMatch) { Properties = new() { { "C0", 0 } }, LobbyProperties = ["C0"] };
        foreach (var player in players) player.Client.JoinRandomOrCreateRoom(new(PlayersOfMatch, "C0 = 0"), room);
        Serve(players, p => p.Client.InRoom);
        double seconds = Stopwatch.GetElapsedTime(start).TotalSeconds;
        int rooms = players.Select(p => p.Client.CurrentRoom!.Name).Distinct().Count();
        return rooms == Crowd / PlayersOfMatch ? seconds : throw new InvalidOperationException($"{Crowd} players are in {rooms} rooms");
    }

    /// <summary>Everybody goes from room to room, without a pause.</summary>
    static async Task<double> Search(Player[] players)
    {
        foreach (var player in players) player.Client.Close();
        int found = 0;
        bool goesOn = true;
        var options = new RoomOptions(PlayersOfMatch) { Properties = new() { { "C0", 4 } }, LobbyProperties = ["C0"] };
        var searching = players.Select(async player =>
        {
            var guest = new RoomGuest("eu", "search", "cat", player.Connection.Id, int.MaxValue);
            for (long number = 1; goesOn; number++)
            {
                await player.Connection.Ask(new SeekRoom(guest, number, Seeking.JoinRandomOrCreate, null, new(PlayersOfMatch, "C0 = 4"), options));
                Interlocked.Increment(ref found);
            }
        }).ToArray();
        await Task.Delay(1000);
        int before = found;
        var watch = Stopwatch.StartNew();
        await Task.Delay(Seconds * 1000);
        double each = (found - before) / watch.Elapsed.TotalSeconds;
        goesOn = false;
        await Task.WhenAll(searching);
        return each;
    }
}
