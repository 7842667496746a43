using LiteNetLib;
using LiteNetLib.Utils;
using Velmora.Engine;

namespace Velmora.Online;

/// <summary>
/// A client's connection to the relay of its match. If the connection breaks, the client requests a new ticket, because
/// another server may continue the match. That server may need the ticks so far from the clients.
/// </summary>
public sealed class NetworkLink : IRelayLink, IDisposable
{
    const int PingInterval = 250, DisconnectTimeout = 1000;

    /// <summary>
    /// Milliseconds between attempts to connect, and their maximum number. A relay that doesn't know the match never
    /// responds.
    /// </summary>
    const int ConnectInterval = 200, MaxConnectAttempts = 10;

    static readonly TimeSpan pause = TimeSpan.FromMilliseconds(200);

    readonly GameRules rules;
    readonly Connection server;
    readonly EnterMatch match;
    Uri address;
    readonly EventBasedLiteNetListener listener = new();
    LiteNetManager net;
    readonly NetDataWriter packet = new();
    readonly Queue<(int Tick, UInt128 Input)> inputs = [];

    /// <summary>Commands and records that no closed tick contains yet.</summary>
    readonly List<(ToRelay Kind, IWire Message, byte Type, int Tick)> pendingEntries = [];

    /// <summary>Commands and records that a closed tick contains.</summary>
    readonly List<(ToRelay, IWire, byte, int)> closedEntries = [];

    byte[] signature = new byte[RelayPackets.SignatureBytes];
    LiteNetPeer? relay;
    int read;                           // number of ticks that the session has read
    int sent;                           // number of pending entries that have been sent
    int welcomeAt = int.MaxValue;       // number of closed ticks when the relay let the client in; MaxValue: not yet
    ulong number;                       // number from the relay's address challenge
    InputSendPacer pace;
    bool isOver, isExpected;
    bool isNew;                         // packets of the previous connection may be lost, so entries must be resent

    NetworkLink(Connection server, EnterMatch match, MatchTicket ticket, Uri address, GameRules rules)
    {
        this.server = server;
        this.match = match;
        Ticket = ticket;
        this.address = address;
        this.rules = rules;
        Log = new(rules);
        listener.NetworkReceiveEvent += (_, reader, method) =>
        {
            if (method != DeliveryMethod.Unreliable) pace.SendNow();
            Handle(reader);
        };
        listener.PeerDisconnectedEvent += (peer, info) =>
        {
            if (peer == relay) _ = Reconnect();
        };
        net = Open();
        Connect();
    }

    LiteNetManager Open()
    {
        var manager = new LiteNetManager(listener, new PacketEncryption(Ticket))
        {
            AutoRecycle = true,
            UpdateTime = 5,
            PingInterval = PingInterval,
            DisconnectTimeout = DisconnectTimeout,
            DisconnectOnUnreachable = true,
            ReconnectDelay = ConnectInterval,
            MaxConnectAttempts = MaxConnectAttempts
        };
        manager.Start();
        return manager;
    }

    public static async Task<NetworkLink> Enter(Connection server, EnterMatch match, GameRules rules)
    {
        var ticket = await server.Request(match);
        var address = await server.GetAddress();
        return new(server, match, ticket, address, rules);
    }

    public MatchTicket Ticket { get; private set; }

    public byte[] Config => Ticket.Config;
    public TickLog Log { get; private set; }
    public int Next => read + 1;
    public IReadOnlyList<EarlyInput> EarlyInputs { get; private set; } = [];
    public int Margin { get; private set; } = 2;
    public int Ping => relay?.RoundTripTime ?? 0;

    public string? DisconnectReason { get; private set; }

    public bool IsReconnecting =>
        DisconnectReason == null && relay is not { ConnectionState: ConnectionState.Connected };

    void Connect()
    {
        string host = Ticket.Host.Length > 0 ? Ticket.Host : address.Host;
        var hello = new NetDataWriter();
        hello.Put(Log.Count);
        hello.Put(signature);
        isNew = true;
        welcomeAt = int.MaxValue;
        relay = net.Connect(host, Ticket.Port, hello);
    }

    async Task Reconnect()
    {
        relay = null;
        try
        {
            await Retry.Run(EnterAgain, attempts: int.MaxValue, pause,
                exception => exception is CloudException cloudException && !IsFinal(cloudException));
        }
        catch (CloudException cloudException) { DisconnectReason = cloudException.Message; }
    }

    /// <summary>Whether the refusal is final: the match is over, or the player isn't in it.</summary>
    bool IsFinal(CloudException exception) =>
        exception.Code is CloudError.NotFound or CloudError.Forbidden || server.SignedIn == null;

    async Task EnterAgain()
    {
        if (isOver) return;
        var ticket = await server.Request(match with { KnownTicks = Math.Max(Log.Count, 1) });
        address = await server.GetAddress();
        Ticket = ticket;
        if (isOver) return;
        var broken = net;
        _ = Task.Run(broken.Stop);          // otherwise its thread could drop the new connection instead of the old one
        net = Open();
        Connect();
    }

    public void Update(double seconds)
    {
        pace.AddTime(seconds);
        net.PollEvents();
    }

    void Handle(NetPacketReader packet)
    {
        switch ((FromRelay)packet.GetByte())
        {
            case FromRelay.Welcome:
                if (packet.GetInt() < Log.Count) StartOver();
                welcomeAt = packet.GetInt();
                break;
            case FromRelay.Ticks when welcomeAt != int.MaxValue:
                HandleTicks(packet);
                break;
            case FromRelay.HistoryRequest:
                SendHistory(relay!, from: packet.GetInt());
                break;
            case FromRelay.AddressChallenge:
                number = packet.GetULong();
                pace.SendNow();
                break;
        }
    }

