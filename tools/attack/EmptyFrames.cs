using System.Net;
using System.Net.Sockets;
using System.Text;

namespace Velmora.Tools;

/// <summary>Sends empty WebSocket messages, and pings that need a response, as fast as the network allows.</summary>
static class EmptyFrames
{
    const int Count = 10_000;

    /// <summary>
    /// A ping and an empty text message, many times in a row. Each of them is a header of two bytes and a mask of four
    /// bytes, without any content.
    /// </summary>
    static readonly byte[] frames =
        [.. Enumerable.Repeat<byte[]>([0x89, 0x80, 0, 0, 0, 0, 0x81, 0x80, 0, 0, 0, 0], Count / 2)
            .SelectMany(static pair => pair)];

    /// <returns>number of frames sent</returns>
    public static async Task<long> Send(Uri server, IPAddress ipAddress, CancellationToken end)
    {
        using var client = new TcpClient();
        await client.ConnectAsync(server.Host, server.Port, end);
        var stream = client.GetStream();
        string request = $"""
            GET /players HTTP/1.1
            Host: {server.Authority}
            Connection: Upgrade
            Upgrade: websocket
            Sec-WebSocket-Version: 13
            Sec-WebSocket-Key: {Convert.ToBase64String(new byte[16])}
            X-Forwarded-For: {ipAddress}


            """.ReplaceLineEndings("\r\n");
        await stream.WriteAsync(Encoding.ASCII.GetBytes(request), end);
        var reading = stream.CopyToAsync(Stream.Null, CancellationToken.None);
        long sentFrames = 0;
        try
        {
            while (!end.IsCancellationRequested && !reading.IsCompleted)
            {
                await stream.WriteAsync(frames, end);
                sentFrames += Count;
            }
        }
        catch (Exception exception) when (exception is IOException or OperationCanceledException) { }
        return sentFrames;
    }
}
