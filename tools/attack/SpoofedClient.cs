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
    sealed class Mask(MatchTicket ticket) : PacketEncryption(ticket)
    {
        public int Sent, Back;

        public override void ProcessInboundPacket(ref IPEndPoint from, ref byte[] data, ref int length)
        {
            Back += length;
            length = 0;
        }

        public override void ProcessOutBoundPacket(ref IPEndPoint to, ref byte[] data, ref int offset, ref int length)
        {
            if (Sent > 0) length = 0;
            else base.ProcessOutBoundPacket(ref to, ref data, ref offset, ref length);
            Sent += length;
        }
    }

    readonly Mask mask;
    readonly LiteNetManager net;

    public SpoofedClient(string host, MatchTicket ticket)
    {
        mask = new(ticket);
        net = new(new EventBasedLiteNetListener(), mask);
        net.Start();
        net.Connect(host, ticket.Port, NetDataWriter.FromBytes(new byte[RelayPackets.HelloBytes], copy: false));
    }

    /// <summary>Number of bytes received for each byte sent.</summary>
    public int Times => mask.Back / Math.Max(mask.Sent, 1);

    public void Dispose() => net.Stop(sendDisconnectMessages: false);
}
