using System.Collections.Concurrent;
using System.Data.Common;
using System.Text.Json;
using Dapper;

namespace Velmora.Server;

/// <summary>
/// The online status of players, and what they show to friends. Each player has a row, which names the server to which
/// they are connected. Every server can read the row. If the named server fails, another one marks the player as
/// offline.
/// </summary>
sealed class Presences(Database database, Silo silo, ConnectedPlayers players, TimeProvider clock)
{
    /// <summary>
    /// Milliseconds for which a player's presence is kept after they go offline, because they may only have lost the
    /// connection.
    /// </summary>
    const long LifetimeMilliseconds = 600_000;

    const int PlayersPerQuery = 200;

    /// <param name="Machine">The server to which the player is connected, see <see cref="Silo.GetServerId"/>.</param>
    /// <param name="Changed">When the state was stored, in Unix milliseconds.</param>
    /// <param name="Keys">What the player shows to friends, as JSON.</param>
    sealed record State(string Machine, long Online, long Changed, string Keys);

    /// <param name="Player">The player whose presence has changed.</param>
    /// <param name="Other">A friend who is online.</param>
    sealed record Friend(string Player, string Other);

    /// <param name="Machine">The server to which the device was connected.</param>
    sealed record DeviceDisconnected(string Player, string Machine) : IClusterEvent;

    /// <summary>
    /// Runs the changes of one player one after the other. Each player has a queue of their own, because a change may
    /// wait long for the database.
    /// </summary>
    sealed class PendingChanges
    {
        public readonly SemaphoreSlim Semaphore = new(1);
        public int Count;
    }

    readonly Dictionary<string, PendingChanges> pendingChanges = [];

    public long Now => clock.GetUtcNow().ToUnixTimeMilliseconds();

    /// <summary>The players on this server who have set their presence.</summary>
    readonly ConcurrentDictionary<string, bool> playersWithPresence = [];

    public void SubscribeToEvents()
    {
        players.LastConnectionClosed += accountId =>
        {
            if (playersWithPresence.TryRemove(accountId, out _))
                _ = RetryUntilSuccess(() => Set(accountId, new(Online: false)), () => !players.IsConnected(accountId));
        };
        players.Events.Subscribe<DeviceDisconnected>(deviceDisconnected =>
            _ = RetryUntilSuccess(() => KeepOnline(deviceDisconnected),
                () => players.IsConnected(deviceDisconnected.Player)));
        silo.ServerLost += serverId => _ = RetryUntilSuccess(() => MarkPlayersOffline(serverId), static () => true);
        if (database.IsShared) silo.Joined += MarkLostPlayersOffline;
    }

    /// <summary>Repeats an action until the database is available, because nothing else would repeat it.</summary>
    async Task RetryUntilSuccess(Func<Task> action, Func<bool> isNeeded)
    {
        try
        {
            await Retry.Run(() => isNeeded() ? action() : Task.CompletedTask, int.MaxValue,
                canRetry: database.IsTransient);
        }
        catch (Exception exception) when (exception is DbException or CloudException or ObjectDisposedException)
        {
            // The server is shutting down, or no retry can help.
        }
    }

    /// <summary>Keeps a player online who has left another server but is connected here with a second device.</summary>
    async Task KeepOnline(DeviceDisconnected deviceDisconnected)
    {
        if (playersWithPresence.ContainsKey(deviceDisconnected.Player)
            && deviceDisconnected.Machine != await silo.GetServerId())
            await Set(deviceDisconnected.Player, new(Online: true));
    }

    /// <summary>Marks players as offline if their server has stopped.</summary>
    public void MarkLostPlayersOffline() => _ = RetryUntilSuccess(async () =>
    {
        var serverIds = await database.Read(c =>
            c.QueryAsync<string>("select distinct machine from presence where online = 1"));
        foreach (string serverId in serverIds)
            if (!await silo.IsMember(serverId)) await MarkPlayersOffline(serverId);
    }, static () => true);

    public async Task Set(string player, SetPresence change)
    {
        string serverId = await silo.GetServerId();
        if (change.Online != false) playersWithPresence[player] = true;
        PendingChanges? pending;
        lock (pendingChanges)
        {
            if (!pendingChanges.TryGetValue(player, out pending))
            {
                pending = new();
                pendingChanges.Add(player, pending);
            }
            pending.Count++;
        }
        await pending.Semaphore.WaitAsync();
        try
        {
            var friendEvent = await database.RunTransaction(work => Set(work, serverId, player, change));
            if (friendEvent != null) await NotifyFriends([player], friendEvent.Value);
        }
        finally
        {
            pending.Semaphore.Release();
            lock (pendingChanges)
            {
                pending.Count--;
                if (pending.Count == 0) pendingChanges.Remove(player);
            }
        }
    }

