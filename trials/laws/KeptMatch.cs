using Velmora.Engine;

namespace Velmora.Trials;

/// <summary>Runs a match tick by tick, and keeps its last half minute, so that it can be played again: as it was, or otherwise.</summary>
sealed class KeptMatch(MatchSetup setup) : Session(setup)
{
    const int Between = 2 * MatchPlan.TickRate, Pictures = 16, Kept = Between * (Pictures + 1);

    readonly TickInput[] ticks = [.. Enumerable.Range(0, Kept).Select(static _ => new TickInput())];
    readonly List<Frame> pictures = [];      // the oldest first
    readonly Stack<Frame> spare = [];
    Frame? other;
    Twin? twin;

    public Twin Twin => twin ??= new(Setup);

    public override Frame Predicted => Verified;
    public override TickLog Recording => throw new NotSupportedException("this match is played once, from its seed");

    protected override void Advance(double seconds) { }

    /// <summary>Forgets what was before: somebody has changed the match from outside.</summary>
    public void Begin()
    {
        pictures.ForEach(spare.Push);
        pictures.Clear();
        TakePicture();
    }

    public void Run(TickInput input)
    {
        if (pictures.Count == 0 || Verified.Tick - pictures[^1].Tick >= Between) TakePicture();
        ticks[Verified.Tick % Kept].CopyFrom(input);
        RunVerified(input);
        Update(0);
    }

    void TakePicture()
    {
        if (pictures.Count == Pictures)
        {
            spare.Push(pictures[0]);
            pictures.RemoveAt(0);
        }
        if (!spare.TryPop(out var picture)) picture = Setup.NewFrame();
        picture.CopyFrom(Verified);
        pictures.Add(picture);
    }

    /// <summary>The moments from which it can be played again, the latest first.</summary>
    public IEnumerable<Frame> Past => Enumerable.Reverse(pictures);

    /// <summary>What the players did in a tick of that time.</summary>
    public TickInput InputOf(int tick) => ticks[(tick - 1) % Kept];

    /// <summary>The match as it was after a tick of that time. Valid until the next question.</summary>
    public Frame At(int tick) => Play(Past.First(picture => picture.Tick <= tick), tick);

    Frame Play(Frame from, int tick)
    {
        other ??= Setup.NewFrame();
        other.CopyFrom(from);
        while (other.Tick < tick) other.Step(InputOf(other.Tick + 1), verified: true);
        return other;
    }

    /// <summary>
    /// Plays the last seconds once more. What comes out otherwise follows from something beside the match, and would part the
    /// machines of its players; null: nothing does.
    /// </summary>
    public string? DiffersAgain()
    {
        var again = Play(Past.ElementAtOrDefault(1) ?? Past.First(), Verified.Tick);
        return again.Checksum() == Verified.Checksum() ? null : Verified.Difference(again);
    }

    /// <summary>The last tick once more, after something has been changed before it. Valid until the next question.</summary>
    public Frame Otherwise(Action<Frame> change)
    {
        var before = At(Verified.Tick - 1);
        change(before);
        before.Step(InputOf(Verified.Tick), verified: true);
        return before;
    }

    public override void Dispose()
    {
        pictures.ForEach(static picture => picture.Dispose());
        foreach (var picture in spare) picture.Dispose();
        other?.Dispose();
        twin?.Dispose();
        base.Dispose();
    }
}
