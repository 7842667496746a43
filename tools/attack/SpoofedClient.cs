using System.Net;
using LiteNetLib;
using LiteNetLib.Utils;

namespace Velmora.Tools;

/// <summary>
/// A client that connects to a match with a forged sender address. It counts what the real owner of that address would
/// receive.
/// </summary>
sealed class SpoofedClient : IDisposable
{
    /// <summary>Sends a single packet, and drops everything that comes back.</summary>
    sealed class SinglePacketFilter(MatchTicket ticket) : PacketEncryption(ticket)
    {
        public int SentBytes, ReceivedBytes;

        public override void ProcessInboundPacket(ref IPEndPoint from, ref byte[] data, ref int length)
        {
            ReceivedBytes += length;
            length = 0;
        }

        public override void ProcessOutBoundPacket(ref IPEndPoint to, ref byte[] data, ref int offset, ref int length)
        {
            if (SentBytes > 0) length = 0;
            else base.ProcessOutBoundPacket(ref to, ref data, ref offset, ref length);
            SentBytes += length;
        }
    }

    readonly SinglePacketFilter filter;
    readonly LiteNetManager net;

    public SpoofedClient(string host, MatchTicket ticket)
    {
        filter = new(ticket);
        net = new(new EventBasedLiteNetListener(), filter);
        net.Start();
        net.Connect(host, ticket.Port, NetDataWriter.FromBytes(new byte[RelayPackets.HelloBytes], copy: false));
    }

    /// <summary>Number of bytes received for each byte sent.</summary>
    public int Ratio => filter.ReceivedBytes / Math.Max(filter.SentBytes, 1);

    public void Dispose() => net.Stop(sendDisconnectMessages: false);
}
