using System.Collections.Concurrent;
using System.Net;
using System.Text.Json;

namespace Velmora.Online;

/// <summary>
/// A client's connection to the server. It repeats lost requests under the same number, so that the server carries out
/// each change only once. It sends few requests of one kind at a time, so that a long series doesn't delay other
/// requests. If the connection breaks, it reconnects with the same session, if necessary to the next server of the
/// cluster.
/// </summary>
public sealed class Connection(Task<Uri[]> servers) : IAsyncDisposable
{
    const int MaxRequestsPerKind = 6;

    static readonly TimeSpan waitInterval = TimeSpan.FromSeconds(1);

    static readonly TimeSpan retryDelay = TimeSpan.FromMilliseconds(100);

    readonly ConcurrentDictionary<string, Action<JsonElement>> listeners = [];
    readonly ConcurrentDictionary<string, SemaphoreSlim> requestSlots = [];

    /// <summary>The player's changes that the server couldn't store yet, and since when.</summary>
    readonly ConcurrentDictionary<PendingRequest, TimeSpan> unsavedChanges = [];
    readonly SemaphoreSlim openLock = new(1);
    readonly CancellationTokenSource closeSource = new();
    ServerConnection? serverConnection, lastRefusingServer;
    TimeSpan lastResponse, lastHeartbeat, lastSwitch;
    TimeSpan lastActivity;              // the last response, or the first request after a time without any
    int pendingCount;

    /// <summary>Index of the current server. It starts at random, so that clients spread over all servers.</summary>
    int serverIndex = Random.Shared.Next(1 << 20);

    public Connection(params Uri[] servers) : this(Task.FromResult(servers)) { }

    /// <summary>
    /// How long a request may go without a response before it fails. A change that may have reached the server doesn't
    /// fail: it is repeated until its outcome is known or the player signs out.
    /// </summary>
    public TimeSpan RequestTimeout { get; init; } = TimeSpan.FromSeconds(8);

    /// <summary>How long a request may go without a response before the client considers another server.</summary>
    public TimeSpan FailoverTimeout { get; init; } = TimeSpan.FromSeconds(2);

    /// <summary>
    /// How long a server has to respond to a probe, or to a new connection, before the client tries the next one.
    /// </summary>
    public TimeSpan ProbeTimeout { get; init; } = TimeSpan.FromSeconds(1);

    /// <summary>Intercepts requests, so that tests can lose them, send them twice or drop the responses.</summary>
    public Func<Envelope, Func<Task<Response>>, Task<Response>> Interceptor { get; init; } = (_, send) => send();

    /// <summary>
    /// The IP address that the client claims. A server accepts it only from its own machine, for load tests with many
    /// players.
    /// </summary>
    public IPAddress? ForwardedFor { get; init; }

    /// <summary>Identifies this connection, also among those of the same player.</summary>
    public Guid Id { get; } = Guid.NewGuid();

    /// <summary>How long requests have been waiting without any response; zero if none is waiting.</summary>
    public TimeSpan TimeWithoutResponse =>
        Volatile.Read(ref pendingCount) == 0 ? TimeSpan.Zero : Clock() - lastActivity;

    /// <summary>
    /// How long the server has been responding that it can't store a change of the player now, for example because its
    /// disk is full. The connection repeats the change.
    /// </summary>
    public TimeSpan TimeWithoutSaving
    {
        get
        {
            var start = unsavedChanges.Values.DefaultIfEmpty(TimeSpan.MaxValue).Min();
            return start == TimeSpan.MaxValue ? TimeSpan.Zero : Clock() - start;
        }
    }

    /// <summary>Time since the last message from the server, heartbeats included.</summary>
    public TimeSpan TimeSinceLastMessage => Clock() - (lastResponse > lastHeartbeat ? lastResponse : lastHeartbeat);

    /// <summary>The clock for all timeouts. Tests replace it, so that a busy machine causes no timeouts.</summary>
    internal Func<TimeSpan> Clock { get; init; } = static () => AwakeClock.Now;

