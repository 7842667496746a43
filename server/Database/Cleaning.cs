using System.Data.Common;

namespace Velmora.Server;

/// <summary>Takes away what nobody asks for any more, at the start and then every few minutes.</summary>
static class Cleaning
{
    static readonly TimeSpan kept = TimeSpan.FromDays(30), pause = TimeSpan.FromMinutes(10), longestMatch = TimeSpan.FromHours(3);

    public static async Task Run(Database database, TimeProvider clock, ILogger log, CancellationToken end)
    {
        while (!end.IsCancellationRequested)
        {
            long now = clock.GetUtcNow().ToUnixTimeMilliseconds(), then = now - (long)kept.TotalMilliseconds;
            try
            {
                await database.Change(async work => await work.Execute("delete from answer where at < @now", new { now })
                    + await work.Execute("""
                        delete from record where class in ('_Session', '_Seat', '_Result', '_Settled', '_Report', '_Server') and updated < @then
                        """, new { then })
                    // One that runs here is needed, also when this machine has slept for a night in the middle of it.
                    + await work.Execute("""
                        delete from record where class = '_Match' and updated < @begun
                        and not (data->>'Machine' = @Machine and cast(data->>'IsOver' as text) in ('0', 'false'))
                        """, new { begun = now - (long)longestMatch.TotalMilliseconds, database.Machine })
                    + await work.Execute("""
                        delete from record where class = '_Rules' and updated < @then
                        and not exists (select 1 from record match where match.class = '_Match' and match.data->>'Rules' = record.id)
                        """, new { then })
                    + await RoomStore.Clean(work, now) + await Presences.Clean(work, now));
            }
            catch (DbException fault) { log.LogWarning(fault, "Old answers and sessions stay a while longer"); }
            try { await database.Copy(); }
            catch (Exception fault) when (fault is DbException or IOException or UnauthorizedAccessException)
            {
                log.LogWarning(fault, "There is no new copy of the database");
            }
            await Task.Delay(pause, clock, end).ConfigureAwait(ConfigureAwaitOptions.SuppressThrowing);
        }
    }
}
