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
/// This machine's share of what all hold together. What needs one order for several players, as a room does, lives on one of the
/// machines: whoever asks reaches it wherever it is, and when its machine is gone it goes on at another.
/// </summary>
/// <param name="port">where the other machines call; 0: any</param>
/// <param name="lend">gives what lives here its tools</param>
sealed class Silo(Database database, int port, ILoggerFactory logs, Action<IServiceCollection> lend) : IFatalErrorHandler, IAsyncDisposable
{
    /// <summary>
    /// A machine that says nothing for so long, twice, is given up. What lives there, as the search of all players, stands still
    /// until then, so nobody gets more time because he was slow before.
    /// </summary>
    static readonly TimeSpan silence = TimeSpan.FromSeconds(1);

    /// <summary>Whoever asks for something on a machine that hangs is told to come back after so long.</summary>
    static readonly TimeSpan patience = TimeSpan.FromSeconds(5);

    /// <summary>So long one waits to hear whether a machine is there.</summary>
    static readonly TimeSpan sign = TimeSpan.FromSeconds(0.5);

    static readonly TimeSpan farewell = TimeSpan.FromSeconds(1), pause = TimeSpan.FromSeconds(1);

    /// <summary>So long it looks whether it reaches all others, before it begins anew.</summary>
    static readonly TimeSpan entry = TimeSpan.FromSeconds(30);

    /// <summary>Of so many rooms it remembers on which machine they live. The memory for all is taken at its start.</summary>
    const int cached = 10_000;

    readonly ILogger log = logs.CreateLogger<Silo>();
    readonly SemaphoreSlim turn = new(1);
    readonly Lock beginning = new();
    Task<IHost>? running;
    readonly CancellationTokenSource end = new();

    /// <summary>Of the attempt to join the others that is under way, or was last.</summary>
    CancellationTokenSource attempt = new();

    /// <summary>Where it has tried to reach the others.</summary>
    IPEndPoint[] called = [];

    readonly Need others = new("The way to the other servers", logs.CreateLogger<Silo>());
    bool IsOver => end.IsCancellationRequested;

    /// <summary>The others have given this machine up while it stood still, and go on without what it held. It is back.</summary>
    public event Action? Returned;

    /// <summary>It is among the others now, and knows who they are.</summary>
    public event Action? Joined;

    /// <summary>Another machine has been given up, or has ended: its address.</summary>
    public event Action<string>? Lost;

    /// <summary>It couldn't join the others, and tries again. Until then nothing lives here, and who asks is told to come back.</summary>
    public bool IsCutOff { get; private set; }

    /// <summary>Whoever first needs what lives here makes it begin: that takes as long as the rest of a server, whose player wants his records first.</summary>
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

    /// <summary>Joins the other machines, however long that takes.</summary>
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

    /// <summary>Nobody waits here until it has joined them.</summary>
    static CloudException CutOff => new(Refused.Elsewhere, "this machine hasn't joined the others yet");

    /// <summary>While what is asked for is on its way to another machine, the caller is told to come back.</summary>
    public async Task<TReply> Ask<T, TReply>(string key, Func<T, Task<TReply>> ask) where T : IGrainWithStringKey
    {
        if (IsCutOff) throw CutOff;
        try { return await ask((await Running).Services.GetRequiredService<IGrainFactory>().Get<T>(key)); }
        catch (Exception fault) when (fault is OrleansException or TimeoutException or OperationCanceledException or ObjectDisposedException)
        {
            throw new CloudException(Refused.Later, "another machine takes over: " + fault.Message);
        }
    }

    /// <summary>Where the others find this machine's players, until it is given up.</summary>
    public async ValueTask<string> Address() =>
        IsCutOff ? throw CutOff : (await Running).Services.GetRequiredService<ILocalSiloDetails>().SiloAddress.ToParsableString();

    /// <summary>By which all know who is connected here. A machine that is alone begins no rooms only to say it.</summary>
    public ValueTask<string> Place() => database.IsShared ? Address() : new(database.Machine);

    public async Task<bool> IsThere(string place) => database.IsShared ? Members(await Running).CurrentSnapshot.Has(place) : place == database.Machine;

    /// <summary>Whether a machine is there, by its name. One that hangs may come back: while nobody can know, the caller is asked to try later.</summary>
    public async Task<bool> IsRunning(string machine)
    {
        if (machine == database.Machine) return true;
        if (!database.IsShared) return false;                   // a file has one server: the others were there before
        var host = await Running;
        if (Find(host, machine) is not { } found) return false;
        try
        {
            await Post(host, found.SiloAddress).Open().WaitAsync(sign);
            return true;
        }
        catch (Exception fault) when (fault is OrleansException or TimeoutException)
        {
            throw new CloudException(Refused.Later, "another machine hasn't been heard for a moment");
        }
    }

