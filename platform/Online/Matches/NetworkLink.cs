using LiteNetLib;
using LiteNetLib.Utils;
using Velmora.Engine;

namespace Velmora.Online;

/// <summary>
/// A client's way to the relay of its match. When the connection breaks, it asks for another ticket: perhaps another machine
/// goes on with the match, and perhaps that one has to learn first what happened so far.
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
    readonly List<(ToRelay Kind, IWire Thing, byte Type, int Tick)> waiting = [];   // commands and records, until they stand in a closed tick
    readonly List<(ToRelay, IWire, byte, int)> closed = [];       // those that do
    byte[] signature = new byte[RelayPackets.SignatureBytes];
    LiteNetPeer? relay;
    int read, sent, welcomeAt = int.MaxValue;
    ulong number;
    InputPace pace;
    bool isOver, isExpected, isNew;      // isNew: what was sent on an earlier connection may be lost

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
            Arrive(reader);
        };
        listener.PeerDisconnectedEvent += (peer, why) =>
        {
            if (peer == relay) _ = ComeBack();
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

    /// <summary>The seat.</summary>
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

    async Task ComeBack()
    {
        relay = null;
        try { await Retry.Run(EnterAgain, attempts: int.MaxValue, pause, fault => fault is CloudException refusal && !IsLastWord(refusal)); }
        catch (CloudException refusal) { Lost = refusal.Message; }
    }

    /// <summary>The match is over, or not his.</summary>
    bool IsLastWord(CloudException refusal) => refusal.Code is Refused.NotFound or Refused.Forbidden || server.SignedIn == null;

    async Task EnterAgain()
    {
        if (isOver) return;
        (Ticket, address) = (await server.Ask(match with { Has = Math.Max(Log.Count, 1) }), await server.Address());
        if (isOver) return;
        var broken = net;
        _ = Task.Run(broken.Stop);          // its thread may take a new connection to the same place for the old one, and drop it
        net = Open();
        Connect();
    }

    public void Update(double seconds)
    {
        pace.Wait(seconds);
        net.PollEvents();
    }

    void Arrive(NetPacketReader packet)
    {
        switch ((FromRelay)packet.GetByte())
        {
            case FromRelay.Welcome:
                if (packet.GetInt() < Log.Count) StartAgain();
                welcomeAt = packet.GetInt();
                break;
            case FromRelay.Ticks when welcomeAt != int.MaxValue:
                Take(packet);
                break;
            case FromRelay.WhatWas:
                TellHistory(relay!, from: packet.GetInt());
                break;
            case FromRelay.WhoIsThere:
                number = packet.GetULong();
                pace.Hurry();
                break;
        }
    }

    void TellHistory(LiteNetPeer relay, int from)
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

    /// <summary>The match goes on from what others knew of it. Whatever he has said waits again until he sees it in a tick.</summary>
    void StartAgain()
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
        if (tick.Slots[Ticket.Slot].Command is { } command) Arrived(ToRelay.Command, Log.CommandType(command));
        if (tick.Slots[Ticket.Slot].Record != null && read > 1) Arrived(ToRelay.Record, type: 0);          // in the first tick the server says who he is
        return true;
    }

    /// <summary>A raise that is looked up may be passed by others.</summary>
    void Arrived(ToRelay kind, int type)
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

    public void Flush()
    {
        if (relay is not { ConnectionState: ConnectionState.Connected }) return;
        if (pace.Take()) Tell(relay);
        if (welcomeAt == int.MaxValue) return;
        if (read < welcomeAt) return;      // first see what of his has arrived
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
        else TellInputs(relay);
        net.TriggerUpdate();
    }

    void TellInputs(LiteNetPeer relay)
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
