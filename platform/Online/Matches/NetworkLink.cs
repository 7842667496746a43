using LiteNetLib;
using LiteNetLib.Utils;
using Velmora.Engine;

namespace Velmora.Online;

/// <summary>
/// A client's connection to the relay of its match. When it breaks, the client requests a new ticket: another server may continue
/// the match, and may have to learn from the clients what has happened so far.
/// </summary>
public sealed class NetworkLink : IRelayLink, IDisposable
{
    const int PingEvery = 250, DeadAfter = 1000;

    static readonly TimeSpan pause = TimeSpan.FromMilliseconds(200);

    readonly GameRules rules;
    readonly Connection server;
    readonly EnterMatch match;
    Uri address;
    readonly EventBasedLiteNetListener listener = new();
    LiteNetManager net;
    readonly NetDataWriter packet = new();
    readonly Queue<(int Tick, UInt128 Input)> inputs = [];
    readonly List<(ToRelay Kind, IWire Thing, byte Type, int Tick)> waiting = [];   // commands and records that no closed tick contains yet
    readonly List<(ToRelay, IWire, byte, int)> closed = [];       // those that one does
    byte[] signature = new byte[RelayPackets.SignatureBytes];
    LiteNetPeer? relay;
    int read, sent, welcomeAt = int.MaxValue;
    ulong number;
    InputPace pace;
    bool isOver, isExpected, isNew;      // isNew: packets of the previous connection may be lost

    NetworkLink(Connection server, EnterMatch match, MatchTicket ticket, Uri address, GameRules rules)
    {
        this.server = server;
        this.match = match;
        Ticket = ticket;
        this.address = address;
        this.rules = rules;
        Log = new(rules);
        listener.NetworkReceiveEvent += (_, reader, way) =>
        {
            if (way != DeliveryMethod.Unreliable) pace.Hurry();
            Handle(reader);
        };
        listener.PeerDisconnectedEvent += (peer, why) =>
        {
            if (peer == relay) _ = Reconnect();
        };
        net = Open();
        Connect();
    }

    LiteNetManager Open()
    {
        var open = new LiteNetManager(listener)
            { AutoRecycle = true, UpdateTime = 5, PingInterval = PingEvery, DisconnectTimeout = DeadAfter, DisconnectOnUnreachable = true };
        open.Start();
        return open;
    }

    public static async Task<NetworkLink> Enter(Connection server, EnterMatch match, GameRules rules) =>
        new(server, match, await server.Ask(match), await server.Address(), rules);

    public MatchTicket Ticket { get; private set; }

    public byte[] Config => Ticket.Config;
    public TickLog Log { get; private set; }
    public int Next => read + 1;
    public IReadOnlyList<EarlyInput> Early { get; private set; } = [];
    public int Margin { get; private set; } = 2;
    public int Ping => relay?.RoundTripTime ?? 0;

    public string? Lost { get; private set; }

    public bool IsAway => Lost == null && relay is not { ConnectionState: ConnectionState.Connected };

    void Connect()
    {
        string host = Ticket.Host.Length > 0 ? Ticket.Host : address.Host;
        var hello = new NetDataWriter();
        hello.Put(Ticket.Pass);
        hello.Put(Log.Count);
        hello.Put(signature);
        (isNew, welcomeAt) = (true, int.MaxValue);
        relay = net.Connect(host, Ticket.Port, hello);
    }

    async Task Reconnect()
    {
        relay = null;
        try { await Retry.Run(EnterAgain, attempts: int.MaxValue, pause, fault => fault is CloudException refusal && !IsFinal(refusal)); }
        catch (CloudException refusal) { Lost = refusal.Message; }
    }

    /// <summary>Whether the refusal is final: the match is over, or the player isn't in it.</summary>
    bool IsFinal(CloudException refusal) => refusal.Code is Refused.NotFound or Refused.Forbidden || server.SignedIn == null;

    async Task EnterAgain()
    {
        if (isOver) return;
        (Ticket, address) = (await server.Ask(match with { Has = Math.Max(Log.Count, 1) }), await server.Address());
        if (isOver) return;
        var broken = net;
        _ = Task.Run(broken.Stop);          // its thread could mistake the new connection for the old one and drop it
        net = Open();
        Connect();
    }

