using System.Net;
using LiteNetLib;
using LiteNetLib.Layers;
using LiteNetLib.Utils;

namespace Velmora.Tools;

/// <summary>Somebody who knocks at a match with another's address on his packet. What comes back is what that one would get.</summary>
sealed class Masked : IDisposable
{
    /// <summary>One packet leaves, and nothing arrives.</summary>
    sealed class Mask() : PacketLayerBase(0)
    {
        public int Sent, Back;

        public override void ProcessInboundPacket(ref IPEndPoint from, ref byte[] data, ref int length) => (Back, length) = (Back + length, 0);

        public override void ProcessOutBoundPacket(ref IPEndPoint to, ref byte[] data, ref int offset, ref int length)
        {
            if (Sent > 0) length = 0;
            Sent += length;
        }
    }

    readonly Mask mask = new();
    readonly LiteNetManager net;

    public Masked(string host, MatchTicket ticket)
    {
        net = new(new EventBasedLiteNetListener(), mask);
        net.Start();
        net.Connect(host, ticket.Port, NetDataWriter.FromBytes([.. ticket.Pass, .. new byte[4 + RelayPackets.SignatureBytes]], copy: false));
    }

    /// <summary>How many times as much has come back as he has sent.</summary>
    public int Times => mask.Back / Math.Max(mask.Sent, 1);

    public void Dispose() => net.Stop(sendDisconnectMessages: false);
}
