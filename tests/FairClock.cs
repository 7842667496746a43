using System.Diagnostics;
using System.Globalization;

namespace Velmora.Tests;

/// <summary>
/// A clock that runs more slowly on a busy machine, as a thread does that shares the cores with others. A timeout
/// therefore means the same amount of work everywhere.
/// </summary>
static class FairClock
{
    /// <summary>
    /// A file that only exists on Linux. Its fourth value contains the number of threads that run or want to run.
    /// </summary>
    const string LoadFile = "/proc/loadavg";

    static readonly TimeSpan interval = TimeSpan.FromMilliseconds(10);

    static long ticks;

    static FairClock() => _ = Task.Run(Run);

    public static TimeSpan Read() => new(Interlocked.Read(ref ticks));

    /// <summary>Advances the clock on the threads that all tests share. If these are busy, less time passes.</summary>
    static async Task Run()
    {
        for (long lastTime = Stopwatch.GetTimestamp(); ;)
        {
            await Task.Delay(interval);
            var elapsedTime = Stopwatch.GetElapsedTime(lastTime);
            lastTime = Stopwatch.GetTimestamp();
            double share = Math.Min(1, Environment.ProcessorCount / CountRunningThreads());
            Interlocked.Add(ref ticks, (long)(Math.Min(elapsedTime.Ticks, 2 * interval.Ticks) * share));
        }
    }

    static double CountRunningThreads()
    {
        if (!OperatingSystem.IsLinux()) return 1;
        string running = File.ReadAllText(LoadFile).Split(' ')[3].Split('/')[0];
        return Math.Max(1, double.Parse(running, CultureInfo.InvariantCulture));
    }
}
