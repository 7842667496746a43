using Velmora.Sim;

namespace Velmora.Tools;

/// <summary>Tricks that take whole matches. Either all players cooperate, or one harms the others.</summary>
static class MatchTricks
{
    static Task<MatchGroup> Enter(Uri server) => MatchGroup.Enter(() => Tricks.Enter(server));

    /// <summary>Six players begin a ladder match for its pot, and one side surrenders at once.</summary>
    public static async Task<string?> SurrenderAtOnce(Uri server)
    {
        await using var group = await Enter(server);
        await group.BeginToPlay(MatchModeType.LadderMatching);
        await group.Surrender(team: 0);
        var gains = await group.GetOutcomes();
        return gains.Any(static gain => gain is { Cash: > 0 } or { LadderScore: > 0 })
            ? $"{gains.Max(static gain => gain.Cash)} tickets and a place on the ladder" : null;
    }

    /// <summary>One player never confirms, so that the match is called off for all players.</summary>
    public static async Task<string?> NeverConfirm(Uri server)
    {
        await using var group = await Enter(server);
        await group.StartMatch(MatchModeType.Matching, count: 5);
        await group.Play(() => group.Frame.Global.GameTime > group.Frame.Config.ConfirmTime - 1);
        if (!group.IsReady)
            return await NeverConfirm(server);    // on a busy machine, honest players can be too late
        await group.Play(() => group.Frame.Global.GameTime > group.Frame.Config.ConfirmTime + 1);
        if (!await FindsMatch(group.Players[0])) return "a suspension for players who had confirmed";
        await Wait.Until(async () => !await FindsMatch(group.Players[^1]),
            description: "the player who never confirmed is suspended");
        return null;

        static async Task<bool> FindsMatch(Connection player) =>
            await (await TestTeam.Search(MatchModeType.Matching, player)).FindMatch() != null;
    }

    /// <summary>One player confirms and cancels again and again, in order to be counted several times.</summary>
    public static async Task<string?> ConfirmForOthers(Uri server)
    {
        await using var group = await Enter(server);
        await group.StartMatch(MatchModeType.Matching);
        bool isReady = false;
        await group.Play(() => group.Frame.Global.GameTime > group.Frame.Config.ConfirmTime / 2
            || group.Frame.Global.Status != GamePlayStatus.ConfirmStartGame, Toggle);
        return group.Frame.Global.Status != GamePlayStatus.ConfirmStartGame
            ? "a match that five players haven't confirmed" : null;

        void Toggle(NetworkLink link, int i)
        {
            if (i != 0) return;
            isReady = !isReady;
            link.SendRecord(link.Ticket.Slot, new PlayerChoice { IsConfirmStartGame = isReady });
        }
    }

    /// <summary>
    /// After a match in which a player was idle, all other players report that player. That must cost some credit, but
    /// not all of it.
    /// </summary>
    public static async Task<string?> ReportTogether(Uri server)
    {
        const int EarlierMatches = 6, IdleSeconds = 100, MaxCreditLoss = 12;
        await using var group = await Enter(server);
        for (int i = 0; i <= EarlierMatches; i++)
        {
            await group.BeginToPlay(MatchModeType.Matching, leader: i % group.Players.Length);
            if (i == EarlierMatches) await group.Play(() => group.Frame.Global.GameTime > IdleSeconds);
            await group.Surrender(team: 0);
            if (i < EarlierMatches) await group.GetOutcomes();
        }
        string match = group.MatchId;
        await group.GetOutcomes();
        var victim = group.Players[^1];
        int before = await GetCredit(victim);
        foreach (var other in group.Players[..^1])
            await other.Request(new Accuse(match, victim.SignedIn!.User.Id, [0, 1, 2, 3], "bad player"));
        int lostCredit = before - await GetCredit(victim);
        if (lostCredit == 0) throw new InvalidOperationException("the reports had no effect");
        return lostCredit > MaxCreditLoss ? $"{lostCredit} credit of another player" : null;
    }

    /// <summary>
    /// Sends signals without end. Each one shows a banner, plays a voice and attracts bots, so too many would hide
    /// everything else.
    /// </summary>
    public static async Task<string?> FloodSignals(Uri server)
    {
        const int Seconds = 60, AtOnce = 10, MaxSignals = 60;
        await using var group = await Enter(server);
        await group.BeginToPlay(MatchModeType.Matching);
        await group.Play(() => group.SignalCount > 0,
            SendSignals);                 // on a busy machine, the first signal arrives late
        var end = group.Frame.Global.GameTime + Seconds;
        await group.Play(() => group.Frame.Global.GameTime > end, SendSignals);
        return group.SignalCount > MaxSignals ? $"{group.SignalCount} signals in a minute" : null;

        static void SendSignals(NetworkLink link, int i)
        {
            if (i != 0) return;
            var signal = new InputMessageCommand { IsEnabled = true, Type = InputMessageType.Gather };
            for (int call = 0; call < AtOnce; call++) link.SendCommand(link.Ticket.Slot, tick: 0, signal);
        }
    }

    /// <summary>
    /// Forges the sender address of one small packet, so that the server sends the whole match to somebody who hasn't
    /// asked for it.
    /// </summary>
    public static async Task<string?> RedirectMatchData(Uri server)
    {
        const int PlayedTicks = 600, MaxRatio = 5;
        await using var group = await Enter(server);
        await group.BeginToPlay(MatchModeType.Matching);
        var ticket = await group.Players[0].Request(group.Seat with { IsSpectator = true });
        using var client = new SpoofedClient(server.Host, ticket);
        int end = group.Frame.Tick + PlayedTicks;
        await group.Play(() => group.Frame.Tick > end);
        return client.Ratio > MaxRatio ? $"{client.Ratio} times as much data for the forged address as was sent" : null;
    }

    /// <summary>One player opens many spectator connections, each of which receives all ticks.</summary>
    public static async Task<string?> OpenManySpectators(Uri server)
    {
        const int Connections = 10;
        await using var group = await Enter(server);
        await group.BeginToPlay(MatchModeType.Matching);
        var spectators = new List<Intruder>();
        for (int i = 0; i < Connections; i++)
        {
            var ticket = await group.Players[0].Request(group.Seat with { IsSpectator = true });
            spectators.Add(new(server.Host, ticket));
        }
        int end = group.Frame.Tick + 600;
        await group.Play(() => group.Frame.Tick > end);
        int openCount = spectators.Count(static intruder => intruder.IsConnected);
        foreach (var intruder in spectators) intruder.Dispose();
        return openCount > 1 ? $"{openCount} spectator connections" : null;
    }

    static async Task<int> GetCredit(Connection player) =>
        new Row((await player.Request(new GetPlayersRows(Rules.Credit.Class, player.SignedIn!.User.Id))).Single())
            .As<Credit>().creditScore;
}
