using System.Data.Common;

namespace Velmora.Server;

/// <summary>What a server does beside its answers, at its start and then again and again. Whatever goes wrong there is told, and ends nothing.</summary>
static class Chore
{
    /// <param name="what">it brings: see <see cref="Need"/></param>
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
            catch (DbException fault) { log.LogWarning(fault, "{What} is late", what); }              // a database that is away has its own line
            catch (Exception fault) { need.Misses(fault.Message, fault is IOException or HttpRequestException ? null : fault); }
            await Task.Delay(pause, clock, end).ConfigureAwait(ConfigureAwaitOptions.SuppressThrowing);
        }
    }
}
