using System.Text.Json;
using Orleans.Concurrency;
using Orleans.Placement;

namespace Velmora.Server;

/// <summary>Brings the players of one machine what happens on another. Its key is that machine's address.</summary>
interface IPost : IGrainWithStringKey
{
    /// <summary>The machine opens it itself, so that it is there.</summary>
    Task Open();

    /// <summary>What the machines tell each other.</summary>
    [OneWay] Task Hear(string news);

    /// <summary>Whoever asks can't go on with this match. It says whether this machine does.</summary>
    Task<bool> TakeOver(string match);

    [OneWay] Task Tell([Immutable] string[] players, string name, string notice);
}

[PreferLocalPlacement, KeepAlive, Reentrant]
sealed class Post(Players players, Silo silo, ILocalSiloDetails here) : Grain, IPost
{
    /// <summary>That machine is gone, and its players with it.</summary>
    public override Task OnActivateAsync(CancellationToken end)
    {
        if (this.GetPrimaryKeyString() != here.SiloAddress.ToParsableString()) DeactivateOnIdle();
        return Task.CompletedTask;
    }

    public Task Open() => Task.CompletedTask;

    public Task Hear(string news)
    {
        players.News.Hear(news);
        return Task.CompletedTask;
    }

    public Task<bool> TakeOver(string match) => silo.TakesOver(match);

    public Task Tell(string[] accounts, string name, string notice)
    {
        players.Tell(accounts, new(name, JsonSerializer.Deserialize<JsonElement>(notice)));
        return Task.CompletedTask;
    }
}
