/*
 * Runs each client's WebSocket as a connection that a ConnectionDelegate can serve. CreateHandler
 * sets up the queues, the connection table and the heartbeat timer once, and the delegate it
 * returns shares them among all requests. For each request that delegate accepts the socket, sets
 * Input and Output, which are null until then, enters the connection in the table and awaits the
 * handler. Afterwards it removes the connection and closes the socket.
 */
using System.Collections.Concurrent;
using System.IO.Pipelines;
using System.Net.WebSockets;
using Microsoft.AspNetCore.Builder;
using Microsoft.AspNetCore.Connections;
using Microsoft.AspNetCore.Connections.Features;
using Microsoft.AspNetCore.Http;
using Microsoft.AspNetCore.Http.Features;
using Microsoft.AspNetCore.WebSockets;
using Microsoft.Extensions.Logging.Abstractions;
using Microsoft.Extensions.Options;

namespace Velmora.Server;

/// <summary>
/// The connection between a client and the hub. It has no buffers, because buffers for each message and heartbeat were
/// half of the garbage that a busy server had to collect.
/// </summary>
sealed class PlayerConnectionContext : ConnectionContext, IDuplexPipe, IConnectionHeartbeatFeature
{
    static readonly TimeSpan heartbeatInterval = TimeSpan.FromSeconds(1), closeTimeout = TimeSpan.FromSeconds(5);

    readonly IHttpRequestLifetimeFeature requestLifetime;
    Action? heartbeatCallbacks;

    PlayerConnectionContext(HttpContext http)
    {
        requestLifetime = http.Features.GetRequiredFeature<IHttpRequestLifetimeFeature>();
        ConnectionId = http.Connection.Id;
        // Abort cancels this token too, because both go through the same request lifetime feature.
        ConnectionClosed = requestLifetime.RequestAborted;
        Transport = this;
        Features.Set<IConnectionHeartbeatFeature>(this);
    }

    public override string ConnectionId { get; set; }
    public override IFeatureCollection Features { get; } = new FeatureCollection();
    public override IDictionary<object, object?> Items { get; set; } = new ConnectionItems();
    public override IDuplexPipe Transport { get; set; }
    public PipeReader Input { get; private set; } = null!;
    public PipeWriter Output { get; private set; } = null!;

    /// <summary>Returns the handler for new connections.</summary>
    /// <param name="shutdownToken">Cancelled to end all connections.</param>
    public static RequestDelegate CreateHandler(CapacityLimiter pendingRequests, QuotaTracker quotas,
        ConnectionDelegate handler, CancellationToken shutdownToken)
    {
        var admissionQueue = new AdmissionQueue();
        var longRequestQueue = new AdmissionQueue(new(Limits.LongAnonymousRequests, TimeProvider.System));
        // Its next step does nothing: it is invoked only to equip the request for
        // IsWebSocketRequest and AcceptWebSocketAsync. The zero interval turns off its own
        // keep-alive frames.
        var sockets = new WebSocketMiddleware(static _ => Task.CompletedTask,
            Options.Create(new WebSocketOptions { KeepAliveInterval = TimeSpan.Zero }), NullLoggerFactory.Instance);
        var connections = new ConcurrentDictionary<PlayerConnectionContext, bool>();
        // One timer for all connections, because a timer for each took as much time as the heartbeats.
        var heartbeatTimer = new Timer(_ =>
        {
            // Callbacks run one after another on a pool thread, so a slow one delays the rest, and
            // an unhandled exception would end the process.
            foreach (var (connection, _) in connections) connection.heartbeatCallbacks?.Invoke();
        }, null, heartbeatInterval, heartbeatInterval);
        shutdownToken.Register(heartbeatTimer.Dispose);
        return async http =>
        {
            var connection = new PlayerConnectionContext(http);
            var client = ClientConnection.Create(connection, http);
            var upgrade = http.Features.GetRequiredFeature<IHttpUpgradeFeature>();
            // Must precede the middleware, which picks up the upgrade feature when invoked; set
            // later, the socket would bypass the wrapper.
            http.Features.Set<IHttpUpgradeFeature>(new ThrottledStream(upgrade, client, quotas));
            await sockets.Invoke(http);
            if (!http.WebSockets.IsWebSocketRequest)
            {
                http.Response.StatusCode = StatusCodes.Status400BadRequest;
                return;
            }
            using var socket = await http.WebSockets.AcceptWebSocketAsync();
            var stream = WebSocketStream.Create(socket, WebSocketMessageType.Text);
            // With zero-byte reads an idle connection waits for data without holding a read
            // buffer.
            var messages = PipeReader.Create(stream, new(useZeroByteReads: true));
            connection.Input = new RequestReader(messages, client, pendingRequests, admissionQueue, longRequestQueue,
                connection.ConnectionClosed);
            connection.Output = new MessageWriter(socket);
            try
            {
                // Disposed on leaving the try block, so a shutdown that begins later doesn't cut
                // off the closing handshake below.
                await using var registration = shutdownToken.Register(connection.Abort);
                connections[connection] = true;
                await handler(connection);
            }
            finally
            {
                // Needed even if the handler throws, or the timer would keep the connection alive
                // and go on calling it.
                connections.TryRemove(connection, out _);
                connection.Input.Complete();
            }
            // CloseAsync waits for the client's reply; after five seconds the token cancels it,
            // and the exception is swallowed below.
            using var timeout = new CancellationTokenSource(closeTimeout);
            try { await socket.CloseAsync(WebSocketCloseStatus.NormalClosure, null, timeout.Token); }
            catch (Exception exception)
                // The client has already disconnected.
                when (exception is WebSocketException or IOException or OperationCanceledException) { }
        };
    }

    public void OnHeartbeat(Action<object> action, object state) => heartbeatCallbacks += () => action(state);

    public override void Abort(ConnectionAbortedException exception) => requestLifetime.Abort();
}
