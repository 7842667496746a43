namespace Velmora.Engine;

/// <summary>
/// Closes the ticks of a match: it decides the input, command, record and flags of every slot, for
/// all clients. An input that arrives too late is dropped; a late command or record moves to the next
/// open tick. All closed ticks are kept, so that clients that join late can catch up.
/// </summary>
/// <param name="log">the ticks so far, if the match began on another machine</param>
public sealed class Relay(GameRules rules, int absentAfter = 60, TickLog? log = null)
{
    const int Ahead = 128;   // ticks by which an input may be early
    const int Foreseen = 4;  // open ticks whose inputs are passed on to other clients

    /// <summary>
    /// The commands or records of a slot that wait for their tick. A short burst passes without delay. After that, the
    /// rate is limited, so that no client can flood the match.
    /// </summary>
    /// <param name="pause">ticks per item on average</param>
    sealed class ThrottledQueue(int pause)
    {
        const int MaxBurst = 10, MaxWaiting = 100;   // only a broken client sends more

        readonly Queue<(IWire Thing, int From)> waiting = new();
        int saved = pause * MaxBurst;

        /// <param name="from">the first tick that may contain the message</param>
        /// <exception cref="InvalidDataException">
        /// The message is too large for any tick. If this method accepted it, the error would occur when a tick closes,
        /// and affect all players.
        /// </exception>
        public void Add(IWire message, int from)
        {
            _ = BitStream.Write(message);
            if (waiting.Count < MaxWaiting) waiting.Enqueue((message, from));
        }

        public IWire? Next(int tick)
        {
            saved = Math.Min(saved + 1, pause * MaxBurst);
            if (saved < pause || !waiting.TryPeek(out var next) || next.From > tick) return null;
            saved -= pause;
            return waiting.Dequeue().Thing;
        }

        public void Clear() => waiting.Clear();
    }

    sealed class Seat
    {
        public readonly (int Tick, UInt128 Input)[] Early = new (int, UInt128)[Ahead];
        // Every choice in the hero selection sends a record, and some players try all heroes.
        public readonly ThrottledQueue Commands = new(pause: 10), Records = new(pause: 15);
        public readonly ThrottledQueue Calls = new(pause: 120);
        public UInt128 Received;
        public int TicksWithoutInput = int.MaxValue, Margin;
    }

    readonly Seat[] seats = [.. Enumerable.Range(0, Frame.MaxPlayers).Select(_ => new Seat())];
    readonly TickInput tick = new();
    readonly List<EarlyInput> early = [];

    public TickLog Log { get; } = log ?? new(rules);

    /// <summary>
    /// The records of all players, whether they have joined or not. The match
    /// gets them in its first tick, so it knows everybody from the start.
    /// </summary>
    public IReadOnlyList<IWire> PlayerRecords { get; init; } = [];

    /// <summary>The settings of the match; null until the first client joins.</summary>
    public byte[]? Config { get; private set; }

    /// <summary>
    /// Joins a client and returns the settings of the match. Clients send different settings, for example in their
    /// language. The settings of the first client apply to everybody, also to clients that reconnect.
    /// </summary>
    public byte[] Join(byte[] settings) => Config ??= settings;

    /// <summary>The number of the tick that is closed next.</summary>
    public int Open => Log.Count + 1;

    public void Input(int slot, int number, UInt128 input)
    {
        var seat = seats[slot];
        seat.Margin = number - Open;
        if (number >= Open && number < Open + Ahead) seat.Early[number % Ahead] = (number, input);
    }

    /// <param name="tick">
    /// the tick for which the client sent the command, so that it doesn't take effect before earlier inputs
    /// </param>
    /// <param name="isCall">whether it is a signal to other players. Signals have a stricter
    /// rate limit of their own, so that other commands don't wait for them</param>
    public void Command(int slot, IWire command, int tick = 0, bool isCall = false)
    {
        var queue = isCall ? seats[slot].Calls : seats[slot].Commands;
        queue.Add(command, tick < Open + Ahead ? tick : 0);
    }

    public void Record(int slot, IWire record) => seats[slot].Records.Add(record, 0);

    /// <summary>Drops the queued commands and records of a slot. A client that reconnects sends them again.</summary>
    public void DropQueued(int slot)
    {
        seats[slot].Commands.Clear();
        seats[slot].Calls.Clear();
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
        early.Clear();
        for (int slot = 0; slot < seats.Length; slot++)
        {
            var last = seats[slot].Received;
            for (int next = Open; next < Open + Foreseen; next++)
            {
                var (number, input) = seats[slot].Early[next % Ahead];
                if (number != next || input == last) continue;
                early.Add(new(slot, next, input));
                last = input;
            }
        }
        return early;
    }

    public void Close()
    {
        for (int slot = 0; slot < seats.Length; slot++)
        {
            var seat = seats[slot];
            ref var given = ref tick.Slots[slot];
            var (number, input) = seat.Early[Open % Ahead];
            if (number == Open)
            {
                seat.Received = input;
                seat.TicksWithoutInput = 0;
            }
            else if (seat.TicksWithoutInput < int.MaxValue) seat.TicksWithoutInput++;
            given.Input = seat.Received;
            given.Flags = seat.TicksWithoutInput < absentAfter ? (byte)0 : SlotTick.NotPresent;
            given.Command = seat.Commands.Next(Open) ?? seat.Calls.Next(Open);
            given.Record = Log.Count == 0 && slot < PlayerRecords.Count
                ? PlayerRecords[slot]
                : seat.Records.Next(Open);
        }
        Log.Add(tick);
    }
}

/// <summary>The input that a slot has from a tick on, until it sends a different one.</summary>
public readonly record struct EarlyInput(int Slot, int Tick, UInt128 Input);
