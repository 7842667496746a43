using System.Collections.Concurrent;
using System.Data.Common;
using System.Text.Json;
using Dapper;

namespace Velmora.Server;

/// <summary>
/// The online status of players, and what they show to friends. It is a row that belongs to the server to which a player is connected. Every server
/// can read it, and if that server fails, another one marks the player as offline.
/// </summary>
sealed class Presences(Database database, Silo silo, Players players, TimeProvider clock)
{
    /// <summary>Milliseconds for which a player's presence is kept after a disconnection. They may only have lost the connection.</summary>
    const long Kept = 600_000;

    const int AtOnce = 200;

    sealed record State(string Machine, long Online, long Changed, string Keys);
    sealed record Friend(string Player, string Other);
    sealed record Left(string Player, string Machine);

    /// <summary>A player's changes, one after the other. They may wait long for the database, and other players don't wait for them.</summary>
    sealed class Saying
    {
        public readonly SemaphoreSlim Turn = new(1);
        public int Count;
    }

    readonly Dictionary<string, Saying> saying = [];

    public long Now => clock.GetUtcNow().ToUnixTimeMilliseconds();

    /// <summary>The players on this server who have set their presence.</summary>
    readonly ConcurrentDictionary<string, bool> said = [];

    public void Open()
    {
        players.Gone += who =>
        {
            if (said.TryRemove(who, out _)) _ = AtLast(() => Set(who, new(Online: false)), () => !players.IsHere(who));
        };
        players.News.Hear<Left>(left => _ = AtLast(() => Stay(left), () => players.IsHere(left.Player)));
        silo.Lost += machine => _ = AtLast(() => Lose(machine), static () => true);
        if (database.IsShared) silo.Joined += Begin;
    }

    /// <summary>Repeats work until the database is available again, because nobody else will request it.</summary>
    async Task AtLast(Func<Task> what, Func<bool> isStillSo)
    {
        try { await Retry.Run(() => isStillSo() ? what() : Task.CompletedTask, int.MaxValue, mayPass: database.Passes); }
        catch (Exception fault) when (fault is DbException or CloudException or ObjectDisposedException) { }           // shutting down, or no retry can help
    }

    /// <summary>Keeps a player online who has left another server but is connected here with a second device.</summary>
    async Task Stay(Left left)
    {
        if (said.ContainsKey(left.Player) && left.Machine != await silo.Place()) await Set(left.Player, new(Online: true));
    }

    /// <summary>Marks players as offline whose server no longer runs.</summary>
    public void Begin() => _ = AtLast(async () =>
    {
        foreach (string machine in await database.Read(c => c.QueryAsync<string>("select distinct machine from presence where online = 1")))
            if (!await silo.IsThere(machine)) await Lose(machine);
    }, static () => true);

    public async Task Set(string player, SetPresence change)
    {
        string here = await silo.Place();
        if (change.Online != false) said[player] = true;
        Saying own;
        lock (saying) (own = saying.TryGetValue(player, out var known) ? known : saying[player] = new()).Count++;
        await own.Turn.WaitAsync();
        try
        {
            var news = await database.Change(work => Set(work, here, player, change));
            if (news is { } what) await Tell([player], what);
        }
        finally
        {
            own.Turn.Release();
            lock (saying)
                if (--own.Count == 0) saying.Remove(player);
        }
    }

    /// <returns>The event to report to friends; null: none.</returns>
    async Task<FriendEvent?> Set(Work work, string here, string player, SetPresence change)
    {
        var before = (await work.First<State>("""
            insert into presence (account, machine, online, changed, keys) values (@player, '', 0, 0, '{}')
            on conflict (account) do update set account = excluded.account
            returning machine, online, changed, keys
            """, new { player }))!;
        if (change.Online == false && (before.Machine != here || before.Online == 0)) return null;          // connected to another server by now
        bool isOnline = change.Online ?? before.Online == 1;
        var keys = Told(before.Online == 1, before.Changed, before.Keys, Now);
        foreach (var (key, value) in change.Keys ?? [])
            if (value == null) keys.Remove(key);
            else if (keys.Count < Limits.PresenceKeys || keys.ContainsKey(key)) keys[key] = value;
        await work.Execute("update presence set machine = @here, online = @online, changed = @Now, keys = @text where account = @player",
            new { here, online = isOnline ? 1L : 0L, Now, text = JsonSerializer.Serialize(keys, CloudJson.Options), player });
        if (!isOnline) await players.News.Say(work, new Left(player, here));
        return change.Keys != null ? FriendEvent.Presence : isOnline == (before.Online == 1) ? null : isOnline ? FriendEvent.Online : FriendEvent.Offline;
    }

    /// <summary>Returns what a player shows to friends. It expires some time after they have gone offline.</summary>
    public static Dictionary<string, string> Told(bool isOnline, long changed, string keys, long now) =>
        isOnline || now - changed < Kept ? JsonSerializer.Deserialize<Dictionary<string, string>>(keys, CloudJson.Options)! : [];

    /// <summary>Marks the players of a lost server as offline. The others share the work: the one that changes a row notifies the friends.</summary>
    async Task Lose(string machine)
    {
        string[] gone = await database.Change(
            work => work.All<string>("update presence set online = 0, changed = @Now where machine = @machine and online = 1 returning account",
                new { machine, Now }));
        foreach (string[] some in gone.Chunk(AtOnce)) await Tell(some, FriendEvent.Offline);
    }

    /// <summary>Notifies friends on all servers, because they may have a device on each.</summary>
    async Task Tell(string[] about, FriendEvent what)
    {
        var values = new DynamicParameters();
        string these = Query.List(values, "about", about);
        var friends = (await database.Read(c => c.QueryAsync<Friend>($"""
            select link.owner as player, other.account as other
            from record link join presence other on other.account = link.data->>'{nameof(Friendship.other)}' and other.online = 1
            where link.class = '{Friendship.Class}' and link.owner in {these}
            """, values))).ToLookup(static friend => friend.Player, static friend => friend.Other);
        if (friends.Count == 0) return;
        foreach (var who in await database.Read(c => c.QueryAsync<Seen>($"{Seen.Anybody} and other.id in {these}", values)))
            if (friends.Contains(who.Id)) await silo.Tell([.. friends[who.Id]], new FriendNotice(what, who.At(Now)));
    }

    /// <summary>Returns a player as friends see them.</summary>
    public async Task<FriendRecord> See(Work work, string player) =>
        (await work.First<Seen>($"{Seen.Anybody} and other.id = @player", new { player }))!.At(Now);

    /// <returns>Those of the accounts that are online.</returns>
    public async Task<HashSet<string>> Among(IEnumerable<string> accounts)
    {
        var values = new DynamicParameters();
        string these = Query.List(values, "sought", accounts);
        return [.. await database.Read(c => c.QueryAsync<string>($"select account from presence where online = 1 and account in {these}", values))];
    }

    public static Task<int> Clean(Work work, long now) => work.Execute("delete from presence where online = 0 and changed < @then", new { then = now - Kept });
}
