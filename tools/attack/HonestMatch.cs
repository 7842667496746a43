using System.Diagnostics;
using System.Globalization;
using System.Text.Json;

namespace Velmora.Tools;

/// <summary>What was felt in some seconds.</summary>
/// <param name="Ticks">closed in a second, for whoever had the fewest</param>
/// <param name="Gap">the longest time without one, in milliseconds</param>
/// <param name="Half">milliseconds within which half of each thing was done that players do beside</param>
/// <param name="Refused">what they weren't let do</param>
sealed record Felt(double Ticks, double Gap, Dictionary<string, double> Half, string[] Refused)
{
    /// <summary>Milliseconds: so late a tick may be; and so much a machine's moods make of an answer that takes one.</summary>
    const double Late = 100, Mood = 10;

    /// <returns>what was worse than it may be beside the calm; null: nothing was felt</returns>
    public string? Against(Felt calm)
    {
        if (Refused.Length > 0) return $"{Refused.Length} times refused, as: {Refused[0]}";
        if (Gap > calm.Gap + Late) return "ticks came late";
        if (Ticks < .95 * calm.Ticks) return "ticks were missing";
        var slow = Half.Where(one => calm.Half.TryGetValue(one.Key, out double alone) && one.Value > 2 * alone + Mood)
            .Select(one => string.Create(CultureInfo.InvariantCulture, $"{one.Key} in {one.Value:0} ms, alone in {calm.Half[one.Key]:0}")).ToArray();
        return slow.Length > 0 ? string.Join("; ", slow) : null;
    }
}

/// <summary>
/// Honest players in a program of their own, as they would be: what others do to a server doesn't slow down their machines. Six play, two of them
/// far away, and others of their family do what players do between matches.
/// </summary>
sealed class HonestMatch : IDisposable
{
    const int Far = 2;

    sealed record Seats(Uri Server, MatchTicket[] Tickets);

    readonly Child program;

    /// <summary>Is there when all get their ticks.</summary>
    /// <param name="cores">those that they have for themselves; null: all</param>
    public HonestMatch(Uri server, MatchTicket[] tickets, Range? cores)
    {
        var start = new ProcessStartInfo(Environment.ProcessPath!, ["attack", "--plays"]) { RedirectStandardInput = true, RedirectStandardOutput = true };
        program = new(cores is { } own ? Cores.On(own, start) : start);
        program.Process.StandardInput.WriteLine(CloudJson.Write(new Seats(server, tickets)).GetRawText());
        Player = Hear();
    }

    /// <summary>One of the family.</summary>
    public string Player { get; }

    /// <summary>Since it was asked last.</summary>
    public Felt Count()
    {
        program.Process.StandardInput.WriteLine();
        return JsonSerializer.Deserialize<Felt>(Hear(), CloudJson.Options)!;
    }

    string Hear() => program.Process.StandardOutput.ReadLine() ?? throw new IOException("the honest players have gone");

    /// <summary>What that program does.</summary>
    public static int Play()
    {
        var seats = JsonSerializer.Deserialize<Seats>(Console.ReadLine()!, CloudJson.Options)!;
        string host = seats.Server.Host;
        var roads = seats.Tickets.Take(Far).Select(ticket => new LongRoad(host, ticket.Port)).ToArray();
        using var crowd = new RelayCrowd(host, seats.Tickets.Select((ticket, i) => i < Far ? ticket with { Port = roads[i].Port } : ticket));
        while (!crowd.IsComplete) Thread.Sleep(100);
        int done = MainLoop.Run(async () =>
        {
            await using var family = await Family.Enter(seats.Server);
            Console.WriteLine(family.Player);
            while (await Task.Factory.StartNew(Console.ReadLine, TaskCreationOptions.LongRunning) != null)
            {
                var ((ticks, gap), (half, refused)) = (crowd.Count(), family.Count());
                Console.WriteLine(CloudJson.Write(new Felt(ticks, gap, half, refused)).GetRawText());
            }
            return 0;
        });
        foreach (var road in roads) road.Dispose();
        return done;
    }

    public void Dispose() => program.Dispose();
}
