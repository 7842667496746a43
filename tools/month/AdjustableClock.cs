namespace Velmora.Tools;

/// <summary>The machine's clock, moved forward. Timestamps never go back, whatever the player's clock shows.</summary>
sealed class AdjustableClock : TimeProvider
{
    /// <summary>Time by which the clock is moved forward.</summary>
    public TimeSpan TimeAhead { get; set; }

    public int Days => (int)TimeAhead.TotalDays;

    /// <summary>Error of the machine's clock. It has no effect on timestamps.</summary>
    public TimeSpan Error { get; set; }

    public override DateTimeOffset GetUtcNow() => base.GetUtcNow() + TimeAhead + Error;

    /// <summary>
    /// Includes the time by which the clock was moved forward, so that timeouts end with the simulated day.
    /// </summary>
    public override long GetTimestamp() => base.GetTimestamp() + (long)(TimeAhead.TotalSeconds * TimestampFrequency);
}
