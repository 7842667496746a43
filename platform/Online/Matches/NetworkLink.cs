using System.Net;
using System.Net.Sockets;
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
    /// <summary>
    /// Milliseconds. The timeout is longer than short gaps, because the old connection continues after a gap sooner
    /// than a new one could begin.
    /// </summary>
    const int PingInterval = 250, DisconnectTimeout = 3000;

    /// <summary>
    /// Milliseconds between attempts to connect, and their maximum number. A relay that doesn't know the match never
    /// responds.
    /// </summary>
    const int ConnectInterval = 200, MaxConnectAttempts = 10;

    /// <summary>Maximum failed connections to the relay until its port counts as blocked.</summary>
    const int MaxFailedConnections = 2;

    static readonly TimeSpan retryDelay = TimeSpan.FromMilliseconds(200);

    readonly GameRules rules;
    readonly Connection server;
    readonly EnterMatch enterRequest;
    IPEndPoint address;
    readonly EventBasedLiteNetListener listener = new();
    LiteNetManager netManager;
    readonly NetDataWriter packet = new();
    readonly Queue<(int Tick, UInt128 Input)> inputs = [];

    /// <summary>Commands and records that no closed tick contains yet.</summary>
    readonly List<(ToRelay Kind, INetworkMessage Message, byte Type, int Tick)> pendingEntries = [];

    /// <summary>Commands and records that a closed tick contains.</summary>
    readonly List<(ToRelay, INetworkMessage, byte, int)> closedEntries = [];

    byte[] signature = new byte[RelayPackets.SignatureBytes];
    LiteNetPeer? relay;
    int readTicks;                  // number of ticks that the session has read
    int failedAttempts;             // number of connections that the relay didn't accept
    int sentEntries;                // number of pending entries that have been sent
    int welcomeTick = int.MaxValue; // number of closed ticks when the relay let the client in; MaxValue: not yet
    ulong challengeNumber;          // number from the relay's address challenge
    InputSendPacer pacer;
    bool isDisposed, isSeatReserved;
    bool isNewConnection;                   // packets of the previous connection may be lost, so entries must be resent

    NetworkLink(Connection server, EnterMatch match, MatchTicket ticket, IPEndPoint address, GameRules rules)
    {
        this.server = server;
        this.enterRequest = match;
        Ticket = ticket;
        this.address = address;
        this.rules = rules;
        Log = new(rules);
        listener.NetworkReceiveEvent += (_, reader, method) =>
        {
            if (method != DeliveryMethod.Unreliable) pacer.SendNow();           // the relay waits for a confirmation
            HandlePacket(reader);
        };
        listener.PeerDisconnectedEvent += (peer, info) =>
        {
            if (peer != relay) return;
            if (welcomeTick == int.MaxValue) failedAttempts++;
            _ = Reconnect();
        };
        netManager = StartManager();
        Connect();
    }

    LiteNetManager StartManager()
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
        return new(server, match, ticket, await FindRelay(server, ticket, failedAttempts: 0), rules);
    }

    /// <summary>
    /// Returns the address of the relay. The system lists the addresses first that this device can reach. If the relay
    /// doesn't respond at one, the next attempt uses another: a host may have opened the port only for IPv4. The
    /// network library would always choose IPv6, and block this thread while it waits for the name.
    /// </summary>
    static async Task<IPEndPoint> FindRelay(Connection server, MatchTicket ticket, int failedAttempts)
    {
        string host = ticket.Host.Length > 0 ? ticket.Host : (await server.GetAddress()).IdnHost;
        try
        {
            var addresses = await Dns.GetHostAddressesAsync(host);
            return new(addresses[failedAttempts % addresses.Length], ticket.Port);
        }
        catch (SocketException exception) { throw new CloudException(CloudError.NoResponse, exception.Message); }
    }

    public MatchTicket Ticket { get; private set; }

    public byte[] Config => Ticket.Config;
    public TickLog Log { get; private set; }
    public int NextTick => readTicks + 1;
    public IReadOnlyList<EarlyInput> EarlyInputs { get; private set; } = [];
    public int Margin { get; private set; } = 2;
    public int Ping => relay?.RoundTripTime ?? 0;

    public string? DisconnectReason { get; private set; }

    /// <summary>
    /// Whether the relay never responds, although the server lets the player into the match each time. So the host
    /// hasn't opened the UDP port, or the player's network blocks it.
    /// </summary>
    public bool IsBlocked => Log.Count == 0 && failedAttempts > MaxFailedConnections;

    public bool IsReconnecting =>
        DisconnectReason == null && relay is not { ConnectionState: ConnectionState.Connected };

    void Connect()
    {
        var hello = new NetDataWriter();
        hello.Put(Log.Count);
        hello.Put(signature);
        isNewConnection = true;
        welcomeTick = int.MaxValue;
        relay = netManager.Connect(address, hello);
    }

    async Task Reconnect()
    {
        relay = null;
        try
        {
            await Retry.Run(ReenterMatch, attempts: int.MaxValue, retryDelay,
                exception => exception is CloudException cloudException && !IsFinal(cloudException));
        }
        catch (CloudException cloudException) { DisconnectReason = cloudException.Message; }
    }

    /// <summary>
    /// Returns whether the refusal is final: the match is over, the player isn't in it, or the client is outdated.
    /// </summary>
    bool IsFinal(CloudException exception) =>
        exception.Code is CloudError.NotFound or CloudError.Forbidden or CloudError.Outdated || server.SignedIn == null;

    async Task ReenterMatch()
    {
        if (isDisposed) return;
        var ticket = await server.Request(enterRequest with { KnownTicks = Math.Max(Log.Count, 1) });
        address = await FindRelay(server, ticket, failedAttempts);
        Ticket = ticket;
        if (isDisposed) return;
        var oldManager = netManager;
        _ = Task.Run(oldManager.Stop);      // otherwise its thread could drop the new connection instead of the old one
        netManager = StartManager();
        Connect();
    }

    bool IsWelcome => welcomeTick != int.MaxValue;

    public bool IsBehind => readTicks < welcomeTick;

    public void Update(double seconds)
    {
        pacer.AddTime(seconds);
        netManager.PollEvents();
    }

    void HandlePacket(NetPacketReader packet)
    {
        switch ((FromRelay)packet.GetByte())
        {
            case FromRelay.Welcome:
                int commonTicks = packet.GetInt();
                if (commonTicks < Log.Count) StartOver();
                welcomeTick = packet.GetInt();
                break;
            case FromRelay.Ticks when IsWelcome:
                HandleTicks(packet);
                break;
            case FromRelay.HistoryRequest:
                SendHistory(relay!, firstTick: packet.GetInt());
                break;
            case FromRelay.AddressChallenge:
                challengeNumber = packet.GetULong();
                pacer.SendNow();
                break;
        }
    }

    void SendHistory(LiteNetPeer relay, int firstTick)
    {
        byte[] history = [.. signature, .. Log.Between(firstTick, Log.Count)];
        int maxBytes = relay.GetMaxSinglePacketSize(DeliveryMethod.ReliableOrdered) - 2;
        for (int offset = 0; offset < history.Length; offset += maxBytes)
        {
            packet.Reset();
            packet.Put((byte)ToRelay.History);
            packet.Put(offset + maxBytes < history.Length);
            packet.Put(history.AsSpan(offset, Math.Min(maxBytes, history.Length - offset)));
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
        sentEntries += closedEntries.Count;
        closedEntries.Clear();
        Log = new(rules);
        readTicks = 0;
        EarlyInputs = [];
    }

    void HandleTicks(NetPacketReader packet)
    {
        int earlierTicks = packet.GetInt();
        Margin = packet.GetSByte();
        var earlyInputs = new EarlyInput[packet.GetByte()];
        for (int i = 0; i < earlyInputs.Length; i++)
        {
            int slot = packet.GetByte();
            int tick = packet.GetInt();
            ulong low = packet.GetULong();
            ulong high = packet.GetULong();
            earlyInputs[i] = new(slot, tick, new(high, low));
        }
        var signedTicks = packet.GetRemainingBytesSpan();
        var ticks = signedTicks[..^RelayPackets.SignatureBytes];
        if (earlierTicks > Log.Count) return;
        int knownBytes = Log.Between(earlierTicks, Log.Count).Length;
        if (knownBytes >= ticks.Length) return;
        Log.Add(ticks[knownBytes..]);
        EarlyInputs = earlyInputs;
        signedTicks[ticks.Length..].CopyTo(signature);
        while (inputs.TryPeek(out var first) && first.Tick <= Log.Count) inputs.Dequeue();
    }

    public bool Receive(TickInput tick)
    {
        if (readTicks == Log.Count) return false;
        var entry = Log[readTicks];
        readTicks++;
        Log.Read(entry, tick);
        if (Ticket.Slot < 0 || sentEntries == 0) return true;
        if (tick.Slots[Ticket.Slot].Command is { } command) MarkClosed(ToRelay.Command, Log.CommandType(command));
        // The record in the first tick comes from the server, not from this client.
        if (tick.Slots[Ticket.Slot].Record != null && readTicks > 1) MarkClosed(ToRelay.Record, type: 0);
        return true;
    }

    /// <summary>
    /// Marks the client's first pending command of a type as closed. Commands of different types can change their
    /// order, because the server checks some of them first.
    /// </summary>
    void MarkClosed(ToRelay kind, int type)
    {
        for (int i = 0; i < sentEntries; i++)
            if (pendingEntries[i].Kind == kind && pendingEntries[i].Type == type)
            {
                closedEntries.Add(pendingEntries[i]);
                pendingEntries.RemoveAt(i);
                sentEntries--;
                return;
            }
    }

    public void SendInput(int slot, int tick, UInt128 input)
    {
        inputs.Enqueue((tick, input));
        pacer.Add(input);
    }

    public void SendCommand(int slot, int tick, INetworkMessage command) =>
        pendingEntries.Add((ToRelay.Command, command, (byte)Log.CommandType(command), tick));

    public void SendRecord(int slot, INetworkMessage record) => pendingEntries.Add((ToRelay.Record, record, 0, 0));
    public bool IsSendingRecord => pendingEntries.Exists(static entry => entry.Kind == ToRelay.Record);

    public void Flush()
    {
        if (relay is not { ConnectionState: ConnectionState.Connected }) return;
        if (pacer.TakeTurn()) SendProofOrInputs(relay);
        if (!IsWelcome) return;
        if (IsBehind) return;                     // these ticks show which commands have arrived
        if (isNewConnection)
        {
            isNewConnection = false;
            sentEntries = 0;
        }
        for (; sentEntries < Math.Min(pendingEntries.Count, RelayPackets.MaxCommandsAhead); sentEntries++)
        {
            packet.Reset();
            packet.Put((byte)pendingEntries[sentEntries].Kind);
            packet.Put(pendingEntries[sentEntries].Type);
            packet.Put(pendingEntries[sentEntries].Tick);
            packet.Put(BitStream.Write(pendingEntries[sentEntries].Message));
            relay.Send(packet, DeliveryMethod.ReliableOrdered);
        }
    }

    void SendProofOrInputs(LiteNetPeer relay)
    {
        if (!IsWelcome)
            relay.Send(RelayPackets.BuildAddressProof(challengeNumber), DeliveryMethod.Unreliable);
        else SendInputs(relay);
        netManager.TriggerUpdate();
    }

    void SendInputs(LiteNetPeer relay)
    {
        packet.Reset();
        packet.Put((byte)ToRelay.Inputs);
        packet.Put(Log.Count);
        foreach (var (tick, input) in inputs.Take(RelayPackets.MaxInputsPerPacket))
        {
            packet.Put(tick);
            packet.Put((ulong)input);
            packet.Put((ulong)(input >> 64));
        }
        relay.Send(packet, DeliveryMethod.Unreliable);
    }

    public void ReserveSeat() => isSeatReserved = true;

    public void Dispose()
    {
        isDisposed = true;
        if (!isSeatReserved) relay?.Disconnect();
        netManager.Stop(sendDisconnectMessages: !isSeatReserved);
    }
}