    /// <summary>Whether heartbeats count. Tests return false to simulate lost heartbeats.</summary>
    public Func<bool> ReceivesHeartbeats { get; init; } = static () => true;

    /// <summary>
    /// The signed-in player, or null if nobody is signed in. Also becomes null if the server refuses to continue the
    /// session, for example because its database was replaced and it doesn't know the account.
    /// </summary>
    public SignedIn? SignedIn { get; internal set; }

    /// <summary>The key that the player signed in with. It signs them in again if their session has expired.</summary>
    internal DeviceKey? Key { get; set; }

    /// <summary>The number of requests without a response.</summary>
    public int PendingRequests => Volatile.Read(ref pendingCount);

    /// <summary>Raised when a broken connection has been restored.</summary>
    public event Action? Reconnected;

    /// <summary>All servers of the cluster, as the player has entered them.</summary>
    public Task<Uri[]> Servers => servers;

    /// <summary>
    /// Returns the address by which this device reaches the current server. The device signs it when the player signs
    /// in.
    /// </summary>
    public async Task<Uri> GetAddress()
    {
        if (serverConnection is { IsOpen: true } openConnection) return openConnection.Address;
        var addresses = await servers.ConfigureAwait(false);
        return addresses[serverIndex % addresses.Length];
    }

    /// <summary>Sends a request. The task never completes inside this call, not even with a refusal.</summary>
    public Task<T> Request<T>(IRequest<T> request) => Request<T>(Prepare(request));

    PendingRequest Prepare<T>(IRequest<T> request)
    {
        var envelope = new Envelope(request.GetType().Name, Guid.NewGuid(), SignedIn?.User.Id,
            JsonSerializer.SerializeToElement(request, request.GetType(), CloudJson.Options));
        return new(envelope, request is IChange<T>);
    }

    /// <summary>
    /// Sends a request to one server after the other, until one gives an accepted response. While servers are updated
    /// one after the other, they may respond differently. The client stays connected to the last one.
    /// </summary>
    /// <returns>the accepted response, or that of the last server</returns>
    public async Task<T> RequestFromAny<T>(IRequest<T> request, Func<T, bool> isAccepted)
    {
        int serverCount = (await servers).Length;
        for (int i = 1; ; i++)
        {
            var pendingRequest = Prepare(request);
            var response = await Request<T>(pendingRequest);
            if (i == serverCount || isAccepted(response)) return response;
            await LeaveRefusingServer(pendingRequest);
        }
    }

    /// <summary>
    /// Sends a change from the outbox. The caller must keep the change until there is a response: this method may fail
    /// although the change has reached the server.
    /// </summary>
    public Task<JsonElement> Send(QueuedChange change)
    {
        var envelope = new Envelope(change.Name, change.Number, change.Account, change.Body);
        // The outbox repeats the change itself, so this request can be given up like any other.
        return Request<JsonElement>(new PendingRequest(envelope, isChange: false));
    }

    /// <summary>
    /// Sends a request and counts it as pending until the caller's code continues, on the caller's thread.
    /// </summary>
    async Task<T> Request<T>(PendingRequest request)
    {
        if (Interlocked.Increment(ref pendingCount) == 1) lastActivity = Clock();
        // Yield even if the response has arrived, because the caller's continuation must never run inside this call.
        try
        {
            return await GetResponse<T>(request)
                .ConfigureAwait(ConfigureAwaitOptions.ContinueOnCapturedContext | ConfigureAwaitOptions.ForceYielding);
        }
        finally { Interlocked.Decrement(ref pendingCount); }
    }

    async Task<T> GetResponse<T>(PendingRequest request)
    {
        await Task.CompletedTask.ConfigureAwait(ConfigureAwaitOptions.ForceYielding);   // leaves the caller's thread
        var response = await SendInTurn(request).ConfigureAwait(false);
        if (!IsFromSignedInPlayer(request.Envelope)) throw SignedOut;
        if (response.Code != 0) throw new CloudException(response.Code, response.Message ?? "");
        return CloudJson.Read<T>(response.Result);
    }

