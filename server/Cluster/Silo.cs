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
/// This server's part of the cluster. Whatever needs a single order for several players, such as a room, is a grain on one of the servers.
/// Callers reach it wherever it is, and if its server fails, it continues on another one.
/// </summary>
/// <param name="port">The port for the other servers; 0: any free one.</param>
/// <param name="lend">Registers the services that grains use.</param>
sealed class Silo(Database database, int port, ILoggerFactory logs, Action<IServiceCollection> lend) : IFatalErrorHandler, IAsyncDisposable
{
    /// <summary>
    /// A server that misses two probes of this length is declared dead. Until then its grains, such as matchmaking, stand still, so a server
    /// gets no more time because it was slow before.
    /// </summary>
    static readonly TimeSpan silence = TimeSpan.FromSeconds(1);

    /// <summary>Calls to a grain on a server that hangs fail after this long, and callers are asked to retry.</summary>
    static readonly TimeSpan patience = TimeSpan.FromSeconds(5);

    /// <summary>How long to wait for another server's sign of life.</summary>
    static readonly TimeSpan sign = TimeSpan.FromSeconds(0.5);

    static readonly TimeSpan farewell = TimeSpan.FromSeconds(1), pause = TimeSpan.FromSeconds(1);

    /// <summary>How long this server tries to reach all others before it starts again.</summary>
    static readonly TimeSpan entry = TimeSpan.FromSeconds(30);

    /// <summary>Maximum grains, such as rooms, whose server is cached. The memory is allocated at the start.</summary>
    const int cached = 10_000;

    readonly ILogger log = logs.CreateLogger<Silo>();
    readonly SemaphoreSlim turn = new(1);
    readonly Lock beginning = new();
    Task<IHost>? running;
    readonly CancellationTokenSource end = new();

    /// <summary>Cancels the latest attempt to join the cluster.</summary>
    CancellationTokenSource attempt = new();

    /// <summary>The servers that the latest attempt tried to reach.</summary>
    IPEndPoint[] called = [];

    readonly Need others = new("Joining the other servers", logs.CreateLogger<Silo>());
    bool IsOver => end.IsCancellationRequested;

    /// <summary>Raised when this server has rejoined the cluster. The others had declared it dead, and continue without what it held.</summary>
    public event Action? Returned;

    /// <summary>Raised when this server has joined the cluster and knows its members.</summary>
    public event Action? Joined;

    /// <summary>Raised with the address of another server that was declared dead or has shut down.</summary>
    public event Action<string>? Lost;

    /// <summary>Whether the server can't join the cluster and keeps trying. Until then it runs no grains, and callers are asked to retry.</summary>
    public bool IsCutOff { get; private set; }

    /// <summary>
    /// The Orleans host. It starts on first use, because that takes as long as the rest of the server. Players who start their own server want to
    /// see their data first.
    /// </summary>
    Task<IHost> Running
    {
        get
        {
            lock (beginning)
            {
                if (running != null) return running;
                if (IsOver) throw new ObjectDisposedException(nameof(Silo));
                running = Task.Run(Begin);
                _ = Insist(running);
                return running;
            }
        }
    }

    async Task Insist(Task<IHost> first)
    {
        await ((Task)first).ConfigureAwait(ConfigureAwaitOptions.SuppressThrowing);
        if (first.IsFaulted) await Restart(first);
    }

    /// <summary>Joins the cluster, however long that takes.</summary>
    public async Task Join()
    {
        while (!IsOver)
            try
            {
                await Running;
                return;
            }
            catch (CloudException) { await Task.Delay(pause); }
    }

    /// <summary>Callers don't wait until the server has joined the cluster.</summary>
    static CloudException CutOff => new(Refused.Elsewhere, "this server hasn't joined the others yet");

    /// <summary>Calls a grain. While it moves to another server, the caller is asked to retry.</summary>
    public async Task<TReply> Ask<T, TReply>(string key, Func<T, Task<TReply>> ask) where T : IGrainWithStringKey
    {
        if (IsCutOff) throw CutOff;
        try { return await ask((await Running).Services.GetRequiredService<IGrainFactory>().Get<T>(key)); }
        catch (Exception fault) when (fault is OrleansException or TimeoutException or OperationCanceledException or ObjectDisposedException)
        {
            throw new CloudException(Refused.Later, "another server is taking over: " + fault.Message);
        }
    }

