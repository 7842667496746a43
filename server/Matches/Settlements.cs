using System.Collections.Concurrent;
using System.Data.Common;
using Dapper;
using Velmora.Sim;

namespace Velmora.Server;

/// <summary>
/// The results of matches. Each is recorded once for each player, whoever asks for it, even if the player is gone by then. If that fails, it is
/// made up for when the player next enters the game.
/// </summary>
sealed class Settlements(Database database, RowStore store, Silo silo, Deeds deeds, CreditScores credit, ILogger log)
{
    const int Glances = 15;

    static readonly TimeSpan glance = TimeSpan.FromMilliseconds(100), pause = TimeSpan.FromSeconds(2);

    /// <summary>
    /// How long a match waits for its server. The server may restart and know its matches, or the players may find another one and send it what
    /// happened. Until then, there is no result.
    /// </summary>
    static readonly TimeSpan toReturn = TimeSpan.FromMinutes(1);

    /// <summary>Matches whose server was gone when somebody asked for the result, and since when.</summary>
    readonly ConcurrentDictionary<string, DateTime> missed = [];

    public void Open(Desk desk)
    {
        desk.Answers<EndMatch, Done<MatchGains>>(Tell);
        desk.Changes<Raise, Done<bool>>(async (who, raise, work) =>
        {
            if (!RuntimeConfig.RaiseSteps.Contains(raise.Amount)) throw new CloudException(Refused.BadRequest, "this isn't a valid raise");
            var done = await deeds.Do(work, who, nameof(Raise), [], books =>
            {
                Books.Pay(ref books.Account.cash, raise.Amount);
                return true;
            });
            await Seats.Raise(work, store, raise.Match, who, raise.Amount);
            if (await Find(work, raise.Match) != null) throw new CloudException(Refused.Already, "the pot has been divided");
            return done;
        });
    }

    async Task<Done<MatchGains>> Tell(string who, EndMatch end)
    {
        // Players know the winner while the last second is still being simulated.
        for (int left = Glances; ; left--)
        {
            if (!await IsAwaited(who, end.Match)) return await database.Change(work => Settle(work, who, end.Match));
            if (left == 0)
                return await IsLost(end.Match) ? await database.Change(work => Lose(work, who, end.Match))
                    : throw new CloudException(Refused.Later, "the match has no result yet");
            await Task.Delay(glance);
        }
    }

    /// <summary>Returns whether the player had a seat in the match, and it has no result yet.</summary>
    Task<bool> IsAwaited(string who, string match) => database.Read(c => c.ExecuteScalarAsync<bool>($"""
        select exists (select 1 from record where class = '{TakenSeat.Class}' and id = @seat)
        and not exists (select 1 from record where class = '{MatchResult.Class}' and id = @match or class = '{MatchGains.Class}' and id = @seat)
        """, new { match, seat = TakenSeat.Id(match, who) }));

    /// <summary>
    /// Returns whether the match's server has failed and nobody has continued it since. If somebody still does, all players get their result.
    /// </summary>
    async Task<bool> IsLost(string id)
    {
        var row = await database.Read(c => c.QueryFirstOrDefaultAsync<Stored>($"{Stored.Any<RunningMatch>()} and id = @id", new { id }));
        if (row == null || row.Read<RunningMatch>() is not { IsLost: false } match) return true;
        if (!match.IsDecided && !await silo.IsRunning(match.Machine)) return store.WorldTime - missed.GetOrAdd(id, store.WorldTime) >= toReturn;
        missed.TryRemove(id, out _);
        return false;
    }

    /// <summary>Settles a match without a result: it neither costs the player anything nor rewards them, and their history says so.</summary>
    async Task<Done<MatchGains>> Lose(Work work, string who, string match)
    {
        await store.Lock<Account>(work, of: who);
        int paid = await Seats.Unpay(work, store, match, who);
        if (await RowStore.Find<RunningMatch>(work, match) is { } row
            && RuntimeConfig.FromByteArray(row.Read<RunningMatch>().Config).MatchModeType is var mode && MatchMode.Of(mode).Gains.HasFlag(Gains.Match))
            await store.Add(work, who, new PlayedMatch { competitionInfoId = match, type = mode.ToString() }, TakenSeat.Id(match, who));
        return await deeds.Do(work, who, nameof(Raise), [], books =>
        {
            if (paid > 0) books.Give(new(GiftKind.Tickets, paid));
            return new MatchGains();
        });
    }

    /// <summary>Records the result of a match. It comes from the server's own simulation, and never from a player.</summary>
    public async Task End(MatchResult result)
    {
        while (!await Try(work => Keep(work, result))) await Task.Delay(pause);
        foreach (var seat in result.Seats) await Try(work => Settle(work, seat.Player, result.Match));

        async Task<bool> Try<T>(Func<Work, Task<T>> step)
        {
            try
            {
                await database.Insist(step);                    // players who have left the match don't ask for it
                return true;
            }
            catch (Exception fault) when (fault is DbException or CloudException)
            {
                log.LogWarning(fault, "The result of match {Match} can't be stored yet. The server tries again later", result.Match);
                return fault is CloudException { MayPass: false };
            }
        }
    }