    /// <summary>Returns whether the player who sent the request is signed in.</summary>
    bool IsFromSignedInPlayer(Envelope envelope) => envelope.Account == null || envelope.Account == SignedIn?.User.Id;

    static CloudException SignedOut => new(CloudError.NotSignedIn, "the player has signed out");

    /// <summary>Waits for a free slot among requests of the same kind. Every response extends the timeout.</summary>
    async Task<Response> SendInTurn(PendingRequest request)
    {
        var slots = requestSlots.GetOrAdd(request.Envelope.Name, _ => new(MaxRequestsPerKind));
        var start = Clock();
        TimeSpan GetDeadline() => (lastResponse > start ? lastResponse : start) + RequestTimeout;
        while (!await slots.WaitAsync(waitInterval, closeSource.Token).ConfigureAwait(false))
            if (Clock() >= GetDeadline())
                throw new CloudException(CloudError.NoResponse, $"no response to any {request.Envelope.Name} request");
        try
        {
            var response = await SendUntilCompleted(request, GetDeadline()).ConfigureAwait(false);
            lastResponse = Clock();
            lastActivity = lastResponse;
            return response;
        }
        finally
        {
            unsavedChanges.TryRemove(request, out _);
            slots.Release();
        }
    }

    /// <summary>
    /// Sends a request, and repeats it until it is completed or may be given up. A client only counts as outdated if
    /// all servers say so, because they are updated one after the other.
    /// </summary>
    async Task<Response> SendUntilCompleted(PendingRequest request, TimeSpan deadline)
    {
        Task<Response>? responseTask = null;
        int askedServers = 1;
        while (IsFromSignedInPlayer(request.Envelope))
        {
            try
            {
                responseTask ??= Interceptor(request.Envelope, () => Send(request));
                var response = await responseTask.WaitAsync(FailoverTimeout, closeSource.Token).ConfigureAwait(false);
                if (response.Code == CloudError.TryOtherServer)
                {
                    response = response with { Code = CloudError.TryLater };        // to the caller, the server is busy
                    await SwitchServer().ConfigureAwait(false);
                }
                if (response.Code == CloudError.Outdated && askedServers < (await servers.ConfigureAwait(false)).Length)
                {
                    askedServers++;
                    await LeaveRefusingServer(request).ConfigureAwait(false);
                }
                else if (request.IsCompletedBy(response.Code)) return response;
                if (request.IsChange && response.Code == CloudError.TryLater) unsavedChanges.TryAdd(request, Clock());
                if (Clock() >= deadline && request.TryGiveUp()) return response;
            }
            catch (Exception exception) when (!closeSource.IsCancellationRequested && exception is not CloudException)
            {
                if (exception is TimeoutException) await LeaveUnresponsive().ConfigureAwait(false);
                if (Clock() >= deadline && request.TryGiveUp())
                    throw new CloudException(CloudError.NoResponse,
                        $"no response to {request.Envelope.Name}: {exception.Message}");
            }
            catch (Exception exception) when (closeSource.IsCancellationRequested && exception is not CloudException)
            {
                // Report every error as a cancelled request, because its cause is that the connection was closed.
                throw new OperationCanceledException("the connection has been closed", exception);
            }
            if (responseTask is { IsCompleted: false }) continue;       // the same request is still on its way
            responseTask = null;
            await Task.Delay(retryDelay, closeSource.Token).ConfigureAwait(false);
        }
        throw SignedOut;
    }

    async Task<Response> Send(PendingRequest request)
    {
        var openConnection = await Open().ConfigureAwait(false);
        request.MarkSent(openConnection.Address);
        return await openConnection.Request(request.Envelope, closeSource.Token).ConfigureAwait(false);
    }