    /// <summary>The same for who holds what others need, and has asked before: nobody is waited for, and one that hangs counts as there.</summary>
    public bool Lists(string machine) => machine == database.Machine
        || database.IsShared && Find(running is { IsCompletedSuccessfully: true } joined ? joined.Result : throw CutOff, machine) != null;

    static ClusterMember? Find(IHost host, string machine) =>
        Members(host).CurrentSnapshot.Members.Values.FirstOrDefault(m => m.Name == machine && m.Status == SiloStatus.Active);

    /// <summary>Goes on with a match whose machine is gone, if this one can. It says whether it goes on.</summary>
    public Func<string, Task<bool>> TakesOver { get; set; } = static _ => Task.FromResult(false);

    /// <summary>This machine can't go on with a match. False: nor can another one.</summary>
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
                throw new CloudException(Refused.Later, "another machine hasn't been heard for a moment");
            }
        return false;
    }

    /// <summary>Tells players on all their devices, wherever those are connected.</summary>
    public async Task Tell<T>(string[] players, T notice)
    {
        var (host, text) = (await Running, CloudJson.Write(notice).GetRawText());
        var here = host.Services.GetRequiredService<Players>();
        Asker.Move(here.CountDevices(players) * (text.Length + Limits.Notice));
        foreach (var address in Active(host)) _ = Post(host, address).Tell(players, typeof(T).Name, text);
    }

    /// <summary>To all machines but this one.</summary>
    public async Task Pass(string news)
    {
        if (!database.IsShared) return;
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
        var known = new Dictionary<SiloAddress, bool>();                   // whether it is about to end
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
                if (!ends && !address.Equals(here)) Neighbour(address).Misses("it doesn't answer, and is given up. Its rooms and matches go on at the others");
                Lost?.Invoke(address.ToParsableString());
            }
        }
    }

    readonly ConcurrentDictionary<IPEndPoint, Need> neighbours = [];

    Need Neighbour(SiloAddress address) => neighbours.GetOrAdd(address.Endpoint, at => new($"The server at {at}", log));

    async Task<IHost> Begin()
    {
        Asker.Leave();                              // of whoever needed it first
        try
        {
            attempt = new();
            var host = await Enter(attempt.Token).WaitAsync(end.Token);          // a database that says nothing holds up no goodbye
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

    string Why(Exception fault) => "this one has no rooms until it is back. "
        + (IsTaken(fault) ? $"Another program has port {port}, on which they call each other"
            : fault.GetBaseException() is OrleansException or OperationCanceledException
                ? $"Does this machine reach {string.Join<IPEndPoint>(", ", called)}, and do the others reach its port {port}?"
            : fault.GetBaseException().Message);

    static bool IsTaken(Exception? fault) =>
        fault is AddressInUseException or SocketException { SocketErrorCode: SocketError.AddressAlreadyInUse }
        || fault != null && IsTaken(fault.InnerException);

    /// <param name="lost">the others have given this machine up before it was ready</param>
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

    /// <summary>A busy machine needs a while until it hears itself.</summary>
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
                log.LogWarning("The other machines have taken this one for lost. It joins them again.");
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
    /// Orleans refuses to stop what never ran, and to dispose of it once it has been stopped otherwise. Whatever that had begun would go on for ever,
    /// and one part of it without a pause.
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
        (running, IsCutOff) = (null, false);                    // it isn't on its way any more
        turn.Release();
    }
}

/// <summary>What this machine is called among the others. Orleans would number it by the clock, and turn away who comes back with a smaller one.</summary>
sealed record Here(string Name, string ClusterId, SiloAddress SiloAddress) : ILocalSiloDetails
{
    string ILocalSiloDetails.DnsHostName => Dns.GetHostName();

    /// <summary>There is none: only machines come in.</summary>
    SiloAddress ILocalSiloDetails.GatewayAddress => null!;
}

static class Machines
{
    /// <summary>Whether the machine with this address hasn't been given up.</summary>
    public static bool Has(this ClusterMembershipSnapshot all, string address) =>
        all.GetSiloStatus(SiloAddress.FromParsableString(address)) is SiloStatus.Active or SiloStatus.Joining;
}
