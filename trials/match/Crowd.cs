using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Trials;

/// <summary>
/// The clients of one match, all in this program, each with a player or only watching. In every tick they must agree with
/// a run that knows no network, which also tells what happens.
/// </summary>
/// <param name="ticks">The match is over then, or when it gets to <paramref name="end"/>.</param>
sealed class Crowd(int size, int ticks, GamePlayStatus end, TextWriter to) : IDisposable
{
    readonly RelaySession?[] sessions = new RelaySession?[size];
    readonly IPlayer?[] players = new IPlayer?[size];
    readonly List<ulong> sums = [];
    readonly TickInput closed = new();
    StraightRun? straight;

    /// <summary>How a player tells his relay who he is.</summary>
    public Func<RuntimePlayer, IWire> Say { get; init; } = static player => player;

    /// <summary>Where somebody has lived through another match than the others.</summary>
    public string? Difference { get; private set; }

    /// <summary>The last tick's checksum.</summary>
    public ulong End => sums[^1];

    bool IsPlayed => straight != null && (straight.Verified.Tick >= ticks || straight.Verified.Global.Status >= end);

    /// <summary>Everybody has lived through the whole match, or somebody through another one.</summary>
    public bool IsOver => Difference != null || IsPlayed && sessions.All(s => s!.Verified.Tick >= sums.Count);

    /// <summary>Starts a client, or starts it anew. What it knows of the match comes over its link, from the settings and the first tick on.</summary>
    public void Join(int client, Content content, IRelayLink link, int slot, IPlayer? player)
    {
        sessions[client]?.Dispose();
        players[client] = player;
        var session = sessions[client] = new(link, content.NewMatch, player != null ? [slot] : []) { PollInput = _ => player!.NextInput() };
        int reached = 0;
        session.TickClosed += frame =>
        {
            if (frame.Tick <= reached) Restart();       // the match has moved to another machine, which knows less of it
            reached = frame.Tick;
            RunUpTo(frame.Tick, session.Setup, link.Log);
            if (frame.Tick <= sums.Count && frame.Checksum() != sums[frame.Tick - 1])
                Difference ??= $"tick {frame.Tick}: client {client} went astray: {WhatDiffers(frame, link.Log)}";
        };
        if (player != null) session.SendRecord(slot, Say(player.Record));
    }

    void Restart()
    {
        straight?.Dispose();
        straight = null;
        sums.Clear();
    }

    void RunUpTo(int tick, MatchSetup setup, TickLog log)
    {
        straight ??= new(setup, to);
        while (sums.Count < tick && !IsPlayed)
        {
            log.Read(log[sums.Count], closed);
            straight.Step(closed);
            sums.Add(straight.Verified.Checksum());
        }
    }

    /// <summary>Runs the closed ticks again up to there, to name the first field.</summary>
    string? WhatDiffers(Frame frame, TickLog log)
    {
        using var again = straight!.Setup.FirstFrame();
        var input = new TickInput();
        while (again.Tick < frame.Tick)
        {
            log.Read(log[again.Tick], input);
            again.Step(input, verified: true);
        }
        return again.Difference(frame);
    }

    public void Update(double seconds)
    {
        for (int i = 0; i < size; i++)
        {
            var session = sessions[i]!;
            if (players[i] is { } player && session.LocalSlots is [var slot])
            {
                if (player.NextCommand() is { } command) session.SendCommand(slot, command);
                if (player.NextRecord(session.Verified) is { } changed) session.SendRecord(slot, Say(changed));
            }
            session.Update(seconds);
        }
    }

    /// <returns>The program's exit code.</returns>
    public int Finish(string? record, string? dump)
    {
        if (Difference != null) Console.Error.WriteLine(Difference);
        straight!.Finish(record, dump);
        return Difference != null || Log.Errors > 0 ? 1 : 0;
    }

    public void Dispose()
    {
        foreach (var session in sessions) session?.Dispose();
        straight?.Dispose();
    }
}
