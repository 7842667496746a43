using System.Text.Json;

namespace Velmora.Tools;

/// <summary>Honest players in a program of their own, as they would be: what others do to a server doesn't slow down their machines.</summary>
sealed class HonestMatch : IDisposable
{
    sealed record Seats(string Host, MatchTicket[] Tickets);
    sealed record Felt(double Ticks, double Gap);

    readonly Child program;

    /// <summary>Is there when all get their ticks.</summary>
    public HonestMatch(string host, MatchTicket[] tickets)
    {
        program = new(new(Environment.ProcessPath!, ["attack", "--plays"]) { RedirectStandardInput = true, RedirectStandardOutput = true });
        program.Process.StandardInput.WriteLine(CloudJson.Write(new Seats(host, tickets)).GetRawText());
        Count();
    }

    /// <inheritdoc cref="RelayCrowd.Count"/>
    public (double Ticks, double Gap) Count()
    {
        program.Process.StandardInput.WriteLine();
        string said = program.Process.StandardOutput.ReadLine() ?? throw new IOException("the honest players have gone");
        var felt = JsonSerializer.Deserialize<Felt>(said, CloudJson.Options)!;
        return (felt.Ticks, felt.Gap);
    }

    /// <summary>What that program does.</summary>
    public static int Play()
    {
        var seats = JsonSerializer.Deserialize<Seats>(Console.ReadLine()!, CloudJson.Options)!;
        using var crowd = new RelayCrowd(seats.Host, seats.Tickets);
        while (!crowd.IsComplete) Thread.Sleep(100);
        while (Console.ReadLine() != null)
        {
            var (ticks, gap) = crowd.Count();
            Console.WriteLine(CloudJson.Write(new Felt(ticks, gap)).GetRawText());
        }
        return 0;
    }

    public void Dispose() => program.Dispose();
}
