namespace Velmora.Engine;

/// <summary>A client's way to a relay. Closed ticks come in order, each once; the rest is the network's business.</summary>
public interface IRelayLink
{
    /// <summary>The settings of the match, the same for everybody in it.</summary>
    byte[] Config { get; }

    /// <summary>Lets time pass: packets travel.</summary>
    void Update(double seconds);

    /// <summary>The number of the closed tick that comes next. It falls back to 1 when the match has to be run again.</summary>
    int Next { get; }

    /// <summary>Turns the tick before into the next closed one, or answers false when none has come yet.</summary>
    bool Receive(TickInput tick);

    /// <summary>What the relay knew of the ticks after the last one that has come.</summary>
    IReadOnlyList<EarlyInput> Early { get; }

    /// <summary>Inputs wait for <see cref="Flush"/>.</summary>
    void SendInput(int slot, int tick, UInt128 input);

    void Flush();

    /// <param name="tick">the first whose input was asked for after it: they stay in their order</param>
    void SendCommand(int slot, int tick, IWire command);

    void SendRecord(int slot, IWire record);

    /// <summary>How many ticks before its closing the relay got this client's last input.</summary>
    int Margin { get; }

    int Ping { get; }

    /// <summary>All closed ticks that have come.</summary>
    TickLog Log { get; }

    /// <summary>Why there is no way back into the match; null: all is well, or will be soon.</summary>
    string? Lost => null;

    /// <summary>It has broken, and he is on his way back.</summary>
    bool IsAway => false;

    /// <summary>The player's program ends, and he comes back: his seat stays his.</summary>
    void Expect() { }
}

/// <summary>
/// A match through a relay. Closed ticks run once on the verified frame; what lies beyond is guessed on a copy of it,
/// from the inputs that the others had last, or are known to have next.
/// </summary>
public sealed class RelaySession : Session
{
    const int SafeMargin = 2, MostAhead = 60;
    const int MostAtOnce = 250;   // whoever comes late catches up in steps, so that his window stays alive
    const double Fading = .98;    // how much of a burst still counts with the next picture

    // What lies far behind comes in pieces: that is over when for so many seconds the match has gone on no faster than time, but for a few ticks.
    const double Calm = .3;
    const int Few = 10;

    const double Breath = 1;        // no match that runs is silent for so many seconds

    readonly IRelayLink link;
    readonly Frame ahead;
    readonly TickInput closed = new(), guess = new();
    readonly UInt128[,] sent = new UInt128[128, Frame.MaxPlayers];
    readonly List<(int Slot, int Tick, IWire Command)> said = [];       // for ticks that haven't closed yet
    TickClock clock;
    int present;   // the tick that the player sees
    double burst = 1;   // the most ticks that a picture has brought lately
    double behind;      // seconds for which it still counts as being far behind
    double silent;

    /// <param name="setup">Makes the match from the settings that the relay has for it.</param>
    public RelaySession(IRelayLink link, Func<byte[], MatchSetup> setup, params int[] localSlots) : base(setup(link.Config), localSlots)
    {
        this.link = link;
        ahead = Setup.NewFrame(localSlots);
        clock = new(Setup.TickRate);
    }

    public override Frame Predicted => present > Verified.Tick ? ahead : Verified;
    /// <summary>Where its ticks come from.</summary>
    public IRelayLink Link => link;

    /// <summary>It stands still for him: his line has broken, or nobody closes its ticks.</summary>
    public bool IsAway => link.IsAway || silent > Breath;

    public override double TickFraction => clock.Fraction;
    public override TickLog Recording => link.Log;
    public override int Ping => link.Ping;
    public override string? Lost => link.Lost;

    public override void SendCommand(int slot, IWire command)
    {
        int tick = Math.Max(present, Verified.Tick) + 1;
        while (said.Exists(other => other.Slot == slot && other.Tick == tick)) tick++;          // one in each
        said.Add((slot, tick, command));
        link.SendCommand(slot, tick, command);
    }

    public override void SendRecord(int slot, IWire record) => link.SendRecord(slot, record);

    protected override void Advance(double seconds)
    {
        link.Update(seconds);
        if (link.Next <= Verified.Tick) StartAgain();
        int before = Verified.Tick;
        while (Verified.Tick < before + MostAtOnce && link.Receive(closed)) RunVerified(closed);
        bool changed = Verified.Tick != before, isFull = Verified.Tick == before + MostAtOnce;
        silent = changed ? 0 : silent + seconds;
        behind = isFull || behind > 0 && Verified.Tick - before > seconds * Setup.TickRate * 2 + Few ? Calm : behind - seconds;
        IsHurrying = behind > 0;
        said.RemoveAll(own => own.Tick <= Verified.Tick);

        // The lead follows the road to the relay: a little faster when inputs come late, a little slower when early. What the
        // player has just done stands in the first tick of a picture, so that one has to come in time, not only the last.
        int margin = link.Margin - ((int)burst - 1);
        double speed = margin < SafeMargin ? 1.1 : margin > SafeMargin + 3 ? 0.95 : 1;
        int due = clock.Take(seconds * speed);
        burst = Math.Max(due, burst * Fading);
        int target = present + due;
        // The relay has overtaken this client, after a pause: nothing more of his would count, and no margin tell him so.
        if (target <= Verified.Tick) target = Verified.Tick + (due > 0 ? SafeMargin + (int)burst + link.Ping * Setup.TickRate / 1000 : 0);
        target = LocalSlots.Count == 0 || isFull ? Verified.Tick : Math.Min(target, Verified.Tick + MostAhead);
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
        (present, behind) = (0, Calm);
        closed.Clear();
        said.Clear();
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
        for (int slot = 0; slot < Frame.MaxPlayers; slot++) (guess.Slots[slot].Command, guess.Slots[slot].Record) = (null, null);
        foreach (var early in link.Early)
            if (early.Tick <= tick) guess.Slots[early.Slot].Input = early.Input;
        foreach (int slot in LocalSlots) (guess.Slots[slot].Input, guess.Slots[slot].Flags) = (sent[tick % 128, slot], 0);
        foreach (var (slot, at, command) in said)
            if (at == tick) guess.Slots[slot].Command = command;
        ahead.Step(guess, verified: false);
        Events.Collect(ahead);
    }

    public override void Expect() => link.Expect();

    public override void Dispose()
    {
        ahead.Dispose();
        (link as IDisposable)?.Dispose();
        base.Dispose();
    }
}
