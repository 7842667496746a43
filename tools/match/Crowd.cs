using Velmora.Sim;
using Velmora.Simulation;

namespace Velmora.Tools;

/// <summary>The clients of one match, all in this program, each with a player or only watching. They must agree on every tick.</summary>
sealed class Crowd(int size) : IDisposable
{
    readonly RelaySession?[] sessions = new RelaySession?[size];
    readonly IRelayLink[] links = new IRelayLink[size];
    readonly IPlayer?[] players = new IPlayer?[size];
    readonly List<ulong>[] sums = new List<ulong>[size];
    int compared;

    /// <summary>The client that tells what happens.</summary>
    public RelaySession First => sessions[0]!;

    /// <summary>What its player has done so far.</summary>
    public TickLog Log => links[0].Log;

    /// <summary>Starts a client, or starts it anew. What it knows of the match comes over its link, from the first tick on.</summary>
    public void Join(int client, MatchSetup setup, IRelayLink link, int slot, IPlayer? player)
    {
        sessions[client]?.Dispose();
        (links[client], players[client]) = (link, player);
        var session = sessions[client] = new(setup, link, player != null ? [slot] : []) { PollInput = _ => player!.NextInput() };
        var mine = sums[client] = [];
        compared = 0;
        session.TickClosed += frame =>
        {
            if (frame.Tick <= mine.Count) mine.RemoveRange(frame.Tick - 1, mine.Count - frame.Tick + 1);       // the match is run again
            mine.Add(frame.Checksum());
            compared = Math.Min(compared, mine.Count - 1);
        };
        if (player != null) session.SendRecord(slot, player.Record);
    }

    /// <returns>false: they differ</returns>
    public bool Update(double seconds)
    {
        for (int i = 0; i < size; i++)
        {
            var session = sessions[i]!;
            if (players[i] is { } player && session.LocalSlots is [var slot])
            {
                if (player.NextCommand() is { } command) session.SendCommand(slot, command);
                if (player.NextRecord(session.Verified) is { } changed) session.SendRecord(slot, changed);
            }
            session.Update(seconds);
        }
        for (int all = sums.Min(s => s.Count); compared < all; compared++)
            for (int i = 1; i < size; i++)
                if (sums[i][compared] != sums[0][compared])
                {
                    Console.Error.WriteLine($"tick {compared + 1}: clients 0 and {i} differ: {WhoIsRight(compared + 1, i)}");
                    return false;
                }
        return true;
    }

    /// <summary>Runs the closed ticks again up to there.</summary>
    string WhoIsRight(int tick, int client)
    {
        using var straight = First.Setup.FirstFrame();
        var input = new TickInput();
        for (int i = 0; i < tick; i++)
        {
            Log.Read(Log[i], input);
            straight.Step(input, verified: true);
        }
        int right = straight.Checksum() == sums[0][tick - 1] ? 0 : straight.Checksum() == sums[client][tick - 1] ? client : -1;
        return right < 0 ? "a straight run has a third result" : $"client {right} is right";
    }

    public void Dispose()
    {
        foreach (var session in sessions) session?.Dispose();
    }
}
