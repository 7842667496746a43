using System.Net;
using Microsoft.AspNetCore.Builder;
using Microsoft.AspNetCore.Connections;
using Microsoft.AspNetCore.Hosting;
using Microsoft.AspNetCore.Hosting.Server;
using Microsoft.AspNetCore.Hosting.Server.Features;
using Microsoft.AspNetCore.HttpOverrides;
using Microsoft.AspNetCore.SignalR;
using Microsoft.Extensions.DependencyInjection;
using Microsoft.Extensions.Hosting;
using Velmora.Sim;

namespace Velmora.Server;

/// <summary>
/// The game server. It runs inside the client, as a program, or as one of several servers in a cluster.
/// </summary>
public sealed class VelmoraServer : IAsyncDisposable
{
    /// <summary>The path to which clients connect.</summary>
    const string HubPath = "/players";

    static readonly TimeSpan closeTimeout = TimeSpan.FromSeconds(5), probeInterval = TimeSpan.FromSeconds(1),
        clockCheckInterval = TimeSpan.FromMinutes(1), maxClockDifference = TimeSpan.FromSeconds(10);

    readonly Database database;
    readonly RowStore store;
    readonly Settlements settlements;
    readonly SharedAttempt databaseStart;
    readonly Func<Task> close;

    VelmoraServer(Database database, RowStore store, Settlements settlements, SharedAttempt databaseStart,
        Func<Task> close)
    {
        this.database = database;
        this.store = store;
        this.settlements = settlements;
        this.databaseStart = databaseStart;
        this.close = close;
    }

    /// <summary>The address for players on this machine.</summary>
    public required Uri Address { get; init; }

    /// <summary>The operator's log.</summary>
    public required ILogger Log { get; init; }

    /// <summary>Completes when the server has opened its database, however many attempts that takes.</summary>
    public required Task Ready { get; init; }

    /// <summary>
    /// Returns a text for the operator that says where the players' data are. An update or a move may have changed the
    /// place.
    /// </summary>
    public required Func<string> DescribeDatabase { get; init; }

    /// <summary>
    /// Returns whether the database file was damaged after the start. The next start replaces it by its backup copy.
    /// </summary>
    public required Func<bool> IsDatabaseDamaged { get; init; }

    /// <summary>The replacement of a damaged database, or null if nothing was damaged.</summary>
    public Damage? Damage => database.Damage;

    /// <summary>Starts a server. Throws if it can't open its database.</summary>
    public static async Task<VelmoraServer> Start(ServerOptions options)
    {
        var server = await StartListening(options);
        try
        {
            await server.databaseStart.Run();
            await server.Ready;
            return server;
        }
        catch (Exception)
        {
            await server.DisposeAsync();
            throw;
        }
    }

