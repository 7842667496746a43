/*
 * Checks how a server joins, leaves and rejoins the Orleans cluster. Most tests start a TestServer
 * only for its database and run a Silo of their own on it, with services that make a start fail at
 * a chosen point. The client test fakes a server without a cluster by changing responses. The last
 * two run real server processes and edit the membership table, the row of class _Silos, behind
 * their backs.
 */
using Dapper;
using Microsoft.Extensions.DependencyInjection;
using Microsoft.Extensions.Logging.Abstractions;
using Orleans;
using Orleans.Runtime;

namespace Velmora.Server.Tests;

public sealed class SiloTests
{
    /// <summary>The server retries when it starts, and again after the others have declared it dead.</summary>
    [Fact]
    public async Task Server_retries_until_it_joins_the_cluster()
    {
        await using var storage = await TestServer.Start();
        await using var database = Database.Create(storage.Database);
        int tries = 0;
        // This callback runs once per try and fails on odd ones. Tries 1 and 2 make up the first
        // join, tries 3 and 4 the one after the fatal error, hence the 4 below.
        await using var silo = new Silo(database, 0, NullLoggerFactory.Instance, services =>
        {
            tries++;
            if (tries % 2 == 1) throw new IOException("no connection");
            services.AddSingleton(new ConnectedPlayers(new()));
        });
        // A semaphore remembers a signal that comes before the test waits for it, and it can be
        // used for both joins.
        using var rejoinSignal = new SemaphoreSlim(0);
        silo.Rejoined += () => rejoinSignal.Release();
        // The caller gets the error of the first try at once and is sent to another server, while
        // the silo keeps trying in the background.
        var exception = await Assert.ThrowsAsync<CloudException>(() => silo.GetAddress().AsTask());
        Assert.Equal(CloudError.TryOtherServer, exception.Code);
        await rejoinSignal.WaitAsync();
        ((IFatalErrorHandler)silo).OnFatalException(this, "", null);
        await rejoinSignal.WaitAsync();
        Assert.Equal((4, false), (tries, silo.IsDisconnected));
        await silo.GetAddress();
    }

    /// <summary>Makes the first start fail after parts of the silo have started.</summary>
    sealed class FailingSiloPart : ILifecycleParticipant<ISiloLifecycle>
    {
        /// <summary>
        /// Kept from one try to the next, because the same instance is registered each time. So
        /// only the first start fails.
        /// </summary>
        bool hasFailed;

        public TaskCompletionSource StopSignal { get; } = new();

        public void Participate(ISiloLifecycle silo)
        {
            // Subscribes to an early stage, which has started by the time the later one below
            // fails. Its stop callback therefore runs only if the silo is shut down properly after
            // the failure.
            silo.Subscribe(nameof(FailingSiloPart), ServiceLifecycleStage.RuntimeServices,
                static _ => Task.CompletedTask, _ =>
            {
                // The second silo calls this, too, when it stops, and SetResult would throw then.
                StopSignal.TrySetResult();
                return Task.CompletedTask;
            });
            silo.Subscribe(nameof(FailingSiloPart), ServiceLifecycleStage.AfterRuntimeGrainServices, _ =>
            {
                if (hasFailed) return Task.CompletedTask;
                hasFailed = true;
                throw new IOException("no connection");
            });
        }
    }

    [Fact]
    public async Task Server_stops_a_half_started_silo_before_it_retries()
    {
        await using var storage = await TestServer.Start();
        await using var database = Database.Create(storage.Database);
        var failingPart = new FailingSiloPart();
        await using var silo = new Silo(database, 0, NullLoggerFactory.Instance,
            services => services.AddSingleton(new ConnectedPlayers(new()))
                .AddSingleton<ILifecycleParticipant<ISiloLifecycle>>(failingPart));
        // The first start fails here. The test then waits for the stop of that silo before it
        // expects the retry to succeed.
        await Assert.ThrowsAsync<CloudException>(() => silo.GetAddress().AsTask());
        await Wait.For(failingPart.StopSignal.Task);
        await Wait.For(silo.Join());
    }

    /// <summary>
    /// Declares the server dead before it can call itself for the first time, as may happen on busy machines.
    /// </summary>
    sealed class DeadServerFilter : IIncomingGrainCallFilter
    {
        /// <summary>
        /// The address of the first start. A silo that starts again has a new address, so its calls
        /// pass.
        /// </summary>
        SiloAddress? firstAddress;

        /// <summary>
        /// Set after construction, because the silo needs the filter first and the filter needs the
        /// silo.
        /// </summary>
        public IFatalErrorHandler? Silo { get; set; }

