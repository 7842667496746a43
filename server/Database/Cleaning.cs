/*
 * Runs two chores side by side, one that deletes outdated rows and one that copies the database.
 * Each deletion compares a stored time in Unix milliseconds with a limit derived from a single
 * clock reading.
 */
namespace Velmora.Server;

/// <summary>Takes away what nobody asks for any more, at the start and then every few minutes.</summary>
static class Cleaning
{
    static readonly TimeSpan kept = TimeSpan.FromDays(30), pause = TimeSpan.FromMinutes(10), longestMatch = TimeSpan.FromHours(3);

    /// <summary>
    /// The clock is read inside the lambda, so each run gets fresh limits.
    /// </summary>
    public static Task Run(Database database, TimeProvider clock, ILogger log, CancellationToken end) => Task.WhenAll(
        Chore.Run(() => database.Change(work => Clean(work, database.Machine, clock.GetUtcNow().ToUnixTimeMilliseconds())), pause,
            "Old answers and sessions stay a while longer", clock, log, end),
        Chore.Run(database.Copy, pause, "There is no new copy of the database", clock, log, end));

    static async Task<int> Clean(Work work, string machine, long now)
    {
        // 30 days are 2,592,000,000 ms; records updated exactly then still stay.
        long then = now - (long)kept.TotalMilliseconds;
        // An answer's time is already its expiry, so it is compared with now itself. The awaits
        // run from left to right: matches go before rule books, so rules that only a deleted match
        // used go in the same run. IsOver is compared as text because SQLite gives 0 where
        // PostgreSQL gives false.
        return await work.Execute("delete from answer where at < @now", new { now })
            + await work.Execute($"""
                delete from record where class in ('{string.Join("', '", Rights.Fading)}') and updated < @then
                """, new { then })
            // One that runs here is needed, also when this machine has slept for a night in the middle of it.
            + await work.Execute($"""
                delete from record where class = '{RunningMatch.Class}' and updated < @begun
                and not (data->>'{nameof(RunningMatch.Machine)}' = @machine and cast(data->>'{nameof(RunningMatch.IsOver)}' as text) in ('0', 'false'))
                """, new { begun = now - (long)longestMatch.TotalMilliseconds, machine })
            + await work.Execute($"""
                delete from record where class = '{RuleBook.Class}' and updated < @then
                and not exists (select 1 from record match
                    where match.class = '{RunningMatch.Class}' and match.data->>'{nameof(RunningMatch.Rules)}' = record.id)
                """, new { then })
            + await RoomStore.Clean(work, now) + await Presences.Clean(work, now) + await Conversations.Clean(work, now);
    }
}
