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

/// <summary>The game's server: inside the client, as a program, or as one of several in a cluster.</summary>
public sealed class VelmoraServer : IAsyncDisposable
{
    /// <summary>The path to which clients connect.</summary>
    const string Door = "/players";

    static readonly TimeSpan patience = TimeSpan.FromSeconds(5), glance = TimeSpan.FromSeconds(1), minute = TimeSpan.FromMinutes(1),
        tolerated = TimeSpan.FromSeconds(10);

    readonly Database database;
    readonly RowStore store;
    readonly Settlements settlements;
    readonly Func<Task> close;

    VelmoraServer(Database database, RowStore store, Settlements settlements, Func<Task> close) =>
        (this.database, this.store, this.settlements, this.close) = (database, store, settlements, close);

    /// <summary>The address for players on this machine.</summary>
    public required Uri Address { get; init; }

    /// <summary>The operator's log.</summary>
    public required ILogger Log { get; init; }

    /// <summary>Tells the operator where the players' data are. An update or another machine may have changed that.</summary>
    public required string Keeps { get; init; }

    /// <summary>What has replaced a damaged database; null: nothing was damaged.</summary>
    public Damage? Damage => database.Damage;

    /// <summary>Starts a server. Database, web host and services start at the same time, because the game waits for them.</summary>
    public static async Task<VelmoraServer> Start(ServerOptions options)
    {
        var (gauges, over) = (new Gauges(options.Clock), new CancellationTokenSource());
        var database = Database.At(options.Database);
        Need? storage = null;
        var logs = ServerLog.Open(options.Log, gauges, options.Clock, IsMissing, over.Token);
        var log = logs.CreateLogger("Velmora.Server");
        storage = new(database.Name, log);
        var time = new Need("The clock check", log);
        var ledger = new Ledger(options.Clock, options.LimitSpeed);
        var (desk, players) = (new Desk(database, ledger, options.Clock, gauges, log), new Players(new()));
        var building = Task.Run(() => Build(options, desk, players, ledger, logs));
        var relays = new Relays(options.Port, options.MatchClock ?? options.Clock, options.MatchSpeed, gauges, log);
        string data = options.Data ?? DataFolder.Find();
        var edition = options.Edition ?? Edition.Read(data);
        var ids = new Ids(options.Clock);
        var store = new RowStore(database, ids, options.Clock)
        {
            Send = (player, rows) =>
            {
                if (database.IsShared || players.IsHere(player))
                    players.Send(player, new RowsNotice(player, [.. rows.Select(static row => Rights.ForOwner(row.Sent))]));
            }
        };
        var startRows = new StartRows(store, data, edition, sells: options.HasStandIns || edition.Payment != "empty");
        bool isNew = false;
        var tables = Task.Run(() => database.OrWhy(() => Retry.Run(Fill, attempts: int.MaxValue, mayPass: IsOnItsWay)));
        desk.Ready = tables;
        var content = new Lazy<Task<Sim.Content>>(options.Content ?? (() => Task.Run(() => Sim.Content.Load(data))));
        var roomStore = new RoomStore(database, options.Clock);
        var quick = new QuickStart(QuickMatchConfig.Read(data), Random.Shared);
        var blocks = new Blocks(database, players.News);
        var silo = new Silo(database, database.IsShared && options.Port > 0 ? options.Port + 1 : 0, logs,
            lend => lend.AddSingleton(players).AddSingleton(roomStore).AddSingleton(quick).AddSingleton(blocks));
        var presences = new Presences(database, silo, players, options.Clock);
        presences.Open();
        var joined = database.IsShared ? Join() : Task.CompletedTask;
        if (database.IsShared) players.News.Pass = silo.Pass;
        silo.Returned += players.News.Miss;
        var rooms = new Rooms(silo, players, presences, blocks, new(database, edition.TestUsers, options), ledger, content, options.Clock);
        var saved = new SavedMatches(
            options.Matches ?? (database.IsShared ? $"velmora-{options.Port}.matches" : Path.ChangeExtension(options.Database, "matches")), log);
        var (payments, settlements, where, codes) =
            Open(options, database, store, ids, desk, ledger, players, presences, blocks, relays, saved, silo, rooms, edition, content, log);
        rooms.Open(desk);
        var web = await building;
        if (options.HasStandIns)
        {
            new PublisherCheck(edition).Open(web);
            new Gateway(database, payments).Open(web);
        }
        await joined;              // the first player needs notifications from other servers
        await web.StartAsync();
        int port = new Uri(web.Services.GetRequiredService<IServer>().Features.Get<IServerAddressesFeature>()!.Addresses.First()
            .Replace("0.0.0.0", "127.0.0.1")).Port;
        var address = new Uri($"http://127.0.0.1:{port}");
        options.Opened?.Invoke(address);
        if (!database.IsShared && !options.AwaitsRooms) _ = silo.Join();              // in the background: the player will soon need a room
        await tables;
        if (!database.IsShared) presences.Begin();
        if (database.Damage is { } damage)
            log.LogError("The database was damaged. It has been moved to {Aside} and replaced by {What}", damage.Aside,
                damage.From is { } from ? $"a copy from {from:g}" : "a new one");
        var end = web.Lifetime.ApplicationStopping;
        var chores = Task.WhenAll(roomStore.Run(end), codes.Run(end), Tidy(),
            new TaskSource(database, startRows, edition.TaskAddress, options.Clock, log).Run(end));
        gauges.Open(() => players.Count, () => roomStore.Held, () => relays.Matches, () => silo.IsCutOff);
        if (options.IsShared)
            chores = Task.WhenAll(chores, gauges.Run(database, store, $"{options.Reached}:{port}", log, end),
                Chore.Run(CompareClocks, minute, "Reading the database's time", options.Clock, log, end));
        return new(database, store, settlements, Close)
        {
            Address = address, Log = log, Keeps = database.Name + (isNew ? " is new and empty" : " contains the players' data")
        };

        async Task<bool> Fill()
        {
            await database.Prepare();
            await database.Change(async work =>
            {
                await database.TakeTime(work);
                isNew = await work.First<string>($"select id from record where class = '{Person.Class}' limit 1") == null;
                return await startRows.Write(work);
            });
            return true;
        }

        // After a power cut the database's machine may take longer to start than this one.
        bool IsOnItsWay(Exception fault)
        {
            if (!database.IsShared || !database.Passes(fault)) return false;
            IsMissing(fault);
            return true;
        }

        // Servers rely on each other's times, such as those in a player's pass.
        async Task CompareClocks()
        {
            var before = options.Clock.GetUtcNow().UtcDateTime;
            if (await database.Time() is not { } there) return;
            var after = options.Clock.GetUtcNow().UtcDateTime;
            var ahead = there < before ? before - there : there > after ? after - there : TimeSpan.Zero;          // the query may take long
            if (ahead.Duration() < tolerated) time.Has();
            else
                time.Misses($"this machine's clock is {ahead.Duration().TotalSeconds:0} s {(ahead > TimeSpan.Zero ? "ahead of" : "behind")} the database's. "
                    + "Synchronize both with a time server, for example by timedatectl set-ntp true");
        }

        // The caller gets an error, and the log a single entry.
        bool IsMissing(Exception fault)
        {
            if (database.Lacks(fault) is not { } why) return false;
            if (!storage!.Misses(why)) return true;
            _ = Await();
            return fault.GetBaseException() is not TimeoutException;            // log timeouts as well: perhaps only this query is slow
        }

        async Task Await()
        {
            Asker.Leave();
            while (!over.IsCancellationRequested)
                try
                {
                    await database.Try();
                    storage.Has();
                    return;
                }
                catch (Exception) { await Task.Delay(glance); }
        }

        async Task Join()
        {
            await tables;
            await silo.Join();
        }

        // Saved matches go first, however old they are, because nobody else asks for them and the cleanup deletes old ones.
        async Task Tidy()
        {
            await where.Resume(end);
            await Cleaning.Run(database, options.Clock, log, end);
        }

        async Task Close()
        {
            await over.CancelAsync();
            // Not on the caller's thread, which the players' connections may need to close.
            await Task.Run(() => web.StopAsync(new CancellationTokenSource(TimeSpan.FromSeconds(1)).Token));
            await web.DisposeAsync();
            relays.Dispose();
            await saved.DisposeAsync();
            // A background job may be copying the database, or waiting for one that is down.
            await Task.WhenAll(silo.DisposeAsync().AsTask(), Task.WhenAny(chores, Task.Delay(patience)));
            await database.DisposeAsync();
            gauges.Dispose();
        }
    }

