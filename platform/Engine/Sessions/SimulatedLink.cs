namespace Velmora.Engine;

/// <summary>
/// A simulated connection to a relay in this process. It delays, loses and reorders packets. With the same seed, it
/// behaves the same. As on a real connection, each packet from the relay contains all closed ticks that the client
/// hasn't confirmed, and the inputs that the relay has for later ticks. Each packet to the relay contains all inputs
/// for ticks that aren't closed. Commands and records are resent until they arrive, in order.
/// </summary>
public sealed class SimulatedLink(Relay relay, byte[] settings, int seed, double delay = 0, double jitter = 0,
    double loss = 0) : IRelayLink
{
    const double PacketInterval = 1 / 30.0;      // seconds between packets from the relay

    readonly Random random = new(seed);
    readonly PriorityQueue<Action, (double Time, int Number)> packetsInTransit = new();
    readonly List<(int Slot, int Tick, UInt128 Input)> openInputs = [];
    readonly int[] openRecords = new int[Frame.MaxPlayers];          // records per slot that are in no closed tick yet
    int packetCount, readTicks, confirmedTicks;
    InputSendPacer pacer;
    int? slot;
    double time, secondsSincePacket, lastReliableArrival, reconnectTime;

    /// <summary>Seconds that each packet needs.</summary>
    public double Delay { get; set; } = delay;

    public byte[] Config { get; } = relay.Join(settings);
    public TickLog Log { get; } = new(relay.Log.Rules);
    public int NextTick => readTicks + 1;
    public IReadOnlyList<EarlyInput> EarlyInputs { get; private set; } = [];
    public int Margin { get; private set; } = 2;
    public int Ping => (int)((Delay + jitter / 2) * 2000);
    public string? DisconnectReason { get; set; }
    public bool IsReconnecting => time < reconnectTime;

    /// <summary>Interrupts the connection. Commands and records sent in this time arrive after it.</summary>
    public void BreakFor(double seconds) => reconnectTime = time + seconds;

    public void Update(double seconds)
    {
        time += seconds;
        pacer.AddTime(seconds);
        while (packetsInTransit.TryPeek(out var deliver, out var arrival) && arrival.Time <= time)
        {
            packetsInTransit.Dequeue();
            deliver();
        }
        secondsSincePacket += seconds;
        int knownTicks = Log.Count, lastTick = relay.Log.Count;
        if (lastTick <= confirmedTicks || secondsSincePacket < PacketInterval) return;
        secondsSincePacket = 0;
        int firstTick = confirmedTicks;
        byte[] bytes = relay.Log.Between(firstTick, lastTick).ToArray();
        int margin = slot is { } localSlot ? relay.GetMargin(localSlot) : Margin;
        EarlyInput[] earlyInputs = [.. relay.GetEarlyInputs()];
        Send(() => Arrive(firstTick, bytes, margin, earlyInputs));
        Send(() => confirmedTicks = Math.Max(confirmedTicks, knownTicks));      // the client's confirmation
    }

    void Arrive(int firstTick, byte[] bytes, int margin, EarlyInput[] earlyInputs)
    {
        Margin = margin;
        if (firstTick > Log.Count) return;
        int knownBytes = Log.Between(firstTick, Log.Count).Length;
        if (knownBytes >= bytes.Length) return;
        Log.Add(bytes.AsSpan(knownBytes));
        EarlyInputs = earlyInputs;
        openInputs.RemoveAll(i => i.Tick <= Log.Count);
    }

    public bool Receive(TickInput tick)
    {
        if (readTicks == Log.Count) return false;
        readTicks++;
        Log.Read(Log[readTicks - 1], tick);
        for (int slot = 0; slot < openRecords.Length; slot++)
            if (openRecords[slot] > 0 && tick.Slots[slot].Record != null) openRecords[slot]--;
        return true;
    }

    public void SendInput(int slot, int tick, UInt128 input)
    {
        this.slot = slot;
        openInputs.Add((slot, tick, input));
        pacer.Add(input);
    }

    public void Flush()
    {
        if (openInputs.Count == 0 || !pacer.TakeTurn()) return;
        var inputs = openInputs.ToArray();
        Send(() =>
        {
            foreach (var i in inputs) relay.ReceiveInput(i.Slot, i.Tick, i.Input);
        });
    }

    public void SendCommand(int slot, int tick, INetworkMessage command) =>
        SendReliably(() => relay.ReceiveCommand(slot, command, tick));

    public void SendRecord(int slot, INetworkMessage record)
    {
        openRecords[slot]++;
        SendReliably(() => relay.ReceiveRecord(slot, record));
    }

    public bool IsSendingRecord => Array.Exists(openRecords, static count => count > 0);

    void Send(Action deliver)
    {
        if (time < reconnectTime || random.NextDouble() < loss) return;
        packetCount++;
        packetsInTransit.Enqueue(deliver, (time + Delay + random.NextDouble() * jitter, packetCount));
    }

    void SendReliably(Action deliver)
    {
        double arrivalTime = Math.Max(time, reconnectTime) + Delay + random.NextDouble() * jitter;
        while (random.NextDouble() < loss) arrivalTime += Delay * 2 + 0.05;
        lastReliableArrival = Math.Max(lastReliableArrival, arrivalTime);
        packetCount++;
        packetsInTransit.Enqueue(deliver, (lastReliableArrival, packetCount));
    }
}
