using System.Diagnostics;
using System.Runtime.InteropServices;

namespace Velmora.Online;

/// <summary>
/// A monotonic clock: it ignores changes to the system time, and it includes the time that the machine sleeps.
/// </summary>
public sealed class SteadyClock : TimeProvider
{
    struct TimeSpec
    {
        public nint Seconds, Nanoseconds;
    }

    [DllImport("libc")] static extern int clock_gettime(int clock, out TimeSpec passed);

    /// <summary>
    /// ID of the system's clock that includes sleep; null on Windows, where the default clock includes it.
    /// </summary>
    static readonly int? continuousClock = FindContinuousClock();

    public static SteadyClock Instance { get; } = new();

    readonly DateTimeOffset startTime = DateTimeOffset.UtcNow;
    readonly long startTimestamp;

    SteadyClock() => startTimestamp = GetTimestamp();

    /// <summary>
    /// Returns the system time at which this clock started, plus the time since then. Later corrections of the system
    /// time have no effect.
    /// </summary>
    public override DateTimeOffset GetUtcNow() => startTime + GetElapsedTime(startTimestamp);

    public override long TimestampFrequency => TimeSpan.TicksPerSecond;

    public override long GetTimestamp()
    {
        if (continuousClock is not { } clock || clock_gettime(clock, out var time) != 0)
            return Stopwatch.GetElapsedTime(0).Ticks;
        return time.Seconds * TimeSpan.TicksPerSecond + time.Nanoseconds / TimeSpan.NanosecondsPerTick;
    }

    static int? FindContinuousClock()
    {
        if (OperatingSystem.IsLinux()) return 7;       // CLOCK_BOOTTIME
        if (OperatingSystem.IsMacOS()) return 6;       // CLOCK_MONOTONIC
        return null;
    }
}
