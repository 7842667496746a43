/*
 * Stands between a player and the server as a TCP relay whose outages are controlled by Break.
 * Each accepted connection gets its own socket to the server and two Forward loops, one per
 * direction. The set of sockets is shared by all connections and guarded by its own lock, so that
 * CloseAll can end them together.
 */
using System.Net;
using System.Net.Sockets;

namespace Velmora.Tools;

/// <summary>
/// A proxy between a player and the server that can break the connection. For a while, it either forwards nothing, or
/// closes all connections and rejects new ones.
/// </summary>
sealed class BreakableProxy : IDisposable
{
    /// <summary>
    /// Port 0 lets the system pick a free port. Address shows the real one because the constructor
    /// has already started the listener.
    /// </summary>
    readonly TcpListener listener = new(IPAddress.Loopback, 0);
    readonly HashSet<Socket> sockets = [];
    readonly Uri server;
    TaskCompletionSource? outage;
    bool isSilent;

    public BreakableProxy(Uri server)
    {
        this.server = server;
        listener.Start();
        _ = AcceptConnections();
    }

    public Uri Address => new($"http://{listener.LocalEndpoint}");

    public async Task Break(TimeSpan time, bool isSilent)
    {
        var newOutage = new TaskCompletionSource();
        this.outage = newOutage;
        this.isSilent = isSilent;
        if (!isSilent) CloseAll();
        await Task.Delay(time);
        this.outage = null;
        newOutage.SetResult();
    }

    void CloseAll()
    {
        lock (sockets)
            foreach (var socket in sockets) socket.Dispose();
    }

    async Task AcceptConnections()
    {
        // Disposing the listener makes the pending accept throw, which is how this endless loop
        // ends.
        try
        {
            while (true) _ = ForwardConnection(await listener.AcceptSocketAsync());
        }
        // The proxy has been disposed.
        catch (Exception exception) when (exception is SocketException or ObjectDisposedException) { }
    }

    async Task ForwardConnection(Socket player)
    {
        using var serverSocket = new Socket(SocketType.Stream, ProtocolType.Tcp);
        Socket[] pair = [player, serverSocket];
        lock (sockets) sockets.UnionWith(pair);
        try
        {
            // In an outage that isn't silent, the new connection is accepted and then closed at
            // once by the finally block. In a silent one it is set up, but Forward holds its
            // bytes.
            if (outage != null && !isSilent) return;
            await serverSocket.ConnectAsync(server.Host, server.Port);
            await Task.WhenAny(Forward(player, serverSocket), Forward(serverSocket, player));
        }
        catch (SocketException) { }                 // the server is down
        finally
        {
            player.Dispose();
            lock (sockets) sockets.ExceptWith(pair);
        }
    }

    async Task Forward(Socket source, Socket target)
    {
        var bytes = new byte[16_384];
        try
        {
            // Receiving 0 bytes means that the sender has closed its side, so forwarding ends.
            while (await source.ReceiveAsync(bytes) is > 0 and var count)
            {
                if (outage is { } repair) await repair.Task;
                await target.SendAsync(bytes.AsMemory(0, count));
            }
        }
        catch (Exception exception) when (exception is SocketException or ObjectDisposedException) { }
    }

    public void Dispose()
    {
        listener.Dispose();
        CloseAll();
    }
}
