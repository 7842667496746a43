using System.Net;
using System.Net.Sockets;

namespace Velmora.Tools;

/// <summary>A way to a match on which each packet takes its time: somebody plays at its other end, on another continent.</summary>
sealed class LongRoad : IDisposable
{
    /// <summary>In one direction.</summary>
    public static readonly TimeSpan Way = TimeSpan.FromMilliseconds(75);

    readonly UdpClient here = new(new IPEndPoint(IPAddress.Loopback, 0)), there = new();
    IPEndPoint? player;

    public LongRoad(string host, int port)
    {
        there.Connect(host, port);
        _ = Carry(here, packet => there.Send(packet));
        _ = Carry(there, packet => here.Send(packet, player));
    }

    /// <summary>Where it begins.</summary>
    public int Port => ((IPEndPoint)here.Client.LocalEndPoint!).Port;

    async Task Carry(UdpClient from, Action<byte[]> on)
    {
        try
        {
            while (true)
            {
                var packet = await from.ReceiveAsync().ConfigureAwait(false);
                if (from == here) player = packet.RemoteEndPoint;
                _ = Arrive(packet.Buffer);
            }
        }
        catch (Exception end) when (end is SocketException or ObjectDisposedException) { }

        async Task Arrive(byte[] packet)
        {
            await Task.Delay(Way).ConfigureAwait(false);
            try { on(packet); }
            catch (Exception end) when (end is SocketException or ObjectDisposedException) { }
        }
    }

    public void Dispose()
    {
        here.Dispose();
        there.Dispose();
    }
}
