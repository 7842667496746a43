namespace Velmora.Online;

/// <summary>Repetition of work that has failed for a temporary reason.</summary>
public static class Retry
{
    static readonly TimeSpan second = TimeSpan.FromSeconds(1);

    /// <summary>
    /// Runs the work until it succeeds. Throws the last exception, or the first one that isn't temporary.
    /// <code>
    /// var outcome = await Retry.Run(() => Cloud.Connection.Request(new GetMatchOutcome(match)), attempts: 30);
    /// </code>
    /// </summary>
    /// <param name="attempts">The total number of attempts.</param>
    /// <param name="delay">The delay between attempts; null means one second.</param>
    /// <param name="canRetry">
    /// Whether an exception is temporary; null means <see cref="CloudException.IsTransient"/>.
    /// </param>
    public static async Task<T> Run<T>(Func<Task<T>> work, int attempts, TimeSpan? delay = null,
        Func<Exception, bool>? canRetry = null)
    {
        canRetry ??= static exception => exception is CloudException { IsTransient: true };
        for (; ; attempts--)
            try { return await work(); }
            catch (Exception exception) when (attempts > 1 && canRetry(exception))
            {
                await Task.Delay(delay ?? second);
            }
    }

    public static Task Run(Func<Task> work, int attempts, TimeSpan? delay = null,
        Func<Exception, bool>? canRetry = null) => Run(async () =>
    {
        await work();
        return true;
    }, attempts, delay, canRetry);

    /// <summary>
    /// Runs the work after a second, and then once a second until it succeeds, or until isWanted returns false.
    /// </summary>
    /// <param name="work">Returns whether it has succeeded.</param>
    /// <returns>Whether the work has succeeded.</returns>
    public static async Task<bool> RunUntilSuccess(Func<Task<bool>> work, Func<bool> isWanted,
        TimeProvider? clock = null)
    {
        while (true)
        {
            await Task.Delay(second, clock ?? TimeProvider.System);
            if (!isWanted()) return false;
            try
            {
                if (await work()) return true;
            }
            catch (CloudException) { }
        }
    }
}