    public void Update(double seconds)
    {
        pace.Wait(seconds);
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
                Take(packet);
                break;
            case FromRelay.WhatWas:
                SendHistory(relay!, from: packet.GetInt());
                break;
            case FromRelay.WhoIsThere:
                number = packet.GetULong();
                pace.Hurry();
                break;
        }
    }

    void SendHistory(LiteNetPeer relay, int from)
    {
        byte[] all = [.. signature, .. Log.Between(from, Log.Count)];
        int most = relay.GetMaxSinglePacketSize(DeliveryMethod.ReliableOrdered) - 2;
        for (int at = 0; at < all.Length; at += most)
        {
            packet.Reset();
            packet.Put((byte)ToRelay.History);
            packet.Put(at + most < all.Length);
            packet.Put(all.AsSpan(at, Math.Min(most, all.Length - at)));
            relay.Send(packet, DeliveryMethod.ReliableOrdered);
        }
    }

    /// <summary>Starts over with the relay's ticks, because this client's were wrong. Its commands wait again until a tick contains them.</summary>
    void StartOver()
    {
        waiting.InsertRange(0, closed);
        sent += closed.Count;
        closed.Clear();
        (Log, read, Early) = (new(rules), 0, []);
    }

    void Take(NetPacketReader packet)
    {
        int from = packet.GetInt();
        Margin = packet.GetSByte();
        var early = new EarlyInput[packet.GetByte()];
        for (int i = 0; i < early.Length; i++)
        {
            int slot = packet.GetByte(), tick = packet.GetInt();
            ulong low = packet.GetULong(), high = packet.GetULong();
            early[i] = new(slot, tick, new(high, low));
        }
        var rest = packet.GetRemainingBytesSpan();
        var ticks = rest[..^RelayPackets.SignatureBytes];
        if (from > Log.Count) return;
        int known = Log.Between(from, Log.Count).Length;
        if (known >= ticks.Length) return;
        Log.Add(ticks[known..]);
        Early = early;
        rest[ticks.Length..].CopyTo(signature);
        while (inputs.TryPeek(out var first) && first.Tick <= Log.Count) inputs.Dequeue();
    }

    public bool Receive(TickInput tick)
    {
        if (read == Log.Count) return false;
        Log.Read(Log[read++], tick);
        if (Ticket.Slot < 0 || sent == 0) return true;
        if (tick.Slots[Ticket.Slot].Command is { } command) MarkClosed(ToRelay.Command, Log.CommandType(command));
        if (tick.Slots[Ticket.Slot].Record != null && read > 1) MarkClosed(ToRelay.Record, type: 0);  // the server sent the first one
        return true;
    }

    /// <summary>Notes that a tick contains a command. Finds it by type: others may overtake a raise, which the server checks first.</summary>
    void MarkClosed(ToRelay kind, int type)
    {
        for (int i = 0; i < sent; i++)
            if (waiting[i].Kind == kind && waiting[i].Type == type)
            {
                closed.Add(waiting[i]);
                waiting.RemoveAt(i);
                sent--;
                return;
            }
    }

    public void SendInput(int slot, int tick, UInt128 input)
    {
        inputs.Enqueue((tick, input));
        pace.Add(input);
    }

    public void SendCommand(int slot, int tick, IWire command) => waiting.Add((ToRelay.Command, command, (byte)Log.CommandType(command), tick));

    public void SendRecord(int slot, IWire record) => waiting.Add((ToRelay.Record, record, 0, 0));
    public bool IsSendingRecord => waiting.Exists(static one => one.Kind == ToRelay.Record);

    public void Flush()
    {
        if (relay is not { ConnectionState: ConnectionState.Connected }) return;
        if (pace.Take()) Tell(relay);
        if (welcomeAt == int.MaxValue) return;
        if (read < welcomeAt) return;      // first read which commands have arrived
        if (isNew) (isNew, sent) = (false, 0);
        for (; sent < Math.Min(waiting.Count, RelayPackets.MostSaid); sent++)
        {
            packet.Reset();
            packet.Put((byte)waiting[sent].Kind);
            packet.Put(waiting[sent].Type);
            packet.Put(waiting[sent].Tick);
            packet.Put(BitStream.Write(waiting[sent].Thing));
            relay.Send(packet, DeliveryMethod.ReliableOrdered);
        }
    }

    void Tell(LiteNetPeer relay)
    {
        if (welcomeAt == int.MaxValue) relay.Send(RelayPackets.Here(number), DeliveryMethod.Unreliable);
        else SendInputs(relay);
        net.TriggerUpdate();
    }

    void SendInputs(LiteNetPeer relay)
    {
        packet.Reset();
        packet.Put((byte)ToRelay.Inputs);
        packet.Put(Log.Count);
        int left = RelayPackets.MostInputs;
        foreach (var (tick, input) in inputs)
        {
            if (left-- == 0) break;
            packet.Put(tick);
            packet.Put((ulong)input);
            packet.Put((ulong)(input >> 64));
        }
        relay.Send(packet, DeliveryMethod.Unreliable);
    }

    public void Expect() => isExpected = true;

    public void Dispose()
    {
        isOver = true;
        if (!isExpected) relay?.Disconnect();
        net.Stop(sendDisconnectMessages: !isExpected);
    }
}
