using System.Text.Json;
using Orleans.Concurrency;
using Orleans.Placement;
using Orleans.Runtime.Placement;

namespace Velmora.Server;

/// <summary>Brings the players of one machine what happens on another. Its key is that machine's address.</summary>
interface IPost : IGrainWithStringKey
{
    /// <summary>Says whether the machine is there.</summary>
    Task Open();

    /// <summary>What the machines tell each other.</summary>
    [OneWay] Task Hear(string news);

    /// <summary>Whoever asks can't go on with this match. It says whether this machine does.</summary>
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

/// <summary>It lives on the machine whose address is its key, whoever calls it first, and nowhere when that is gone.</summary>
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
