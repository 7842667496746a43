using System.Text.Json;
using Orleans.Concurrency;
using Orleans.Placement;
using Orleans.Runtime.Placement;

namespace Velmora.Server;

/// <summary>
/// The grain through which a server hears from the others. Its key is that server's address in the cluster.
/// </summary>
interface IServerMessenger : IGrainWithStringKey
{
    /// <summary>Tests whether the server responds.</summary>
    Task Ping();

    /// <summary>Handles news from another server.</summary>
    [OneWay] Task HandleEvent(string message);

    /// <summary>Continues a match that the caller can't continue. Returns false if this server can't either.</summary>
    Task<bool> TakeOver(string match);

    [OneWay] Task NotifyPlayers([Immutable] string[] players, string name, string notice);
}

[OnKeyedServer, KeepAlive, Reentrant]
sealed class ServerMessenger(ConnectedPlayers players, Silo silo) : Grain, IServerMessenger
{
    public Task Ping() => Task.CompletedTask;

    public Task HandleEvent(string message)
    {
        players.Events.Handle(message);
        return Task.CompletedTask;
    }

    public Task<bool> TakeOver(string match) => silo.TakeOverMatch(match);

    public Task NotifyPlayers(string[] accounts, string name, string notice)
    {
        players.Notify(accounts, new(name, JsonSerializer.Deserialize<JsonElement>(notice)));
        return Task.CompletedTask;
    }
}

/// <summary>
/// The placement of a grain on the server whose address is its key, not on that of the caller. If that server is gone,
/// calls fail.
/// </summary>
sealed class KeyedServerPlacement : PlacementStrategy
{
    public static readonly KeyedServerPlacement Instance = new();
}

[AttributeUsage(AttributeTargets.Class)]
sealed class OnKeyedServerAttribute() : PlacementAttribute(KeyedServerPlacement.Instance);

sealed class KeyedServerDirector : IPlacementDirector
{
    public Task<SiloAddress> OnAddActivation(PlacementStrategy strategy, PlacementTarget target, IPlacementContext all)
    {
        var machine = SiloAddress.FromParsableString(target.GrainIdentity.Key.ToString()!);
        if (!all.GetCompatibleSilos(target).Contains(machine)) throw new SiloUnavailableException($"{machine} is gone");
        return Task.FromResult(machine);
    }
}