    /// <summary>
    /// Switches to the next server if the current one has stopped responding. It sends a probe first: if the server
    /// responds to the probe, only this request is slow, and no other server would be faster.
    /// </summary>
    async Task LeaveUnresponsive()
    {
        var addresses = await servers.ConfigureAwait(false);
        if (addresses.Length == 1 || serverConnection is not { IsOpen: true } unresponsive) return;
        try
        {
            var probe = new Envelope(nameof(AskRegions), Guid.NewGuid(), null, CloudJson.Write(new AskRegions()));
            await unresponsive.Request(probe, closeSource.Token).WaitAsync(ProbeTimeout, closeSource.Token)
                .ConfigureAwait(false);
            return;
        }
        catch (Exception) when (!closeSource.IsCancellationRequested) { }
        if (serverConnection != unresponsive) return;                 // another request has switched the server
        serverIndex++;
        _ = unresponsive.Close();
    }

    /// <summary>
    /// Switches to the next server, because the current one has responded that another server may help. It doesn't
    /// switch twice in a short time, because the next server may be no better.
    /// </summary>
    async Task SwitchServer()
    {
        var addresses = await servers.ConfigureAwait(false);
        if (addresses.Length == 1 || serverConnection is not { IsOpen: true } busyServer) return;
        if (Clock() - lastSwitch < FailoverTimeout) return;
        lastSwitch = Clock();
        serverIndex++;
        _ = busyServer.Close();
    }

    /// <summary>
    /// Switches to the next server, unless another request has already left the one that has refused this request.
    /// </summary>
    async Task LeaveRefusingServer(PendingRequest request)
    {
        if (serverConnection is not { IsOpen: true } refusingServer || refusingServer.Address != request.Server) return;
        // Closing takes a moment, in which the server may refuse other requests. They must not switch it again.
        var previousRefusingServer = Interlocked.Exchange(ref lastRefusingServer, refusingServer);
        if (previousRefusingServer != refusingServer) serverIndex++;
        await refusingServer.Close().ConfigureAwait(false);
    }

    async Task<ServerConnection> Open()
    {
        if (serverConnection is { IsOpen: true } openConnection) return openConnection;
        await openLock.WaitAsync(closeSource.Token).ConfigureAwait(false);
        try
        {
            if (serverConnection is { IsOpen: true } newConnection) return newConnection;
            if (serverConnection != null) await serverConnection.DisposeAsync().ConfigureAwait(false);
            var connection = await OpenFastest().ConfigureAwait(false);
            try
            {
                if (SignedIn is { } signedIn) await RestoreSession(signedIn, connection).ConfigureAwait(false);
                connection.Closed += () => _ = KeepOpen();
                if (!connection.IsOpen) throw new IOException("the connection broke while it was being set up");
            }
            catch (Exception)
            {
                serverIndex++;
                await connection.DisposeAsync().ConfigureAwait(false);
                throw;
            }
            serverConnection = connection;
            return connection;
        }
        finally { openLock.Release(); }
    }

    /// <summary>
    /// Connects to the current server. If that fails or takes longer than <see cref="ProbeTimeout"/>, also tries the
    /// next server, and so on. The server that responds first becomes the current one. So dead servers hardly delay the
    /// client, and distant ones have enough time.
    /// </summary>
    async Task<ServerConnection> OpenFastest()
    {
        var addresses = await servers.ConfigureAwait(false);
        using var attemptsEnd = CancellationTokenSource.CreateLinkedTokenSource(closeSource.Token);
        var attempts = new List<Task>();
        ServerConnection? fastest = null;
        int firstIndex = serverIndex;
        do
        {
            var attempt = TryOpen(firstIndex + attempts.Count);
            attempts.Add(attempt);
            await Task.WhenAny(attempt, Task.Delay(ProbeTimeout, attemptsEnd.Token)).ConfigureAwait(false);
        }
        while (attempts.Count < addresses.Length && !attemptsEnd.IsCancellationRequested);
        try { await Task.WhenAll(attempts).ConfigureAwait(false); }
        catch (Exception) when (fastest != null) { }
        return fastest!;

        async Task TryOpen(int index)
        {
            var connection = new ServerConnection(addresses[index % addresses.Length], ForwardedFor, Dispatch,
                RecordHeartbeat);
            try
            {
                await connection.Open(attemptsEnd.Token).ConfigureAwait(false);
                var fasterConnection = Interlocked.CompareExchange(ref fastest, connection, null);
                if (fasterConnection != null) throw new OperationCanceledException("another server was faster");
            }
            catch (Exception)
            {
                await connection.DisposeAsync().ConfigureAwait(false);
                throw;
            }
            serverIndex = index;
            await attemptsEnd.CancelAsync().ConfigureAwait(false);
        }

        void Dispatch(Notification notification)
        {
            if (listeners.TryGetValue(notification.Name, out var listener)) listener(notification.Body);
        }

        void RecordHeartbeat()
        {
            if (ReceivesHeartbeats()) lastHeartbeat = Clock();
        }
    }

