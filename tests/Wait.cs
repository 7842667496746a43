using System.Diagnostics;
using System.Runtime.CompilerServices;

namespace Velmora.Tests;

/// <summary>
/// The only way to wait in a test: for a condition, however slow the machine is. The clock only ends a wait after minutes, with a message
/// that says what didn't happen. All other time in tests is the game's own.
/// </summary>
static class Wait
{
    /// <summary>Time after which a test gives up. Requests wait for their responses equally long, because the machine may be busy.</summary>
    public static readonly TimeSpan Patience = TimeSpan.FromMinutes(5);

    /// <param name="isSo">is checked repeatedly, and may advance the game a little each time</param>
    /// <param name="seen">returns the current state for the error message</param>
    /// <param name="pause">milliseconds between two checks</param>
    public static async Task Until(Func<bool> isSo, Func<string>? seen = null, [CallerArgumentExpression(nameof(isSo))] string what = "",
        int pause = 4)
    {
        for (long start = Stopwatch.GetTimestamp(); !isSo(); await Task.Delay(pause)) GiveUpLate(start, what, seen);
    }

    /// <summary>Waits for a condition that needs a request to the server. The server answers others, too, so it is checked less often.</summary>
    public static async Task Until(Func<Task<bool>> isSo, Func<string>? seen = null, [CallerArgumentExpression(nameof(isSo))] string what = "")
    {
        for (long start = Stopwatch.GetTimestamp(); !await isSo(); await Task.Delay(10)) GiveUpLate(start, what, seen);
    }

    /// <summary>Waits for a condition in a test that can't be async.</summary>
    public static void Here(Func<bool> isSo, Func<string>? seen = null, [CallerArgumentExpression(nameof(isSo))] string what = "")
    {
        for (long start = Stopwatch.GetTimestamp(); !isSo(); Thread.Sleep(1)) GiveUpLate(start, what, seen);
    }

    /// <summary>Waits for a task to end.</summary>
    public static async Task<T> For<T>(Task<T> end, [CallerArgumentExpression(nameof(end))] string what = "")
    {
        await For((Task)end, what);
        return await end;
    }

    public static async Task For(Task end, [CallerArgumentExpression(nameof(end))] string what = "")
    {
        if (await Task.WhenAny(end, Task.Delay(Patience)) != end) throw Late(what, null);
        await end;
    }

    static void GiveUpLate(long start, string what, Func<string>? seen)
    {
        if (Stopwatch.GetElapsedTime(start) > Patience) throw Late(what, seen);
    }

    static TimeoutException Late(string what, Func<string>? seen) =>
        new($"After {Patience.TotalMinutes} minutes, this still hasn't happened: {what}\n{seen?.Invoke()}");
}
