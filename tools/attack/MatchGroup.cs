using System.Diagnostics;
using System.Runtime.CompilerServices;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Tools;

/// <summary>
/// Six accounts that play matches with each other as quickly as the rules allow. They only process
/// verified ticks.
/// </summary>
sealed class MatchGroup : IAsyncDisposable
{
    /// <summary>
    /// Ticks between two actions of a player. Choices out of turn are ignored, so players repeat them. Players also
    /// process at most this many ticks at once. Otherwise, they might see the end of a match before they have acted.
    /// </summary>
    const int TicksBetweenActions = 12;

    /// <summary>The timeout of a wait starts again each time the match has advanced by this many ticks.</summary>
    const int TicksOfProgress = 10 * RelayPackets.TicksPerSecond;

    /// <summary>
    /// Ticks that the players stay after the end. The match might not count for players who leave at once.
    /// </summary>
    const int TicksAfterEnd = 180;

    static readonly Lazy<Content> content = new(Content.Load);

    readonly TickInput tick = new();
    NetworkLink[] links = [];
    int lastActionTick;

    MatchGroup(Connection[] players) => Players = players;

    public Connection[] Players { get; }

    /// <summary>The match as the players see it.</summary>
    public Frame Frame { get; private set; } = null!;

    public string MatchId => links[0].Ticket.Match;

    /// <summary>The leader's request to enter the match.</summary>
    public EnterMatch Seat { get; private set; } = null!;

    /// <summary>Number of signals that the players have received in this match.</summary>
    public int SignalCount { get; private set; }

    /// <summary>Whether the match has received the confirmations of all players.</summary>
    public bool IsReady => links.All(link => Frame.GetPlayerData(link.Ticket.Slot) is { IsConfirmStartGame: true });

    public static async Task<MatchGroup> Enter(Func<Task<Connection>> enter)
    {
        Connection[] players = [.. await Task.WhenAll(Enumerable.Range(0, 6).Select(_ => enter()))];
        foreach (var player in players) await player.Request(new LoadPlayer());
        await Task.Run(static () => content.Value);    // loaded before the first match begins
        return new(players);
    }

    /// <param name="leader">
    /// index of the player who opens the match; use different players, because an account can't open many matches
    /// </param>
    /// <param name="count">number of players who enter the match</param>
    public async Task StartMatch(MatchModeType mode, int leader = 0, int count = 6)
    {
        Leave();
        lastActionTick = -TicksBetweenActions;
        SignalCount = 0;
        Connection[] orderedPlayers = [.. Players[leader..], .. Players[..leader]];
        var seats = await TestMatchRoom.Create(orderedPlayers, mode);
        Seat = seats[0];
        var leaderLink = await NetworkLink.Enter(orderedPlayers[0], Seat, new MatchRules());
        var otherLinks = Enumerable.Range(1, count - 1)
            .Select(i => NetworkLink.Enter(orderedPlayers[i], seats[i], new MatchRules()));
        links = [leaderLink, .. await Task.WhenAll(otherLinks)];
        Frame = content.Value.NewMatch(leaderLink.Config).FirstFrame();
    }

    /// <summary>
    /// Begins a match, and plays until the heroes are chosen. On a busy machine, players may confirm too late. The
    /// match is called off then, and they begin another one.
    /// </summary>
    public async Task BeginToPlay(MatchModeType mode, int leader = 0)
    {
        bool IsCalledOff() => Frame.Global.Status == GamePlayStatus.ConfirmStartGame
            && Frame.Global.GameTime >= Frame.Config.ConfirmTime;
        do
        {
            await StartMatch(mode, leader);
            await Play(() => Frame.Global.Status == GamePlayStatus.Game || IsCalledOff(),
                description: "the match begins");
        }
        while (IsCalledOff());
    }

    /// <param name="action">what each player does again and again; by default, they confirm and choose a hero</param>
    public async Task Play(Func<bool> condition, Action<NetworkLink, int>? action = null,
        [CallerArgumentExpression(nameof(condition))] string description = "")
    {
        long lastUpdate = Stopwatch.GetTimestamp();
        bool isDone = false;
        while (!isDone)
        {
            // Some attacks last for minutes, so the wait only times out if the match stands still.
            int end = links[0].Log.Count + TicksOfProgress;
            await Wait.Until(() =>
            {
                isDone = Advance();
                return isDone || links[0].Log.Count > end;
            }, DescribeState, description);
        }

        bool Advance()
        {
            double elapsedSeconds = Stopwatch.GetElapsedTime(lastUpdate).TotalSeconds;
            lastUpdate = Stopwatch.GetTimestamp();
            foreach (var link in links) link.Update(elapsedSeconds);
            do
            {
                if (condition()) return true;
                Step(action ?? Choose);
            }
            while (Frame.Tick < links[0].Log.Count);                        // catches up if the machine is slow
            return false;
        }

        string DescribeState() => $"{Frame.Global.Status}, {Frame.Global.GameTime} s, "
            + $"{Frame.Tick} of {links[0].Log.Count} ticks. {links[0].DisconnectReason}";
    }

    void Step(Action<NetworkLink, int> action)
    {
        bool isActionDue = Frame.Tick >= lastActionTick + TicksBetweenActions;
        if (isActionDue) lastActionTick = Frame.Tick;
        for (int i = 0; i < links.Length; i++)
        {
            var link = links[i];
            for (int processed = 0; processed < TicksBetweenActions && link.Receive(tick); processed++)
                if (i == 0)
                {
                    Frame.Step(tick, verified: true);
                    SignalCount += tick.Slots.Count(static slot => slot.Command is InputMessageCommand);
                }
            if (isActionDue) action(link, i);
            link.Flush();
        }
    }

    void Choose(NetworkLink link, int i)
    {
        var ownRecord = Frame.GetPlayerData(link.Ticket.Slot);
        if (ownRecord is { Lock: true }) return;
        var freeHeroes = content.Value.Heroes.Where(static hero => hero.Price == null).ToArray();
        var choice = new PlayerChoice
        {
            HeroIndex = freeHeroes[i % freeHeroes.Length].Index,
            Lock = ownRecord is { IsConfirmStartGame: true },
            IsConfirmStartGame = true,
        };
        link.SendRecord(link.Ticket.Slot, choice);
    }

    /// <summary>Lets one team surrender, and waits until all players have received the end of the match.</summary>
    public async Task Surrender(int team)
    {
        foreach (var link in links.Where(link => Frame.GetPlayerData(link.Ticket.Slot)?.TeamID == team))
            link.SendCommand(link.Ticket.Slot, tick: 0, new SurrenderCommand { IsSurrender = true, IsAgree = true });
        await Play(() => Frame.Global.Status == GamePlayStatus.Finished);
        int end = Frame.Tick;
        await Play(() => links.All(link => link.Log.Count > end + TicksAfterEnd));
    }

    /// <summary>Leaves the match, and returns what each player has gained when the server has settled it.</summary>
    public async Task<MatchOutcome[]> GetOutcomes()
    {
        string match = MatchId;
        Leave();
        return await Task.WhenAll(Players.Select(async player =>
        {
            MatchOutcome? outcome = null;
            await Wait.Until(async () =>
            {
                try { outcome = (await player.Request(new GetMatchOutcome(match))).Result; }
                catch (CloudException exception) when (exception.Code == CloudError.TryLater) { }
                return outcome != null;
            }, description: "the server has settled the match");
            return outcome!;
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