    /// <summary>
    /// Starts a server, and returns as soon as players can connect. Their requests wait for the database. If it can't
    /// be opened, the requests fail, and the next request tries again. Database, web host and services start at the
    /// same time, because the game waits for them.
    /// </summary>
    public static async Task<VelmoraServer> StartListening(ServerOptions options)
    {
        var metrics = new ServerMetrics(options.Clock);
        var shutdown = new CancellationTokenSource();
        var database = Database.Create(options.Database, options.MaxStepsPerStatement);
        DependencyMonitor? databaseMonitor = null;
        var logs = ServerLog.Open(options.Log, metrics, options.Clock, ReportOutage, shutdown.Token);
        var log = logs.CreateLogger("Velmora.Server");
        databaseMonitor = new(database.Name, log);
        var clockMonitor = new DependencyMonitor("The clock check", log);
        var players = new ConnectedPlayers(new());
        var quotas = new QuotaTracker(options.Clock, options.RateLimitFactor) { NewPlayers = players.NewPlayers };
        var dispatcher = new RequestDispatcher(database, quotas, options.Clock, metrics, log);
        var webHostTask = Task.Run(() => BuildWebHost(options, dispatcher, players, quotas, logs));
        var matchClock = options.MatchClock ?? options.Clock;
        var relays = new RelayPorts(options.Port, matchClock, options.MatchSpeed, metrics, log);
        string dataFolder = options.Data ?? DataFolder.Find();
        var edition = options.Edition ?? Edition.Read(dataFolder);
        var ids = new IdGenerator(options.Clock);
        var store = new RowStore(database, ids, options.Clock)
        {
            Send = (player, rows) =>
            {
                // With several servers, the player may be connected to another one.
                if (database.IsShared || players.IsConnected(player))
                {
                    RowData[] visible = [.. rows.Select(static row => RowPolicy.ForOwner(row.AsRowData))];
                    players.Send(player, new RowsNotice(player, visible));
                }
            }
        };
        var seedRows = new SeedRows(store, dataFolder, edition,
            hasShop: options.HasStandIns || edition.Payment != "empty");
        var roomStore = new RoomStore(database, options.Clock);
        bool isNew = false, isDamaged = false;
        var databaseStart = new SharedAttempt(() => database.RunOrExplain(
            () => Retry.Run(PrepareDatabase, attempts: int.MaxValue, canRetry: IsStarting)));
        _ = databaseStart.Run();
        dispatcher.Prepare = databaseStart.Run;
        var content = new Lazy<Task<Sim.Content>>(options.Content
            ?? (() => Task.Run(() => Sim.Content.Load(dataFolder))));
        var quickStart = new QuickStart(QuickMatchConfig.Read(dataFolder), Random.Shared);
        var blocks = new Blocks(database, players.Events);
        var searchers = new SearcherReader(database, edition.TestUsers, options);
        int clusterPort = database.IsShared && options.Port > 0 ? options.Port + 1 : 0;         // 0: any free port
        var silo = new Silo(database, clusterPort, logs,
            services => services.AddSingleton(players).AddSingleton(roomStore).AddSingleton(quickStart)
                .AddSingleton(blocks).AddSingleton(searchers));
        var presences = new Presences(database, silo, players, options.Clock);
        presences.SubscribeToEvents();
        var joinTask = database.IsShared ? Join() : Task.CompletedTask;
        if (database.IsShared) players.Events.Broadcast = silo.Broadcast;
        silo.Rejoined += players.Events.ReportMissed;
        var rooms = new RoomService(silo, players, quotas, content, options.Clock);
        string defaultMatches = database.IsShared ? $"velmora-{options.Port}.matches"
            : Path.ChangeExtension(options.Database, "matches");
        var savedMatches = new SavedMatches(options.Matches ?? defaultMatches, log);
        var (payments, settlements, locator, giftCodes) =
            CreateServices(options, database, store, ids, dispatcher, quotas, players, presences, blocks, relays,
                savedMatches, silo, rooms, edition, content, log);
        rooms.RegisterHandlers(dispatcher);
        var web = await webHostTask;
        if (options.HasStandIns)
        {
            new FakePublisherService(edition).MapEndpoints(web);
            new FakePaymentGateway(database, payments).MapEndpoints(web);
        }
        int port = options.Port;
        var shutdownToken = web.Lifetime.ApplicationStopping;
        metrics.AddSources(() => players.Count, () => roomStore.RoomCount, () => relays.MatchCount,
            () => silo.IsDisconnected);
        // Record the status before joining the other servers, because operators look for servers that can't join.
        var backgroundTasks = options.AcceptsRemoteClients ? RecordStatus() : Task.CompletedTask;
        await joinTask;              // the first player needs notifications from other servers
        await web.StartAsync();
        var addresses = web.Services.GetRequiredService<IServer>().Features.Get<IServerAddressesFeature>()!.Addresses;
        port = new Uri(addresses.First().Replace("0.0.0.0", "127.0.0.1")).Port;
        var address = new Uri($"http://127.0.0.1:{port}");
        var ready = StartBackgroundTasks();
        return new(database, store, settlements, databaseStart, Close)
        {
            Address = address, Log = log, Ready = ready,
            DescribeDatabase = () => database.Name + (isNew ? " is new and empty" : " contains the players' data"),
            IsDatabaseDamaged = () => isDamaged
        };

        async Task StartBackgroundTasks()
        {
            await databaseStart.Success.WaitAsync(shutdownToken);
            // The player will soon need a room.
            if (!database.IsShared && !options.StartsRoomsOnDemand) _ = silo.Join();
            if (!database.IsShared) presences.MarkLostPlayersOffline();
            if (database.Damage is { } damage)
                log.LogError("The database was {Problem} and has been replaced by {What}",
                    damage.DamagedFile is { } file ? $"damaged (the file is now {file})" : "missing",
                    damage.BackupTime is { } backupTime ? $"a copy from {backupTime:g}" : "a new one");
            if (database.HasOtherServer)
                log.LogWarning("{Database} is already in use by another server. Players of the two servers can't meet. "
                    + "Stop one of the servers, or let both use PostgreSQL", database.Name);
            if (database.NewerBackup is { } newerBackup)
                log.LogWarning("The database is older than its backup copy, which has been kept as {File}",
                    newerBackup);
            backgroundTasks = Task.WhenAll(backgroundTasks, roomStore.Run(shutdownToken), giftCodes.Run(shutdownToken),
                ResumeMatches(),
                new DailyTaskSource(database, seedRows, edition.TaskAddress, options.Clock, log).Run(shutdownToken));
            if (options.AcceptsRemoteClients)
                backgroundTasks = Task.WhenAll(backgroundTasks, PeriodicTask.Run(CompareClocks, clockCheckInterval,
                    "Reading the database's time", options.Clock, log, shutdownToken));
        }

        async Task RecordStatus()
        {
            await databaseStart.Success.WaitAsync(shutdownToken);
            await metrics.Run(database, store, () => $"{options.PublicHost}:{port}", log, shutdownToken);
        }

        async Task<bool> PrepareDatabase()
        {
            await database.Initialize();
            await roomStore.SetTime();
            await database.RunTransaction(async transaction =>
            {
                await database.RemoveTimeLimit(transaction);
                string? player = await transaction.QueryFirst<string>(
                    $"select id from record where class = '{PlayerProfile.Class}' limit 1");
                isNew = player == null;
                return await seedRows.Write(transaction);
            });
            return true;
        }

        // Returns whether to wait for the database. After a power cut, its machine may take longer to start than this
        // one.
        bool IsStarting(Exception exception)
        {
            if (!database.IsShared || !database.IsTransient(exception)) return false;
            ReportOutage(exception);
            return true;
        }

        // Servers use times from other servers, such as the expiry time of a player's pass.
        async Task CompareClocks()
        {
            var before = options.Clock.GetUtcNow().UtcDateTime;
            if (await database.GetUtcTime() is not { } databaseTime) return;
            var after = options.Clock.GetUtcNow().UtcDateTime;
            roomStore.FollowTime(databaseTime);
            // The query may take long, so any time between the two is right.
            var difference = TimeSpan.Zero;
            if (databaseTime < before) difference = before - databaseTime;
            else if (databaseTime > after) difference = after - databaseTime;
            if (difference.Duration() < maxClockDifference) clockMonitor.ReportAvailable();
            else
                clockMonitor.ReportFailure($"this machine's clock is {difference.Duration().TotalSeconds:0} s "
                    + $"{(difference > TimeSpan.Zero ? "ahead of" : "behind")} the database's. "
                    + "Synchronize both with a time server, for example by timedatectl set-ntp true");
        }

        // Logs a database outage once. Returns whether the log has an entry for the outage that caused this exception.
        bool ReportOutage(Exception exception)
        {
            if (database.ExplainOutage(exception) is not { } reason) return false;
            bool isDamage = database.IsDamage(exception);
            if (isDamage) isDamaged = true;
            if (!databaseMonitor!.ReportFailure(reason) || isDamage) return true;
            _ = WaitForDatabase();
            // Log timeouts as well: perhaps only this query is slow.
            return exception.GetBaseException() is not TimeoutException;
        }

        async Task WaitForDatabase()
        {
            CallerContext.ClearCurrent();
            while (!shutdown.IsCancellationRequested)
                try
                {
                    await database.TestWrite();
                    databaseMonitor.ReportAvailable();
                    return;
                }
                catch (Exception) { await Task.Delay(probeInterval); }
        }

        async Task Join()
        {
            await databaseStart.Run();
            await silo.Join();
        }

        // Continues the saved matches. Only then the cleanup starts, because it would delete old matches.
        async Task ResumeMatches()
        {
            await locator.Resume(shutdownToken);
            await new DatabaseCleanup(database, store, roomStore, options.Clock).Run(log, shutdownToken);
        }

        async Task Close()
        {
            await shutdown.CancelAsync();
            // Stop on another thread, because the players' connections may need the caller's thread to close.
            await Task.Run(() => web.StopAsync(new CancellationTokenSource(TimeSpan.FromSeconds(1)).Token));
            await web.DisposeAsync();
            relays.Dispose();
            await savedMatches.DisposeAsync();
            await ready.ConfigureAwait(ConfigureAwaitOptions.SuppressThrowing);
            // A background job may be copying the database, or waiting for a database that is down.
            await Task.WhenAll(silo.DisposeAsync().AsTask(), Task.WhenAny(backgroundTasks, Task.Delay(closeTimeout)));
            await database.DisposeAsync();
            metrics.Dispose();
        }
    }

