namespace Velmora.Server.Tests;

/// <summary>Stands still until a test turns it.</summary>
sealed class Clock : TimeProvider
{
    public DateTimeOffset Now = new(2026, 5, 1, 0, 0, 0, TimeSpan.Zero);

    public override DateTimeOffset GetUtcNow() => Now;
}
