namespace Velmora.Engine;

/// <summary>
/// Closes the ticks of a match. It alone decides which input, command, record and flags every slot has in a tick:
/// a later input is dropped, a later command or record moves to the next open tick. It keeps all closed ticks, so
/// that whoever comes late catches up.
/// </summary>
/// <param name="log">The ticks so far, when the match has begun elsewhere.</param>
public sealed class Relay(GameRules rules, int absentAfter = 60, TickLog? log = null)
{
    const int Ahead = 128;   // inputs may come so many ticks early
    const int Foreseen = 4;  // most come so early

    /// <summary>
    /// What a slot adds to the match, one after the other. A few at once find their way at once; whoever goes on like that has
    /// to wait, so that he can't fill the match for the others.
    /// </summary>
    /// <param name="pause">ticks for each, in the long run</param>
    sealed class Line(int pause)
    {
        const int AtOnce = 10, MostWaiting = 100;   // only a broken client sends more

        readonly Queue<(IWire Thing, int From)> waiting = new();
        int saved = pause * AtOnce;

        /// <param name="from">the first tick that may have it</param>
        /// <exception cref="InvalidDataException">No tick can hold it. When that one closes it would be too late: it is everybody's.</exception>
        public void Add(IWire thing, int from)
        {
            _ = BitStream.Write(thing);
            if (waiting.Count < MostWaiting) waiting.Enqueue((thing, from));
        }

        public IWire? Next(int tick)
        {
            saved = Math.Min(saved + 1, pause * AtOnce);
            if (saved < pause || !waiting.TryPeek(out var next) || next.From > tick) return null;
            saved -= pause;
            return waiting.Dequeue().Thing;
        }

        public void Clear() => waiting.Clear();
    }

    sealed class Seat
    {
        public readonly (int Tick, UInt128 Input)[] Early = new (int, UInt128)[Ahead];
        public readonly Line Commands = new(pause: 10), Records = new(pause: 15);      // some try all heroes, one after the other
        public readonly Line Calls = new(pause: 120);
        public UInt128 Received;
        public int Silent = int.MaxValue, Margin;
    }

    readonly Seat[] seats = [.. Enumerable.Range(0, Frame.MaxPlayers).Select(_ => new Seat())];
    readonly TickInput tick = new();
    readonly List<EarlyInput> early = [];

    public TickLog Log { get; } = log ?? new(rules);

    /// <summary>Who plays, whether he is there yet or not: so the match knows everybody from its first tick on.</summary>
    public IReadOnlyList<IWire> People { get; init; } = [];

    /// <summary>The settings of the match; null until the first client comes.</summary>
    public byte[]? Config { get; private set; }

    /// <summary>
    /// Every client brings settings, and they differ: in its language, for one. Those of the first hold for all, also
    /// for who comes back.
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

    /// <param name="tick">For which one he has said it: what he steered before that comes first, though inputs travel ahead of their ticks.</param>
    /// <param name="isCall">others hear it: who never stops calling is heard every other second, and what else he does doesn't wait for that</param>
    public void Command(int slot, IWire command, int tick = 0, bool isCall = false) =>
        (isCall ? seats[slot].Calls : seats[slot].Commands).Add(command, tick < Open + Ahead ? tick : 0);

    public void Record(int slot, IWire record) => seats[slot].Records.Add(record, 0);

    /// <summary>Drops what waits for its tick: a player who comes back sends it again.</summary>
    public void Forget(int slot)
    {
        seats[slot].Commands.Clear();
        seats[slot].Calls.Clear();
        seats[slot].Records.Clear();
    }

    /// <summary>How many ticks too early (or late, below 0) a slot's last input came: the client keeps its lead by it.</summary>
    public int Margin(int slot) => seats[slot].Margin;

    /// <summary>Inputs that have come for ticks still open: with them others guess right. A slot's are in their order.</summary>
    public IReadOnlyList<EarlyInput> Early()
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
            bool came = number == Open;
            if (came) seat.Received = input;
            seat.Silent = came ? 0 : seat.Silent == int.MaxValue ? int.MaxValue : seat.Silent + 1;
            given.Input = seat.Received;
            given.Flags = seat.Silent < absentAfter ? (byte)0 : SlotTick.NotPresent;
            given.Command = seat.Commands.Next(Open) ?? seat.Calls.Next(Open);
            given.Record = Log.Count == 0 && slot < People.Count ? People[slot] : seat.Records.Next(Open);
        }
        Log.Add(tick);
    }
}

/// <summary>A slot has this input from a tick on, unless its player changes his mind.</summary>
public readonly record struct EarlyInput(int Slot, int Tick, UInt128 Input);
