using System.Net;
using LiteNetLib.Layers;

namespace Velmora.Online;

/// <summary>
/// Encrypts all packets between a client and the relay of its match. Each connection needs a new object with a new
/// ticket.
/// </summary>
public class PacketEncryption(MatchTicket ticket) : PacketLayerBase(PacketCipher.ExtraBytes)
{
    readonly PacketCipher cipher = new(ticket.PacketKey, isRelay: false);
    // the relay has responded, so it knows the client, and packets don't need the pass
    volatile bool hasRelayResponded;
    volatile IPEndPoint? relay;

    public override void ProcessInboundPacket(ref IPEndPoint from, ref byte[] data, ref int length)
    {
        if (cipher.TryDecrypt(data, ref length))
        {
            hasRelayResponded = true;
            // A server with several addresses may respond from a different address than the client has used.
            from = relay ?? from;
        }
        else length = 0;                    // the network library drops empty packets
    }

    public override void ProcessOutBoundPacket(ref IPEndPoint to, ref byte[] data, ref int offset, ref int length)
    {
        relay ??= new(to.Address, to.Port);
        cipher.Encrypt(ref data, offset, ref length, hasRelayResponded ? default : ticket.Pass);
    }
}
