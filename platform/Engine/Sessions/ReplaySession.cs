namespace Velmora.Engine;

/// <summary>Plays a recorded match.</summary>
public sealed class ReplaySession(MatchSetup setup, TickLog log) : Session(setup)
{
    const int MaxTicksPerUpdate = 1000;   // a jump takes several updates, so that the window stays responsive

    readonly TickInput input = new();
    TickClock clock = new(setup.TickRate);
    int jumpTick;

    public override Frame Predicted => Verified;
    public override TickLog Recording => log;
    public override double TickFraction => clock.Fraction;
    public bool IsOver => Verified.Tick >= log.Count;

    /// <summary>The position in the recording: 0 at the beginning, 1 at the end.</summary>
    public double Progress => log.Count == 0 ? 1 : (double)Verified.Tick / log.Count;

    /// <summary>The playback speed: 1 is the original speed, 0 a pause.</summary>
    public double Speed { get; set; } = 1;

    /// <summary>Returns whether to fast-forward past a frame, such as one of the hero selection.</summary>
    public Func<Frame, bool> ShouldSkip { get; init; } = static _ => false;

    /// <summary>
    /// Fast-forwards to a position, 0 to 1. Sounds and damage numbers on the way are skipped. A replay can't go back.
    /// </summary>
    public void JumpTo(double progress) => jumpTick = (int)Math.Ceiling(Math.Clamp(progress, 0, 1) * log.Count);

    protected override void Advance(double seconds)
    {
        int firstTick = Verified.Tick;
        while (Verified.Tick < firstTick + MaxTicksPerUpdate && !IsOver
            && (Verified.Tick < jumpTick || ShouldSkip(Verified)))
            RunTick();
        IsFastForwarding = Verified.Tick > firstTick;
        if (!IsFastForwarding)
            for (int dueTicks = clock.TakeDueTicks(seconds * Speed); dueTicks > 0 && !IsOver; dueTicks--) RunTick();
    }

    public void RunTick()
    {
        log.Read(log[Verified.Tick], input);
        RunVerified(input);
    }
}
