using System.Net;
using System.Net.Sockets;
using System.Text;

namespace Velmora.Tools;

/// <summary>A line over which nothing is said, as often as the network carries it: signs of life that want an answer, and messages without a letter.</summary>
static class EmptyFrames
{
    const int Many = 10_000;

    /// <summary>The last four bytes of each would hide its text, if it had one.</summary>
    static readonly byte[] frames = [.. Enumerable.Repeat<byte[]>([0x89, 0x80, 0, 0, 0, 0, 0x81, 0x80, 0, 0, 0, 0], Many / 2).SelectMany(static both => both)];

    /// <returns>how many</returns>
    public static async Task<long> Send(Uri server, IPAddress from, CancellationToken end)
    {
        using var line = new TcpClient();
        await line.ConnectAsync(server.Host, server.Port, end);
        var stream = line.GetStream();
        await stream.WriteAsync(Encoding.ASCII.GetBytes($"""
            GET /players HTTP/1.1
            Host: {server.Authority}
            Connection: Upgrade
            Upgrade: websocket
            Sec-WebSocket-Version: 13
            Sec-WebSocket-Key: {Convert.ToBase64String(new byte[16])}
            X-Forwarded-For: {from}


            """.ReplaceLineEndings("\r\n")), end);
        var hearing = stream.CopyToAsync(Stream.Null, CancellationToken.None);
        long sent = 0;
        try { for (; !end.IsCancellationRequested && !hearing.IsCompleted; sent += Many) await stream.WriteAsync(frames, end); }
        catch (Exception fault) when (fault is IOException or OperationCanceledException) { }
        return sent;
    }
}
