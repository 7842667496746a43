namespace Velmora.Server;

/// <summary>What a server does beside its answers, at its start and then again and again. Whatever goes wrong there is told, and ends nothing.</summary>
static class Chore
{
    /// <param name="failure">said when it couldn't be done this time</param>
    public static async Task Run(Func<Task> work, TimeSpan pause, string failure, TimeProvider clock, ILogger log, CancellationToken end)
    {
        while (!end.IsCancellationRequested)
        {
            try { await work(); }
            catch (Exception) when (end.IsCancellationRequested) { }
            catch (Exception fault) { log.LogWarning(fault, "{Failure}", failure); }
            await Task.Delay(pause, clock, end).ConfigureAwait(ConfigureAwaitOptions.SuppressThrowing);
        }
    }
}
