namespace Velmora.Online;

/// <summary>Tries again, after a pause, what has failed for a reason that may pass.</summary>
public static class Retry
{
    static readonly TimeSpan second = TimeSpan.FromSeconds(1);

    /// <summary>
    /// <code>var done = await Retry.Run(() => Cloud.Connection.Ask(new EndMatch(match)), attempts: 30);</code>
    /// The last failure is the caller's, and so is one that won't pass.
    /// </summary>
    /// <param name="attempts">in all</param>
    /// <param name="pause">null: a second</param>
    /// <param name="mayPass">null: what a server says of its refusal</param>
    public static async Task<T> Run<T>(Func<Task<T>> what, int attempts, TimeSpan? pause = null, Func<Exception, bool>? mayPass = null)
    {
        mayPass ??= static fault => fault is CloudException { MayPass: true };
        for (; ; attempts--)
            try { return await what(); }
            catch (Exception fault) when (attempts > 1 && mayPass(fault)) { await Task.Delay(pause ?? second); }
    }

    public static Task Run(Func<Task> what, int attempts, TimeSpan? pause = null, Func<Exception, bool>? mayPass = null) => Run(async () =>
    {
        await what();
        return true;
    }, attempts, pause, mayPass);

    /// <summary>It has just failed: goes on until it succeeds, or isn't wanted any more.</summary>
    /// <param name="what">false: it has failed again</param>
    /// <returns>false: it isn't wanted</returns>
    public static async Task<bool> Later(Func<Task<bool>> what, Func<bool> isWanted, TimeProvider? clock = null)
    {
        while (true)
        {
            await Task.Delay(second, clock ?? TimeProvider.System);
            if (!isWanted()) return false;
            try
            {
                if (await what()) return true;
            }
            catch (CloudException) { }
        }
    }
}
