/*
 * Plays a short solo match through a real server and times how long the outcome takes to arrive.
 * Run enters two accounts, seats them in a room and drives both relay sessions by hand until the
 * first one's verified frame is finished; then it starts the clock and requests the outcome. Join
 * prepares each session beforehand, so that hero choice and surrender happen without further steps
 * in the loop.
 */
using System.Diagnostics;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Tools;

/// <summary>
/// Measures how long the server needs to settle a match after its end. Two players choose heroes, and one surrenders.
/// </summary>
static class DuelBench
{
    /// <returns>seconds from the last tick until a player learns what they have gained</returns>
    public static async Task<double> Run(Uri server)
    {
        var content = Sim.Content.Load();
        Connection[] accounts = [await ServerBench.Enter(server), await ServerBench.Enter(server)];
        foreach (var account in accounts) await account.Request(new LoadPlayer());
        var seats = await TestMatchRoom.Create(accounts, MatchModeType.Solo);
        var freeHeroes = content.Heroes.Where(static hero => hero.Price == null).ToArray();
        var sessions = new List<RelaySession>();
        for (int i = 0; i < seats.Length; i++)
        {
            var link = await NetworkLink.Enter(accounts[i], seats[i], new MatchRules());
            int slot = link.Ticket.Slot;
            sessions.Add(Join(new(link, content.NewMatch, slot), slot, freeHeroes[i]));
        }
        long lastUpdate = Stopwatch.GetTimestamp();
        while (sessions[0].Verified.Global.Status != GamePlayStatus.Finished)
        {
            double time = Stopwatch.GetElapsedTime(lastUpdate).TotalSeconds;
            lastUpdate = Stopwatch.GetTimestamp();
            // Sessions get the real time since the last round, so a slow round is made up for in
            // the next.
            foreach (var player in sessions) player.Update(time);
            await Task.Delay(5);
        }
        long end = Stopwatch.GetTimestamp();
        await accounts[0].Request(new GetMatchOutcome(((NetworkLink)sessions[0].Link).Ticket.Match));
        // Read before anything is disposed, so that cleaning up isn't measured.
        double settlingSeconds = Stopwatch.GetElapsedTime(end).TotalSeconds;
        foreach (var player in sessions) player.Dispose();
        foreach (var account in accounts) await account.DisposeAsync();
        return settlingSeconds;
    }

    static RelaySession Join(RelaySession player, int slot, HeroInfo hero)
    {
        var choice = new PlayerChoice { HeroIndex = hero.Index, IsConfirmStartGame = true };
        player.SendRecord(slot, choice);
        player.SendRecord(slot, choice with { Lock = true });
        // Subscribed before the first update, so the start can't be missed. Join is called for
        // both seats, so either session sends a surrender when it reports the start.
        player.Events.Subscribe<EventGameStarted>(player,
            _ => player.SendCommand(slot, new SurrenderCommand { IsSurrender = true, IsAgree = true }));
        return player;
    }
}
