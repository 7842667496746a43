/*
 * Relays TCP bytes between a local port and the server, so that a test can interrupt them. The
 * constructor starts Answer, which hands each accepted socket to Pass, and Pass runs one Carry per
 * direction. Break sets the shared state that Pass and Carry look at.
 */
using System.Net;
using System.Net.Sockets;

namespace Velmora.Tools;

/// <summary>A player's line to the server, which can break: it falls silent, or hangs up and can't be had for a while.</summary>
sealed class BreakableLine : IDisposable
{
    readonly TcpListener door = new(IPAddress.Loopback, 0);
    readonly HashSet<Socket> open = [];
    readonly Uri server;
    TaskCompletionSource? broken;
    bool isSilent;

    public BreakableLine(Uri server)
    {
        this.server = server;
        door.Start();
        _ = Answer();
    }

    public Uri Address => new($"http://{door.LocalEndpoint}");

    public async Task Break(TimeSpan time, bool isSilent)
    {
        var broken = new TaskCompletionSource();
        (this.broken, this.isSilent) = (broken, isSilent);
        if (!isSilent) HangUp();
        await Task.Delay(time);
        // Cleared before the waiting carriers resume, because SetResult can run them at once and
        // their next bytes must pass freely.
        this.broken = null;
        broken.SetResult();
    }

    void HangUp()
    {
        lock (open)
            foreach (var end in open) end.Dispose();
    }

    async Task Answer()
    {
        try
        {
            while (true) _ = Pass(await door.AcceptSocketAsync());
        }
        catch (Exception fault) when (fault is SocketException or ObjectDisposedException) { }          // nobody plays any more
    }

    async Task Pass(Socket player)
    {
        using var end = new Socket(SocketType.Stream, ProtocolType.Tcp);
        Socket[] ends = [player, end];
        // Registered before connecting, so that HangUp also reaches a connection that is still
        // being made.
        lock (open) open.UnionWith(ends);
        try
        {
            if (broken != null && !isSilent) return;
            await end.ConnectAsync(server.Host, server.Port);
            // As soon as one direction ends, both sockets are disposed, which also ends the other
            // direction.
            await Task.WhenAny(Carry(player, end), Carry(end, player));
        }
        catch (SocketException) { }                 // the server is away
        finally
        {
            player.Dispose();
            lock (open) open.ExceptWith(ends);
        }
    }

    async Task Carry(Socket from, Socket to)
    {
        var bytes = new byte[16_384];
        try
        {
            while (await from.ReceiveAsync(bytes) is > 0 and var count)
            {
                // Bytes already received are held during a silent break and sent afterwards, so
                // none are lost or reordered.
                if (broken is { } until) await until.Task;
                await to.SendAsync(bytes.AsMemory(0, count));
            }
        }
        catch (Exception fault) when (fault is SocketException or ObjectDisposedException) { }
    }

    public void Dispose()
    {
        door.Dispose();
        HangUp();
    }
}
