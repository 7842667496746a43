namespace Velmora.Engine;

/// <summary>A client's connection to a relay. It delivers the closed ticks in order, each exactly once.</summary>
public interface IRelayLink
{
    /// <summary>The settings of the match, the same for everybody in it.</summary>
    byte[] Config { get; }

    /// <summary>Advances the time. This sends and receives packets.</summary>
    void Update(double seconds);

    /// <summary>
    /// The number of the next closed tick. It falls back to 1 if the match has to be run again from the start.
    /// </summary>
    int Next { get; }

    /// <summary>
    /// Reads the next closed tick into an object that must contain the previous one. Returns false if the tick hasn't
    /// arrived yet.
    /// </summary>
    bool Receive(TickInput tick);

    /// <summary>The inputs that the relay has received for ticks that it hasn't closed yet.</summary>
    IReadOnlyList<EarlyInput> EarlyInputs { get; }

    /// <summary>Queues an input until <see cref="Flush"/> is called.</summary>
    void SendInput(int slot, int tick, UInt128 input);

    void Flush();

    /// <param name="tick">the first tick whose input was polled after the command, so that both stay in order</param>
    void SendCommand(int slot, int tick, IWire command);

    void SendRecord(int slot, IWire record);

    /// <summary>Whether a record that was sent is in no closed tick yet.</summary>
    bool IsSendingRecord => false;

    /// <summary>How many ticks before its closing the relay got this client's last input.</summary>
    int Margin { get; }

    int Ping { get; }

    /// <summary>All closed ticks that have arrived.</summary>
    TickLog Log { get; }

    /// <summary>
    /// The reason why the client can't return to the match. Null if it is connected, or soon will be.
    /// </summary>
    string? DisconnectReason => null;

    /// <summary>Whether the connection has been lost and is being restored.</summary>
    bool IsReconnecting => false;

    /// <summary>Reserves the player's seat: the program ends, but the player will return.</summary>
    void ReserveSeat() { }
}

/// <summary>
/// A match through a relay. Closed ticks run once on the verified frame. Later ticks are predicted on a copy of the
/// frame, from the last known inputs of the other players.
/// </summary>
public sealed class RelaySession : Session
{
    const int SafeMargin = 2, MaxTicksAhead = 60;
    // A late client catches up in several updates, so that its window stays responsive.
    const int MaxTicksPerUpdate = 250;
    const double Fading = .98;    // factor by which the highest number of recent ticks decreases per rendered frame

    // Old ticks arrive in several batches. Fast-forwarding ends when the match has run
    // at no more than double speed, plus a few ticks, for this many seconds.
    const double Calm = .3;
    const int Few = 10;

    const double Breath = 1;        // seconds without a closed tick after which the match counts as stalled

    readonly IRelayLink link;
    readonly Frame ahead;
    readonly TickInput closed = new(), guess = new();
    readonly UInt128[,] sent = new UInt128[128, Frame.MaxPlayers];
    // This client's commands for ticks that haven't closed yet.
    readonly List<(int Slot, int Tick, IWire Command)> sentCommands = [];
    TickClock clock;
    int present;   // the tick that the player sees
    double burst = 1;   // highest number of ticks in a recent rendered frame
    double behind;      // seconds until fast-forwarding ends
    double silent;      // seconds since the last closed tick

    /// <param name="setup">creates the match from the settings that the relay has for it</param>
    public RelaySession(IRelayLink link, Func<byte[], MatchSetup> setup, params int[] localSlots)
        : base(setup(link.Config), localSlots)
    {
        this.link = link;
        ahead = Setup.NewFrame(localSlots);
        clock = new(Setup.TickRate);
    }

    public override Frame Predicted => present > Verified.Tick ? ahead : Verified;
    /// <summary>The source of the closed ticks.</summary>
    public IRelayLink Link => link;

    /// <summary>
    /// Whether the match is stalled, because the connection is lost or the relay closes no ticks.
    /// </summary>
    public bool IsStalled => link.IsReconnecting || silent > Breath;

    public override double TickFraction => clock.Fraction;
    public override TickLog Recording => link.Log;
    public override int Ping => link.Ping;
    public override string? DisconnectReason => link.DisconnectReason;

