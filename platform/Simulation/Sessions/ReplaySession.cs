/*
 * Advance turns elapsed seconds, scaled by Speed, into due ticks and runs them until the log is
 * used up.
 */
namespace Velmora.Simulation;

/// <summary>Runs the closed ticks of a recording.</summary>
public sealed class ReplaySession(MatchSetup setup, TickLog log) : Session(setup)
{
    readonly TickInput input = new();
    TickClock clock = new(setup.TickRate);

    public override Frame Predicted => Verified;
    public override double TickFraction => clock.Fraction;
    public bool IsOver => Verified.Tick >= log.Count;

    /// <summary>1 = as it was played; 0 = pause.</summary>
    public double Speed { get; set; } = 1;

    protected override void Advance(double seconds)
    {
        for (int due = clock.Take(seconds * Speed); due > 0 && !IsOver; due--) RunTick();
    }

    public void RunTick()
    {
        // The verified tick is the index into the log, so check IsOver before calling this
        // directly.
        log.Read(log[Verified.Tick], input);
        RunVerified(input);
    }
}