    /// <summary>Returns this server's address in the cluster. It is valid until the server is declared dead.</summary>
    public async ValueTask<string> Address() =>
        IsCutOff ? throw CutOff : (await Running).Services.GetRequiredService<ILocalSiloDetails>().SiloAddress.ToParsableString();

    /// <summary>Returns the ID under which all servers know who is connected here. A single server needn't start Orleans for it.</summary>
    public ValueTask<string> Place() => database.IsShared ? Address() : new(database.Machine);

    public async Task<bool> IsThere(string place) => database.IsShared ? Members(await Running).CurrentSnapshot.Has(place) : place == database.Machine;

    /// <summary>Returns whether a server is running, by its name. One that hangs may recover, so the caller is then asked to retry.</summary>
    public async Task<bool> IsRunning(string machine)
    {
        if (machine == database.Machine) return true;
        if (!database.IsShared) return false;                   // a file has one server, so the name is from an earlier run
        var host = await Running;
        if (Find(host, machine) is not { } found) return false;
        try
        {
            await Post(host, found.SiloAddress).Open().WaitAsync(sign);
            return true;
        }
        catch (Exception fault) when (fault is OrleansException or TimeoutException)
        {
            throw new CloudException(Refused.Later, "another server isn't responding at the moment");
        }
    }

    /// <summary>
    /// Returns whether a server is in the cluster, without a probe. For callers who hold a lock and have called <see cref="IsRunning"/> before: a
    /// server that hangs counts as running.
    /// </summary>
    public bool Lists(string machine) => machine == database.Machine
        || database.IsShared && Find(running is { IsCompletedSuccessfully: true } joined ? joined.Result : throw CutOff, machine) != null;

    static ClusterMember? Find(IHost host, string machine) =>
        Members(host).CurrentSnapshot.Members.Values.FirstOrDefault(m => m.Name == machine && m.Status == SiloStatus.Active);

    /// <summary>Returns whether players are connected to other machines, too.</summary>
    public async Task<bool> HasOthers() => database.IsShared && Others(await Running).Any();

    /// <summary>Goes on with a match whose machine is gone, if this one can. It says whether it goes on.</summary>
    public Func<string, Task<bool>> TakesOver { get; set; } = static _ => Task.FromResult(false);

    /// <summary>Asks the other servers to continue a match that this one can't. Returns false if none can.</summary>
    public async Task<bool> HandOver(string match)
    {
        var host = await Running;
        foreach (var address in Others(host))
            try
            {
                if (await Post(host, address).TakeOver(match)) return true;
            }
            catch (Exception fault) when (fault is OrleansException or TimeoutException)
            {
                throw new CloudException(Refused.Later, "another server isn't responding at the moment");
            }
        return false;
    }

    /// <summary>Notifies players on all their devices, whichever server those are connected to.</summary>
    public async Task Tell<T>(string[] players, T notice)
    {
        var (host, text) = (await Running, CloudJson.Write(notice).GetRawText());
        var here = host.Services.GetRequiredService<Players>();
        Asker.Move(here.CountDevices(players) * (text.Length + Limits.Notice));
        foreach (var address in Active(host)) _ = Post(host, address).Tell(players, typeof(T).Name, text);
    }

    /// <summary>Sends news to all other servers.</summary>
    public async Task Pass(string news)
    {
        var host = await Running;
        foreach (var address in Others(host)) _ = Post(host, address).Hear(news);
    }

    static IEnumerable<SiloAddress> Others(IHost host) =>
        Active(host).Where(address => !address.Equals(host.Services.GetRequiredService<ILocalSiloDetails>().SiloAddress));

    static IEnumerable<SiloAddress> Active(IHost host) =>
        Members(host).CurrentSnapshot.Members.Where(static member => member.Value.Status == SiloStatus.Active).Select(static member => member.Key);

    static IClusterMembershipService Members(IHost host) => host.Services.GetRequiredService<IClusterMembershipService>();
    static IPost Post(IHost host, SiloAddress address) => host.Services.GetRequiredService<IGrainFactory>().Get<IPost>(address.ToParsableString());

