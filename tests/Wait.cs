using System.Diagnostics;
using System.Runtime.CompilerServices;

namespace Velmora.Tests;

/// <summary>
/// The one way to wait in a test: for something that has to happen, however slow the machine is. By the clock it only gives up, after
/// minutes, and says what hasn't happened. Any other time is the game's.
/// </summary>
static class Wait
{
    /// <summary>Every request waits as long for its answer, too. A machine that does much besides is slow.</summary>
    public static readonly TimeSpan Patience = TimeSpan.FromMinutes(5);

    /// <param name="isSo">is asked again and again, and may let the game go on a little each time</param>
    /// <param name="seen">what is there instead</param>
    /// <param name="pause">milliseconds between two looks</param>
    public static async Task Until(Func<bool> isSo, Func<string>? seen = null, [CallerArgumentExpression(nameof(isSo))] string what = "",
        int pause = 4)
    {
        for (long start = Stopwatch.GetTimestamp(); !isSo(); await Task.Delay(pause)) GiveUpLate(start, what, seen);
    }

    /// <summary>The same where a server has to be asked, which answers others, too.</summary>
    public static async Task Until(Func<Task<bool>> isSo, Func<string>? seen = null, [CallerArgumentExpression(nameof(isSo))] string what = "")
    {
        for (long start = Stopwatch.GetTimestamp(); !await isSo(); await Task.Delay(10)) GiveUpLate(start, what, seen);
    }

    /// <summary>The same for a test that nobody can await.</summary>
    public static void Here(Func<bool> isSo, Func<string>? seen = null, [CallerArgumentExpression(nameof(isSo))] string what = "")
    {
        for (long start = Stopwatch.GetTimestamp(); !isSo(); Thread.Sleep(1)) GiveUpLate(start, what, seen);
    }

    /// <summary>For what ends by itself.</summary>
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
        new($"After {Patience.TotalMinutes} minutes this hasn't come about: {what}\n{seen?.Invoke()}");
}
