namespace Velmora.Engine;

/// <summary>
/// A match as the client sees it, wherever its ticks come from: this machine, a relay, a recording.
/// The client draws <see cref="Predicted"/>, decides by <see cref="Verified"/>, and hears <see cref="Events"/>.
/// </summary>
public abstract class Session(MatchSetup setup, params int[] localSlots) : IDisposable
{
    public MatchSetup Setup => setup;

    /// <summary>The last tick that is the same for everybody.</summary>
    public Frame Verified { get; } = setup.FirstFrame(localSlots);

    /// <summary>What the player sees: ahead of the verified frame, or the same one when nothing has to be guessed.</summary>
    public abstract Frame Predicted { get; }

    public EventDelivery Events { get; } = new();

    /// <summary>
    /// The last update has hurried through what lies behind. This is the one place that decides what is news: of such ticks nobody is
    /// told anything but what lasts, and whatever is different after them is so, but nobody has seen it change.
    /// </summary>
    public bool IsHurrying { get; protected set; }

    /// <summary>Called after each verified tick, with its frame: checksums, recordings, timelines.</summary>
    public event Action<Frame>? TickClosed;

    /// <summary>All closed ticks so far: with them the match can be seen again.</summary>
    public abstract TickLog Recording { get; }

    /// <summary>The slots that this client steers; empty for those who only watch.</summary>
    public IReadOnlyList<int> LocalSlots => localSlots;

    /// <summary>Asked once for each tick and local slot.</summary>
    public Func<int, UInt128>? PollInput { get; set; }

    /// <summary>Milliseconds to the relay and back.</summary>
    public virtual int Ping => 0;

    /// <summary>Why the match can't go on here; null: it can.</summary>
    public virtual string? Lost => null;

    /// <summary>How far the next tick has come, 0 to 1: for smooth drawing.</summary>
    public virtual double TickFraction => 1;

    /// <summary>Commands wait in line: one a tick and slot, none is lost.</summary>
    public virtual void SendCommand(int slot, IWire command) { }

    public virtual void SendRecord(int slot, IWire record) { }

    /// <summary>Runs the ticks that are due after so much time, then hands out their events.</summary>
    public void Update(double seconds)
    {
        Advance(seconds);
        if (IsHurrying) Events.Forget();
        Events.Deliver();
    }

    /// <summary>Says by <see cref="IsHurrying"/>, too, how it has come this far.</summary>
    protected abstract void Advance(double seconds);

    protected void RunVerified(TickInput input)
    {
        Verified.Step(input, verified: true);
        Events.Collect(Verified);
        TickClosed?.Invoke(Verified);
    }

    /// <summary>To be said before the end: the player comes back, and leaves nobody alone.</summary>
    public virtual void Expect() { }

    public virtual void Dispose()
    {
        Verified.Dispose();
        GC.SuppressFinalize(this);
    }
}

/// <summary>Counts how many ticks are due; after a long pause it lets go instead of racing.</summary>
public struct TickClock(int rate)
{
    const double MostAtOnce = 0.25;
    double due;

    public int Take(double seconds)
    {
        due += Math.Min(seconds, MostAtOnce) * rate;
        int ticks = (int)due;
        due -= ticks;
        return ticks;
    }

    /// <summary>How far the next tick has come, 0 to 1: for smooth drawing.</summary>
    public readonly double Fraction => due;
}