    async Task Watch(IHost host)
    {
        var here = host.Services.GetRequiredService<ILocalSiloDetails>().SiloAddress;
        var known = new Dictionary<SiloAddress, bool>();                   // true: it is shutting down
        await foreach (var now in Members(host).MembershipUpdates)
        {
            if (IsOver || running is not { IsCompletedSuccessfully: true } || running.Result != host) return;
            foreach (var (address, member) in now.Members)
                if (member.Status == SiloStatus.Active)
                {
                    known[address] = false;
                    Neighbour(address).Has();
                }
                else if (member.Status is SiloStatus.ShuttingDown or SiloStatus.Stopping && known.ContainsKey(address)) known[address] = true;
            foreach (var (address, ends) in known.Where(one => now.GetSiloStatus(one.Key) is SiloStatus.Dead or SiloStatus.None).ToArray())
            {
                known.Remove(address);
                if (!ends && !address.Equals(here)) Neighbour(address).Misses("it doesn't respond. Its rooms and matches continue on the others");
                Lost?.Invoke(address.ToParsableString());
            }
        }
    }

    readonly ConcurrentDictionary<IPEndPoint, Need> neighbours = [];

    Need Neighbour(SiloAddress address) => neighbours.GetOrAdd(address.Endpoint, at => new($"The server at {at}", log));

    async Task<IHost> Begin()
    {
        Asker.Leave();                              // the first caller doesn't pay for it
        try
        {
            attempt = new();
            var host = await Enter(attempt.Token).WaitAsync(end.Token);          // shutdown doesn't wait for a silent database
            IsCutOff = false;
            others.Has();
            return host;
        }
        catch (Exception fault) when (!IsOver)
        {
            IsCutOff = true;
            bool isClear = IsTaken(fault) || fault.GetBaseException() is OrleansException or OperationCanceledException or IOException;
            if (database.Lacks(fault) != null || others.Misses(Why(fault)) && !isClear) log.LogError(fault, "This server can't join the others");
            throw CutOff;
        }
    }

    string Why(Exception fault) => "this server has no rooms until it succeeds. "
        + (IsTaken(fault) ? $"Another program uses port {port}, through which the servers call each other"
            : fault.GetBaseException() is OrleansException or OperationCanceledException
                ? $"Check that this machine can reach {string.Join<IPEndPoint>(", ", called)}, and the others its port {port}"
            : fault.GetBaseException().Message);

    static bool IsTaken(Exception? fault) =>
        fault is AddressInUseException or SocketException { SocketErrorCode: SocketError.AddressAlreadyInUse }
        || fault != null && IsTaken(fault.InnerException);

    /// <param name="lost">Cancelled if the others declare this server dead before it is ready.</param>
    async Task<IHost> Enter(CancellationToken lost)
    {
        using var vain = CancellationTokenSource.CreateLinkedTokenSource(end.Token, lost);
        var address = await database.Address();
        var place = new IPEndPoint(address, port == 0 ? FreePort(address) : port);
        (string name, int number, called) = await SiloTable.Join(database, place);
        var builder = Host.CreateEmptyApplicationBuilder(new());
        builder.Services.AddSingleton<IHostLifetime, NoSignals>().AddSingleton(logs);
        builder.UseOrleans(silo =>
        {
            silo.Configure<ClusterOptions>(o => o.ClusterId = o.ServiceId = name);
            silo.Configure<SiloOptions>(o => o.SiloName = database.Machine);
            silo.ConfigureEndpoints(place.Address, place.Port, 0);
            silo.Configure<ClusterMembershipOptions>(o =>
            {
                (o.ProbeTimeout, o.MaxProbeTimeout, o.NumMissedProbesLimit, o.NumVotesForDeathDeclaration) = (silence, silence, 2, 1);
                (o.IAmAliveTablePublishTimeout, o.NumMissedTableIAmAliveLimit, o.TableRefreshTimeout) = (2 * silence, 2, 5 * silence);
                o.MaxJoinAttemptTime = entry;
            });
            silo.Configure<SiloMessagingOptions>(o => o.ResponseTimeout = patience);
            silo.Services.AddPlacementDirector<AtItsMachine, ToItsMachine>();
            silo.Configure<GrainDirectoryOptions>(static o => o.CacheSize = cached);
            silo.Services.Configure<TypeManifestOptions>(static o => o.AddAllowedAssembly(typeof(CloudJson).Assembly));
            silo.Services.AddSerializer(all => all.AddJsonSerializer(static type => type.Namespace == typeof(CloudJson).Namespace, CloudJson.Options));
            silo.Services.AddSingleton<ILocalSiloDetails>(new Here(database.Machine, name, SiloAddress.New(place, number)));
            silo.Services.AddSingleton<IMembershipTable>(new SiloTable(database, name)).AddSingleton<IFatalErrorHandler>(this).AddSingleton(this);
            lend(silo.Services);
        });
        var host = builder.Build();
        try
        {
            await host.StartAsync(vain.Token);
            await Open(host, vain.Token);
        }
        catch
        {
            await End(host);
            throw;
        }
        _ = Task.Run(async () =>
        {
            await Running;
            Joined?.Invoke();
            await Watch(host);
        });
        return host;
    }

