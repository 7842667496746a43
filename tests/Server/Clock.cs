namespace Velmora.Server.Tests;

/// <summary>A clock that a test turns. It stands still otherwise, or runs as the machine's does.</summary>
sealed class Clock(bool runs = false) : TimeProvider
{
    static readonly DateTimeOffset start = new(2026, 5, 1, 0, 0, 0, TimeSpan.Zero);

    /// <summary>Time that has gone by: a day, for whoever waits for the next one.</summary>
    public TimeSpan Passed;

    /// <summary>Somebody has set it, and no time has gone by.</summary>
    public TimeSpan Ahead;

    public override DateTimeOffset GetUtcNow() => (runs ? base.GetUtcNow() : start) + Passed + Ahead;
    public override long GetTimestamp() => (runs ? base.GetTimestamp() : 0) + (long)(Passed.TotalSeconds * TimestampFrequency);
}
