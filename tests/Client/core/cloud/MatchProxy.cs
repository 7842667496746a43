using System.Net;
using System.Net.Sockets;

namespace Velmora.Client.Tests.Core;

/// <summary>
/// Forwards packets between a client and the relay of its match. A test can interrupt this traffic while the connection
/// to the lobby works.
/// </summary>
sealed class MatchProxy : IDisposable
{
    readonly UdpClient near = new(new IPEndPoint(IPAddress.Loopback, 0));
    readonly UdpClient far = new(new IPEndPoint(IPAddress.Loopback, 0));
    IPEndPoint? player, relay;

    public bool IsSilent { get; set; }

    /// <summary>Raised for each packet in either direction, on any thread.</summary>
    public event Action<byte[]>? PacketPassed;

    /// <summary>Sends a packet to the relay, as if it came from the player's IP address.</summary>
    public void Forge(byte[] packet) => far.Send(packet, relay);

    public MatchProxy()
    {
        _ = Carry(near, from => player = from, far, () => relay);
        _ = Carry(far, static _ => { }, near, () => player);
    }

    /// <summary>
    /// Changes the ticket of a match, so that the client connects to this proxy instead of the relay.
    /// </summary>
    public Response Lead(Response response)
    {
        if (response.Code != 0) return response;
        var ticket = CloudJson.Read<MatchTicket>(response.Result);
        relay = new(IPAddress.Loopback, ticket.Port);
        int ownPort = ((IPEndPoint)near.Client.LocalEndPoint!).Port;
        return response with { Result = CloudJson.Write(ticket with { Port = ownPort }) };
    }

    async Task Carry(UdpClient from, Action<IPEndPoint> note, UdpClient on, Func<IPEndPoint?> to)
    {
        try
        {
            while (true)
            {
                var packet = await from.ReceiveAsync();
                note(packet.RemoteEndPoint);
                PacketPassed?.Invoke(packet.Buffer);
                if (!IsSilent) await on.SendAsync(packet.Buffer, to());
            }
        }
        // The test is over.
        catch (Exception exception) when (exception is SocketException or ObjectDisposedException) { }
    }

    public void Dispose()
    {
        near.Dispose();
        far.Dispose();
    }
}
