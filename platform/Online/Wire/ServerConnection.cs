using System.Collections.Concurrent;
using System.Net;
using System.Net.WebSockets;
using Microsoft.AspNetCore.Http.Connections.Client;
using Microsoft.AspNetCore.SignalR;
using Microsoft.AspNetCore.SignalR.Client;
using Microsoft.AspNetCore.SignalR.Protocol;
using Microsoft.Extensions.DependencyInjection;
using Microsoft.Extensions.Options;

namespace Velmora.Online;

/// <summary>A connection to one server, until it breaks.</summary>
sealed class ServerConnection : IAsyncDisposable
{
    /// <summary>
    /// A server sends something every second, so a connection that is silent for eight seconds counts as lost. After an
    /// outage, the operating system repeats lost packets at growing intervals, up to half a minute. A new connection,
    /// or a new attempt to connect, is faster than waiting for the old one.
    /// </summary>
    static readonly TimeSpan serverTimeout = TimeSpan.FromSeconds(8), connectTimeout = TimeSpan.FromSeconds(3);

    readonly HubConnection hub;
    readonly ConcurrentDictionary<Guid, TaskCompletionSource<Response>> pendingResponses = [];

    /// <param name="ipAddress">See <see cref="Connection.ForwardedFor"/>.</param>
    /// <param name="onMessage">Called for each message from the server, heartbeats included.</param>
    public ServerConnection(Uri server, IPAddress? ipAddress, Action<Notification> onNotification, Action onMessage)
    {
        Address = server;
        var builder = new HubConnectionBuilder().WithUrl(new Uri(server, "players"), o =>
        {
            o.SkipNegotiation = true;
            if (ipAddress != null) o.Headers["X-Forwarded-For"] = ipAddress.ToString();
            o.Transports = Microsoft.AspNetCore.Http.Connections.HttpTransportType.WebSockets;
            o.WebSocketFactory = ConnectWebSocket;
        });
        var jsonOptions = new JsonHubProtocolOptions();
        CloudJson.Configure(jsonOptions.PayloadSerializerOptions);
        var protocol = new JsonHubProtocol(Options.Create(jsonOptions));
        builder.Services.AddSingleton<IHubProtocol>(new HeartbeatProtocol(protocol, onMessage));
        hub = builder.Build();
        hub.ServerTimeout = serverTimeout;
        hub.On("Tell", onNotification);
        hub.On<Guid, Response>("Answer", (number, response) =>
        {
            if (pendingResponses.TryRemove(number, out var pendingResponse)) pendingResponse.TrySetResult(response);
        });
        hub.Closed += _ =>
        {
            foreach (var (_, pendingResponse) in pendingResponses)
                pendingResponse.TrySetException(new IOException("the connection has been lost"));
            Closed?.Invoke();
            return Task.CompletedTask;
        };
    }

    static async ValueTask<WebSocket> ConnectWebSocket(WebSocketConnectionContext context, CancellationToken end)
    {
        var socket = new ClientWebSocket();
        foreach (var (name, value) in context.Options.Headers) socket.Options.SetRequestHeader(name, value);
        using var invoker = new HttpMessageInvoker(new SocketsHttpHandler { ConnectTimeout = connectTimeout });
        try { await socket.ConnectAsync(context.Uri, invoker, end).ConfigureAwait(false); }
        catch
        {
            socket.Dispose();
            throw;
        }
        return socket;
    }

    /// <summary>The address by which this device reaches the server.</summary>
    public Uri Address { get; }

    public event Action? Closed;

    public bool IsOpen => hub.State == HubConnectionState.Connected;

    /// <summary>Connects to the server. Fails if the server doesn't respond in time.</summary>
    public async Task Open(CancellationToken end)
    {
        using var timeout = CancellationTokenSource.CreateLinkedTokenSource(end);
        timeout.CancelAfter(serverTimeout);
        await hub.StartAsync(timeout.Token).ConfigureAwait(false);
    }

    public async Task<Response> Request(Envelope envelope, CancellationToken end)
    {
        var pendingResponse = pendingResponses.GetOrAdd(envelope.Number,
            _ => new(TaskCreationOptions.RunContinuationsAsynchronously));
        await hub.SendAsync("Call", envelope, end).ConfigureAwait(false);
        return await pendingResponse.Task.WaitAsync(end).ConfigureAwait(false);
    }

    public Task Close() => hub.StopAsync();

    public ValueTask DisposeAsync() => hub.DisposeAsync();
}