    static WebApplication Build(ServerOptions options, Desk desk, Players players, Ledger ledger, ILoggerFactory logs)
    {
        var builder = WebApplication.CreateEmptyBuilder(new());
        var lines = new Lines(ledger);
        builder.WebHost.UseKestrelCore().UseSockets(static s => s.MaxReadBufferSize = Limits.Unread).ConfigureKestrel(k =>
        {
            (k.Limits.MaxConcurrentConnections, k.Limits.MaxConcurrentUpgradedConnections) = (Limits.Unopened, Limits.Connections.All + Limits.Strangers.All);
            k.Listen(options.IsShared ? IPAddress.Any : IPAddress.Loopback, options.Port, port => port.Use(lines.Count));
        });
        builder.Services.AddRoutingCore();
        builder.Services.AddSignalR(static o =>
                (o.MaximumReceiveMessageSize, o.MaximumParallelInvocationsPerClient, o.KeepAliveInterval) = (Limits.LargestCall, 10, Pulse.Pause))
            .AddJsonProtocol(o => CloudJson.Set(o.PayloadSerializerOptions));
        builder.Services.AddSingleton(desk).AddSingleton(players).AddSingleton<IHostLifetime, NoSignals>().AddSingleton(logs);
        var web = builder.Build();
        web.UseForwardedHeaders(new() { ForwardedHeaders = ForwardedHeaders.XForwardedFor });        // only trusted from programs on this machine
        web.Use(static (line, next) =>
        {
            line.Response.Headers.Connection = "close";                 // clients send everything else over a WebSocket
            return next(line);
        });
        web.UseWhen(static line => line.Request.Path.StartsWithSegments(Door), door => door.Use(lines.Open));
        web.UseRouting();
        var hub = new ConnectionBuilder(web.Services).UseHub<PlayerHub>().Build();
        web.Map(Door, PlayerLine.Hold(players.Calls, ledger, hub, web.Lifetime.ApplicationStopping));
        players.Hub = web.Services.GetRequiredService<IHubContext<PlayerHub>>();
        return web;
    }

