using System.Text.Json;
using Orleans.Concurrency;
using Orleans.Placement;
using Orleans.Runtime.Placement;

namespace Velmora.Server;

/// <summary>
/// The grain through which a server receives calls from the other servers. The grain's key is the receiving server's
/// address in the cluster.
/// </summary>
interface IServerMessenger : IGrainWithStringKey
{
    /// <summary>Tests whether the server responds.</summary>
    Task Ping();

    /// <summary>Handles an <see cref="IClusterEvent"/> from another server.</summary>
    [OneWay] Task HandleEvent(string message);

    /// <summary>Continues a match that the caller can't continue. Returns false if this server can't either.</summary>
    Task<bool> TakeOver(string match);

    [OneWay] Task NotifyPlayers([Immutable] string[] accountIds, string name, string json);
}

[OnKeyedServer, KeepAlive, Reentrant]
sealed class ServerMessenger(ConnectedPlayers players, Silo silo) : Grain, IServerMessenger
{
    public Task Ping() => Task.CompletedTask;

    public Task HandleEvent(string message)
    {
        players.Events.HandleMessage(message);
        return Task.CompletedTask;
    }

    public Task<bool> TakeOver(string match) => silo.TakeOverMatch(match);

    public Task NotifyPlayers(string[] accountIds, string name, string json)
    {
        players.NotifyLocal(accountIds, new(name, JsonSerializer.Deserialize<JsonElement>(json)));
        return Task.CompletedTask;
    }
}

/// <summary>
/// A strategy that places a grain on the server whose address is the grain's key, not on the caller's server. If the
/// server with that address has stopped, calls fail.
/// </summary>
sealed class KeyedServerPlacement : PlacementStrategy
{
    public static readonly KeyedServerPlacement Instance = new();
}

[AttributeUsage(AttributeTargets.Class)]
sealed class OnKeyedServerAttribute() : PlacementAttribute(KeyedServerPlacement.Instance);

sealed class KeyedServerDirector : IPlacementDirector
{
    public Task<SiloAddress> OnAddActivation(PlacementStrategy strategy, PlacementTarget target,
        IPlacementContext context)
    {
        var address = SiloAddress.FromParsableString(target.GrainIdentity.Key.ToString()!);
        if (!context.GetCompatibleSilos(target).Contains(address))
            throw new SiloUnavailableException($"the server at {address} has stopped");
        return Task.FromResult(address);
    }
}