    public override void SendCommand(int slot, IWire command)
    {
        int tick = Math.Max(present, Verified.Tick) + 1;
        while (sentCommands.Exists(other => other.Slot == slot && other.Tick == tick)) tick++;  // one command per tick
        sentCommands.Add((slot, tick, command));
        link.SendCommand(slot, tick, command);
    }

    public override void SendRecord(int slot, IWire record) => link.SendRecord(slot, record);
    public override bool IsSendingRecord => link.IsSendingRecord;

    protected override void Advance(double seconds)
    {
        link.Update(seconds);
        if (link.Next <= Verified.Tick) StartAgain();
        int before = Verified.Tick;
        while (Verified.Tick < before + MaxTicksPerUpdate && link.Receive(closed)) RunVerified(closed);
        bool changed = Verified.Tick != before;
        bool isFull = Verified.Tick == before + MaxTicksPerUpdate;
        silent = changed ? 0 : silent + seconds;
        bool isBehind = isFull || behind > 0 && Verified.Tick - before > seconds * Setup.TickRate * 2 + Few;
        behind = isBehind ? Calm : behind - seconds;
        IsFastForwarding = behind > 0;
        sentCommands.RemoveAll(own => own.Tick <= Verified.Tick);

        // Run a little faster if inputs arrive late at the relay, and a little slower if they arrive early. The link
        // reports the margin of the last tick of a rendered frame, but the first tick must arrive in time, too: it
        // contains the player's newest input.
        int margin = link.Margin - ((int)burst - 1);
        double speed = 1;
        if (margin < SafeMargin) speed = 1.1;
        else if (margin > SafeMargin + 3) speed = 0.95;
        int due = clock.TakeDueTicks(seconds * speed);
        burst = Math.Max(due, burst * Fading);
        int target = present + due;
        // After a pause, the relay may have overtaken this client. The client must then
        // jump ahead: otherwise it would send no inputs, and its margin would never change.
        if (target <= Verified.Tick)
        {
            int lead = SafeMargin + (int)burst + link.Ping * Setup.TickRate / 1000;
            target = Verified.Tick + (due > 0 ? lead : 0);
        }
        target = LocalSlots.Count == 0 || isFull ? Verified.Tick : Math.Min(target, Verified.Tick + MaxTicksAhead);
        for (int tick = Math.Max(present, Verified.Tick) + 1; tick <= target; tick++) Send(tick);
        link.Flush();
        if (changed || present < Verified.Tick)
        {
            if (target > Verified.Tick) ahead.CopyFrom(Verified);
            present = Verified.Tick;
        }
        for (; present < target; present++) Predict(present + 1);
    }

    void StartAgain()
    {
        using var first = Setup.FirstFrame();
        Verified.CopyFrom(first);
        present = 0;
        behind = Calm;
        closed.Clear();
        sentCommands.Clear();
    }

    void Send(int tick)
    {
        foreach (int slot in LocalSlots)
        {
            var input = PollInput?.Invoke(slot) ?? 0;
            sent[tick % 128, slot] = input;
            link.SendInput(slot, tick, input);
        }
    }

    void Predict(int tick)
    {
        if (ahead.Tick != tick - 1) ahead.CopyFrom(Verified);
        guess.CopyFrom(closed);
        for (int slot = 0; slot < Frame.MaxPlayers; slot++)
        {
            guess.Slots[slot].Command = null;
            guess.Slots[slot].Record = null;
        }
        foreach (var early in link.EarlyInputs)
            if (early.Tick <= tick) guess.Slots[early.Slot].Input = early.Input;
        foreach (int slot in LocalSlots)
        {
            guess.Slots[slot].Input = sent[tick % 128, slot];
            guess.Slots[slot].Flags = 0;
        }
        foreach (var (slot, at, command) in sentCommands)
            if (at == tick) guess.Slots[slot].Command = command;
        ahead.Step(guess, verified: false);
        Events.Collect(ahead);
    }

    public override void ReserveSeat() => link.ReserveSeat();

    public override void Dispose()
    {
        ahead.Dispose();
        (link as IDisposable)?.Dispose();
        base.Dispose();
    }
}
