using System.Net;
using System.Net.Sockets;
using System.Net.WebSockets;
using System.Text;
using System.Text.Json;

namespace Velmora.Tools;

/// <summary>A client that sends requests, and only reads the responses when it is told to.</summary>
sealed class NonReadingClient : IDisposable
{
    const char End = '\u001e';

    readonly ClientWebSocket socket = new();
    readonly byte[] buffer = new byte[256 << 10];
    readonly string account;

    NonReadingClient(string account) => this.account = account;

    public bool IsCutOff { get; private set; }

    public static async Task<NonReadingClient> Enter(Uri server, IPAddress ipAddress, SignedIn signed,
        CancellationToken end)
    {
        var visitor = new NonReadingClient(signed.User.Id);
        visitor.socket.Options.SetRequestHeader("X-Forwarded-For", ipAddress.ToString());
        using var small = new HttpMessageInvoker(new SocketsHttpHandler
        {
            ConnectCallback = async (to, stop) =>
            {
                var line = new Socket(SocketType.Stream, ProtocolType.Tcp) { ReceiveBufferSize = 4096, NoDelay = true };
                await line.ConnectAsync(to.DnsEndPoint, stop);
                return new NetworkStream(line, ownsSocket: true);
            }
        }, disposeHandler: false);
        await visitor.socket.ConnectAsync(new UriBuilder(new Uri(server, "players")) { Scheme = "ws" }.Uri, small, end);
        await visitor.Send("""{"protocol":"json","version":1}""", end);
        await visitor.SendRequest(new ResumeSession(signed.Session), end);
        return visitor;
    }

    /// <returns>false if the connection is closed</returns>
    public async Task<bool> SendRequest<T>(T request, CancellationToken end)
    {
        var envelope = new Envelope(typeof(T).Name, Guid.NewGuid(), account, CloudJson.Write(request));
        using var cancellation = CancellationTokenSource.CreateLinkedTokenSource(end);
        try
        {
            if (!IsCutOff)
                await Send(JsonSerializer.Serialize(new { type = 1, target = "Call", arguments = (object[])[envelope] },
                    CloudJson.Options), cancellation.Token);
        }
        catch (Exception exception) when (exception is WebSocketException or IOException) { IsCutOff = true; }
        return !IsCutOff;
    }

    /// <returns>number of bytes received; 0 after the end</returns>
    public async Task<int> ReadResponse(CancellationToken end)
    {
        try { return (await socket.ReceiveAsync(buffer, end)).Count; }
        catch (Exception exception)
            when (exception is WebSocketException or IOException or OperationCanceledException) { return 0; }
    }

    Task Send(string text, CancellationToken end) =>
        socket.SendAsync(Encoding.UTF8.GetBytes(text + End), WebSocketMessageType.Text, true, end);

    public void Dispose() => socket.Dispose();
}
