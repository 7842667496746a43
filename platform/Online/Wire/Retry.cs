namespace Velmora.Online;

/// <summary>Repetition of work that has failed for a temporary reason.</summary>
public static class Retry
{
    static readonly TimeSpan second = TimeSpan.FromSeconds(1);

    /// <summary>
    /// <code>
    /// var done = await Retry.Run(() => Cloud.Connection.Request(new GetMatchOutcome(match)), attempts: 30);
    /// </code>
    /// Throws the last exception, or the first one that isn't temporary.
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

    /// <summary>Repeats work that has just failed, once a second, until it succeeds or is no longer wanted.</summary>
    /// <param name="work">Returns false if it has failed again.</param>
    /// <returns>False if the work is no longer wanted.</returns>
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
