using System.Diagnostics;
using Velmora.Sim;
using Velmora.Simulation;

namespace Velmora.Tools;

/// <summary>Several clients on a bad network, each with a player; they must agree on every tick.</summary>
sealed class ClientMatch(Content content, MatchPlan plan, IPlayer[] players, int seed, Road road)
{
    readonly Relay relay = new(new MatchRules());

    // Who plays alone gets company that only watches.
    readonly RelaySession[] sessions = new RelaySession[Math.Max(players.Length, 2)];
    readonly List<ulong>[] sums = new List<ulong>[Math.Max(players.Length, 2)];

    /// <summary>The match is over when it gets there.</summary>
    public GamePlayStatus End { get; init; } = GamePlayStatus.Finished;

    /// <summary>The tick in which the last client's program is started anew; 0: never.</summary>
    public int RejoinAt { get; init; }

    public int Run(int ticks, string? record, TextWriter to)
    {
        for (int i = 0; i < sessions.Length; i++) Join(i);
        var timeline = new Timeline(sessions[0], to);
        var watch = Stopwatch.StartNew();
        while (relay.Log.Count < ticks && sessions[0].Verified.Global.Status < End)
        {
            relay.Close();
            if (relay.Log.Count == RejoinAt)
            {
                sessions[^1].Dispose();
                Join(sessions.Length - 1);
            }
            for (int i = 0; i < players.Length; i++)
            {
                if (players[i].NextCommand() is { } command) sessions[i].SendCommand(i, command);
                if (players[i].NextRecord(sessions[i].Verified) is { } changed) sessions[i].SendRecord(i, changed);
            }
            foreach (var session in sessions) session.Update(1.0 / MatchPlan.TickRate);
            if (!Agree()) return 1;
        }
        MatchCommand.Save(record, relay.Log, plan.Config);
        to.WriteLine(MatchCommand.Result(sessions[0].Verified, timeline.Winner, sessions[0].Verified.Tick, watch.Elapsed, 0));
        foreach (var session in sessions) session.Dispose();
        return Log.Errors > 0 ? 1 : 0;
    }

    /// <summary>Starts a client. What it knows of the match comes from the relay, from the first tick on.</summary>
    void Join(int i)
    {
        var link = new UnsteadyLink(relay, seed + i, road.Delay / 1000.0, road.Jitter / 1000.0, road.Loss / 100.0);
        bool isPlayer = i < players.Length;
        var session = sessions[i] = new(plan.Setup(content), link, isPlayer ? [i] : []) { PollInput = slot => players[slot].NextInput() };
        var mine = sums[i] = [];
        compared = 0;
        session.TickClosed += frame => mine.Add(frame.Checksum());
        if (isPlayer) session.SendRecord(i, players[i].Record);
    }

    int compared;

    bool Agree()
    {
        for (int all = sums.Min(s => s.Count); compared < all; compared++)
            for (int i = 1; i < sums.Length; i++)
                if (sums[i][compared] != sums[0][compared])
                {
                    Console.Error.WriteLine($"tick {compared + 1}: clients 0 and {i} differ: {WhatDiffers(compared + 1, i)}");
                    return false;
                }
        return true;
    }

    /// <summary>Runs the closed ticks again up to there, to name the first field.</summary>
    string WhatDiffers(int tick, int client)
    {
        using var straight = plan.Setup(content).FirstFrame();
        var input = new TickInput();
        for (int i = 0; i < tick; i++)
        {
            relay.Log.Read(relay.Log[i], input);
            straight.Step(input, verified: true);
        }
        int right = straight.Checksum() == sums[0][tick - 1] ? 0 : straight.Checksum() == sums[client][tick - 1] ? client : -1;
        return right < 0 ? "a straight run has a third result" : $"client {right} is right";
    }
}
