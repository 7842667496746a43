using System.Diagnostics;
using System.Net;
using LiteNetLib;
using LiteNetLib.Utils;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Tools;

/// <summary>A client with a seat in a match. It can send anything.</summary>
sealed class Intruder : IDisposable
{
    const int LongMessageBytes = 200_000;

    static readonly byte[] smallMessage = [(byte)ToRelay.Inputs, 0, 0, 0, 0];

    /// <summary>Drops the last fragment of each long message, so that the receiver waits for it.</summary>
    sealed class FragmentDropper(MatchTicket ticket) : PacketEncryption(ticket)
    {
        // parts of the packet header
        const int FragmentFlag = 0x80, NumberOffset = 6, CountOffset = 8, HeaderBytes = 10;

        public override void ProcessOutBoundPacket(ref IPEndPoint to, ref byte[] data, ref int offset, ref int length)
        {
            bool isLast = length > HeaderBytes && (data[offset] & FragmentFlag) != 0
                && BitConverter.ToUInt16(data, offset + NumberOffset) + 1 == BitConverter.ToUInt16(data,
                    offset + CountOffset);
            if (isLast) length = 0;
            else base.ProcessOutBoundPacket(ref to, ref data, ref offset, ref length);
        }
    }

    readonly LiteNetManager net;
    readonly LiteNetPeer relay;
    readonly Stopwatch sinceWelcome = new();
    int recordsSent;

    /// <param name="claimedTicks">number of ticks that the client claims to have</param>
    public Intruder(string host, MatchTicket ticket, int claimedTicks = 0)
    {
        var listener = new EventBasedLiteNetListener();
        listener.NetworkReceiveEvent += (from, packet, _) =>
        {
            var kind = (FromRelay)packet.GetByte();
            if (kind == FromRelay.AddressChallenge)
                from.Send(RelayPackets.BuildAddressProof(packet.GetULong()), DeliveryMethod.Unreliable);
            if (kind == FromRelay.Welcome) sinceWelcome.Start();
        };
        net = new(listener, new FragmentDropper(ticket)) { AutoRecycle = true, UnsyncedEvents = true };
        net.Start();
        var hello = new NetDataWriter();
        hello.Put(claimedTicks);
        hello.Put(new byte[RelayPackets.SignatureBytes]);
        relay = net.Connect(host, ticket.Port, hello);
    }

    public bool IsConnected => relay.ConnectionState == ConnectionState.Connected;
    public bool IsDisconnected => relay.ConnectionState == ConnectionState.Disconnected;

    /// <returns>number of bytes sent</returns>
    public int SendUnfinishedMessage()
    {
        if (!IsConnected || relay.GetPacketsCountInReliableQueue(ordered: false) > 1000) return 0;
        relay.Send(new byte[LongMessageBytes], DeliveryMethod.ReliableUnordered);
        return LongMessageBytes;
    }

    public int SendSmallMessages(int count)
    {
        for (int i = 0; i < count && IsConnected; i++) relay.Send(smallMessage, DeliveryMethod.Unreliable);
        return IsConnected ? count : 0;
    }

    /// <summary>Sends a player record if the match accepts one now: many at once, and then a few per second.</summary>
    public int SendPlayerRecords()
    {
        const int AtOnce = 90, PerSecond = 3;
        if (recordsSent >= AtOnce + PerSecond * sinceWelcome.Elapsed.TotalSeconds || !sinceWelcome.IsRunning) return 0;
        var choice = new PlayerChoice { HeroIndex = recordsSent % 2 };
        recordsSent++;
        SendMessage([(byte)ToRelay.Record, 0, 0, 0, 0, 0, .. BitStream.Write(choice)]);
        return 1;
    }

    public void SendMessage(byte[] message) => relay.Send(message, DeliveryMethod.ReliableOrdered);

    public void Dispose() => net.Stop();
}
