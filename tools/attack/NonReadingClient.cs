using System.Net;
using System.Net.Sockets;
using System.Net.WebSockets;
using System.Text;
using System.Text.Json;

namespace Velmora.Tools;

/// <summary>A client that only reads a response when <see cref="ReadResponse"/> is called.</summary>
sealed class NonReadingClient : IDisposable
{
    const char MessageEnd = '\u001e';

    readonly ClientWebSocket socket = new();
    readonly byte[] buffer = new byte[256 << 10];
    readonly string account;

    NonReadingClient(string account) => this.account = account;

    public bool IsClosed { get; private set; }

    public static async Task<NonReadingClient> Enter(Uri server, IPAddress ipAddress, SignedIn signIn,
        CancellationToken end)
    {
        var client = new NonReadingClient(signIn.User.Id);
        client.socket.Options.SetRequestHeader("X-Forwarded-For", ipAddress.ToString());
        using var invoker = new HttpMessageInvoker(new SocketsHttpHandler
        {
            ConnectCallback = async (context, cancellation) =>
            {
                var tcp = new Socket(SocketType.Stream, ProtocolType.Tcp) { ReceiveBufferSize = 4096, NoDelay = true };
                await tcp.ConnectAsync(context.DnsEndPoint, cancellation);
                return new NetworkStream(tcp, ownsSocket: true);
            }
        }, disposeHandler: false);
        var address = new UriBuilder(new Uri(server, "players")) { Scheme = "ws" }.Uri;
        await client.socket.ConnectAsync(address, invoker, end);
        await client.SendText("""{"protocol":"json","version":1}""", end);
        await client.SendRequest(new ResumeSession(signIn.Session), end);
        return client;
    }

    /// <returns>false if the connection is closed</returns>
    public async Task<bool> SendRequest<T>(T request, CancellationToken end)
    {
        var envelope = new Envelope(typeof(T).Name, Guid.NewGuid(), account, CloudJson.Write(request));
        using var cancellation = CancellationTokenSource.CreateLinkedTokenSource(end);
        try
        {
            if (!IsClosed)
            {
                var call = new { type = 1, target = "Call", arguments = (object[])[envelope] };
                await SendText(JsonSerializer.Serialize(call, CloudJson.Options), cancellation.Token);
            }
        }
        catch (Exception exception) when (exception is WebSocketException or IOException) { IsClosed = true; }
        return !IsClosed;
    }

    /// <returns>number of bytes received; 0 if the connection is closed or the call was cancelled</returns>
    public async Task<int> ReadResponse(CancellationToken end)
    {
        try { return (await socket.ReceiveAsync(buffer, end)).Count; }
        catch (Exception exception)
            when (exception is WebSocketException or IOException or OperationCanceledException) { return 0; }
    }

    Task SendText(string text, CancellationToken end) =>
        socket.SendAsync(Encoding.UTF8.GetBytes(text + MessageEnd), WebSocketMessageType.Text, true, end);

    public void Dispose() => socket.Dispose();
}
