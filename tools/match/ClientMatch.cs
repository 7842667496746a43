using System.Diagnostics;
using Velmora.Sim;
using Velmora.Simulation;

namespace Velmora.Tools;

/// <summary>Several clients on a bad network that is played here, as fast as it goes.</summary>
sealed class ClientMatch(Content content, MatchPlan plan, IPlayer[] players, int seed, Road road)
{
    readonly Relay relay = new(new MatchRules());

    // Who plays alone gets company that only watches.
    readonly Crowd crowd = new(Math.Max(players.Length, 2));

    /// <summary>The match is over when it gets there.</summary>
    public GamePlayStatus End { get; init; } = GamePlayStatus.Finished;

    /// <summary>The tick in which the last client's program is started anew; 0: never.</summary>
    public int RejoinAt { get; init; }

    public int Run(int ticks, string? record, TextWriter to)
    {
        int last = Math.Max(players.Length, 2) - 1;
        for (int i = 0; i <= last; i++) Join(i);
        var timeline = new Timeline(crowd.First, to);
        var watch = Stopwatch.StartNew();
        while (relay.Log.Count < ticks && crowd.First.Verified.Global.Status < End)
        {
            relay.Close();
            if (relay.Log.Count == RejoinAt) Join(last);
            if (!crowd.Update(1.0 / MatchPlan.TickRate)) return 1;
        }
        MatchCommand.Save(record, relay.Log, plan.Config);
        to.WriteLine(MatchCommand.Result(crowd.First.Verified, timeline.Winner, crowd.First.Verified.Tick, watch.Elapsed, 0));
        crowd.Dispose();
        return Log.Errors > 0 ? 1 : 0;
    }

    void Join(int i)
    {
        var link = new UnsteadyLink(relay, seed + i, road.Delay / 1000.0, road.Jitter / 1000.0, road.Loss / 100.0);
        crowd.Join(i, plan.Setup(content), link, i, i < players.Length ? players[i] : null);
    }
}
