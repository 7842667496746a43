using System.Net;
using System.Net.Sockets;

namespace Velmora.Client.Tests.Core;

/// <summary>
/// Forwards packets between a client and the relay of its match. A test can interrupt this traffic while the connection
/// to the lobby works.
/// </summary>
sealed class MatchProxy : IDisposable
{
    readonly UdpClient clientSocket = new(new IPEndPoint(IPAddress.Loopback, 0));
    readonly UdpClient relaySocket = new(new IPEndPoint(IPAddress.Loopback, 0));
    IPEndPoint? clientAddress, relayAddress;

    /// <summary>Whether packets are dropped in both directions.</summary>
    public bool DropsPackets { get; set; }

    /// <summary>Raised for each packet in either direction, even if it is dropped. Runs on any thread.</summary>
    public event Action<byte[]>? PacketReceived;

    /// <summary>Sends a packet to the relay, as if it came from the player's IP address.</summary>
    public void SendToRelay(byte[] packet) => relaySocket.Send(packet, relayAddress);

    public MatchProxy()
    {
        _ = Forward(clientSocket, address => clientAddress = address, relaySocket, () => relayAddress);
        _ = Forward(relaySocket, static _ => { }, clientSocket, () => clientAddress);
    }

    /// <summary>
    /// Changes the ticket of a match, so that the client connects to this proxy instead of the relay.
    /// </summary>
    public Response Redirect(Response response)
    {
        if (response.Code != 0) return response;
        var ticket = CloudJson.Read<MatchTicket>(response.Result);
        relayAddress = new(IPAddress.Loopback, ticket.Port);
        int proxyPort = ((IPEndPoint)clientSocket.Client.LocalEndPoint!).Port;
        return response with { Result = CloudJson.Write(ticket with { Port = proxyPort }) };
    }

    async Task Forward(UdpClient source, Action<IPEndPoint> onSender, UdpClient target, Func<IPEndPoint?> getAddress)
    {
        try
        {
            while (true)
            {
                var packet = await source.ReceiveAsync();
                onSender(packet.RemoteEndPoint);
                PacketReceived?.Invoke(packet.Buffer);
                if (!DropsPackets) await target.SendAsync(packet.Buffer, getAddress());
            }
        }
        // The test is over.
        catch (Exception exception) when (exception is SocketException or ObjectDisposedException) { }
    }

    public void Dispose()
    {
        clientSocket.Dispose();
        relaySocket.Dispose();
    }
}