        public Task Invoke(IIncomingGrainCallContext call)
        {
            if (call.Grain is not ServerMessenger messenger) return call.Invoke();
            var address = messenger.GrainContext.Address.SiloAddress;
            // The first call stores its own address and so counts as equal. Calls from the first
            // start go on to the failure below, those from later starts go through.
            if (address != (firstAddress ??= address)) return call.Invoke();
            Silo!.OnFatalException(this, "", null);
            throw new SiloUnavailableException("the server was declared dead");
        }
    }

    [Fact]
    public async Task Server_starts_again_when_declared_dead_during_its_start()
    {
        await using var storage = await TestServer.Start();
        await using var database = Database.Create(storage.Database);
        var filter = new DeadServerFilter();
        await using var silo = new Silo(database, 0, NullLoggerFactory.Instance,
            services => services.AddSingleton(new ConnectedPlayers(new()))
                .AddSingleton<IIncomingGrainCallFilter>(filter));
        // Must happen before Join, whose first call to the messenger already uses it.
        filter.Silo = silo;
        await Wait.For(silo.Join());
    }

    /// <summary>A server that can't join the cluster can read accounts, but has no rooms.</summary>
    [Fact]
    public async Task Client_leaves_a_server_that_cannot_join_the_cluster()
    {
        await using var firstServer = await TestServer.Start();
        await using var secondServer = await TestServer.Start();
        Uri? isolatedAddress = null;
        Uri? lastAddress = null;
        // Declared before it is assigned, because the interceptor below refers to the connection
        // it belongs to.
        Connection player = null!;
        player = new(firstServer.Address, secondServer.Address)
        {
            Clock = FairClock.Read, RequestTimeout = Wait.Timeout,
            Interceptor = async (_, send) =>
            {
                lastAddress = await player.GetAddress();
                // Whichever server the client picks first becomes the isolated one. Its responses
                // are all turned into TryOtherServer, so the request can succeed only at the other
                // address.
                isolatedAddress ??= lastAddress;
                var response = await send();
                return lastAddress == isolatedAddress ? response with { Code = CloudError.TryOtherServer } : response;
            }
        };
        Assert.NotEmpty(await player.Request(new AskRegions()));
        Assert.NotEqual(isolatedAddress, lastAddress);
        await player.DisposeAsync();
    }

    [PostgresFact]
    public async Task Restarted_server_replaces_a_predecessor_whose_clock_was_ahead()
    {
        await using var servers = await ServerProcesses.Start();
        var restartedServer = servers.All[1];
        // Ends the process but leaves its row entry, which the new process will find as its
        // predecessor.
        restartedServer.Dispose();
        await using var database = Database.Create(servers.Database);
        // In the table, the server's address ends with "@" and its start time. A 9 as the first digit of the start time
        // puts it into the future.
        string addressPattern = $"(:{restartedServer.Address.Port + 1})@1";
        // For example, ":5001@17" becomes ":5001@97": \1 puts back the port, and only the first
        // digit of the start time changes.
        await database.RunTransaction(transaction => transaction.Execute("""
            update record
            set revision = revision + 1, data = regexp_replace(data::text, @addressPattern, '\1@9', 'g')::jsonb
            where class = '_Silos'
            """, new { addressPattern }));
        await Wait.For(restartedServer.Start());
    }

    /// <summary>
    /// Servers may be missing from the table when a standby database takes over without the latest entries, or when a
    /// server starts while the database is down.
    /// </summary>
    [PostgresFact]
    public async Task Servers_missing_from_the_membership_table_form_a_cluster_again()
    {
        await using var servers = await ServerProcesses.Start();
        await using var database = Database.Create(servers.Database);
        // Counts the entries of the table that are active. The status may be stored as a name or
        // as a number, and ->> turns either into text.
        Task<int> CountActiveServers() => database.Read(static c => c.ExecuteScalarAsync<int>("""
            select count(*) from record, jsonb_each(data->'All') as entry
            where class = '_Silos' and entry.value->>'Status' in ('Active', '3')
            """));
        Assert.Equal(2, await CountActiveServers());
        // Removes both servers from the table while their processes keep running.
        await database.RunTransaction(static transaction => transaction.Execute("""
            update record set data = '{ "Name": "another", "First": "nobody", "All": {} }' where class = '_Silos'
            """));
        // The count can reach 2 again only if both servers have entered themselves anew.
        await Wait.Until(async () => await CountActiveServers() == 2);
        await using var player = servers.All[0].Connect();
        // Signing in shows that the server also serves players again.
        await player.SignIn(DeviceKey.Create(), isNew: true);
    }
}
