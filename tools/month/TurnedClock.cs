namespace Velmora.Tools;

/// <summary>The machine's clock, so many days ahead. It never goes back.</summary>
sealed class TurnedClock : TimeProvider
{
    public int Days { get; set; }

    TimeSpan Ahead => TimeSpan.FromDays(Days);

    public override DateTimeOffset GetUtcNow() => base.GetUtcNow() + Ahead;

    /// <summary>Whoever has to rest for a minute has rested enough the next day.</summary>
    public override long GetTimestamp() => base.GetTimestamp() + (long)(Ahead.TotalSeconds * TimestampFrequency);
}
