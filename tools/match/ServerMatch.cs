/*
 * Lets several clients and one onlooker meet on a server and play in real time. Each signs in with
 * a new account, enters the match under a shared name and joins the Crowd, which compares their
 * checksums tick by tick. The loop then feeds it the elapsed time until the tick limit or the end
 * of the match, and saves the log of client 0.
 */
using System.Diagnostics;
using Velmora.Online;
using Velmora.Sim;
using Velmora.Simulation;

namespace Velmora.Tools;

/// <summary>Several clients who meet on a server and play there in real time, each with an account and connections of its own.</summary>
sealed class ServerMatch(Content content, MatchPlan plan, IPlayer[] players, Uri server)
{
    const double LongestStep = 0.1;

    public int Run(int ticks, string? record, TextWriter to) => MainLoop.Run(async () =>
    {
        // New for every run, so that its clients find each other and don't land in the match of
        // another run.
        string name = "match-" + Guid.NewGuid().ToString("N");
        // One place more than there are players. Each place must be filled by Join before the
        // first Update, which goes through them all.
        using var crowd = new Crowd(players.Length + 1);
        var connections = new List<Connection>();
        var start = new NewMatch(plan.Config.ToByteArray(), players.Length, Wait: 10);
        for (int i = 0; i <= players.Length; i++)
        {
            var connection = new Connection(server);
            connections.Add(connection);
            using var key = DeviceKey.Make();
            await connection.SignIn(key, isNew: true);
            bool isPlayer = i < players.Length;     // the last one only watches
            var link = await NetworkLink.Enter(connection, new(name, start, Watches: !isPlayer), new MatchRules());
            // The setup follows the configuration in the ticket, including the seed, and not the
            // local plan, so that every client starts from what the server handed out.
            var config = RuntimeConfig.FromByteArray(link.Ticket.Config);
            crowd.Join(i, new(new MatchRules(), content.Assets, config, plan.Players, config.Seed, MatchPlan.TickRate), link, link.Ticket.Slot, isPlayer ? players[i] : null);
        }

        var timeline = new Timeline(crowd.First, to);
        var watch = Stopwatch.StartNew();
        for (var before = watch.Elapsed; crowd.First.Verified.Tick < ticks && crowd.First.Verified.Global.Status != GamePlayStatus.Finished;)
        {
            await Task.Delay(5);
            var now = watch.Elapsed;
            // False means that two clients differ at some tick; Crowd has printed which, and the
            // run ends with 1 before anything is saved.
            if (!crowd.Update(Math.Min((now - before).TotalSeconds, LongestStep))) return 1;
            before = now;
        }
        MatchCommand.Save(record, crowd.Log, plan.Config);
        to.WriteLine(MatchCommand.Result(crowd.First.Verified, timeline.Winner, crowd.First.Verified.Tick, watch.Elapsed, 0));
        foreach (var connection in connections) await connection.DisposeAsync();
        return Log.Errors > 0 ? 1 : 0;
    });
}
