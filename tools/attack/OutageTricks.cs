using System.Diagnostics;
using System.Net;
using System.Net.Sockets;
using Velmora.Sim;

namespace Velmora.Tools;

/// <summary>Tricks that use a server outage. Each starts its own servers.</summary>
static class OutageTricks
{
    /// <summary>
    /// Maximum time for which a match may wait for ticks that a client claims to have, and a player for a room.
    /// </summary>
    static readonly TimeSpan maxWait = TimeSpan.FromSeconds(30);

    /// <summary>
    /// After a server crash, a client claims to have more ticks of the match than the others, and never sends them.
    /// </summary>
    public static async Task<string?> ClaimUnknownTicks(Uri _)
    {
        const int PlayedTicks = 120, ClaimedTicks = 900_000;
        string folder = Directory.CreateTempSubdirectory("velmora").FullName;
        string database = Path.Combine(folder, "outage.db");
        int port = FindFreePort();
        var server = ServerBench.Start(database, out var address, port: port);
        try
        {
            await using var victim = await Tricks.Enter(address);
            await using var liar = await Tricks.Enter(address);
            var seats = await TestMatchRoom.Create([victim, liar], MatchModeType.CreateRoom);
            using var link = await NetworkLink.Enter(victim, seats[0], new MatchRules());
            using (var otherLink = await NetworkLink.Enter(liar, seats[1], new MatchRules()))
                await UpdateUntil(() => link.Log.Count > PlayedTicks, link, otherLink);
            server.Dispose();
            server = ServerBench.Start(database, out address, port: port);
            int knownTicks = link.Log.Count;
            var intruders = new List<Intruder>();
            var watch = Stopwatch.StartNew();
            while (link.Log.Count < knownTicks + PlayedTicks && watch.Elapsed < maxWait)
            {
                var ticket = await liar.Request(seats[1] with { KnownTicks = 1 });
                intruders.Add(new(address.Host, ticket, claimedTicks: ClaimedTicks));
                long joinTime = Stopwatch.GetTimestamp();
                bool HasWaited() => link.Log.Count > knownTicks + PlayedTicks
                    || Stopwatch.GetElapsedTime(joinTime).TotalSeconds > 1;
                await UpdateUntil(HasWaited, link);
            }
            foreach (var intruder in intruders) intruder.Dispose();
            return link.Log.Count < knownTicks + PlayedTicks ? $"a match that stops for {maxWait.TotalSeconds} s"
                : null;
        }
        finally
        {
            server.Dispose();
            Directory.Delete(folder, true);
        }
    }

    static async Task UpdateUntil(Func<bool> condition, params NetworkLink[] links)
    {
        var tick = new Engine.TickInput();
        for (; !condition(); await Task.Delay(4))
            foreach (var link in links)
            {
                link.Update(.004);
                while (link.Receive(tick)) { }
                link.Flush();
            }
    }

    /// <summary>
    /// A server hangs until the other servers have given it up, and then rejoins them. Players who only know this
    /// server must get rooms there.
    /// </summary>
    public static async Task<string?> HangOnce(Uri _)
    {
        const int HangMilliseconds = 6000;
        using var servers = new Servers(2);
        await using var player = await Tricks.Enter(servers.Addresses[1]);
        await CreateRoom(1);
        servers.SetPaused(1, true);
        await Task.Delay(HangMilliseconds);
        servers.SetPaused(1, false);
        var watch = Stopwatch.StartNew();
        while (!await CreateRoom(2))
            if (watch.Elapsed > maxWait) return $"players without rooms for {maxWait.TotalSeconds} s";
        return null;

        Task<bool> CreateRoom(int number)
        {
            var guest = Tricks.Guest(player);
            var request = new JoinRoom(guest, number, JoinMethod.Create, $"room{number}", Options: new(10));
            return Tricks.IsAccepted(player, request);
        }
    }

    static int FindFreePort()
    {
        using var listener = new TcpListener(IPAddress.Loopback, 0);
        listener.Start();
        return ((IPEndPoint)listener.LocalEndpoint).Port;
    }
}
