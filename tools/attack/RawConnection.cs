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
    const char MessageEnd = '\u001e';

    readonly ClientWebSocket socket = new();
    string unreadText = "";

    /// <param name="hostName">a false name for the server, as if another server forwarded a player's sign-in</param>
    public static async Task<RawConnection> Open(Uri server, string? hostName = null, IPAddress? ipAddress = null)
    {
        var connection = new RawConnection();
        if (hostName != null) connection.socket.Options.SetRequestHeader("Host", hostName);
        if (ipAddress != null) connection.socket.Options.SetRequestHeader("X-Forwarded-For", ipAddress.ToString());
        var address = new UriBuilder(new Uri(server, "players")) { Scheme = "ws" }.Uri;
        await connection.socket.ConnectAsync(address, CancellationToken.None);
        await connection.SendText("""{"protocol":"json","version":1}""");
        await connection.ReadMessage();
        return connection;
    }

    public async Task<Response> Request<T>(T request)
    {
        var envelope = new Envelope(typeof(T).Name, Guid.NewGuid(), null, CloudJson.Write(request));
        var call = new { type = 1, target = "Call", arguments = (object[])[envelope] };
        await SendText(JsonSerializer.Serialize(call, CloudJson.Options));
        while (true)
        {
            var message = JsonDocument.Parse(await ReadMessage()).RootElement;
            if (message.TryGetProperty("target", out var target) && target.ValueEquals("Answer"))
                return CloudJson.Read<Response>(message.GetProperty("arguments")[1]);
        }
    }

    /// <summary>Sends part of a request, and never its end.</summary>
    public Task SendUnfinishedRequest(int bytes)
    {
        byte[] part = Encoding.UTF8.GetBytes(new string(' ', bytes));
        return socket.SendAsync(part, WebSocketMessageType.Text, endOfMessage: false, CancellationToken.None);
    }

    /// <summary>Reads until the server closes the connection.</summary>
    public async Task ReadUntilClosed(CancellationToken end)
    {
        while ((await socket.ReceiveAsync(new byte[100], end)).MessageType != WebSocketMessageType.Close) { }
    }

    Task SendText(string text)
    {
        byte[] bytes = Encoding.UTF8.GetBytes(text + MessageEnd);
        return socket.SendAsync(bytes, WebSocketMessageType.Text, true, CancellationToken.None);
    }

    async Task<string> ReadMessage()
    {
        var buffer = new byte[64 << 10];
        while (!unreadText.Contains(MessageEnd))
        {
            var received = await socket.ReceiveAsync(buffer, CancellationToken.None);
            unreadText += Encoding.UTF8.GetString(buffer, 0, received.Count);
        }
        string[] parts = unreadText.Split(MessageEnd, 2);
        unreadText = parts[1];
        return parts[0];
    }

    public void Dispose() => socket.Dispose();
}
