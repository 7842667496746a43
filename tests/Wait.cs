using System.Diagnostics;
using System.Runtime.CompilerServices;

namespace Velmora.Tests;

/// <summary>
/// The only way to wait in a test: for a condition, however slow the machine is. The clock only ends a wait after
/// minutes, with a message that says what didn't happen. All other time in tests is the game's own.
/// </summary>
static class Wait
{
    /// <summary>
    /// Time after which a test gives up. Requests wait for their responses equally long, because the machine may be
    /// busy.
    /// </summary>
    public static readonly TimeSpan Timeout = TimeSpan.FromMinutes(5);

    /// <param name="condition">is checked repeatedly, and may advance the game a little each time</param>
    /// <param name="describeState">returns the current state for the error message</param>
    /// <param name="pause">milliseconds between two checks</param>
    public static async Task Until(Func<bool> condition, Func<string>? describeState = null,
        [CallerArgumentExpression(nameof(condition))] string description = "",
        int pause = 4)
    {
        for (long start = Stopwatch.GetTimestamp(); !condition(); await Task.Delay(pause))
            ThrowIfLate(start, description, describeState);
    }

    /// <summary>
    /// Waits for a condition that needs a request to the server. The server answers others, too, so it is checked less
    /// often.
    /// </summary>
    public static async Task Until(Func<Task<bool>> condition, Func<string>? describeState = null,
        [CallerArgumentExpression(nameof(condition))] string description = "")
    {
        for (long start = Stopwatch.GetTimestamp(); !await condition(); await Task.Delay(10))
            ThrowIfLate(start, description, describeState);
    }

    /// <summary>Waits for a condition in a test that can't be async.</summary>
    public static void BlockUntil(Func<bool> condition, Func<string>? describeState = null,
        [CallerArgumentExpression(nameof(condition))] string description = "")
    {
        for (long start = Stopwatch.GetTimestamp(); !condition(); Thread.Sleep(1))
            ThrowIfLate(start, description, describeState);
    }

    /// <summary>Waits for a task to end.</summary>
    public static async Task<T> For<T>(Task<T> end, [CallerArgumentExpression(nameof(end))] string description = "")
    {
        await For((Task)end, description);
        return await end;
    }

    public static async Task For(Task end, [CallerArgumentExpression(nameof(end))] string description = "")
    {
        if (await Task.WhenAny(end, Task.Delay(Timeout)) != end) throw CreateTimeout(description, null);
        await end;
    }

    static void ThrowIfLate(long start, string description, Func<string>? describeState)
    {
        if (Stopwatch.GetElapsedTime(start) > Timeout) throw CreateTimeout(description, describeState);
    }

    static TimeoutException CreateTimeout(string description, Func<string>? describeState) =>
        new($"After {Timeout.TotalMinutes} minutes, this still hasn't happened: "
            + $"{description}\n{describeState?.Invoke()}");
}
