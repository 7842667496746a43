namespace Velmora.Engine;

/// <summary>Runs the closed ticks of a recording.</summary>
public sealed class ReplaySession(MatchSetup setup, TickLog log) : Session(setup)
{
    const int MostAtOnce = 1000;   // a jump goes in steps, so that the window stays alive

    readonly TickInput input = new();
    TickClock clock = new(setup.TickRate);
    int goal;

    public override Frame Predicted => Verified;
    public override TickLog Recording => log;
    public override double TickFraction => clock.Fraction;
    public bool IsOver => Verified.Tick >= log.Count;

    /// <summary>0 at the beginning, 1 at the end.</summary>
    public double Progress => log.Count == 0 ? 1 : (double)Verified.Tick / log.Count;

    /// <summary>1 = as it was played; 0 = pause.</summary>
    public double Speed { get; set; } = 1;

    /// <summary>What nobody wants to watch is passed over, as by a jump.</summary>
    public Func<Frame, bool> Skips { get; init; } = static _ => false;

    /// <summary>Goes on to that place as fast as it can, without the sounds and numbers on the way. There is no way back.</summary>
    public void JumpTo(double progress) => goal = (int)Math.Ceiling(Math.Clamp(progress, 0, 1) * log.Count);

    protected override void Advance(double seconds)
    {
        int before = Verified.Tick;
        while (Verified.Tick < before + MostAtOnce && !IsOver && (Verified.Tick < goal || Skips(Verified))) RunTick();
        IsHurrying = Verified.Tick > before;
        if (!IsHurrying)
            for (int due = clock.Take(seconds * Speed); due > 0 && !IsOver; due--) RunTick();
    }

    public void RunTick()
    {
        log.Read(log[Verified.Tick], input);
        RunVerified(input);
    }
}
