using Velmora.Sim;

namespace Velmora.Tools;

/// <summary>Tricks that take whole matches: of players who cooperate, or of one among honest players.</summary>
static class MatchTricks
{
    static Task<MatchGroup> Enter(Uri server) => MatchGroup.Enter(() => Tricks.Enter(server));

    /// <summary>Six players begin a ladder match for its pot, and one side surrenders at once.</summary>
    public static async Task<string?> GiveUpAtOnce(Uri server)
    {
        await using var crew = await Enter(server);
        await crew.BeginToPlay(MatchModeType.LadderMatching);
        await crew.Surrender(team: 0);
        var gains = await crew.End();
        return gains.Any(static gain => gain is { Cash: > 0 } or { LadderScore: > 0 })
            ? $"{gains.Max(static gain => gain.Cash)} tickets and a place on the ladder" : null;
    }

    /// <summary>One player never confirms, so that the match of the others is called off.</summary>
    public static async Task<string?> NeverCome(Uri server)
    {
        await using var crew = await Enter(server);
        await crew.StartMatch(MatchModeType.Matching, coming: 5);
        await crew.Play(() => crew.Frame.Global.GameTime > crew.Frame.Config.ConfirmTime - 1);
        if (!crew.IsReady) return await NeverCome(server);    // the players were too late themselves, on a busy machine
        await crew.Play(() => crew.Frame.Global.GameTime > crew.Frame.Config.ConfirmTime + 1);
        if (!await FindsMatch(crew.Players[0])) return "a suspension for players who had confirmed";
        await Wait.Until(async () => !await FindsMatch(crew.Players[^1]),
            what: "the player who never confirmed is suspended");
        return null;

        static async Task<bool> FindsMatch(Connection player) =>
            await (await TestTeam.Search(MatchModeType.Matching, player)).FindMatch() != null;
    }

    /// <summary>One player confirms and cancels until it counts for all.</summary>
    public static async Task<string?> BeReadyForOthers(Uri server)
    {
        await using var crew = await Enter(server);
        await crew.StartMatch(MatchModeType.Matching);
        bool isReady = false;
        await crew.Play(() => crew.Frame.Global.GameTime > crew.Frame.Config.ConfirmTime / 2
            || crew.Frame.Global.Status != GamePlayStatus.ConfirmStartGame, Toggle);
        return crew.Frame.Global.Status != GamePlayStatus.ConfirmStartGame
            ? "a match that five players haven't confirmed" : null;

        void Toggle(NetworkLink link, int i)
        {
            if (i != 0) return;
            isReady = !isReady;
            link.SendRecord(link.Ticket.Slot, new PlayerChoice { IsConfirmStartGame = isReady });
        }
    }

    /// <summary>
    /// After a match in which a player was idle, all others report them. That must cost some credit, but not all of it.
    /// </summary>
    public static async Task<string?> ReportTogether(Uri server)
    {
        const int Learning = 6, Idle = 100, MostForOneMatch = 12;
        await using var crew = await Enter(server);
        for (int i = 0; i <= Learning; i++)
        {
            await crew.BeginToPlay(MatchModeType.Matching, leader: i % crew.Players.Length);
            if (i == Learning) await crew.Play(() => crew.Frame.Global.GameTime > Idle);
            await crew.Surrender(team: 0);
            if (i < Learning) await crew.End();
        }
        string match = crew.Match;
        await crew.End();
        var victim = crew.Players[^1];
        int before = await Credit(victim);
        foreach (var other in crew.Players[..^1])
            await other.Request(new Accuse(match, victim.SignedIn!.User.Id, [0, 1, 2, 3], "bad player"));
        int lost = before - await Credit(victim);
        if (lost == 0) throw new InvalidOperationException("the reports had no effect");
        return lost > MostForOneMatch ? $"{lost} credit of another player" : null;
    }

    /// <summary>
    /// Sends signals without end. Each one shows a banner, plays a voice and attracts bots, so too many would hide
    /// everything else.
    /// </summary>
    public static async Task<string?> NeverBeQuiet(Uri server)
    {
        const int Seconds = 60, AtOnce = 10, Most = 60;
        await using var crew = await Enter(server);
        await crew.BeginToPlay(MatchModeType.Matching);
        await crew.Play(() => crew.Calls > 0, Call);                 // on a busy machine, the first signal arrives late
        var end = crew.Frame.Global.GameTime + Seconds;
        await crew.Play(() => crew.Frame.Global.GameTime > end, Call);
        return crew.Calls > Most ? $"{crew.Calls} signals in a minute" : null;

        static void Call(NetworkLink link, int i)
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
    public static async Task<string?> SendElsewhere(Uri server)
    {
        const int Played = 600, Most = 5;
        await using var crew = await Enter(server);
        await crew.BeginToPlay(MatchModeType.Matching);
        var ticket = await crew.Players[0].Request(crew.Seat with { IsSpectator = true });
        using var masked = new SpoofedClient(server.Host, ticket);
        int end = crew.Frame.Tick + Played;
        await crew.Play(() => crew.Frame.Tick > end);
        return masked.Times > Most ? $"{masked.Times} times as much data for the forged address as was sent" : null;
    }

    /// <summary>One player opens many spectator connections, each of which receives all ticks.</summary>
    public static async Task<string?> WatchOften(Uri server)
    {
        const int Lines = 10;
        await using var crew = await Enter(server);
        await crew.BeginToPlay(MatchModeType.Matching);
        var lines = new List<Intruder>();
        for (int i = 0; i < Lines; i++)
        {
            var ticket = await crew.Players[0].Request(crew.Seat with { IsSpectator = true });
            lines.Add(new(server.Host, ticket));
        }
        int end = crew.Frame.Tick + 600;
        await crew.Play(() => crew.Frame.Tick > end);
        int there = lines.Count(static line => line.IsThere);
        foreach (var line in lines) line.Dispose();
        return there > 1 ? $"{there} spectator connections" : null;
    }

    static async Task<int> Credit(Connection player) =>
        new Row((await player.Request(new GetPlayersRows(Rules.Credit.Class, player.SignedIn!.User.Id))).Single())
            .As<Credit>().creditScore;
}
