namespace Velmora.Engine;

/// <summary>
/// A simulated connection to a relay in this process. It delays, loses and reorders packets. The same seed repeats the
/// same behaviour. As on a real connection, each packet from the relay holds all closed ticks that the client hasn't
/// confirmed, and the inputs that the relay has for open ticks. Each packet to the relay holds all inputs for open
/// ticks. Commands and records are resent until they arrive, in order.
/// </summary>
public sealed class SimulatedLink(Relay relay, byte[] settings, int seed, double delay = 0, double jitter = 0,
    double loss = 0) : IRelayLink
{
    const double Pause = 1 / 30.0;      // seconds between packets from the relay

    readonly Random random = new(seed);
    readonly PriorityQueue<Action, (double, int)> travelling = new();
    readonly List<(int Slot, int Tick, UInt128 Input)> open = [];
    readonly int[] records = new int[Frame.MaxPlayers];          // records per slot that are in no closed tick yet
    int packets, read, confirmed;
    InputSendPacer pace;
    int? slot;
    double now, waited, reliableAt, backAt;

    public byte[] Config { get; } = relay.Join(settings);
    public TickLog Log { get; } = new(relay.Log.Rules);
    public int Next => read + 1;
    public IReadOnlyList<EarlyInput> EarlyInputs { get; private set; } = [];
    public int Margin { get; private set; } = 2;
    public int Ping => (int)((delay + jitter / 2) * 2000);
    public string? DisconnectReason { get; set; }
    public bool IsReconnecting => now < backAt;

    /// <summary>Interrupts the connection. Commands and records sent in this time arrive when it is restored.</summary>
    public void BreakFor(double seconds) => backAt = now + seconds;

    public void Update(double seconds)
    {
        now += seconds;
        pace.AddTime(seconds);
        while (travelling.TryPeek(out var arrive, out var at) && at.Item1 <= now)
        {
            travelling.Dequeue();
            arrive();
        }
        waited += seconds;
        int known = Log.Count, last = relay.Log.Count;
        if (last <= confirmed || waited < Pause) return;
        waited = 0;
        int from = confirmed;
        byte[] bytes = relay.Log.Between(from, last).ToArray();
        int margin = slot is { } own ? relay.GetMargin(own) : Margin;
        EarlyInput[] early = [.. relay.GetEarlyInputs()];
        Send(() => Arrive(from, bytes, margin, early));
        Send(() => confirmed = Math.Max(confirmed, known));
    }

    void Arrive(int from, byte[] bytes, int margin, EarlyInput[] early)
    {
        Margin = margin;
        if (from > Log.Count) return;
        int known = Log.Between(from, Log.Count).Length;
        if (known >= bytes.Length) return;
        Log.Add(bytes.AsSpan(known));
        EarlyInputs = early;
        open.RemoveAll(i => i.Tick <= Log.Count);
    }

    public bool Receive(TickInput tick)
    {
        if (read == Log.Count) return false;
        read++;
        Log.Read(Log[read - 1], tick);
        for (int slot = 0; slot < records.Length; slot++)
            if (records[slot] > 0 && tick.Slots[slot].Record != null) records[slot]--;
        return true;
    }

    public void SendInput(int slot, int tick, UInt128 input)
    {
        this.slot = slot;
        open.Add((slot, tick, input));
        pace.Add(input);
    }

    public void Flush()
    {
        if (open.Count == 0 || !pace.ShouldSend()) return;
        var all = open.ToArray();
        Send(() =>
        {
            foreach (var i in all) relay.Input(i.Slot, i.Tick, i.Input);
        });
    }

    public void SendCommand(int slot, int tick, IWire command) =>
        SendReliably(() => relay.Command(slot, command, tick));

    public void SendRecord(int slot, IWire record)
    {
        records[slot]++;
        SendReliably(() => relay.Record(slot, record));
    }

    public bool IsSendingRecord => Array.Exists(records, static count => count > 0);

    void Send(Action arrive)
    {
        if (now < backAt || random.NextDouble() < loss) return;
        packets++;
        travelling.Enqueue(arrive, (now + delay + random.NextDouble() * jitter, packets));
    }

    void SendReliably(Action arrive)
    {
        double at = Math.Max(now, backAt) + delay + random.NextDouble() * jitter;
        while (random.NextDouble() < loss) at += delay * 2 + 0.05;
        reliableAt = Math.Max(reliableAt, at);
        packets++;
        travelling.Enqueue(arrive, (reliableAt, packets));
    }
}