    void SendHistory(LiteNetPeer relay, int from)
    {
        byte[] all = [.. signature, .. Log.Between(from, Log.Count)];
        int max = relay.GetMaxSinglePacketSize(DeliveryMethod.ReliableOrdered) - 2;
        for (int offset = 0; offset < all.Length; offset += max)
        {
            packet.Reset();
            packet.Put((byte)ToRelay.History);
            packet.Put(offset + max < all.Length);
            packet.Put(all.AsSpan(offset, Math.Min(max, all.Length - offset)));
            relay.Send(packet, DeliveryMethod.ReliableOrdered);
        }
    }

    /// <summary>
    /// Drops all ticks, because they differ from the relay's, and gets them from the relay. All commands are pending
    /// until a tick contains them.
    /// </summary>
    void StartOver()
    {
        pendingEntries.InsertRange(0, closedEntries);
        sent += closedEntries.Count;
        closedEntries.Clear();
        Log = new(rules);
        read = 0;
        EarlyInputs = [];
    }

    void HandleTicks(NetPacketReader packet)
    {
        int from = packet.GetInt();
        Margin = packet.GetSByte();
        var early = new EarlyInput[packet.GetByte()];
        for (int i = 0; i < early.Length; i++)
        {
            int slot = packet.GetByte();
            int tick = packet.GetInt();
            ulong low = packet.GetULong();
            ulong high = packet.GetULong();
            early[i] = new(slot, tick, new(high, low));
        }
        var signedTicks = packet.GetRemainingBytesSpan();
        var ticks = signedTicks[..^RelayPackets.SignatureBytes];
        if (from > Log.Count) return;
        int known = Log.Between(from, Log.Count).Length;
        if (known >= ticks.Length) return;
        Log.Add(ticks[known..]);
        EarlyInputs = early;
        signedTicks[ticks.Length..].CopyTo(signature);
        while (inputs.TryPeek(out var first) && first.Tick <= Log.Count) inputs.Dequeue();
    }

    public bool Receive(TickInput tick)
    {
        if (read == Log.Count) return false;
        var entry = Log[read];
        read++;
        Log.Read(entry, tick);
        if (Ticket.Slot < 0 || sent == 0) return true;
        if (tick.Slots[Ticket.Slot].Command is { } command) MarkClosed(ToRelay.Command, Log.CommandType(command));
        // The record in the first tick comes from the server, not from this client.
        if (tick.Slots[Ticket.Slot].Record != null && read > 1) MarkClosed(ToRelay.Record, type: 0);
        return true;
    }

    /// <summary>
    /// Marks the client's first pending command of a type as closed. Commands of different types can change their
    /// order, because the server checks some of them first.
    /// </summary>
    void MarkClosed(ToRelay kind, int type)
    {
        for (int i = 0; i < sent; i++)
            if (pendingEntries[i].Kind == kind && pendingEntries[i].Type == type)
            {
                closedEntries.Add(pendingEntries[i]);
                pendingEntries.RemoveAt(i);
                sent--;
                return;
            }
    }

    public void SendInput(int slot, int tick, UInt128 input)
    {
        inputs.Enqueue((tick, input));
        pace.Add(input);
    }

    public void SendCommand(int slot, int tick, IWire command) =>
        pendingEntries.Add((ToRelay.Command, command, (byte)Log.CommandType(command), tick));

    public void SendRecord(int slot, IWire record) => pendingEntries.Add((ToRelay.Record, record, 0, 0));
    public bool IsSendingRecord => pendingEntries.Exists(static entry => entry.Kind == ToRelay.Record);

    public void Flush()
    {
        if (relay is not { ConnectionState: ConnectionState.Connected }) return;
        if (pace.ShouldSend()) SendPending(relay);
        if (welcomeAt == int.MaxValue) return;
        if (read < welcomeAt) return;      // these ticks show which commands have arrived
        if (isNew)
        {
            isNew = false;
            sent = 0;
        }
        for (; sent < Math.Min(pendingEntries.Count, RelayPackets.MaxCommandsAhead); sent++)
        {
            packet.Reset();
            packet.Put((byte)pendingEntries[sent].Kind);
            packet.Put(pendingEntries[sent].Type);
            packet.Put(pendingEntries[sent].Tick);
            packet.Put(BitStream.Write(pendingEntries[sent].Message));
            relay.Send(packet, DeliveryMethod.ReliableOrdered);
        }
    }

    void SendPending(LiteNetPeer relay)
    {
        if (welcomeAt == int.MaxValue) relay.Send(RelayPackets.BuildAddressProof(number), DeliveryMethod.Unreliable);
        else SendInputs(relay);
        net.TriggerUpdate();
    }

    void SendInputs(LiteNetPeer relay)
    {
        packet.Reset();
        packet.Put((byte)ToRelay.Inputs);
        packet.Put(Log.Count);
        int left = RelayPackets.MaxInputsPerPacket;
        foreach (var (tick, input) in inputs)
        {
            if (left == 0) break;
            left--;
            packet.Put(tick);
            packet.Put((ulong)input);
            packet.Put((ulong)(input >> 64));
        }
        relay.Send(packet, DeliveryMethod.Unreliable);
    }

    public void ReserveSeat() => isExpected = true;

    public void Dispose()
    {
        isOver = true;
        if (!isExpected) relay?.Disconnect();
        net.Stop(sendDisconnectMessages: !isExpected);
    }
}
