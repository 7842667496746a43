using System.Net;
using Microsoft.AspNetCore.Builder;
using Microsoft.AspNetCore.Hosting;
using Microsoft.AspNetCore.Hosting.Server;
using Microsoft.AspNetCore.Hosting.Server.Features;
using Microsoft.AspNetCore.SignalR;
using Microsoft.Extensions.DependencyInjection;
using Microsoft.Extensions.Hosting;
using Velmora.Sim;

namespace Velmora.Server;

/// <summary>The online side of the game: in the client's own process, as a program, or as one of several machines.</summary>
public sealed class VelmoraServer : IAsyncDisposable
{
    const int LargestMessage = 1 << 20;

    readonly WebApplication web;
    readonly Database database;
    readonly Relays relays;

    VelmoraServer(WebApplication web, Database database, Relays relays) => (this.web, this.database, this.relays) = (web, database, relays);

    /// <summary>Where this machine's players find it.</summary>
    public Uri Address { get; private set; } = null!;

    public static async Task<VelmoraServer> Start(ServerOptions options)
    {
        var database = Database.At(options.Database);
        string data = options.Data ?? DataFolder.Find();
        var edition = Edition.Read(data);
        var ids = new Ids(options.Clock);
        var records = new Records(database, ids, options.Clock);
        var tables = Task.Run(async () =>
        {
            await database.Prepare();
            await database.Change(new StartRows(records, data, edition).Write);
        });
        var builder = WebApplication.CreateEmptyBuilder(new());
        builder.WebHost.UseKestrelCore().ConfigureKestrel(k => k.Listen(options.IsShared ? IPAddress.Any : IPAddress.Loopback, options.Port));
        builder.Services.AddRoutingCore();
        builder.Services.AddSignalR(o => (o.MaximumReceiveMessageSize, o.MaximumParallelInvocationsPerClient) = (LargestMessage, 10))
            .AddJsonProtocol(o => CloudJson.Set(o.PayloadSerializerOptions));
        builder.Services.AddSingleton(new Desk(database, options.Clock, options.Log))
            .AddSingleton(database).AddSingleton<News>().AddSingleton<Players>();
        builder.Services.AddSingleton<IHostLifetime, Lifetime>();
        var web = builder.Build();
        web.UseRouting();
        web.MapHub<PlayerHub>("/players");

        var (desk, players, news) = (web.Services.GetRequiredService<Desk>(), web.Services.GetRequiredService<Players>(), web.Services.GetRequiredService<News>());
        records.Open(desk);
        Func<string, IPlatform?> platforms = _ => options.HasStandIns ? new LocalPlatform() : null;
        new Accounts(database, records, ids, players, options.Clock, platforms).Open(desk);
        var friendships = new Friendships(database, records, players, news, new(), platforms);
        friendships.Open(desk);
        new Conversations(database, records, players, news, ids).Open(desk);
        new Leaderboard(database, records).Open(desk);
        new Receipts(database, records, ids, options.Clock, options.HasStandIns).Open(desk);
        new Functions(records, ids, options.Clock, edition).Open(desk);
        var relays = new Relays(options.Port, options.Clock, options.Log);
        new Matches(database, records, ids, options.Clock, relays, options.Host).Open(desk);
        if (options.HasStandIns) new GiftCodes(database, records, edition, options.Clock).Open(web);

        await Task.WhenAll(tables, web.StartAsync());
        await friendships.Arrive();
        _ = Cleaning.Run(database, options.Clock, options.Log, web.Lifetime.ApplicationStopping);
        var address = web.Services.GetRequiredService<IServer>().Features.Get<IServerAddressesFeature>()!.Addresses.First();
        return new(web, database, relays) { Address = new($"http://127.0.0.1:{new Uri(address.Replace("0.0.0.0", "127.0.0.1")).Port}") };
    }

    public async ValueTask DisposeAsync()
    {
        // Not on the caller's thread: the players' connections may need it to close.
        await Task.Run(() => web.StopAsync(new CancellationTokenSource(TimeSpan.FromSeconds(1)).Token));
        await web.DisposeAsync();
        relays.Dispose();
        await database.DisposeAsync();
    }

    /// <summary>Signals are the program's business: in the client they close the window.</summary>
    sealed class Lifetime : IHostLifetime
    {
        public Task WaitForStartAsync(CancellationToken stop) => Task.CompletedTask;
        public Task StopAsync(CancellationToken stop) => Task.CompletedTask;
    }
}
