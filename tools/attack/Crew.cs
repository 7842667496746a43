using System.Diagnostics;
using System.Runtime.CompilerServices;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Tools;

/// <summary>Six accounts that play matches with each other, as quickly as the rules let them. They see what any game sees: closed ticks.</summary>
sealed class Crew : IAsyncDisposable
{
    /// <summary>
    /// Ticks between two things that each does: whoever's turn it isn't to choose is heard later. Nobody sees more of them at once, so that on a
    /// slow machine, too, he has done something before he sees the end.
    /// </summary>
    const int Pause = 12;

    /// <summary>Ticks, three seconds: who goes as soon as somebody has won hasn't seen it, and perhaps it doesn't count for him.</summary>
    const int Lingers = 180;

    static readonly Lazy<Content> content = new(Content.Load);

    readonly TickInput tick = new();
    NetworkLink[] links = [];
    int acted;

    Crew(Connection[] players) => Players = players;

    public Connection[] Players { get; }

    /// <summary>The match as they see it.</summary>
    public Frame Frame { get; private set; } = null!;

    public string Match => links[0].Ticket.Match;

    /// <summary>The leader's.</summary>
    public EnterMatch Seat { get; private set; } = null!;

    /// <summary>What they have heard from each other in it.</summary>
    public int Calls { get; private set; }

    /// <summary>The match has heard in time that all who are there want to play.</summary>
    public bool IsReady => links.All(link => Frame.GetPlayerData(link.Ticket.Slot) is { IsConfirmStartGame: true });

    public static async Task<Crew> Enter(Func<Task<Connection>> enter)
    {
        Connection[] players = [.. await Task.WhenAll(Enumerable.Range(0, 6).Select(_ => enter()))];
        foreach (var player in players) await player.Ask(new ComeIn());
        await Task.Run(static () => content.Value);                         // no match waits for that
        return new(players);
    }

    /// <param name="leader">the match is begun for him: nobody begins many</param>
    /// <param name="coming">the others have a seat, too, and never take it</param>
    public async Task Begin(MatchModeType mode, int leader = 0, int coming = 6)
    {
        Leave();
        (acted, Calls) = (-Pause, 0);
        Connection[] all = [.. Players[leader..], .. Players[..leader]];
        var seats = await Meeting.Of(all, mode);
        Seat = seats[0];
        var first = await NetworkLink.Enter(all[0], Seat, new MatchRules());
        links = [first, .. await Task.WhenAll(Enumerable.Range(1, coming - 1).Select(i => NetworkLink.Enter(all[i], seats[i], new MatchRules())))];
        Frame = content.Value.NewMatch(first.Config).FirstFrame();
    }

    /// <summary>They have chosen, and play. On a busy machine they may be late, and such a match is called off.</summary>
    public async Task BeginToPlay(MatchModeType mode, int leader = 0)
    {
        bool IsCalledOff() => Frame.Global.Status == GamePlayStatus.ConfirmStartGame && Frame.Global.GameTime >= Frame.Config.ConfirmTime;
        do
        {
            await Begin(mode, leader);
            await Play(() => Frame.Global.Status == GamePlayStatus.Game || IsCalledOff(), what: "their match begins");
        }
        while (IsCalledOff());
    }

    /// <param name="act">what each does all the time; null: he chooses a hero, and is ready</param>
    public async Task Play(Func<bool> until, Action<NetworkLink, int>? act = null, [CallerArgumentExpression(nameof(until))] string what = "")
    {
        long before = Stopwatch.GetTimestamp();
        await Wait.Until(() =>
        {
            double passed = Stopwatch.GetElapsedTime(before).TotalSeconds;
            before = Stopwatch.GetTimestamp();
            foreach (var link in links) link.Update(passed);
            do
            {
                if (until()) return true;
                Live(act ?? Choose);
            }
            while (Frame.Tick < links[0].Log.Count);                        // they are late, and don't fall behind
            return false;
        }, () => $"{Frame.Global.Status}, {Frame.Global.GameTime} s, {Frame.Tick} of {links[0].Log.Count} ticks. {links[0].Lost}", what);
    }

    void Live(Action<NetworkLink, int> act)
    {
        bool isTime = Frame.Tick >= acted + Pause;
        if (isTime) acted = Frame.Tick;
        for (int i = 0; i < links.Length; i++)
        {
            var link = links[i];
            for (int seen = 0; seen < Pause && link.Receive(tick); seen++)
                if (i == 0)
                {
                    Frame.Step(tick, verified: true);
                    Calls += tick.Slots.Count(static slot => slot.Command is InputMessageCommand);
                }
            if (isTime) act(link, i);
            link.Flush();
        }
    }

    void Choose(NetworkLink link, int i)
    {
        var own = Frame.GetPlayerData(link.Ticket.Slot);
        if (own is { Lock: true }) return;
        var free = content.Value.Heroes.Where(static hero => hero.Price == null).ToArray();
        link.SendRecord(link.Ticket.Slot, new PlayerChoice
            { HeroIndex = free[i % free.Length].Index, Lock = own is { IsConfirmStartGame: true }, IsConfirmStartGame = true });
    }

    /// <summary>One side agrees that it has lost, and all see that.</summary>
    public async Task GiveUp(int team)
    {
        foreach (var link in links.Where(link => Frame.GetPlayerData(link.Ticket.Slot)?.TeamID == team))
            link.SendCommand(link.Ticket.Slot, tick: 0, new SurrenderCommand { IsSurrender = true, IsAgree = true });
        await Play(() => Frame.Global.Status == GamePlayStatus.Finished);
        int end = Frame.Tick;
        await Play(() => links.All(link => link.Log.Count > end + Lingers));
    }

    /// <summary>What the match has brought its players, once the server has judged it.</summary>
    public async Task<MatchGains[]> End()
    {
        string match = Match;
        Leave();
        return await Task.WhenAll(Players.Select(async player =>
        {
            MatchGains? got = null;
            await Wait.Until(async () =>
            {
                try { got = (await player.Ask(new EndMatch(match))).Got; }
                catch (CloudException later) when (later.Code == Refused.Later) { }
                return got != null;
            }, what: "the server has judged their match");
            return got!;
        }));
    }

    void Leave()
    {
        foreach (var link in links) link.Dispose();
        links = [];
        Frame?.Dispose();
        Frame = null!;
    }

    public async ValueTask DisposeAsync()
    {
        Leave();
        foreach (var player in Players) await player.DisposeAsync();
    }
}
