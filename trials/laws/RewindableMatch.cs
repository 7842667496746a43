using Velmora.Engine;

namespace Velmora.Trials;

/// <summary>
/// Runs a match tick by tick, and keeps the last half minute. These ticks can be replayed, with or without changes.
/// </summary>
sealed class RewindableMatch(MatchSetup setup) : Session(setup)
{
    const int TicksBetweenSnapshots = 2 * MatchPlan.TickRate, MaxSnapshots = 16,
        KeptTicks = TicksBetweenSnapshots * (MaxSnapshots + 1);

    readonly TickInput[] ticks = [.. Enumerable.Range(0, KeptTicks).Select(static _ => new TickInput())];
    readonly List<Frame> snapshots = [];      // oldest first
    readonly Stack<Frame> unusedFrames = [];

    /// <summary>The frame in which replays run.</summary>
    Frame? replayFrame;
    FreshHeroComparison? freshHeroComparison;

    public FreshHeroComparison FreshHeroComparison => freshHeroComparison ??= new(Setup);

    public override Frame Predicted => Verified;
    public override TickLog Recording =>
        throw new NotSupportedException("this match isn't recorded; its seed repeats it");

    protected override void Advance(double seconds) { }

    /// <summary>
    /// Discards all stored ticks. Call this after a change to the match from outside, because replays don't repeat the
    /// change.
    /// </summary>
    public void DiscardHistory()
    {
        snapshots.ForEach(unusedFrames.Push);
        snapshots.Clear();
        TakeSnapshot();
    }

    public void Run(TickInput input)
    {
        if (snapshots.Count == 0 || Verified.Tick - snapshots[^1].Tick >= TicksBetweenSnapshots) TakeSnapshot();
        ticks[Verified.Tick % KeptTicks].CopyFrom(input);
        RunVerified(input);
        Update(0);
    }

    void TakeSnapshot()
    {
        if (snapshots.Count == MaxSnapshots)
        {
            unusedFrames.Push(snapshots[0]);
            snapshots.RemoveAt(0);
        }
        if (!unusedFrames.TryPop(out var snapshot)) snapshot = Setup.NewFrame();
        snapshot.CopyFrom(Verified);
        snapshots.Add(snapshot);
    }

    /// <summary>Snapshots from which the match can be replayed, latest first.</summary>
    public IEnumerable<Frame> Snapshots => Enumerable.Reverse(snapshots);

    /// <summary>Returns the players' input in one of the stored ticks.</summary>
    public TickInput GetInput(int tick) => ticks[(tick - 1) % KeptTicks];

    /// <summary>
    /// Returns the match as it was after one of the stored ticks. The frame is valid until the next replay.
    /// </summary>
    public Frame GetFrame(int tick) => Replay(Snapshots.First(snapshot => snapshot.Tick <= tick), tick);

    Frame Replay(Frame snapshot, int tick)
    {
        replayFrame ??= Setup.NewFrame();
        replayFrame.CopyFrom(snapshot);
        while (replayFrame.Tick < tick) replayFrame.Step(GetInput(replayFrame.Tick + 1), verified: true);
        return replayFrame;
    }

    /// <summary>
    /// Replays the last seconds, and returns the first difference or null. A difference means that something outside
    /// the match affects it, so players' clients would get out of sync.
    /// </summary>
    public string? FindReplayDifference()
    {
        var replayed = Replay(Snapshots.ElementAtOrDefault(1) ?? Snapshots.First(), Verified.Tick);
        return replayed.Checksum() == Verified.Checksum() ? null : Verified.Difference(replayed);
    }

    /// <summary>
    /// Repeats the last tick after a change to the state before it. The frame is valid until the next replay.
    /// </summary>
    public Frame ReplayWithChange(Action<Frame> change)
    {
        var frame = GetFrame(Verified.Tick - 1);
        change(frame);
        frame.Step(GetInput(Verified.Tick), verified: true);
        return frame;
    }

    public override void Dispose()
    {
        snapshots.ForEach(static snapshot => snapshot.Dispose());
        foreach (var snapshot in unusedFrames) snapshot.Dispose();
        replayFrame?.Dispose();
        freshHeroComparison?.Dispose();
        base.Dispose();
    }
}