    /// <returns>The event to report to friends, or null if there is none.</returns>
    async Task<FriendEvent?> Set(Transaction transaction, string serverId, string player, SetPresence change)
    {
        // Adds the row if there is none. The update without a change locks and returns an existing one.
        var lastState = (await transaction.QueryFirst<State>("""
            insert into presence (account, machine, online, changed, keys) values (@player, '', 0, 0, '{}')
            on conflict (account) do update set account = excluded.account
            returning machine, online, changed, keys
            """, new { player }))!;
        // A player who has connected to another server after leaving this one stays online.
        if (change.Online == false && (lastState.Machine != serverId || lastState.Online == 0)) return null;
        bool wasOnline = lastState.Online == 1;
        bool isOnline = change.Online ?? wasOnline;
        var entries = GetVisibleEntries(wasOnline, lastState.Changed, lastState.Keys, Now);
        foreach (var (key, value) in change.Keys ?? [])
            if (value == null) entries.Remove(key);
            else if (entries.Count < Limits.MaxPresenceEntries || entries.ContainsKey(key)) entries[key] = value;
        string text = JsonSerializer.Serialize(entries, CloudJson.Options);
        await transaction.Execute("""
            update presence set machine = @serverId, online = @online, changed = @Now, keys = @text
            where account = @player
            """, new { serverId, online = isOnline ? 1L : 0L, Now, text, player });
        if (!isOnline) players.Events.Publish(transaction, new DeviceDisconnected(player, serverId));
        if (change.Keys != null) return FriendEvent.PresenceChanged;
        if (isOnline == wasOnline) return null;
        return isOnline ? FriendEvent.Online : FriendEvent.Offline;
    }

    /// <summary>Returns what a player shows to friends. It expires some time after they have gone offline.</summary>
    public static Dictionary<string, string> GetVisibleEntries(bool isOnline, long changed, string json, long now) =>
        isOnline || now - changed < LifetimeMilliseconds
            ? JsonSerializer.Deserialize<Dictionary<string, string>>(json, CloudJson.Options)!
            : [];

    /// <summary>
    /// Marks the players of a lost server as offline. The other servers share this task: the one that changes a row
    /// notifies the friends.
    /// </summary>
    async Task MarkPlayersOffline(string serverId)
    {
        string[] accountIds = await database.RunTransaction(transaction => transaction.QueryAll<string>(
            "update presence set online = 0, changed = @Now where machine = @serverId and online = 1 returning account",
            new { serverId, Now }));
        foreach (string[] chunk in accountIds.Chunk(PlayersPerQuery)) await NotifyFriends(chunk, FriendEvent.Offline);
    }

    /// <summary>Notifies friends on all servers, because they may have a device on each.</summary>
    async Task NotifyFriends(string[] accountIds, FriendEvent friendEvent)
    {
        var values = new DynamicParameters();
        string ids = SqlQuery.AddInClause(values, "about", accountIds);
        var rows = await database.Read(c => c.QueryAsync<Friend>($"""
            select link.owner as player, other.account as other
            from record link
            join presence other on other.account = link.data->>'{nameof(Friendship.other)}' and other.online = 1
            where link.class = '{Friendship.Class}' and link.owner in {ids}
            """, values));
        var friends = rows.ToLookup(static friend => friend.Player, static friend => friend.Other);
        if (friends.Count == 0) return;
        var presences = await database.Read(c =>
            c.QueryAsync<PresenceRow>($"{PresenceRow.SelectAllPlayersSql} and other.id in {ids}", values));
        foreach (var presence in presences)
        {
            if (!friends.Contains(presence.Id)) continue;
            var notification = new FriendNotification(friendEvent, presence.ToFriendRecord(Now));
            await silo.NotifyPlayers([.. friends[presence.Id]], notification);
        }
    }

    /// <summary>Returns a player as friends see them.</summary>
    public async Task<FriendRecord> GetFriendRecord(Transaction transaction, string player)
    {
        var presence = await transaction.QueryFirst<PresenceRow>(
            $"{PresenceRow.SelectAllPlayersSql} and other.id = @player", new { player });
        return presence!.ToFriendRecord(Now);
    }

    public static Task<int> DeleteExpired(Transaction transaction, long now) =>
        transaction.Execute("delete from presence where online = 0 and changed < @oldest",
            new { oldest = now - LifetimeMilliseconds });
}
