/*
 * Plays a match on running servers with one client per player and one more that watches. All
 * connections sign in first, because the room is created for the whole list and returns a seat for
 * each by index. Then every client enters and joins the group, which is updated in real time until
 * it is over.
 */
using System.Diagnostics;
using Velmora.Sim;

namespace Velmora.Tools;

/// <summary>
/// Several clients that play a match on a server in real time, each with an account and connections of its own.
/// </summary>
sealed class MatchOnServer(Content content, MatchPlan plan, IPlayer[] players, Uri[] servers)
{
    /// <summary>
    /// In seconds. After a stall of 0.35 s the group advances by 0.1 s and the other 0.25 s are
    /// dropped, as lastTime moves on in full.
    /// </summary>
    const double MaxStep = 0.1;

    public int Run(int ticks, TextWriter output, string? record, string? dump) => MainLoop.Run(async () =>
    {
        using var group = new ClientGroup(players.Length + 1, ticks, GamePlayStatus.Finished, output)
        {
            CreateMessage = static player => new PlayerChoice
            {
                HeroIndex = player.HeroIndex, Lock = player.Lock, IsConfirmStartGame = player.IsConfirmStartGame
            }
        };
        var connections = new List<Connection>();
        for (int i = 0; i <= players.Length; i++)
        {
            connections.Add(new(servers));
            // A new key for each account, needed just for signing in and disposed at the end of
            // the round.
            using var key = DeviceKey.Create();
            await connections[i].SignIn(key, isNew: true);
        }
        var seats = await TestMatchRoom.Create(connections, plan.Config.MatchModeType);
        for (int i = 0; i <= players.Length; i++)
        {
            bool isPlayer = i < players.Length;     // the last one is a spectator
            var link = await NetworkLink.Enter(connections[i], seats[i] with { IsSpectator = !isPlayer },
                new MatchRules());
            group.Join(i, content, link, link.Ticket.Slot, isPlayer ? players[i] : null);
        }

        var watch = Stopwatch.StartNew();
        for (var lastTime = watch.Elapsed; !group.IsOver;)
        {
            await Task.Delay(5);
            var time = watch.Elapsed;
            group.Update(Math.Min((time - lastTime).TotalSeconds, MaxStep));
            lastTime = time;
        }
        // Finish comes before the connections close, and its result becomes the exit code.
        int exitCode = group.Finish(record, dump);
        foreach (var connection in connections) await connection.DisposeAsync();
        return exitCode;
    });
}