    /// <summary>Waits until this server can call its own grains, which takes a while on a busy machine.</summary>
    static async Task Open(IHost host, CancellationToken vain)
    {
        string here = host.Services.GetRequiredService<ILocalSiloDetails>().SiloAddress.ToParsableString();
        while (true)
        {
            vain.ThrowIfCancellationRequested();
            try
            {
                await host.Services.GetRequiredService<IGrainFactory>().Get<IPost>(here).Open();
                return;
            }
            catch (Exception fault) when (fault is OrleansException or TimeoutException or OperationCanceledException) { await Task.Delay(sign, vain); }
        }
    }

    static int FreePort(IPAddress address)
    {
        using var any = new TcpListener(address, 0);
        any.Start();
        return ((IPEndPoint)any.LocalEndpoint).Port;
    }

    bool IFatalErrorHandler.IsUnexpected(Exception fault) => !IsOver;

    void IFatalErrorHandler.OnFatalException(object? sender, string? context, Exception? fault)
    {
        attempt.Cancel();
        _ = Restart(Running);
    }

    async Task Restart(Task<IHost> lost)
    {
        await turn.WaitAsync();
        try
        {
            if (IsOver || running != lost) return;
            if (lost.IsCompletedSuccessfully)
                log.LogWarning("The other servers have declared this one dead. It is joining them again");
            while (true)
            {
                var before = running;
                running = Task.Run(async () =>
                {
                    await End(before);
                    return await Begin();
                });
                await ((Task)running).ConfigureAwait(ConfigureAwaitOptions.SuppressThrowing);
                if (running.IsCompletedSuccessfully) break;
                if (IsOver) return;
                await Task.Delay(pause);
            }
        }
        finally { turn.Release(); }
        Returned?.Invoke();
    }

    static async Task End(Task<IHost> lost)
    {
        await ((Task)lost).ConfigureAwait(ConfigureAwaitOptions.SuppressThrowing);
        if (lost.IsCompletedSuccessfully) await End(lost.Result);
    }

    /// <summary>
    /// Stops a host completely. Orleans refuses to stop one that never ran, and to dispose of one that was stopped otherwise. What it had started
    /// would then run forever, one part of it in a busy loop.
    /// </summary>
    static async Task End(IHost lost)
    {
        using var soon = new CancellationTokenSource(farewell);
        ((SiloTable)lost.Services.GetRequiredService<IMembershipTable>()).Leave(2 * farewell);
        var end = lost.StopAsync(soon.Token);
        await end.ConfigureAwait(ConfigureAwaitOptions.SuppressThrowing);
        if (end.IsFaulted) await lost.Services.GetRequiredService<ISiloLifecycleSubject>().OnStop(soon.Token);
        else lost.Dispose();
    }

    public async ValueTask DisposeAsync()
    {
        lock (beginning) end.Cancel();
        await turn.WaitAsync();
        if (running is { IsFaulted: false }) await End(running);
        (running, IsCutOff) = (null, false);                    // it no longer tries to join
        turn.Release();
    }
}

/// <summary>
/// This server's identity in the cluster. Orleans would number it by the clock, and reject a server that returns with a smaller number.
/// </summary>
sealed record Here(string Name, string ClusterId, SiloAddress SiloAddress) : ILocalSiloDetails
{
    string ILocalSiloDetails.DnsHostName => Dns.GetHostName();

    /// <summary>Null: only servers connect, and they need no gateway.</summary>
    SiloAddress ILocalSiloDetails.GatewayAddress => null!;
}

static class Machines
{
    /// <summary>Returns whether the server with this address is still in the cluster.</summary>
    public static bool Has(this ClusterMembershipSnapshot all, string address) =>
        all.GetSiloStatus(SiloAddress.FromParsableString(address)) is SiloStatus.Active or SiloStatus.Joining;
}
