namespace Velmora.Engine;

/// <summary>A client's connection to a relay. It delivers the closed ticks in order, each exactly once.</summary>
public interface IRelayLink
{
    /// <summary>The settings of the match, the same for everybody in it.</summary>
    byte[] Config { get; }

    /// <summary>Advances the time. This sends and receives packets.</summary>
    void Update(double seconds);

    /// <summary>
    /// The number of the tick that <see cref="Receive"/> reads next. It falls back to 1 if the match has to be run
    /// again from the start.
    /// </summary>
    int NextTick { get; }

    /// <summary>
    /// Reads the next closed tick into an object that must contain the tick before it. Returns false if the next tick
    /// hasn't arrived yet.
    /// </summary>
    bool Receive(TickInput tick);

    /// <summary>The inputs that the relay has received for ticks that it hasn't closed yet.</summary>
    IReadOnlyList<EarlyInput> EarlyInputs { get; }

    /// <summary>Queues an input until <see cref="Flush"/> is called.</summary>
    void SendInput(int slot, int tick, UInt128 input);

    void Flush();

    /// <param name="tick">the first tick that may contain the command</param>
    void SendCommand(int slot, int tick, INetworkMessage command);

    /// <summary>Sends the data of the player in this slot, such as the name and the chosen hero.</summary>
    void SendRecord(int slot, INetworkMessage record);

    /// <summary>Whether the client has sent player data that no closed tick contains yet.</summary>
    bool IsSendingRecord => false;

    /// <summary>How many ticks early the relay received this client's last input.</summary>
    int Margin { get; }

    /// <summary>Round-trip time to the relay in milliseconds.</summary>
    int Ping { get; }

    /// <summary>All closed ticks that have arrived.</summary>
    TickLog Log { get; }

    /// <summary>
    /// The reason why the client can't return to the match. Null if it is connected, or soon will be.
    /// </summary>
    string? DisconnectReason => null;

    /// <summary>Whether the connection has been lost and is being restored.</summary>
    bool IsReconnecting => false;

    /// <summary>
    /// Whether the session still has to read ticks from the time before the relay let this client in.
    /// </summary>
    bool IsBehind => false;

    /// <summary>Reserves the player's seat: the program ends, but the player will return.</summary>
    void ReserveSeat() { }
}

/// <summary>
/// A match that several clients play through a relay. Closed ticks run once on the verified frame. Later ticks are
/// predicted on a copy of that frame, with the last known inputs of the other players.
/// </summary>
public sealed class RelaySession : Session
{
    const int SafeMargin = 2;           // ticks by which inputs should reach the relay early
    const int MaxTicksAhead = 60;       // ticks that are predicted at most
    const int InputHistory = 128;       // ticks whose own inputs are kept; more than MaxTicksAhead
    // A late client catches up in several updates, so that its window stays responsive.
    const int MaxTicksPerUpdate = 250;
    const double BurstDecay = .98;    // factor by which maxRecentTicks decreases per rendered frame

    // A client that joins late receives the earlier ticks in several batches. Fast-forwarding ends when the match has
    // run at no more than double speed, plus a few ticks, for this many seconds.
    const double CatchUpSeconds = .3;
    const int ExtraTicks = 10;

    const double StallSeconds = 1;        // seconds without a closed tick after which the match counts as stalled

    readonly IRelayLink link;
    readonly Frame predictedFrame;
    readonly TickInput closedTick = new(), predictedInput = new();
    readonly UInt128[,] sentInputs = new UInt128[InputHistory, Frame.MaxPlayers];
    // This client's commands for ticks that haven't closed yet.
    readonly List<(int Slot, int Tick, INetworkMessage Command)> sentCommands = [];
    TickClock clock;
    int predictedTick;          // the tick that the player sees
    double maxRecentTicks = 1;  // highest number of ticks in a recent rendered frame
    double catchUp;             // seconds until fast-forwarding ends
    double secondsWithoutTick;  // seconds since the last closed tick

    /// <param name="createSetup">creates the match from the settings that the relay has for it</param>
    public RelaySession(IRelayLink link, Func<byte[], MatchSetup> createSetup, params int[] localSlots)
        : base(createSetup(link.Config), localSlots)
    {
        this.link = link;
        predictedFrame = Setup.NewFrame(localSlots);
        clock = new(Setup.TickRate);
    }

    public override Frame Predicted => predictedTick > Verified.Tick ? predictedFrame : Verified;

    /// <summary>The source of the closed ticks.</summary>
    public IRelayLink Link => link;

    /// <summary>
    /// Whether the match is stalled, because the connection is lost or the relay closes no ticks.
    /// </summary>
    public bool IsStalled => link.IsReconnecting || secondsWithoutTick > StallSeconds;

    /// <summary>Whether the match began before this client entered it, and hasn't reached the present yet.</summary>
    public bool IsCatchingUp => link.IsBehind || IsFastForwarding;

    public override double TickFraction => clock.Fraction;
    public override TickLog Recording => link.Log;
    public override int Ping => link.Ping;
    public override string? DisconnectReason => link.DisconnectReason;

    public override void SendCommand(int slot, INetworkMessage command)
    {
        int tick = Math.Max(predictedTick, Verified.Tick) + 1;
        while (sentCommands.Exists(other => other.Slot == slot && other.Tick == tick)) tick++;  // one command per tick
        sentCommands.Add((slot, tick, command));
        link.SendCommand(slot, tick, command);
    }

