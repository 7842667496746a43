using System.Text.Json;
using Orleans.Concurrency;
using Orleans.Placement;
using Orleans.Runtime.Placement;

namespace Velmora.Server;

/// <summary>The grain through which a server hears from the others. Its key is that server's address in the cluster.</summary>
interface IPost : IGrainWithStringKey
{
    /// <summary>Tests whether the server responds.</summary>
    Task Open();

    /// <summary>Handles news from another server.</summary>
    [OneWay] Task Hear(string news);

    /// <summary>Continues a match that the caller can't continue. Returns false if this server can't either.</summary>
    Task<bool> TakeOver(string match);

    [OneWay] Task Tell([Immutable] string[] players, string name, string notice);
}

[AtItsMachine, KeepAlive, Reentrant]
sealed class Post(Players players, Silo silo) : Grain, IPost
{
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

/// <summary>The placement of a grain on the server whose address is its key, whoever calls it first. If that server is gone, calls fail.</summary>
sealed class AtItsMachine : PlacementStrategy
{
    public static readonly AtItsMachine Only = new();
}

[AttributeUsage(AttributeTargets.Class)]
sealed class AtItsMachineAttribute() : PlacementAttribute(AtItsMachine.Only);

sealed class ToItsMachine : IPlacementDirector
{
    public Task<SiloAddress> OnAddActivation(PlacementStrategy strategy, PlacementTarget target, IPlacementContext all)
    {
        var machine = SiloAddress.FromParsableString(target.GrainIdentity.Key.ToString()!);
        return all.GetCompatibleSilos(target).Contains(machine) ? Task.FromResult(machine) : throw new SiloUnavailableException($"{machine} is gone");
    }
}