    /// <summary>
    /// Records that some players weren't ready for a match and let the others down. Players who have never entered the game have no data, and don't
    /// stop the others from being recorded.
    /// </summary>
    /// <param name="seats">Sorted, so that concurrent changes lock them in the same order.</param>
    public async Task CallOff(Work work, IEnumerable<(string Player, bool WasReady)> seats)
    {
        foreach (var (who, wasReady) in seats)
            try
            {
                if (wasReady) await deeds.Do(work, who, nameof(Battles), [Battles.Class], static books => books.Own<Battles>().calledOff++);
                else await deeds.Do(work, who, nameof(Suspension), [Suspension.Class], Suspension.Begin);
            }
            catch (CloudException stranger) when (stranger.Code == Refused.NotFound) { }
    }

    /// <summary>Settles all matches whose result the player hasn't got yet.</summary>
    public async Task MakeUp(Work work, string who)
    {
        foreach (string match in await work.All<string>($"""
            select result.id from record seat join record result on result.class = '{MatchResult.Class}'
                and result.id = seat.data->>'{nameof(TakenSeat.match)}'
            where seat.class = '{TakenSeat.Class}' and seat.owner = @who
            and not exists (select 1 from record done where done.class = '{MatchGains.Class}' and done.id = result.id || ':' || @who)
            """, new { who }))
            // Otherwise the player never came, and the others have played alone.
            if ((await Find(work, match))!.SeatOf(who) != null) await Settle(work, who, match);
        foreach (string match in await Seats.Lost(work, who)) await Lose(work, who, match);
    }

    async Task<bool> Keep(Work work, MatchResult result)
    {
        if (MatchMode.Of(result.Mode).Gains.HasFlag(Gains.Stakes)) result = Divided(result, await Seats.Raised(work, result.Match));
        if (await store.Add(work, "", result, result.Match) == null) return false;
        if (MatchMode.Of(result.Mode).Foes == Foes.Strangers) await credit.Judge(work, result);
        var scores = result.ScoresOf("");
        return await store.Add(work, "", new FinishedMatch
        {
            totalScore = scores.KillScore, TeamA = scores.ResultOf(0), TeamB = scores.ResultOf(1), winTeam = result.Winner, gameDuration = scores.Seconds
        }, result.Match) != null;
    }

    /// <summary>
    /// Returns what a player has paid into a match's pot. If it can't be read, the raise doesn't count, and the player gets it back at the end.
    /// </summary>
    public async Task<int> PaidBy(string who, string match)
    {
        try { return await database.Read(c => Seats.PaidBy(c, match, who)); }
        catch (DbException fault)
        {
            log.LogWarning(fault, "Payments can't be read, so a raise in match {Match} doesn't count", match);
            return 0;
        }
    }

    /// <summary>Limits the pot to what was paid and reached the match in time.</summary>
    static MatchResult Divided(MatchResult result, Dictionary<string, int> paid) => result with
    {
        Seats = [.. result.Seats.Select(
            seat => seat with { Raised = Math.Min(paid.GetValueOrDefault(seat.Player),
                Array.Find(result.Heroes, hero => hero.UserId == seat.Player)?.Raise.FloorToInt ?? 0) })]
    };

    /// <returns>Null if the match has no result yet.</returns>
    public static async Task<MatchResult?> Find(Work work, string match) =>
        (await RowStore.Find<MatchResult>(work, match))?.Read<MatchResult>();

    async Task<Done<MatchGains>> Settle(Work work, string who, string match)
    {
        await store.Lock<Account>(work, of: who);
        string id = TakenSeat.Id(match, who);
        if (await RowStore.Find<MatchGains>(work, id) is { } settled)
            return new(settled.Read<MatchGains>(), await Now(work, who));
        var result = await Find(work, match) ?? throw new CloudException(Refused.NotFound, "the player wasn't in this match");
        if (result.SeatOf(who) is not { } seat) throw new CloudException(Refused.Forbidden, "this player had no seat in the match");
        int late = await Seats.Unpay(work, store, match, who) - seat.Raised;
        var done = await deeds.Do(work, who, nameof(EndMatch), Settlement.Classes, books =>
        {
            if (late > 0) books.Give(new(GiftKind.Tickets, late));              // it isn't in the pot, so the player gets it back
            return Settlement.Book(books, result, who);
        });
        await store.Add(work, who, done.Got, id);
        await Note(work, who, result);
        return done;
    }

    static async Task<RowData[]> Now(Work work, string who) =>
        [.. (await work.All<Stored>(Stored.OneEach(Settlement.Classes.Append(Account.Class)), new { who })).Select(static row => row.Sent)];

    /// <summary>Adds the match to the player's history, in place of an entry without a result.</summary>
    async Task Note(Work work, string who, MatchResult result)
    {
        var scores = result.ScoresOf(who);
        if (scores.Own == null || !MatchMode.Of(result.Mode).Gains.HasFlag(Gains.Match)) return;
        var own = scores.GetPlayerInfo(scores.Own);
        await RowStore.Remove<PlayedMatch>(work, TakenSeat.Id(result.Match, who));
        await store.Add(work, who, new PlayedMatch
        {
            userName = own.userName, competitionInfoId = result.Match, heroGuid = own.heroGuid,
            type = result.Mode.ToString(), teamId = scores.Own.Team, isFinish = true,
            isWin = scores.IsWin, isMvp = result.SeatOf(who)!.SawEnd && scores.GetLocalScoreRanking() == 1, kda = own.kda, equipmentId = own.equipmentId,
            gameDuration = scores.Seconds, score = own.score
        });
    }
}