    public override void SendRecord(int slot, INetworkMessage record) => link.SendRecord(slot, record);
    public override bool IsSendingRecord => link.IsSendingRecord;

    protected override void Advance(double seconds)
    {
        link.Update(seconds);
        if (link.NextTick <= Verified.Tick) Restart();
        int firstTick = Verified.Tick;
        int shownTick = predictedTick;
        while (Verified.Tick < firstTick + MaxTicksPerUpdate && link.Receive(closedTick))
        {
            RunVerified(closedTick);
            if (Verified.Tick == shownTick) OnShownTickRepeated(Verified);
        }
        int newTicks = Verified.Tick - firstTick;
        bool isLimitReached = newTicks == MaxTicksPerUpdate;
        UpdateFastForwarding(seconds, newTicks, isLimitReached);
        sentCommands.RemoveAll(sentCommand => sentCommand.Tick <= Verified.Tick);

        int target = ChooseTargetTick(seconds);
        if (LocalSlots.Count == 0 || isLimitReached) target = Verified.Tick;
        for (int tick = Math.Max(predictedTick, Verified.Tick) + 1; tick <= target; tick++) SendInputs(tick);
        link.Flush();
        if (newTicks > 0)
        {
            if (target > Verified.Tick) predictedFrame.CopyFrom(Verified);
            predictedTick = Verified.Tick;
        }
        while (predictedTick < target)
        {
            Predict(predictedTick + 1);
            predictedTick++;
            if (predictedTick == shownTick) OnShownTickRepeated(predictedFrame);
        }
    }

    void UpdateFastForwarding(double seconds, int newTicks, bool isLimitReached)
    {
        secondsWithoutTick = newTicks > 0 ? 0 : secondsWithoutTick + seconds;
        bool isBehind = isLimitReached || catchUp > 0 && newTicks > seconds * Setup.TickRate * 2 + ExtraTicks;
        catchUp = isBehind ? CatchUpSeconds : catchUp - seconds;
        IsFastForwarding = catchUp > 0;
    }

    /// <summary>
    /// Returns the tick that the player should see after this update. Time runs a little faster if inputs arrive late
    /// at the relay, and a little slower if they arrive early.
    /// </summary>
    int ChooseTargetTick(double seconds)
    {
        // The margin is that of the last tick in a rendered frame. The first tick must arrive in time, too, so subtract
        // the others.
        int margin = link.Margin - ((int)maxRecentTicks - 1);
        double speed = 1;
        // If the delay has suddenly grown, the relay drops all inputs. The player then has no control, so run much
        // faster.
        if (margin < -SafeMargin) speed = 1.4;
        else if (margin < SafeMargin) speed = 1.1;
        else if (margin > SafeMargin + 3) speed = 0.95;
        int dueTicks = clock.TakeDueTicks(seconds * speed);
        maxRecentTicks = Math.Max(dueTicks, maxRecentTicks * BurstDecay);
        int target = predictedTick + dueTicks;
        // After a pause, the relay may have overtaken this client. The client must then jump ahead: otherwise it would
        // send no inputs, and its margin would never change.
        if (target <= Verified.Tick)
        {
            int lead = SafeMargin + (int)maxRecentTicks + link.Ping * Setup.TickRate / 1000;
            target = Verified.Tick + (dueTicks > 0 ? lead : 0);
        }
        return Math.Min(target, Verified.Tick + MaxTicksAhead);
    }

    void Restart()
    {
        using var firstFrame = Setup.FirstFrame();
        Verified.CopyFrom(firstFrame);
        predictedTick = 0;
        catchUp = CatchUpSeconds;
        closedTick.Clear();
        sentCommands.Clear();
    }

    void SendInputs(int tick)
    {
        foreach (int slot in LocalSlots)
        {
            var input = PollInput?.Invoke(slot) ?? 0;
            sentInputs[tick % InputHistory, slot] = input;
            link.SendInput(slot, tick, input);
        }
    }

    void Predict(int tick)
    {
        // Without a prediction in the last update, the copy is out of date.
        if (predictedFrame.Tick != tick - 1) predictedFrame.CopyFrom(Verified);
        predictedInput.CopyFrom(closedTick);
        for (int slot = 0; slot < Frame.MaxPlayers; slot++)
        {
            predictedInput.Slots[slot].Command = null;
            predictedInput.Slots[slot].Record = null;
        }
        foreach (var earlyInput in link.EarlyInputs)
            if (earlyInput.Tick <= tick) predictedInput.Slots[earlyInput.Slot].Input = earlyInput.Input;
        foreach (int slot in LocalSlots)
        {
            predictedInput.Slots[slot].Input = sentInputs[tick % InputHistory, slot];
            predictedInput.Slots[slot].Flags = 0;
        }
        foreach (var (slot, commandTick, command) in sentCommands)
            if (commandTick == tick) predictedInput.Slots[slot].Command = command;
        predictedFrame.Step(predictedInput, verified: false);
        Events.Collect(predictedFrame);
    }

    public override void ReserveSeat() => link.ReserveSeat();

    public override void Dispose()
    {
        predictedFrame.Dispose();
        (link as IDisposable)?.Dispose();
        base.Dispose();
    }
}
