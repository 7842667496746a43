using System.Net;
using System.Net.WebSockets;
using System.Text;
using System.Text.Json;

namespace Velmora.Tools;

/// <summary>
/// A connection to a server without the checks of the real client. It can send anything, and use any host name for the
/// server.
/// </summary>
sealed class RawConnection : IDisposable
{
    const char End = '\u001e';

    readonly ClientWebSocket socket = new();
    string received = "";

    /// <param name="called">a false name for the server, as if another server forwarded a player's sign-in</param>
    public static async Task<RawConnection> Open(Uri server, string? called = null, IPAddress? ipAddress = null)
    {
        var connection = new RawConnection();
        if (called != null) connection.socket.Options.SetRequestHeader("Host", called);
        if (ipAddress != null) connection.socket.Options.SetRequestHeader("X-Forwarded-For", ipAddress.ToString());
        await connection.socket.ConnectAsync(new UriBuilder(new Uri(server, "players")) { Scheme = "ws" }.Uri,
            CancellationToken.None);
        await connection.Send("""{"protocol":"json","version":1}""");
        await connection.Next();
        return connection;
    }

    public async Task<Response> Request<T>(T request)
    {
        var envelope = new Envelope(typeof(T).Name, Guid.NewGuid(), null, CloudJson.Write(request));
        await Send(JsonSerializer.Serialize(new { type = 1, target = "Call", arguments = (object[])[envelope] },
            CloudJson.Options));
        while (true)
        {
            var said = JsonDocument.Parse(await Next()).RootElement;
            if (said.TryGetProperty("target", out var target) && target.ValueEquals("Answer"))
                return CloudJson.Read<Response>(said.GetProperty("arguments")[1]);
        }
    }

    /// <summary>Sends part of a request, and never its end.</summary>
    public Task Begin(int bytes) =>
        socket.SendAsync(Encoding.UTF8.GetBytes(new string(' ', bytes)), WebSocketMessageType.Text, endOfMessage: false,
            CancellationToken.None);

    /// <summary>Reads until the server closes the connection.</summary>
    public async Task ReadUntilClosed(CancellationToken end)
    {
        while ((await socket.ReceiveAsync(new byte[100], end)).MessageType != WebSocketMessageType.Close) { }
    }

    Task Send(string text) => socket.SendAsync(Encoding.UTF8.GetBytes(text + End), WebSocketMessageType.Text, true,
        CancellationToken.None);

    async Task<string> Next()
    {
        var buffer = new byte[64 << 10];
        while (!received.Contains(End)) received += Encoding.UTF8.GetString(buffer, 0,
            (await socket.ReceiveAsync(buffer, CancellationToken.None)).Count);
        string[] parts = received.Split(End, 2);
        received = parts[1];
        return parts[0];
    }

    public void Dispose() => socket.Dispose();
}