    static WebApplication BuildWebHost(ServerOptions options, RequestDispatcher dispatcher, ConnectedPlayers players,
        QuotaTracker quotas, ILoggerFactory logs)
    {
        var builder = WebApplication.CreateEmptyBuilder(new());
        var connectionLimiter = new ConnectionLimiter(quotas);
        builder.WebHost.UseKestrelCore().UseSockets(static s => s.MaxReadBufferSize = Limits.ReadBufferBytes)
            .ConfigureKestrel(k =>
        {
            k.Limits.MaxConcurrentConnections = Limits.MaxSilentConnections;
            k.Limits.MaxConcurrentUpgradedConnections = Limits.Connections.PerServer
                + Limits.AnonymousConnections.PerServer;
            k.Listen(options.AcceptsRemoteClients ? IPAddress.Any : IPAddress.Loopback, options.Port,
                port => port.Use(connectionLimiter.TrackConnections));
        });
        builder.Services.AddRoutingCore();
        builder.Services.AddSignalR(static o =>
        {
            o.MaximumReceiveMessageSize = Limits.MaxRequestBytes;
            o.MaximumParallelInvocationsPerClient = 10;
            o.KeepAliveInterval = HeartbeatProtocol.Interval;
        }).AddJsonProtocol(o => CloudJson.Configure(o.PayloadSerializerOptions));
        builder.Services.AddSingleton(dispatcher).AddSingleton(players)
            .AddSingleton<IHostLifetime, SignalFreeLifetime>().AddSingleton(logs);
        var web = builder.Build();
        // By default, forwarded addresses are only trusted if they come from a proxy on this machine.
        web.UseForwardedHeaders(new() { ForwardedHeaders = ForwardedHeaders.XForwardedFor });
        web.Use(static (context, next) =>
        {
            // Clients send everything else over a WebSocket.
            context.Response.Headers.Connection = "close";
            return next(context);
        });
        web.UseWhen(static context => context.Request.Path.StartsWithSegments(HubPath),
            app => app.Use(connectionLimiter.AcceptWebSocket));
        web.UseRouting();
        var hub = new ConnectionBuilder(web.Services).UseHub<PlayerHub>().Build();
        web.Map(HubPath, PlayerConnectionContext.CreateHandler(players.PendingRequests, quotas, hub,
            web.Lifetime.ApplicationStopping));
        players.Hub = web.Services.GetRequiredService<IHubContext<PlayerHub>>();
        return web;
    }

