using System.Diagnostics;
using System.Globalization;
using System.Text.Json;

namespace Velmora.Tools;

/// <summary>How well the server worked for honest players within some seconds.</summary>
/// <param name="Ticks">ticks per second, for the player who got the fewest</param>
/// <param name="Gap">longest time without a tick, in milliseconds</param>
/// <param name="MedianDelays">median times in milliseconds of what players do outside the match</param>
/// <param name="RejectedRequests">rejected requests</param>
/// <param name="UnmeasuredActions">what no player has done during the measurement</param>
/// <param name="HasMatchEnded">whether a player was disconnected from the match, so that nothing was measured</param>
sealed record ServiceQuality(double Ticks, double Gap, Dictionary<string, double> MedianDelays,
    string[] RejectedRequests, string[] UnmeasuredActions, bool HasMatchEnded)
{
    /// <summary>
    /// In milliseconds: how much longer than without an attack the longest gap between ticks may be, and how much the
    /// duration of short requests varies by chance.
    /// </summary>
    const double ToleratedGap = 100, Jitter = 10;

    /// <returns>what was worse than without an attack, or null if the players noticed nothing</returns>
    public string? FindDegradation(ServiceQuality normalQuality)
    {
        if (RejectedRequests.Length > 0)
            return $"{RejectedRequests.Length} requests rejected, such as: {RejectedRequests[0]}";
        if (Gap > normalQuality.Gap + ToleratedGap) return "ticks came late";
        if (Ticks < .95 * normalQuality.Ticks) return "ticks were missing";
        var slow = new List<string>();
        foreach (var (description, delay) in MedianDelays)
        {
            if (!normalQuality.MedianDelays.TryGetValue(description, out double normalDelay)) continue;
            if (delay <= 2 * normalDelay + Jitter) continue;
            slow.Add(string.Create(CultureInfo.InvariantCulture,
                $"{description} took {delay:0} ms instead of {normalDelay:0} ms"));
        }
        return slow.Count > 0 ? string.Join("; ", slow) : null;
    }
}

/// <summary>
/// Honest players in a separate process, because attacks on a server don't slow down the players' machines. Six players
/// are in a match, two of them far away, and others do what players do between matches.
/// </summary>
sealed class HonestMatch : IDisposable
{
    /// <summary>Number of players who are far away from the server.</summary>
    const int DistantPlayers = 2;

    sealed record Seats(Uri Server, MatchTicket[] Tickets);

    readonly ChildProcess program;

    /// <summary>Starts the players, and returns when all of them receive ticks.</summary>
    /// <param name="cores">cores reserved for these players; null for all</param>
    public HonestMatch(Uri server, MatchTicket[] tickets, Range? cores)
    {
        var start = new ProcessStartInfo(Environment.ProcessPath!, ["attack", "--plays"])
        {
            RedirectStandardInput = true,
            RedirectStandardOutput = true,
        };
        program = new(cores is { } reservedCores ? CpuReservation.PinTo(reservedCores, start) : start);
        var seats = CloudJson.Write(new Seats(server, tickets));
        program.Process.StandardInput.WriteLine(seats.GetRawText());
        AccountId = ReadLine();
    }

    /// <summary>Account ID of one of the players.</summary>
    public string AccountId { get; }

    /// <summary>Returns what the players noticed since the last call.</summary>
    public ServiceQuality TakeMeasurement()
    {
        program.Process.StandardInput.WriteLine();
        return JsonSerializer.Deserialize<ServiceQuality>(ReadLine(), CloudJson.Options)!;
    }

    string ReadLine() => program.Process.StandardOutput.ReadLine()
        ?? throw new IOException("the process of the honest players has ended");

    /// <summary>The main loop of the process in which the honest players run.</summary>
    public static int Play()
    {
        var seats = JsonSerializer.Deserialize<Seats>(Console.ReadLine()!, CloudJson.Options)!;
        string host = seats.Server.Host;
        var proxies = seats.Tickets.Take(DistantPlayers).Select(ticket => new LatencyProxy(host, ticket.Port))
            .ToArray();
        var tickets = seats.Tickets.Select((ticket, i) => i < DistantPlayers
            ? ticket with { Port = proxies[i].Port } : ticket);
        using var crowd = new RelayLoad(host, tickets);
        while (!crowd.IsComplete) Thread.Sleep(100);
        int exitCode = MainLoop.Run(async () =>
        {
            await using var players = await HonestPlayers.Enter(seats.Server);
            Console.WriteLine(players.AccountId);
            while (await Task.Factory.StartNew(Console.ReadLine, TaskCreationOptions.LongRunning) != null)
            {
                var (ticks, gap) = crowd.TakeMeasurement();
                var (medianDelays, refused) = players.TakeMeasurement();
                var quality = new ServiceQuality(ticks, gap, medianDelays, refused,
                    [.. players.Actions.Except(medianDelays.Keys)], crowd.HasEnded);
                Console.WriteLine(CloudJson.Write(quality).GetRawText());
            }
            return 0;
        });
        foreach (var proxy in proxies) proxy.Dispose();
        return exitCode;
    }

    public void Dispose() => program.Dispose();
}
