namespace Velmora.Server;

/// <summary>
/// Work that must succeed once, such as opening the database. Callers share an attempt. If it has failed, the next
/// caller starts another one.
/// </summary>
sealed class SharedAttempt(Func<Task> work)
{
    readonly Lock attemptLock = new();
    readonly TaskCompletionSource success = new(TaskCreationOptions.RunContinuationsAsynchronously);
    Task? attempt;

    /// <summary>Completes when the work has succeeded, however many attempts that takes.</summary>
    public Task Success => success.Task;

    /// <summary>Completes when the work has succeeded. Throws if this attempt fails.</summary>
    public Task Run()
    {
        lock (attemptLock)
        {
            if (attempt is null or { IsFaulted: true }) attempt = Task.Run(RunWork);
            return attempt;
        }
    }

    async Task RunWork()
    {
        CallerContext.ClearCurrent();                   // the work doesn't use up the quota of the caller who starts it
        await work();
        success.SetResult();
    }
}
