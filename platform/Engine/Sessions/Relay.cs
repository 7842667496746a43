namespace Velmora.Engine;

/// <summary>
/// Closes the ticks of a match: it decides the input, command, record and flags of every slot, for
/// all clients. An input that arrives too late is dropped; a late command or record moves to the next
/// open tick. All closed ticks are kept, so that clients that join late can catch up.
/// </summary>
/// <param name="maxTicksWithoutInput">ticks without input after which a player counts as absent</param>
/// <param name="log">the closed ticks so far, if the match began on another machine; otherwise null</param>
public sealed class Relay(GameRules rules, int maxTicksWithoutInput = 60, TickLog? log = null)
{
    const int MaxLead = 128;        // ticks by which an input may be early
    const int SharedOpenTicks = 4;  // ticks that aren't closed yet, and whose inputs are passed on to other clients

    /// <summary>
    /// The commands or records of a slot that wait for their tick. A short burst passes without delay. After that, the
    /// rate is limited, so that no client can flood the match.
    /// </summary>
    /// <param name="ticksPerItem">ticks per item on average</param>
    sealed class ThrottledQueue(int ticksPerItem)
    {
        const int MaxBurst = 10, MaxQueued = 100;   // only a broken client sends more

        readonly Queue<(INetworkMessage Message, int FirstTick)> queue = new();
        int credit = ticksPerItem * MaxBurst;

        /// <param name="firstTick">the first tick that may contain the message</param>
        /// <exception cref="InvalidDataException">
        /// The message is too large. If this method accepted it, the error would occur when a tick is closed, and
        /// affect all players.
        /// </exception>
        public void Add(INetworkMessage message, int firstTick)
        {
            _ = BitStream.Write(message);
            if (queue.Count < MaxQueued) queue.Enqueue((message, firstTick));
        }

        public INetworkMessage? TakeNext(int tick)
        {
            credit = Math.Min(credit + 1, ticksPerItem * MaxBurst);
            if (credit < ticksPerItem || !queue.TryPeek(out var next) || next.FirstTick > tick) return null;
            credit -= ticksPerItem;
            return queue.Dequeue().Message;
        }

        public void Clear() => queue.Clear();
    }

    sealed class Seat
    {
        public readonly (int Tick, UInt128 Input)[] EarlyInputs = new (int, UInt128)[MaxLead];
        // A client sends a record for each hero that its player tries in the hero selection. The limit must allow that.
        public readonly ThrottledQueue Commands = new(ticksPerItem: 10), Records = new(ticksPerItem: 15);
        public readonly ThrottledQueue Signals = new(ticksPerItem: 120);
        public UInt128 LastInput;    // input in the last closed tick for which one arrived
        public int TicksWithoutInput = int.MaxValue;
        public int Margin;          // how many ticks early the last input arrived
    }

    readonly Seat[] seats = [.. Enumerable.Range(0, Frame.MaxPlayers).Select(_ => new Seat())];
    readonly TickInput closingTick = new();
    readonly List<EarlyInput> earlyInputs = [];

    public TickLog Log { get; } = log ?? new(rules);

    /// <summary>
    /// The records of all players, including those who haven't joined yet. The first tick contains them, so the match
    /// knows all players from the start.
    /// </summary>
    public IReadOnlyList<INetworkMessage> PlayerRecords { get; init; } = [];

    /// <summary>The settings of the match; null until the first client joins.</summary>
    public byte[]? Config { get; private set; }

    /// <summary>
    /// Adds a client and returns the settings of the match. Clients send different settings, for example with their own
    /// language. The settings of the first client apply to all clients.
    /// </summary>
    public byte[] Join(byte[] settings) => Config ??= settings;

    /// <summary>The number of the tick that is closed next.</summary>
    public int OpenTick => Log.Count + 1;

    public void ReceiveInput(int slot, int inputTick, UInt128 input)
    {
        var seat = seats[slot];
        seat.Margin = inputTick - OpenTick;
        if (inputTick >= OpenTick && inputTick < OpenTick + MaxLead)
            seat.EarlyInputs[inputTick % MaxLead] = (inputTick, input);
    }

    /// <param name="tick">
    /// the tick for which the client sent the command; the command doesn't take effect earlier
    /// </param>
    /// <param name="isSignal">
    /// whether the command is a signal to other players; signals have a stricter rate limit and a queue of their own
    /// </param>
    public void ReceiveCommand(int slot, INetworkMessage command, int tick = 0, bool isSignal = false)
    {
        var queue = isSignal ? seats[slot].Signals : seats[slot].Commands;
        // A command for a tick far in the future would block the queue, so it counts as one for the next tick.
        queue.Add(command, tick < OpenTick + MaxLead ? tick : 0);
    }

    public void ReceiveRecord(int slot, INetworkMessage record) => seats[slot].Records.Add(record, 0);

    /// <summary>Drops the queued commands and records of a slot. A client that reconnects sends them again.</summary>
    public void DropQueued(int slot)
    {
        seats[slot].Commands.Clear();
        seats[slot].Signals.Clear();
        seats[slot].Records.Clear();
    }

    /// <summary>
    /// Returns how many ticks early a slot's last input arrived; a negative number means too late. The client adjusts
    /// its speed accordingly.
    /// </summary>
    public int GetMargin(int slot) => seats[slot].Margin;

    /// <summary>
    /// Returns the inputs that have arrived for open ticks, so that other clients can predict these ticks correctly.
    /// The inputs of a slot are in order.
    /// </summary>
    public IReadOnlyList<EarlyInput> GetEarlyInputs()
    {
        earlyInputs.Clear();
        for (int slot = 0; slot < seats.Length; slot++)
        {
            var lastInput = seats[slot].LastInput;
            for (int tickNumber = OpenTick; tickNumber < OpenTick + SharedOpenTicks; tickNumber++)
            {
                var (inputTick, input) = seats[slot].EarlyInputs[tickNumber % MaxLead];
                if (inputTick != tickNumber || input == lastInput) continue;
                earlyInputs.Add(new(slot, tickNumber, input));
                lastInput = input;
            }
        }
        return earlyInputs;
    }

    public void CloseTick()
    {
        for (int slot = 0; slot < seats.Length; slot++)
        {
            var seat = seats[slot];
            ref var target = ref closingTick.Slots[slot];
            var (inputTick, input) = seat.EarlyInputs[OpenTick % MaxLead];
            if (inputTick == OpenTick)
            {
                seat.LastInput = input;
                seat.TicksWithoutInput = 0;
            }
            else if (seat.TicksWithoutInput < int.MaxValue) seat.TicksWithoutInput++;
            target.Input = seat.LastInput;
            target.Flags = seat.TicksWithoutInput < maxTicksWithoutInput ? (byte)0 : SlotTick.NotPresent;
            target.Command = seat.Commands.TakeNext(OpenTick) ?? seat.Signals.TakeNext(OpenTick);
            target.Record = Log.Count == 0 && slot < PlayerRecords.Count
                ? PlayerRecords[slot]
                : seat.Records.TakeNext(OpenTick);
        }
        Log.Add(closingTick);
    }
}

/// <summary>
/// An input that the relay has received for a tick that isn't closed yet. It is valid from that tick on.
/// </summary>
public readonly record struct EarlyInput(int Slot, int Tick, UInt128 Input);
