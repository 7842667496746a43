using System.Text.Json;

namespace Velmora.Tools;

/// <summary>What was felt in some seconds.</summary>
/// <param name="Ticks">closed in a second, for whoever had the fewest</param>
/// <param name="Gap">the longest time without one, in milliseconds</param>
/// <param name="Half">of the answers came within so many milliseconds</param>
readonly record struct Felt(double Ticks, double Gap, double Half, double Longest)
{
    /// <summary>A machine has its moods: what is worse than twice as bad was felt.</summary>
    public bool IsAsIn(Felt calm) => Ticks > .95 * calm.Ticks && Gap < 2 * calm.Gap + 100 && Half < 2 * calm.Half + 5;
}

/// <summary>
/// Honest players in a program of their own, as they would be: what others do to a server doesn't slow down their machines. Six play, and
/// one asks for things all the time.
/// </summary>
sealed class HonestMatch : IDisposable
{
    sealed record Seats(Uri Server, MatchTicket[] Tickets);

    readonly Child program;

    /// <summary>Is there when all get their ticks.</summary>
    public HonestMatch(Uri server, MatchTicket[] tickets)
    {
        program = new(new(Environment.ProcessPath!, ["attack", "--plays"]) { RedirectStandardInput = true, RedirectStandardOutput = true });
        program.Process.StandardInput.WriteLine(CloudJson.Write(new Seats(server, tickets)).GetRawText());
        Count();
    }

    /// <summary>Since it was asked last.</summary>
    public Felt Count()
    {
        program.Process.StandardInput.WriteLine();
        string said = program.Process.StandardOutput.ReadLine() ?? throw new IOException("the honest players have gone");
        return JsonSerializer.Deserialize<Felt>(said, CloudJson.Options);
    }

    /// <summary>What that program does.</summary>
    public static int Play()
    {
        var seats = JsonSerializer.Deserialize<Seats>(Console.ReadLine()!, CloudJson.Options)!;
        using var crowd = new RelayCrowd(seats.Server.Host, seats.Tickets);
        while (!crowd.IsComplete) Thread.Sleep(100);
        return MainLoop.Run(async () =>
        {
            await using var caller = await ServerBench.Enter(seats.Server);
            while (true)
            {
                var asked = Task.Run(Console.ReadLine);
                var answers = await ServerBench.Delays(caller, asked);
                if (await asked == null) return 0;
                var (ticks, gap) = crowd.Count();
                Console.WriteLine(CloudJson.Write(new Felt(ticks, gap, answers[answers.Count / 2], answers[^1])).GetRawText());
            }
        });
    }

    public void Dispose() => program.Dispose();
}