    /// <summary>
    /// Signs the player in on a new connection. If the server refuses that, nobody is signed in any more. Throws if the
    /// server can't do it now, so that the client tries the next server.
    /// </summary>
    async Task RestoreSession(SignedIn signedIn, ServerConnection connection)
    {
        var response = await Request(new ResumeSession(signedIn.Session)).ConfigureAwait(false);
        if (response.Code == CloudError.NotSignedIn && Key is { } key)
        {
            response = await Request(new GetChallenge()).ConfigureAwait(false);
            if (response.Code == 0)
            {
                string challenge = CloudJson.Read<string>(response.Result);
                byte[] signature = key.Sign(challenge, connection.Address);
                response = await Request(new SignInWithKey(key.PublicKey, signature, IsNew: false))
                    .ConfigureAwait(false);
            }
            if (response.Code == 0 && SignedIn == signedIn) SignedIn = CloudJson.Read<SignedIn>(response.Result);
        }
        if (response.Code == 0) return;
        bool isRefused = response.Code is CloudError.NotSignedIn or CloudError.NotFound or CloudError.Forbidden
            or CloudError.WrongHostName;
        if (!isRefused) throw new IOException("the server can't resume the session now: " + response.Message);
        if (SignedIn == signedIn) SignedIn = null;

        Task<Response> Request<T>(T request) =>
            connection.Request(new(typeof(T).Name, Guid.NewGuid(), null, CloudJson.Write(request)), closeSource.Token)
                .WaitAsync(RequestTimeout);
    }

    /// <summary>
    /// Reconnects while a player is signed in, because notifications must arrive even if the client sends no requests.
    /// </summary>
    async Task KeepOpen()
    {
        while (SignedIn != null && !closeSource.IsCancellationRequested)
        {
            try
            {
                await Open().ConfigureAwait(false);
                Reconnected?.Invoke();
                return;
            }
            catch (Exception) when (!closeSource.IsCancellationRequested)
            {
                await Task.Delay(retryDelay * 5).ConfigureAwait(false);
            }
        }
    }

    /// <summary>
    /// Subscribes to one kind of notification, and replaces the earlier listener. The listener receives notifications
    /// one after another, in their order. It runs in the <see cref="MainLoop"/> of the thread that subscribes. If that
    /// thread has no loop, the listener runs on the connection's own thread, where it must not wait for a response.
    /// </summary>
    public void Subscribe<T>(Action<T> listener) where T : INotification
    {
        var loop = SynchronizationContext.Current as MainLoop;
        listeners[typeof(T).Name] = body =>
        {
            var notification = CloudJson.Read<T>(body);
            if (loop == null) listener(notification);
            else loop.Post(_ => listener(notification), null);
        };
    }

    public void Unsubscribe<T>() => listeners.TryRemove(typeof(T).Name, out _);

    public async ValueTask DisposeAsync()
    {
        SignedIn = null;
        await closeSource.CancelAsync().ConfigureAwait(false);
        if (serverConnection != null) await serverConnection.DisposeAsync().ConfigureAwait(false);
        Key?.Dispose();
    }
}
