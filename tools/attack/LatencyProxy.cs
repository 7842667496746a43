using System.Net;
using System.Net.Sockets;

namespace Velmora.Tools;

/// <summary>A UDP proxy to a match that delays each packet, as if the player were on another continent.</summary>
sealed class LatencyProxy : IDisposable
{
    /// <summary>Delay in one direction.</summary>
    public static readonly TimeSpan Delay = TimeSpan.FromMilliseconds(75);

    readonly UdpClient clientSide = new(new IPEndPoint(IPAddress.Loopback, 0));
    readonly UdpClient serverSide = new();
    IPEndPoint? clientAddress;

    public LatencyProxy(string host, int port)
    {
        serverSide.Connect(host, port);
        _ = Forward(clientSide, packet => serverSide.Send(packet));
        _ = Forward(serverSide, packet => clientSide.Send(packet, clientAddress));
    }

    /// <summary>The port to which the client connects.</summary>
    public int Port => ((IPEndPoint)clientSide.Client.LocalEndPoint!).Port;

    async Task Forward(UdpClient from, Action<byte[]> send)
    {
        try
        {
            while (true)
            {
                var packet = await from.ReceiveAsync().ConfigureAwait(false);
                if (from == clientSide) clientAddress = packet.RemoteEndPoint;
                _ = Deliver(packet.Buffer);
            }
        }
        catch (Exception exception) when (exception is SocketException or ObjectDisposedException) { }

        async Task Deliver(byte[] packet)
        {
            await Task.Delay(Delay).ConfigureAwait(false);
            try { send(packet); }
            catch (Exception exception) when (exception is SocketException or ObjectDisposedException) { }
        }
    }

    public void Dispose()
    {
        clientSide.Dispose();
        serverSide.Dispose();
    }
}