    static (Payments, Settlements, MatchLocator, GiftCodes) CreateServices(ServerOptions options, Database database,
        RowStore store, IdGenerator ids, RequestDispatcher dispatcher, QuotaTracker quotas, ConnectedPlayers players,
        Presences presences, Blocks blocks, RelayPorts relays, SavedMatches savedMatches, Silo silo, RoomService rooms,
        Edition edition, Lazy<Task<Sim.Content>> content, ILogger log)
    {
        Func<string, IPlatform?> findPlatform = name => Platforms.Find(name, options.HasStandIns);
        new Friendships(database, store, players, presences, blocks, findPlatform).RegisterHandlers(dispatcher);
        new RowRequests(database, store).RegisterHandlers(dispatcher);
        var names = new NameRegistry(store, options.Data ?? DataFolder.Find());
        new Accounts(database, store, ids, players, names, new(options.Host, log, options.Clock), quotas, options.Clock,
            findPlatform).RegisterHandlers(dispatcher);
        new Conversations(database, store, players, blocks, quotas, options.Clock).RegisterHandlers(dispatcher);
        new Leaderboard(database).RegisterHandlers(dispatcher);
        var playerActions = new PlayerActions(store, options.Clock);
        playerActions.RegisterHandlers(dispatcher);
        var lostMatches = new LostMatches(silo, options.Clock);
        var credit = new CreditScores(store, lostMatches, edition);
        credit.RegisterHandlers(dispatcher);
        var settlements = new Settlements(database, store, lostMatches, playerActions, players, credit, log);
        settlements.RegisterHandlers(dispatcher);
        new PlayerLoader(database, store, playerActions, settlements, options.Clock, edition)
            .RegisterHandlers(dispatcher);
        var giftCodes = new GiftCodes(database, store, playerActions, new(quotas, players), options.Clock,
            edition.GiftCodes, log);
        giftCodes.RegisterHandlers(dispatcher);
        new MailRewards(store, playerActions).RegisterHandlers(dispatcher);
        new RenameService(database, store, playerActions, players, names).RegisterHandlers(dispatcher);
        var receipts = new Receipts(database, store, playerActions);
        receipts.RegisterHandlers(dispatcher);
        var payments = new Payments(store, receipts, ids, options.HasStandIns);
        payments.RegisterHandlers(dispatcher);
        new VersionService(edition, content).RegisterHandlers(dispatcher);
        var rules = new MatchRulesStore(store, content, options.Program);
        var playerFactory = new MatchPlayerFactory(database, content, log);
        var limiter = new MatchLimiter(players);
        var matchHost = new MatchHost(database, store, relays, savedMatches, rules, playerFactory, settlements, players,
            limiter, quotas, options, log);
        var locator = new MatchLocator(database, store, silo, players.Events, relays, savedMatches, rules, matchHost,
            options, log);
        locator.SubscribeToEvents();
        new MatchService(database, store, rooms, content, rules, playerFactory, locator, limiter, quotas, options)
            .RegisterHandlers(dispatcher);
        return (payments, settlements, locator, giftCodes);
    }

    /// <summary>
    /// Writes fields of a player's row regardless of all rules, for samples and tests. Players can't request it, only
    /// the program that has started this server.
    /// </summary>
    /// <returns>The row's ID. If the class has many rows per player, it is always a new one.</returns>
    public Task<string> OverwriteRow(string account, string className, Fields fields) =>
        database.RunTransactionWithRetry(async transaction =>
    {
        var lastRow = await store.Lock(transaction, className, null, account);
        var savedRow = await store.SaveFields(transaction, className, account, lastRow, fields);
        return savedRow.Id;
    });

    /// <summary>
    /// Changes a row of which a player has only one: <c>OverwriteRow&lt;HeirloomInventory&gt;(player, heirlooms =>
    /// heirlooms.keyCount = 30)</c>
    /// </summary>
    public Task<string> OverwriteRow<T>(string account, Action<T> change) where T : class, IRow, new() =>
        database.RunTransactionWithRetry(async transaction => (await store.Update(transaction, account, change)).Id);

    /// <summary>Ends a match with this result, for tests.</summary>
    internal Task RecordResult(MatchResult result) => settlements.RecordResult(result);

    public async ValueTask DisposeAsync() => await close();
}
