using System.Collections.Concurrent;
using System.Net;
using System.Net.Sockets;
using Microsoft.AspNetCore.Connections;
using Microsoft.Extensions.DependencyInjection;
using Microsoft.Extensions.Hosting;
using Orleans.Configuration;
using Orleans.Serialization;
using Orleans.Serialization.Configuration;

namespace Velmora.Server;

/// <summary>
/// This server's part of the cluster, which Orleans manages. A room must handle the requests of its players one after
/// the other, so it is a grain: an object that exists once, on one of the servers. Callers on any server reach the
/// grain. If its server fails, the grain continues on another one.
/// </summary>
/// <param name="port">The port for the other servers; 0 means any free port.</param>
/// <param name="registerServices">Registers the services that grains use.</param>
sealed class Silo(Database database, int port, ILoggerFactory logs, Action<IServiceCollection> registerServices)
    : IFatalErrorHandler, IAsyncDisposable
{
    /// <summary>
    /// How long a server may take to respond to a probe. After two missed probes it is declared dead. The timeout
    /// doesn't grow for slow servers, because grains such as matchmaking stand still while it lasts.
    /// </summary>
    static readonly TimeSpan probeTimeout = TimeSpan.FromSeconds(1);

    /// <summary>Calls to a grain on a server that hangs fail after this long, and callers are asked to retry.</summary>
    static readonly TimeSpan callTimeout = TimeSpan.FromSeconds(5);

    /// <summary>How long another server may take to respond to a ping.</summary>
    static readonly TimeSpan pingTimeout = TimeSpan.FromSeconds(0.5);

    static readonly TimeSpan shutdownTimeout = TimeSpan.FromSeconds(1), retryDelay = TimeSpan.FromSeconds(1);

    /// <summary>How long this server tries to reach all others before it begins a new attempt.</summary>
    static readonly TimeSpan joinTimeout = TimeSpan.FromSeconds(30);

    /// <summary>Maximum grains, such as rooms, whose server is cached. The memory is allocated at the start.</summary>
    const int MaxCachedGrains = 10_000;

    readonly ILogger log = logs.CreateLogger<Silo>();
    readonly SemaphoreSlim restartLock = new(1);
    readonly Lock startLock = new();
    Task<IHost>? hostTask;
    readonly CancellationTokenSource shutdown = new();

    /// <summary>Cancels the latest attempt to join the cluster.</summary>
    CancellationTokenSource joinAttempt = new();

    /// <summary>The servers that the latest attempt tried to reach.</summary>
    IPEndPoint[] contactedServers = [];

    readonly DependencyMonitor joinMonitor = new("Joining the other servers", logs.CreateLogger<Silo>());
    bool IsShuttingDown => shutdown.IsCancellationRequested;

    /// <summary>
    /// Raised when this server has joined the cluster after a failure. It may have missed events of the other servers.
    /// </summary>
    public event Action? Rejoined;

    /// <summary>Raised when this server has joined the cluster and knows its members.</summary>
    public event Action? Joined;

    /// <summary>Raised with the address of another server that was declared dead or has shut down.</summary>
    public event Action<string>? ServerLost;

    /// <summary>
    /// Whether this server has failed to join the cluster and keeps trying. Until it succeeds, it runs no grains, and
    /// callers are asked to retry.
    /// </summary>
    public bool IsDisconnected { get; private set; }

    /// <summary>
    /// The Orleans host. It starts on first use, because starting it takes as long as starting the rest of the server.
    /// Players who run their own server see their data sooner that way.
    /// </summary>
    Task<IHost> RunningHost
    {
        get
        {
            lock (startLock)
            {
                if (hostTask != null) return hostTask;
                if (IsShuttingDown) throw new ObjectDisposedException(nameof(Silo));
                hostTask = Task.Run(StartHost);
                _ = RetryIfJoinFails(hostTask);
                return hostTask;
            }
        }
    }

    async Task RetryIfJoinFails(Task<IHost> firstAttempt)
    {
        await ((Task)firstAttempt).ConfigureAwait(ConfigureAwaitOptions.SuppressThrowing);
        if (firstAttempt.IsFaulted) await Restart(firstAttempt);
    }

    /// <summary>Joins the cluster, however long that takes.</summary>
    public async Task Join()
    {
        while (!IsShuttingDown)
            try
            {
                await RunningHost;
                return;
            }
            catch (CloudException) { await Task.Delay(retryDelay); }
    }

    /// <summary>
    /// The error for callers while this server hasn't joined the cluster. Joining may take long, so they don't wait for
    /// it.
    /// </summary>
    static CloudException NotJoined => new(CloudError.TryOtherServer, "this server hasn't joined the others yet");

    /// <summary>Calls a grain. While the grain moves to another server, the caller is asked to retry.</summary>
    public async Task<TReply> CallGrain<T, TReply>(string key, Func<T, Task<TReply>> call) where T : IGrainWithStringKey
    {
        if (IsDisconnected) throw NotJoined;
        try
        {
            var host = await RunningHost;
            return await call(host.Services.GetRequiredService<IGrainFactory>().Get<T>(key));
        }
        catch (Exception exception)
            when (exception is OrleansException or TimeoutException or OperationCanceledException
            or ObjectDisposedException)
        {
            throw new CloudException(CloudError.TryLater, "another server is taking over: " + exception.Message);
        }
    }

    /// <summary>Returns this server's address in the cluster. It is valid until the server is declared dead.</summary>
    public async ValueTask<string> GetAddress()
    {
        if (IsDisconnected) throw NotJoined;
        var host = await RunningHost;
        return host.Services.GetRequiredService<ILocalSiloDetails>().SiloAddress.ToParsableString();
    }

    /// <summary>
    /// Returns this server's ID in the list of online players. It is the server's address in the cluster. A single
    /// server has a simpler ID, so it doesn't have to start Orleans for this.
    /// </summary>
    public ValueTask<string> GetServerId() => database.IsShared ? GetAddress() : new(database.RunId);

    /// <summary>Returns whether the server with this ID from <see cref="GetServerId"/> is in the cluster.</summary>
    public async Task<bool> IsMember(string serverId)
    {
        if (!database.IsShared) return serverId == database.RunId;
        var host = await RunningHost;
        return GetMembershipService(host).CurrentSnapshot.Contains(serverId);
    }

    /// <summary>
    /// Returns whether the server with this <see cref="Database.RunId"/> is running. A server that doesn't respond may
    /// recover, so the caller is asked to retry.
    /// </summary>
    public async Task<bool> IsRunning(string runId)
    {
        if (runId == database.RunId) return true;
        // Only one server uses a database file, so any other name is from an earlier run.
        if (!database.IsShared) return false;
        var host = await RunningHost;
        if (FindMember(host, runId) is not { } member) return false;
        try
        {
            await GetMessenger(host, member.SiloAddress).Ping().WaitAsync(pingTimeout);
            return true;
        }
        catch (Exception exception) when (exception is OrleansException or TimeoutException)
        {
            throw new CloudException(CloudError.TryLater, "another server isn't responding at the moment");
        }
    }

    /// <summary>
    /// Returns whether the server with this <see cref="Database.RunId"/> is in the cluster, without a ping. A server
    /// that hangs counts as running, so callers check <see cref="IsRunning"/> before they take a lock, and call this
    /// while they hold it.
    /// </summary>
    public bool IsListed(string runId)
    {
        if (runId == database.RunId) return true;
        if (!database.IsShared) return false;
        if (hostTask is not { IsCompletedSuccessfully: true } joinedHost) throw NotJoined;
        return FindMember(joinedHost.Result, runId) != null;
    }

    static ClusterMember? FindMember(IHost host, string runId) =>
        GetMembershipService(host).CurrentSnapshot.Members.Values
            .FirstOrDefault(member => member.Name == runId && member.Status == SiloStatus.Active);

    /// <summary>Returns whether the cluster has other servers.</summary>
    public async Task<bool> HasOtherServers() => database.IsShared && GetOtherAddresses(await RunningHost).Any();

    /// <summary>Continues a match whose server has stopped. Returns false if this server can't continue it.</summary>
    public Func<string, Task<bool>> TakeOverMatch { get; set; } = static _ => Task.FromResult(false);

    /// <summary>
    /// Asks the other servers to continue a match that this server can't continue. Returns false if none of them can.
    /// </summary>
    public async Task<bool> HandOverMatch(string match)
    {
        var host = await RunningHost;
        foreach (var address in GetOtherAddresses(host))
            try
            {
                if (await GetMessenger(host, address).TakeOver(match)) return true;
            }
            catch (Exception exception) when (exception is OrleansException or TimeoutException)
            {
                throw new CloudException(CloudError.TryLater, "another server isn't responding at the moment");
            }
        return false;
    }

    /// <summary>Notifies players on all their devices, whichever server those are connected to.</summary>
    public async Task NotifyPlayers<T>(string[] players, T notification)
    {
        var host = await RunningHost;
        string text = CloudJson.Write(notification).GetRawText();
        var connectedPlayers = host.Services.GetRequiredService<ConnectedPlayers>();
        int characters = text.Length + Limits.NotificationOverhead;
        CallerContext.AddMovedCharacters(connectedPlayers.CountDevices(players) * characters);
        foreach (var address in GetActiveAddresses(host)) _ = GetMessenger(host, address)
            .NotifyPlayers(players, typeof(T).Name, text);
    }

    /// <summary>Sends a cluster event to all other servers.</summary>
    public async Task Broadcast(string message)
    {
        var host = await RunningHost;
        foreach (var address in GetOtherAddresses(host)) _ = GetMessenger(host, address).HandleEvent(message);
    }

    static IEnumerable<SiloAddress> GetOtherAddresses(IHost host) =>
        GetActiveAddresses(host)
            .Where(address => !address.Equals(host.Services.GetRequiredService<ILocalSiloDetails>().SiloAddress));

    static IEnumerable<SiloAddress> GetActiveAddresses(IHost host) =>
        GetMembershipService(host).CurrentSnapshot.Members.Where(static member =>
            member.Value.Status == SiloStatus.Active)
            .Select(static member => member.Key);

    static IClusterMembershipService GetMembershipService(IHost host) =>
        host.Services.GetRequiredService<IClusterMembershipService>();
    static IServerMessenger GetMessenger(IHost host, SiloAddress address) =>
        host.Services.GetRequiredService<IGrainFactory>().Get<IServerMessenger>(address.ToParsableString());

    /// <summary>Reports servers that leave the cluster, until the host is replaced.</summary>
    async Task WatchMembers(IHost host)
    {
        var ownAddress = host.Services.GetRequiredService<ILocalSiloDetails>().SiloAddress;
        var knownServers = new Dictionary<SiloAddress, bool>();                   // true: the server is shutting down
        await foreach (var snapshot in GetMembershipService(host).MembershipUpdates)
        {
            if (IsShuttingDown || hostTask is not { IsCompletedSuccessfully: true } || hostTask.Result != host) return;
            foreach (var (address, member) in snapshot.Members)
                if (member.Status == SiloStatus.Active)
                {
                    knownServers[address] = false;
                    GetMonitor(address).ReportAvailable();
                }
                else if (member.Status is SiloStatus.ShuttingDown or SiloStatus.Stopping
                    && knownServers.ContainsKey(address))
                    knownServers[address] = true;
            var lostServers = knownServers.Where(server =>
                snapshot.GetSiloStatus(server.Key) is SiloStatus.Dead or SiloStatus.None).ToArray();
            foreach (var (address, isStopping) in lostServers)
            {
                knownServers.Remove(address);
                if (!isStopping && !address.Equals(ownAddress))
                    GetMonitor(address)
                        .ReportFailure("it doesn't respond. Its rooms and matches continue on the other servers");
                ServerLost?.Invoke(address.ToParsableString());
            }
        }
    }

    readonly ConcurrentDictionary<IPEndPoint, DependencyMonitor> serverMonitors = [];

    DependencyMonitor GetMonitor(SiloAddress address) =>
        serverMonitors.GetOrAdd(address.Endpoint, endpoint => new($"The server at {endpoint}", log));

    async Task<IHost> StartHost()
    {
        CallerContext.ClearCurrent();                    // starting the host doesn't use up the first caller's quota
        try
        {
            joinAttempt = new();
            // Shutdown doesn't wait for a database that doesn't respond.
            var host = await JoinCluster(joinAttempt.Token).WaitAsync(shutdown.Token);
            IsDisconnected = false;
            joinMonitor.ReportAvailable();
            return host;
        }
        catch (Exception exception) when (!IsShuttingDown)
        {
            IsDisconnected = true;
            bool isExplained = IsPortTaken(exception)
                || exception.GetBaseException() is OrleansException or OperationCanceledException or IOException;
            bool isOutage = database.ExplainOutage(exception) != null;
            bool isNewFailure = !isOutage && joinMonitor.ReportFailure(ExplainFailure(exception));
            // The log drops this entry if it already has one about the database.
            if (isOutage || isNewFailure && !isExplained) log.LogError(exception, "This server can't join the others");
            throw NotJoined;
        }
    }

    string ExplainFailure(Exception exception)
    {
        const string effect = "this server has no rooms until it has joined the others. ";
        if (IsPortTaken(exception))
            return effect + $"Another program uses port {port}, through which the servers call each other";
        var cause = exception.GetBaseException();
        if (cause is not (OrleansException or OperationCanceledException)) return effect + cause.Message;
        string servers = string.Join<IPEndPoint>(", ", contactedServers);
        return effect + $"Check that this machine can reach {servers}, and that they can reach port {port} here";
    }

    static bool IsPortTaken(Exception? exception) =>
        exception is AddressInUseException or SocketException { SocketErrorCode: SocketError.AddressAlreadyInUse }
        || exception != null && IsPortTaken(exception.InnerException);

    /// <param name="attemptToken">Cancelled if the other servers declare this one dead before it is ready.</param>
    async Task<IHost> JoinCluster(CancellationToken attemptToken)
    {
        using var cancellation = CancellationTokenSource.CreateLinkedTokenSource(shutdown.Token, attemptToken);
        var address = await database.GetServerIpAddress();
        var endpoint = new IPEndPoint(address, port == 0 ? FindFreePort(address) : port);
        var (name, generation, servers) = await SiloTable.Join(database, endpoint);
        contactedServers = servers;
        var builder = Host.CreateEmptyApplicationBuilder(new());
        builder.Services.AddSingleton<IHostLifetime, SignalFreeLifetime>().AddSingleton(logs);
        builder.UseOrleans(silo =>
        {
            silo.Configure<ClusterOptions>(o => o.ClusterId = o.ServiceId = name);
            silo.Configure<SiloOptions>(o => o.SiloName = database.RunId);
            silo.ConfigureEndpoints(endpoint.Address, endpoint.Port, 0);
            silo.Configure<ClusterMembershipOptions>(o =>
            {
                o.ProbeTimeout = probeTimeout;
                o.MaxProbeTimeout = probeTimeout;
                o.NumMissedProbesLimit = 2;
                o.NumVotesForDeathDeclaration = 1;
                o.IAmAliveTablePublishTimeout = 2 * probeTimeout;
                o.NumMissedTableIAmAliveLimit = 2;
                o.TableRefreshTimeout = 5 * probeTimeout;
                o.MaxJoinAttemptTime = joinTimeout;
                // Otherwise a server whose clock is ahead declares each new server dead. Probes find those that fail.
                o.EvictWhenMaxJoinAttemptTimeExceeded = false;
            });
            silo.Configure<SiloMessagingOptions>(o => o.ResponseTimeout = callTimeout);
            silo.Services.AddPlacementDirector<KeyedServerPlacement, KeyedServerDirector>();
            silo.Configure<GrainDirectoryOptions>(static o => o.CacheSize = MaxCachedGrains);
            silo.Services.Configure<TypeManifestOptions>(static o => o.AddAllowedAssembly(typeof(CloudJson).Assembly));
            silo.Services.AddSerializer(serializer => serializer.AddJsonSerializer(
                static type => type.Namespace == typeof(CloudJson).Namespace, CloudJson.Options));
            var identity = new SiloIdentity(database.RunId, name, SiloAddress.New(endpoint, generation));
            silo.Services.AddSingleton<ILocalSiloDetails>(identity);
            // Otherwise Orleans creates no grains and runs no timers after the system time was set back.
            silo.Services.AddSingleton<TimeProvider>(SteadyClock.Instance);
            silo.Services.AddSingleton<IMembershipTable>(new SiloTable(database, name))
                .AddSingleton<IFatalErrorHandler>(this).AddSingleton(this);
            registerServices(silo.Services);
        });
        var host = builder.Build();
        try
        {
            await host.StartAsync(cancellation.Token);
            await WaitUntilReady(host, cancellation.Token);
        }
        catch
        {
            await StopHost(host);
            throw;
        }
        _ = Task.Run(async () =>
        {
            await RunningHost;                          // until this method has returned the host
            Joined?.Invoke();
            await WatchMembers(host);
        });
        return host;
    }

    /// <summary>Waits until this server can call its own grains, which takes a while on a busy machine.</summary>
    static async Task WaitUntilReady(IHost host, CancellationToken cancellation)
    {
        string ownAddress = host.Services.GetRequiredService<ILocalSiloDetails>().SiloAddress.ToParsableString();
        while (true)
        {
            cancellation.ThrowIfCancellationRequested();
            try
            {
                await host.Services.GetRequiredService<IGrainFactory>().Get<IServerMessenger>(ownAddress).Ping();
                return;
            }
            catch (Exception exception)
                when (exception is OrleansException or TimeoutException or OperationCanceledException)
            {
                await Task.Delay(pingTimeout, cancellation);
            }
        }
    }

    static int FindFreePort(IPAddress address)
    {
        using var listener = new TcpListener(address, 0);
        listener.Start();
        return ((IPEndPoint)listener.LocalEndpoint).Port;
    }

    bool IFatalErrorHandler.IsUnexpected(Exception exception) => !IsShuttingDown;

    void IFatalErrorHandler.OnFatalException(object? sender, string? context, Exception? exception)
    {
        joinAttempt.Cancel();
        _ = Restart(RunningHost);
    }

    async Task Restart(Task<IHost> failedHost)
    {
        await restartLock.WaitAsync();
        try
        {
            if (IsShuttingDown || hostTask != failedHost) return;
            if (failedHost.IsCompletedSuccessfully)
                log.LogWarning("The other servers have declared this one dead. It is joining them again");
            while (true)
            {
                var lastHost = hostTask;
                hostTask = Task.Run(async () =>
                {
                    await StopHost(lastHost);
                    return await StartHost();
                });
                await ((Task)hostTask).ConfigureAwait(ConfigureAwaitOptions.SuppressThrowing);
                if (hostTask.IsCompletedSuccessfully) break;
                if (IsShuttingDown) return;
                await Task.Delay(retryDelay);
            }
        }
        finally { restartLock.Release(); }
        Rejoined?.Invoke();
    }

    static async Task StopHost(Task<IHost> host)
    {
        await ((Task)host).ConfigureAwait(ConfigureAwaitOptions.SuppressThrowing);
        if (host.IsCompletedSuccessfully) await StopHost(host.Result);
    }

    /// <summary>
    /// Stops a host completely. Orleans refuses to stop a host whose start has failed. The services that such a host
    /// has started are therefore stopped one by one. Otherwise they would run forever, one of them in a busy loop.
    /// </summary>
    static async Task StopHost(IHost host)
    {
        using var timeout = new CancellationTokenSource(shutdownTimeout);
        ((SiloTable)host.Services.GetRequiredService<IMembershipTable>()).LimitShutdown(2 * shutdownTimeout);
        var stopTask = host.StopAsync(timeout.Token);
        await stopTask.ConfigureAwait(ConfigureAwaitOptions.SuppressThrowing);
        if (stopTask.IsFaulted) await host.Services.GetRequiredService<ISiloLifecycleSubject>().OnStop(timeout.Token);
        else host.Dispose();
    }

    public async ValueTask DisposeAsync()
    {
        lock (startLock) shutdown.Cancel();
        await restartLock.WaitAsync();
        if (hostTask is { IsFaulted: false }) await StopHost(hostTask);
        hostTask = null;
        IsDisconnected = false;                    // a closed server doesn't try to join
        restartLock.Release();
    }
}

/// <summary>
/// This server's identity in the cluster. It replaces the default identity, whose generation is the time of the start.
/// Orleans would reject a server that restarts after its clock was set back.
/// </summary>
sealed record SiloIdentity(string Name, string ClusterId, SiloAddress SiloAddress) : ILocalSiloDetails
{
    string ILocalSiloDetails.DnsHostName => Dns.GetHostName();

    /// <summary>Null, because only servers connect to each other, and they need no gateway.</summary>
    SiloAddress ILocalSiloDetails.GatewayAddress => null!;
}

static class MembershipExtensions
{
    /// <summary>Returns whether the server with this address is in the cluster.</summary>
    public static bool Contains(this ClusterMembershipSnapshot snapshot, string address) =>
        snapshot.GetSiloStatus(SiloAddress.FromParsableString(address)) is SiloStatus.Active or SiloStatus.Joining;
}
