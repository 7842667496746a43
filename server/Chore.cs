using System.Data.Common;

namespace Velmora.Server;

/// <summary>A background job that runs at the start and then regularly. Errors are logged, and the job runs again.</summary>
static class Chore
{
    /// <param name="what">What the job does, as the log calls it, see <see cref="Need"/>.</param>
    public static async Task Run(Func<Task> work, TimeSpan pause, string what, TimeProvider clock, ILogger log, CancellationToken end)
    {
        var need = new Need(what, log);
        while (!end.IsCancellationRequested)
        {
            try
            {
                await work();
                need.Has();
            }
            catch (Exception) when (end.IsCancellationRequested) { }
            catch (DbException fault) { log.LogWarning(fault, "{What} failed", what); }               // if the database is down, only that is logged
            catch (Exception fault) { need.Misses(fault.Message, fault is IOException or HttpRequestException ? null : fault); }
            await Task.Delay(pause, clock, end).ConfigureAwait(ConfigureAwaitOptions.SuppressThrowing);
        }
    }
}
