using System.Collections.Concurrent;
using Dapper;

namespace Velmora.Server;

/// <summary>
/// The row's owner has blocked the other player, who can no longer send messages to the owner or find them.
/// </summary>
sealed record Block(string other) : IPlayerRelation { public static string Class => "_Block"; }

/// <summary>An event for all servers: a player has blocked or unblocked another one.</summary>
/// <param name="Who">The account ID of the player who has blocked or unblocked the other one.</param>
sealed record BlockChanged(string Who, string Other, bool IsBlocked) : IClusterEvent;

/// <summary>
/// Finds out whether players have blocked each other. Everything that brings players together checks this first.
/// </summary>
sealed class Blocks
{
    const int MaxCached = 10_000;

    readonly Database database;

    /// <summary>
    /// Cached block lists, by account ID. An entry is added before the database is read, so that no change in between
    /// is missed.
    /// </summary>
    readonly ConcurrentDictionary<string, Lazy<Task<HashSet<string>>>> cache = [];

    public Blocks(Database database, ClusterEvents clusterEvents)
    {
        this.database = database;
        clusterEvents.Subscribe<BlockChanged>(change => cache.TryRemove(change.Who, out _));
        clusterEvents.Missed += cache.Clear;
    }

    /// <returns>Those of <paramref name="others"/> who have blocked the player.</returns>
    public async Task<HashSet<string>> FindBlockersOf(string accountId, params IEnumerable<string> others)
    {
        var values = new DynamicParameters();
        var rowIds = others.Select(other => Friendships.GetRowId(other, accountId));
        string ids = SqlQuery.AddInClause(values, "link", rowIds);
        return [.. await database.Read(c =>
            c.QueryAsync<string>($"select owner from record where class = '{Block.Class}' and id in {ids}", values))];
    }

    /// <summary>
    /// Returns whether a player has blocked another one. Cached, because it is checked for everybody who enters a
    /// player's room.
    /// </summary>
    public async Task<bool> HasBlocked(string accountId, string other)
    {
        if (!cache.TryGetValue(accountId, out var blockedPlayers))
        {
            if (cache.Count >= MaxCached) cache.Clear();
            blockedPlayers = cache.GetOrAdd(accountId,
                new Lazy<Task<HashSet<string>>>(() => GetPlayersBlockedBy(accountId)));
        }
        try { return (await blockedPlayers.Value).Contains(other); }
        catch (Exception)
        {
            cache.TryRemove(new(accountId, blockedPlayers));
            throw;
        }
    }

    /// <returns>The players whom this player has blocked.</returns>
    public async Task<HashSet<string>> GetPlayersBlockedBy(string accountId) =>
        [.. await database.Read(c => c.QueryAsync<string>(
            $"select data->>'{nameof(Block.other)}' from record where class = '{Block.Class}' and owner = @accountId",
            new { accountId }))];
}
