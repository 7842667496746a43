namespace Velmora.Engine;

/// <summary>
/// A match as the client sees it, whether its ticks come from this machine, a relay or a recording. The client draws
/// <see cref="Predicted"/>, makes decisions by <see cref="Verified"/> and subscribes to <see cref="Events"/>.
/// </summary>
public abstract class Session(MatchSetup setup, params int[] localSlots) : IDisposable
{
    public MatchSetup Setup => setup;

    /// <summary>The frame after the last verified tick. It is the same on all clients.</summary>
    public Frame Verified { get; } = setup.FirstFrame(localSlots);

    /// <summary>
    /// The frame that the player sees. It is ahead of the verified frame, or the same if nothing has to be predicted.
    /// </summary>
    public abstract Frame Predicted { get; }

    public EventDelivery Events { get; } = new();

    /// <summary>
    /// Whether the last update fast-forwarded. If so, most events are dropped, and views should show the new state
    /// without animating the change.
    /// </summary>
    public bool IsFastForwarding { get; protected set; }

    /// <summary>Raised after each verified tick with its frame, for checksums, recordings and timelines.</summary>
    public event Action<Frame>? TickVerified;

    /// <summary>
    /// Raised when the tick that the player saw last has been run again, with inputs that have arrived since. Compare
    /// its frame with what the player saw to find out what was mispredicted.
    /// </summary>
    public event Action<Frame>? ShownTickRepeated;

    protected void OnShownTickRepeated(Frame frame) => ShownTickRepeated?.Invoke(frame);

    /// <summary>All ticks whose input is final. The match can be replayed from them.</summary>
    public abstract TickLog Recording { get; }

    /// <summary>The slots that this client controls; empty for spectators.</summary>
    public IReadOnlyList<int> LocalSlots => localSlots;

    /// <summary>Returns the input of a local slot. Called once per tick and slot.</summary>
    public Func<int, UInt128>? PollInput { get; set; }

    /// <summary>Round-trip time to the relay in milliseconds.</summary>
    public virtual int Ping => 0;

    /// <summary>The reason why the match can't continue on this client; null if it can.</summary>
    public virtual string? DisconnectReason => null;

    /// <summary>Progress towards the next tick, 0 to 1, for smooth drawing.</summary>
    public virtual double TickFraction => 1;

    /// <summary>Queues a command. Each tick contains at most one command per slot; further ones wait.</summary>
    public virtual void SendCommand(int slot, INetworkMessage command) { }

    /// <summary>Sends the data of the player in this slot, such as the name and the chosen hero.</summary>
    public virtual void SendRecord(int slot, INetworkMessage record) { }

    /// <summary>Whether the verified frame still lacks player data that this client has sent.</summary>
    public virtual bool IsSendingRecord => false;

    /// <summary>Advances the time: runs the ticks that are due, then delivers their events.</summary>
    public void Update(double seconds)
    {
        Advance(seconds);
        if (IsFastForwarding) Events.DropPending();
        Events.Deliver();
    }

    /// <summary>Runs the ticks that are due and sets <see cref="IsFastForwarding"/>.</summary>
    protected abstract void Advance(double seconds);

    protected void RunVerified(TickInput input)
    {
        Verified.Step(input, verified: true);
        Events.Collect(Verified);
        TickVerified?.Invoke(Verified);
    }

    /// <summary>
    /// Reserves the player's seat. Call it before the program ends if the player is going to return.
    /// </summary>
    public virtual void ReserveSeat() { }

    public virtual void Dispose()
    {
        Verified.Dispose();
        GC.SuppressFinalize(this);
    }
}

/// <summary>
/// Counts the ticks that are due. After a long pause it skips time, so that the match doesn't run in fast motion.
/// </summary>
public struct TickClock(int ticksPerSecond)
{
    const double MaxSecondsPerUpdate = 0.25;
    double dueTicks;

    public int TakeDueTicks(double seconds)
    {
        dueTicks += Math.Min(seconds, MaxSecondsPerUpdate) * ticksPerSecond;
        int ticks = (int)dueTicks;
        dueTicks -= ticks;
        return ticks;
    }

    /// <summary>Progress towards the next tick, 0 to 1, for smooth drawing.</summary>
    public readonly double Fraction => dueTicks;
}
