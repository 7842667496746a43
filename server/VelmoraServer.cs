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

/// <summary>The online side of the game: in the client's own process, as a program, or as one of several machines.</summary>
public sealed class VelmoraServer : IAsyncDisposable
{
    /// <summary>Where games knock.</summary>
    const string Door = "/players";

    static readonly TimeSpan patience = TimeSpan.FromSeconds(5), glance = TimeSpan.FromSeconds(1), minute = TimeSpan.FromMinutes(1),
        tolerated = TimeSpan.FromSeconds(10);

    readonly Database database;
    readonly RowStore store;
    readonly Settlements settlements;
    readonly Func<Task> close;

    VelmoraServer(Database database, RowStore store, Settlements settlements, Func<Task> close) =>
        (this.database, this.store, this.settlements, this.close) = (database, store, settlements, close);

    /// <summary>Where this machine's players find it.</summary>
    public required Uri Address { get; init; }

    /// <summary>Where who runs it reads what goes wrong.</summary>
    public required ILogger Log { get; init; }

    /// <summary>Where all lies that players own. After an update, or on another machine, that may be elsewhere than it was.</summary>
    public required string Keeps { get; init; }

    /// <summary>What players kept here was damaged, and this came in its place; null: all is well.</summary>
    public Damage? Damage => database.Damage;

    /// <summary>Tables, web and answers get ready beside each other: the game waits for them.</summary>
    public static async Task<VelmoraServer> Start(ServerOptions options)
    {
        var (gauges, over) = (new Gauges(options.Clock), new CancellationTokenSource());
        var database = Database.At(options.Database);
        Need? storage = null;
        var logs = ServerLog.Open(options.Log, gauges, options.Clock, IsMissing, over.Token);
        var log = logs.CreateLogger("Velmora.Server");
        storage = new(database.Name, log);
        var time = new Need("The right time", log);
        var ledger = new Ledger(options.Clock, options.LimitSpeed);
        var (desk, players) = (new Desk(database, ledger, options.Clock, gauges, log), new Players(new()));
        var building = Task.Run(() => Build(options, desk, players, ledger, logs));
        var relays = new Relays(options.Port, options.MatchClock ?? options.Clock, options.MatchSpeed, gauges, log);
        string data = options.Data ?? DataFolder.Find();
        var edition = options.Edition ?? Edition.Read(data);
        var ids = new Ids(options.Clock);
        var store = new RowStore(database, ids, options.Clock);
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
        players.News.Pass = silo.Pass;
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
        await joined;              // others have something to tell its first player
        await web.StartAsync();
        int port = new Uri(web.Services.GetRequiredService<IServer>().Features.Get<IServerAddressesFeature>()!.Addresses.First()
            .Replace("0.0.0.0", "127.0.0.1")).Port;
        var address = new Uri($"http://127.0.0.1:{port}");
        options.Opened?.Invoke(address);
        if (!database.IsShared && !options.AwaitsRooms) _ = silo.Join();              // beside its player's first questions: soon he wants one
        await tables;
        if (!database.IsShared) presences.Begin();
        if (database.Damage is { } damage)
            log.LogError("The database was damaged and lies at {Aside}; {What} serves.", damage.Aside,
                damage.From is { } from ? $"a copy from {from:g}" : "a new one");
        var end = web.Lifetime.ApplicationStopping;
        var chores = Task.WhenAll(roomStore.Run(end), codes.Run(end), Tidy(),
            new TaskSource(database, startRows, edition.TaskAddress, options.Clock, log).Run(end));
        gauges.Open(() => players.Count, () => roomStore.Held, () => relays.Matches, () => silo.IsCutOff);
        if (options.IsShared)
            chores = Task.WhenAll(chores, gauges.Run(database, store, $"{options.Reached}:{port}", log, end),
                Chore.Run(CompareClocks, minute, "The database's time", options.Clock, log, end));
        return new(database, store, settlements, Close)
        {
            Address = address, Log = log, Keeps = database.Name + (isNew ? " is new: nobody has played here yet" : " has all that lasts")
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

        // After a power cut another machine may be back later than this one.
        bool IsOnItsWay(Exception fault)
        {
            if (!database.IsShared || !database.Passes(fault)) return false;
            IsMissing(fault);
            return true;
        }

        // Servers believe each other's times, as those on a player's pass.
        async Task CompareClocks()
        {
            var before = options.Clock.GetUtcNow().UtcDateTime;
            if (await database.Time() is not { } there) return;
            var after = options.Clock.GetUtcNow().UtcDateTime;
            var ahead = there < before ? before - there : there > after ? after - there : TimeSpan.Zero;          // the answer may take long
            if (ahead.Duration() < tolerated) time.Has();
            else
                time.Misses($"this machine's clock is {ahead.Duration().TotalSeconds:0} s {(ahead > TimeSpan.Zero ? "ahead of" : "behind")} the database's. "
                    + "Let both ask a time server, as by timedatectl set-ntp true");
        }

        // Whoever needs it hears so, and who runs it reads it once.
        bool IsMissing(Exception fault)
        {
            if (database.Lacks(fault) is not { } why) return false;
            if (!storage!.Misses(why)) return true;
            _ = Await();
            return fault.GetBaseException() is not TimeoutException;            // it may be this question alone that takes too long: who runs it reads which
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

        // However long ago they were played: nobody else asks for them any more.
        async Task Tidy()
        {
            await where.Resume(end);
            await Cleaning.Run(database, options.Clock, log, end);
        }

        async Task Close()
        {
            await over.CancelAsync();
            // Not on the caller's thread: the players' connections may need it to close.
            await Task.Run(() => web.StopAsync(new CancellationTokenSource(TimeSpan.FromSeconds(1)).Token));
            await web.DisposeAsync();
            relays.Dispose();
            await saved.DisposeAsync();
            // One of the chores may be copying the database, or wait for one that is gone.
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
        web.UseForwardedHeaders(new() { ForwardedHeaders = ForwardedHeaders.XForwardedFor });        // believed of a program on this machine only
        web.Use(static (line, next) =>
        {
            line.Response.Headers.Connection = "close";                 // nobody has many questions but over a line of his own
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
        var settlements = new Settlements(database, store, silo, deeds, credit, players, log);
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
    /// Makes a player rich, for samples and tests: writes fields of his row of a class past all rules. No player can ask for it, only
    /// the program that has started this server.
    /// </summary>
    /// <returns>its id. Of a class with many rows it is always a new one</returns>
    public Task<string> Give(string account, string className, Fields fields) => database.Insist(async work =>
        (await store.Keep(work, className, account, await store.Lock(work, className, null, account), fields)).Id);

    /// <summary>The same for a kind of which he has one: <c>Give&lt;Gear&gt;(player, gear => gear.keyCount = 30)</c></summary>
    public Task<string> Give<T>(string account, Action<T> change) where T : class, IRow, new() =>
        database.Insist(async work => (await store.Change(work, account, change)).Id);

    /// <summary>For tests: a match has ended so.</summary>
    internal Task End(MatchResult result) => settlements.End(result);

    public async ValueTask DisposeAsync() => await close();
}
