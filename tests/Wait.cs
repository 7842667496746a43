using System.Runtime.CompilerServices;

namespace Velmora.Tests;

/// <summary>
/// Waits for conditions in tests, however busy the machine is. If a condition doesn't become true, the test fails after
/// some seconds, and says what didn't happen. Fixed delays fail on busy machines. If a test needs one, a comment that
/// begins with "real time:" says why.
/// </summary>
static class Wait
{
    /// <summary>
    /// Time on the <see cref="FairClock"/> after which a test gives up. Nothing takes longer than the choice of heroes,
    /// which lasts for 30 seconds.
    /// </summary>
    public static readonly TimeSpan Timeout = TimeSpan.FromSeconds(45);

    /// <param name="condition">is checked repeatedly, and may advance the game a little each time</param>
    /// <param name="describeState">returns the current state for the error message</param>
    /// <param name="pause">milliseconds between two checks</param>
    public static async Task Until(Func<bool> condition, Func<string>? describeState = null,
        [CallerArgumentExpression(nameof(condition))] string description = "",
        int pause = 4)
    {
        for (var start = FairClock.Read(); !condition(); await Task.Delay(pause))
            ThrowIfLate(start, description, describeState);
    }

    /// <summary>
    /// Waits for a condition that needs a request to the server. Such a condition is checked less often, because the
    /// server has other requests to handle.
    /// </summary>
    /// <param name="timeout">null for <see cref="Timeout"/></param>
    public static async Task Until(Func<Task<bool>> condition, Func<string>? describeState = null,
        [CallerArgumentExpression(nameof(condition))] string description = "", TimeSpan? timeout = null)
    {
        for (var start = FairClock.Read(); !await condition(); await Task.Delay(10))
            ThrowIfLate(start, description, describeState, timeout);
    }

    /// <summary>Waits for a condition in a test that can't be async.</summary>
    public static void BlockUntil(Func<bool> condition, Func<string>? describeState = null,
        [CallerArgumentExpression(nameof(condition))] string description = "")
    {
        for (var start = FairClock.Read(); !condition(); Thread.Sleep(1))
            ThrowIfLate(start, description, describeState);
    }

    /// <summary>Waits for a task to end.</summary>
    public static async Task<T> For<T>(Task<T> task, [CallerArgumentExpression(nameof(task))] string description = "")
    {
        await For((Task)task, description);
        return await task;
    }

    public static async Task For(Task task, [CallerArgumentExpression(nameof(task))] string description = "")
    {
        await Until(() => task.IsCompleted, description: description);
        await task;
    }

    static void ThrowIfLate(TimeSpan start, string description, Func<string>? describeState, TimeSpan? timeout = null)
    {
        if (FairClock.Read() - start > (timeout ?? Timeout))
            throw new TimeoutException($"This still hasn't happened: {description}\n{describeState?.Invoke()}");
    }
}