    static (Payments, Settlements, Whereabouts, GiftCodes) Open(ServerOptions options, Database database, RowStore store, Ids ids, Desk desk, Ledger ledger,
        Players players, Presences presences, Blocks blocks, Relays relays, SavedMatches saved, Silo silo, Rooms rooms, Edition edition,
        Lazy<Task<Sim.Content>> content, ILogger log)
    {
        Func<string, IPlatform?> platforms = name => Platforms.Of(name, options.HasStandIns);
        new Friendships(database, store, players, presences, blocks, platforms).Open(desk);
        store.Open(desk);
        var names = new Names(store, options.Data ?? DataFolder.Find());
        new Accounts(database, store, ids, players, names, new(options.Host, log, options.Clock), ledger, options.Clock, platforms).Open(desk);
        new Conversations(database, store, players, blocks, ledger, options.Clock).Open(desk);
        new Leaderboard(database).Open(desk);
        var deeds = new Deeds(store, options.Clock);
        deeds.Open(desk);
        var credit = new CreditScores(store, edition);
        credit.Open(desk);
        var settlements = new Settlements(database, store, silo, deeds, credit, log);
        settlements.Open(desk);
        new Arrivals(database, store, deeds, settlements, options.Clock, edition).Open(desk);
        var codes = new GiftCodes(database, store, deeds, options.Clock, edition.GiftCodes, log);
        codes.Open(desk);
        new Letters(store, deeds).Open(desk);
        new Renaming(database, store, deeds, players, names).Open(desk);
        var receipts = new Receipts(database, store, deeds);
        receipts.Open(desk);
        var payments = new Payments(store, receipts, ids, options.HasStandIns);
        payments.Open(desk);
        new Versions(edition, content).Open(desk);
        var (rules, entrants) = (new RuleBooks(store, content, options.Program), new Entrants(database, content, log));
        var stage = new MatchStage(database, store, relays, saved, rules, entrants, settlements, ledger, options, log);
        var where = new Whereabouts(database, store, silo, players.News, relays, saved, rules, stage, options, log);
        where.Open();
        new Matches(database, store, rooms, content, rules, entrants, where, ledger, options).Open(desk);
        return (payments, settlements, where, codes);
    }

    /// <summary>
    /// Writes fields of a player's row regardless of all rules, for samples and tests. Players can't request it, only the program that has started
    /// this server.
    /// </summary>
    /// <returns>The row's ID. If the class has many rows per player, it is always a new one.</returns>
    public Task<string> Give(string account, string className, Fields fields) => database.Insist(async work =>
        (await store.Keep(work, className, account, await store.Lock(work, className, null, account), fields)).Id);

    /// <summary>Changes a row of which a player has only one: <c>Give&lt;Gear&gt;(player, gear => gear.keyCount = 30)</c></summary>
    public Task<string> Give<T>(string account, Action<T> change) where T : class, IRow, new() =>
        database.Insist(async work => (await store.Change(work, account, change)).Id);

    /// <summary>Ends a match with this result, for tests.</summary>
    internal Task End(MatchResult result) => settlements.End(result);

    public async ValueTask DisposeAsync() => await close();
}
