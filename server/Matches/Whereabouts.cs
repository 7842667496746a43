using System.Data.Common;
using Dapper;

namespace Velmora.Server;

/// <summary>
/// Where each match runs: on the machine that was asked for it first. When that one is gone, the next machine that a player asks goes on
/// with it.
/// </summary>
sealed class Whereabouts(Database database, RowStore store, Silo silo, News news, Relays relays, SavedMatches saved, RuleBooks rules, MatchStage stage,
    ServerOptions options, ILogger log)
{
    static readonly TimeSpan pause = TimeSpan.FromSeconds(1);

    /// <summary>A match goes on elsewhere.</summary>
    sealed record Moved(string Match, int Moves);

    /// <summary>Somebody plays in another match now.</summary>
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
    /// What is known of a match before anybody holds it: most who ask find none. And another machine that plays it may hang, which is heard here,
    /// while nobody else waits.
    /// </summary>
    public async Task<RunningMatch?> Look(string place, string which)
    {
        var row = await database.Read(c => c.QueryFirstOrDefaultAsync<Stored>($"{Stored.Any<RunningMatch>()} and {place}", new { which }));
        var match = row?.Read<RunningMatch>();
        if (match is { IsOver: false }) await silo.IsRunning(match.Machine);
        return match;
    }

    /// <summary>Whoever leaves it leaves others alone. One whose server is gone for good waits for nobody.</summary>
    public bool IsPlayed(RunningMatch match) => match is { IsOver: false, IsDecided: false } && silo.Lists(match.Machine);

    /// <summary>It runs where it has begun, or from now on here.</summary>
    /// <exception cref="OtherProgram">Neither can.</exception>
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

    /// <summary>He has left it for good, wherever it runs.</summary>
    public Task Dismiss(Work work, string match, int slot) => news.Say(work, new Gone(match, slot));

    /// <summary>From now on it runs here.</summary>
    async Task<RunningMatch> Take(Work work, Stored row, RunningMatch match, bool isNew)
    {
        match = match with { Machine = database.Machine, Host = options.Reached, Port = relays.Port, Moves = isNew ? 0 : match.Moves + 1 };
        if (!isNew) await news.Say(work, new Moved(row.Id, match.Moves));
        return match;
    }

    /// <summary>This server can't go on with a match that has begun with another program.</summary>
    public sealed class OtherProgram(string match) : Exception
    {
        public string Match => match;
    }

    /// <summary>
    /// While servers are updated one after the other, some still have the program with which a match has begun. Once there is none, nobody knows
    /// how it would have gone on: it ends, and counts for nobody.
    /// </summary>
    /// <returns>whether it goes on</returns>
    public async Task<bool> HandOver(string id)
    {
        if (await silo.HandOver(id)) return true;
        await stage.Change(id, static match => match with { IsLost = true, IsOver = true });
        return false;
    }

    /// <summary>Another server has been asked for a match, and can't go on with it.</summary>
    /// <returns>whether it goes on</returns>
    async Task<bool> TakeOver(Work work, string id)
    {
        if (await store.Lock<RunningMatch>(work, id) is not { } row || row.Read<RunningMatch>() is not { IsOver: false } match) return false;
        if (silo.Lists(match.Machine)) return true;
        if (!await rules.Find(work, match.Rules)) return false;
        await GoOn(work, row, match, isAwaited: true);
        return true;
    }

    /// <summary>What ran here when this server ended goes on, unless it does so elsewhere: its players come back, or it is judged without them.</summary>
    public Task Resume(CancellationToken end) => Task.WhenAll(saved.Find().Select(found => Resume(found.Match, found.Since, end)));

    async Task Resume(string id, TimeSpan since, CancellationToken end)
    {
        while (!end.IsCancellationRequested)
            try
            {
                if (!await saved.Of(id).IsFree())
                {
                    await saved.Of(id).Close();                             // another server on this machine has it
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
                log.LogError(fault, "match {Match} doesn't go on", id);
                return;
            }
    }

    async Task<bool> Resume(Work work, string id, TimeSpan since)
    {
        var row = await store.Lock<RunningMatch>(work, id);
        var match = row == null ? null : row.Read<RunningMatch>();
        if (match?.Machine == database.Machine) return true;                // a player was faster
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

    /// <summary>While this machine stood still, others may have taken matches for lost that run here.</summary>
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
        catch (DbException) { }              // it is away again, and so comes back
    }
}
