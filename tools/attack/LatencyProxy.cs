using System.Net;
using System.Net.Sockets;

namespace Velmora.Tools;

/// <summary>A UDP proxy to a match that delays each packet, as if the player were on another continent.</summary>
sealed class LatencyProxy : IDisposable
{
    /// <summary>Delay in one direction.</summary>
    public static readonly TimeSpan Delay = TimeSpan.FromMilliseconds(75);

    readonly UdpClient here = new(new IPEndPoint(IPAddress.Loopback, 0)), there = new();
    IPEndPoint? player;

    public LatencyProxy(string host, int port)
    {
        there.Connect(host, port);
        _ = Forward(here, packet => there.Send(packet));
        _ = Forward(there, packet => here.Send(packet, player));
    }

    /// <summary>The port to which the client connects.</summary>
    public int Port => ((IPEndPoint)here.Client.LocalEndPoint!).Port;

    async Task Forward(UdpClient from, Action<byte[]> on)
    {
        try
        {
            while (true)
            {
                var packet = await from.ReceiveAsync().ConfigureAwait(false);
                if (from == here) player = packet.RemoteEndPoint;
                _ = Deliver(packet.Buffer);
            }
        }
        catch (Exception exception) when (exception is SocketException or ObjectDisposedException) { }

        async Task Deliver(byte[] packet)
        {
            await Task.Delay(Delay).ConfigureAwait(false);
            try { on(packet); }
            catch (Exception exception) when (exception is SocketException or ObjectDisposedException) { }
        }
    }

    public void Dispose()
    {
        here.Dispose();
        there.Dispose();
    }
}
