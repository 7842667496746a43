using System.Data.Common;
using Dapper;

namespace Velmora.Server;

/// <summary>
/// The directory of matches and their servers. A match runs on the server that was asked for it first. If that one is gone, the next one that a
/// player asks continues the match.
/// </summary>
sealed class Whereabouts(Database database, RowStore store, Silo silo, News news, Relays relays, SavedMatches saved, RuleBooks rules, MatchStage stage,
    ServerOptions options, ILogger log)
{
    static readonly TimeSpan pause = TimeSpan.FromSeconds(1);

    /// <summary>News: a match continues on another server.</summary>
    sealed record Moved(string Match, int Moves);

    /// <summary>News: a player has gone on to another match.</summary>
    sealed record Gone(string Match, int Slot);

    public void Open()
    {
        news.Hear<Moved>(moved => relays.Leave(moved.Match, moved.Moves));
        news.Hear<Gone>(gone => relays.Dismiss(gone.Match, gone.Slot));
        news.Missed += () => _ = LeaveLost();
        relays.Ended += ended => _ = stage.Change(ended.Id,
            match => match.Machine == database.Machine ? match with { IsOver = true, IsLost = match.IsLost || ended.IsForgotten } : match);
        silo.TakesOver = id => database.Change(work => TakeOver(work, id));
    }

    /// <summary>
    /// Reads a match without locking it, because most requests find none. If another server that runs it hangs, the caller notices that here, where
    /// nobody else waits.
    /// </summary>
    public async Task<RunningMatch?> Look(string place, string which)
    {
        var row = await database.Read(c => c.QueryFirstOrDefaultAsync<Stored>($"{Stored.Any<RunningMatch>()} and {place}", new { which }));
        var match = row?.Read<RunningMatch>();
        if (match is { IsOver: false }) await silo.IsRunning(match.Machine);
        return match;
    }

    /// <summary>Returns whether the match is being played, so that leaving it lets others down. It isn't if its server is gone for good.</summary>
    public bool IsPlayed(RunningMatch match) => match is { IsOver: false, IsDecided: false } && silo.Lists(match.Machine);

    /// <summary>Runs a match on the server where it has begun, or from now on here.</summary>
    /// <exception cref="OtherProgram">Neither server can run it.</exception>
    public async Task<RunningMatch> Run(Work work, Stored row, RunningMatch match)
    {
        bool isNew = match.Machine.Length == 0;
        if (isNew || !silo.Lists(match.Machine))
        {
            if (!isNew && !await rules.Find(work, match.Rules)) throw new OtherProgram(row.Id);
            match = await Take(work, row, match, isNew);
        }
        if (match.Machine == database.Machine) stage.Host(work, row, match, isMoved: !isNew);
        await store.Replace(work, row, match);
        return match;
    }

    /// <summary>Removes a player from a match for good, wherever it runs.</summary>
    public Task Dismiss(Work work, string match, int slot) => news.Say(work, new Gone(match, slot));

    /// <summary>Moves a match to this server.</summary>
    async Task<RunningMatch> Take(Work work, Stored row, RunningMatch match, bool isNew)
    {
        match = match with { Machine = database.Machine, Host = options.Reached, Port = relays.Port, Moves = isNew ? 0 : match.Moves + 1 };
        if (!isNew) await news.Say(work, new Moved(row.Id, match.Moves));
        return match;
    }

    /// <summary>A match that this server can't continue, because it has begun with another program.</summary>
    public sealed class OtherProgram(string match) : Exception
    {
        public string Match => match;
    }

    /// <summary>
    /// Looks for another server that can continue a match. While servers are updated one after the other, some still have the program with which it
    /// has begun. Once there is none, nobody knows how the match would have continued: it ends, and counts for nobody.
    /// </summary>
    /// <returns>Whether the match continues.</returns>
    public async Task<bool> HandOver(string id)
    {
        if (await silo.HandOver(id)) return true;
        await stage.Change(id, static match => match with { IsLost = true, IsOver = true });
        return false;
    }

    /// <summary>Continues a match that another server was asked for but can't continue.</summary>
    /// <returns>Whether the match continues.</returns>
    async Task<bool> TakeOver(Work work, string id)
    {
        if (await store.Lock<RunningMatch>(work, id) is not { } row || row.Read<RunningMatch>() is not { IsOver: false } match) return false;
        if (silo.Lists(match.Machine)) return true;
        if (!await rules.Find(work, match.Rules)) return false;
        await GoOn(work, row, match, isAwaited: true);
        return true;
    }

    /// <summary>
    /// Continues the matches that ran here when this server ended, unless they run elsewhere. Their players return, or the matches are judged without
    /// them.
    /// </summary>
    public Task Resume(CancellationToken end) => Task.WhenAll(saved.Find().Select(found => Resume(found.Match, found.Since, end)));

    async Task Resume(string id, TimeSpan since, CancellationToken end)
    {
        while (!end.IsCancellationRequested)
            try
            {
                if (!await saved.Of(id).IsFree())
                {
                    await saved.Of(id).Close();                             // another server on this machine runs it
                    return;
                }
                await Look("id = @which", id);
                await database.Change(work => Resume(work, id, since));
                return;
            }
            catch (OtherProgram)
            {
                await HandOver(id);
                saved.Of(id).Delete();
                return;
            }
            catch (Exception fault) when (fault is DbException or CloudException)
            {
                await Task.Delay(pause, end).ConfigureAwait(ConfigureAwaitOptions.SuppressThrowing);
            }
            catch (Exception fault)
            {
                log.LogError(fault, "Match {Match} can't be continued after the restart", id);
                return;
            }
    }

    async Task<bool> Resume(Work work, string id, TimeSpan since)
    {
        var row = await store.Lock<RunningMatch>(work, id);
        var match = row == null ? null : row.Read<RunningMatch>();
        if (match?.Machine == database.Machine) return true;                // a player's request has continued it already
        if (match == null || await Settlements.Find(work, id) != null || silo.Lists(match.Machine))
        {
            saved.Of(id).Delete();
            return false;
        }
        if (!await rules.Find(work, match.Rules)) throw new OtherProgram(id);
        bool isOver = match.IsOver || match.IsDecided || since > RoomStore.Kept;
        await GoOn(work, row!, match with { IsOver = isOver }, isAwaited: !isOver);
        return true;
    }

    async Task GoOn(Work work, Stored row, RunningMatch match, bool isAwaited)
    {
        match = await Take(work, row, match, isNew: false);
        stage.Host(work, row, match, isMoved: true, isAwaited);
        await store.Replace(work, row, match);
    }

    /// <summary>Closes matches that others have taken over while this server stood still.</summary>
    async Task LeaveLost()
    {
        var here = await relays.Running();
        try
        {
            var all = (await database.Read(c =>
                c.QueryAsync<(string Id, int Moves)>($"""
                    select id, cast(coalesce(data->>'{nameof(RunningMatch.Moves)}', '0') as integer) from record where class = '{RunningMatch.Class}'
                    """))).ToDictionary(m => m.Id, m => m.Moves);
            foreach (string match in here) relays.Leave(match, all.GetValueOrDefault(match, int.MaxValue));
        }
        catch (DbException) { }              // cut off again, so this runs once more later
    }
}
