namespace Velmora.Tools;

/// <summary>The machine's clock, so far ahead. Time never goes back, whatever somebody sets the clock to.</summary>
sealed class TurnedClock : TimeProvider
{
    public TimeSpan Ahead { get; set; }

    public int Days => (int)Ahead.TotalDays;

    /// <summary>Somebody has set it so wrong.</summary>
    public TimeSpan Wrong { get; set; }

    public override DateTimeOffset GetUtcNow() => base.GetUtcNow() + Ahead + Wrong;

    /// <summary>Whoever has to rest for a minute has rested enough the next day.</summary>
    public override long GetTimestamp() => base.GetTimestamp() + (long)(Ahead.TotalSeconds * TimestampFrequency);
}
