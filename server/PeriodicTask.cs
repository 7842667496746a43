using System.Data.Common;

namespace Velmora.Server;

/// <summary>
/// A background job that runs at the start and then regularly. Errors are logged, and the job runs again.
/// </summary>
static class PeriodicTask
{
    /// <param name="name">What the job does, for log entries, see <see cref="DependencyMonitor"/>.</param>
    public static async Task Run(Func<Task> action, TimeSpan interval, string name, TimeProvider clock, ILogger log,
        CancellationToken shutdownToken)
    {
        var monitor = new DependencyMonitor(name, log);
        while (!shutdownToken.IsCancellationRequested)
        {
            try
            {
                // On the thread pool, because some databases block the thread instead of waiting.
                await Task.Run(action, CancellationToken.None);
                monitor.ReportAvailable();
            }
            catch (Exception) when (shutdownToken.IsCancellationRequested) { }
            catch (DbException exception)
            {
                // The log drops this entry if it already has one about the database.
                log.LogWarning(exception, "{What} failed", name);
            }
            catch (Exception exception)
            {
                bool isSelfExplanatory = exception is IOException or HttpRequestException;
                monitor.ReportFailure(exception.Message, isSelfExplanatory ? null : exception);
            }
            await Task.Delay(interval, clock, shutdownToken).ConfigureAwait(ConfigureAwaitOptions.SuppressThrowing);
        }
    }
}
