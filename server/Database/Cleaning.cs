using System.Data.Common;

namespace Velmora.Server;

/// <summary>Takes away what nobody asks for any more, at the start and then once a day.</summary>
static class Cleaning
{
    static readonly TimeSpan kept = TimeSpan.FromDays(30), pause = TimeSpan.FromDays(1);

    public static async Task Run(Database database, TimeProvider clock, Action<string> log, CancellationToken end)
    {
        while (!end.IsCancellationRequested)
        {
            long then = (clock.GetUtcNow() - kept).ToUnixTimeMilliseconds();
            try
            {
                await database.Change(async work => await work.Execute("delete from answer where at < @then", new { then })
                    + await work.Execute("delete from record where class = '_Session' and updated < @then", new { then }));
            }
            catch (DbException fault) { log("Old answers and sessions stay for another day: " + fault.Message); }
            await Task.Delay(pause, clock, end).ConfigureAwait(ConfigureAwaitOptions.SuppressThrowing);
        }
    }
}
