namespace Velmora.Server.Tests;

/// <summary>A clock that a test can change.</summary>
/// <param name="runs">Whether the clock also runs like the machine's clock. Otherwise it stands still.</param>
sealed class Clock(bool runs = false) : TimeProvider
{
    static readonly DateTimeOffset start = new(2026, 5, 1, 0, 0, 0, TimeSpan.Zero);

    /// <summary>Time that has passed, such as a day if a test continues on the next day.</summary>
    public TimeSpan ElapsedTime;

    /// <summary>How far the clock was set forward, without any time passing.</summary>
    public TimeSpan Offset;

    public override DateTimeOffset GetUtcNow() => (runs ? base.GetUtcNow() : start) + ElapsedTime + Offset;
    public override long GetTimestamp() =>
        (runs ? base.GetTimestamp() : 0) + (long)(ElapsedTime.TotalSeconds * TimestampFrequency);
}
