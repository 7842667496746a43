using System.Diagnostics;
using Velmora.Sim;
using Velmora.Simulation;

namespace Velmora.Tools;

/// <summary>Several clients on a bad network, each steering its hero at random; they must agree on every tick.</summary>
sealed class ClientMatch(Content content, MatchPlan plan, int clients, int seed, Road road)
{
    readonly Relay relay = new(new MatchRules());
    readonly List<ulong>[] sums = [.. Enumerable.Range(0, clients).Select(_ => new List<ulong>())];

    public int Run(int ticks, string? record)
    {
        var players = new RandomPlayer[clients];
        var sessions = new RelaySession[clients];
        for (int i = 0; i < clients; i++)
        {
            var player = players[i] = new(seed * 100 + i, plan.Records[i]!);
            var mine = sums[i];
            var link = new UnsteadyLink(relay, seed + i, road.Delay / 1000.0, road.Jitter / 1000.0, road.Loss / 100.0);
            sessions[i] = new(plan.Setup(content), link, i) { PollInput = _ => player.NextInput() };
            sessions[i].TickClosed += frame => mine.Add(frame.Checksum());
            sessions[i].SendRecord(i, player.Record);
        }
        var timeline = new Timeline(sessions[0], Console.Out);
        var watch = Stopwatch.StartNew();
        while (relay.Log.Count < ticks && sessions[0].Verified.Global.Status != GamePlayStatus.Finished)
        {
            relay.Close();
            for (int i = 0; i < clients; i++)
            {
                if (players[i].NextCommand() is { } command) sessions[i].SendCommand(i, command);
                if (players[i].NextRecord(sessions[i].Verified) is { } changed) sessions[i].SendRecord(i, changed);
                sessions[i].Update(1.0 / MatchPlan.TickRate);
            }
            if (!Agree()) return 1;
        }
        MatchCommand.Save(record, relay.Log, plan.Config);
        Console.WriteLine(MatchCommand.Result(sessions[0].Verified, timeline.Winner, sessions[0].Verified.Tick, watch.Elapsed, 0));
        foreach (var session in sessions) session.Dispose();
        return Log.Errors > 0 ? 1 : 0;
    }

    int compared;

    bool Agree()
    {
        for (int all = sums.Min(s => s.Count); compared < all; compared++)
            for (int i = 1; i < clients; i++)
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
