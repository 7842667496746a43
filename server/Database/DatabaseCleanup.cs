using Dapper;

namespace Velmora.Server;

/// <summary>The time of the last cleanup.</summary>
/// <param name="time">in Unix milliseconds</param>
sealed record CleanupTime(long time) : IRow
{
    public const string Id = "all";

    public static string Class => "_Cleanup";
}

/// <summary>The cleanup of outdated rows, at the start and then every ten minutes.</summary>
static class DatabaseCleanup
{
    static readonly TimeSpan rowLifetime = TimeSpan.FromDays(30), interval = TimeSpan.FromMinutes(10),
        maxMatchTime = TimeSpan.FromHours(3);

    /// <summary>Maximum rows to delete in one transaction, because other transactions wait for it.</summary>
    const int BatchSize = 1000;

    /// <summary>
    /// SQL at the end of a query for old rows of a class. PostgreSQL then reads them in the order of an index.
    /// Otherwise it might read all rows, because it expects to find enough old ones soon.
    /// </summary>
    public const string OldestFirst = "order by updated";

    /// <summary>How far the time for the cleanup advances at once, see <see cref="Advance"/>.</summary>
    static readonly TimeSpan maxStep = TimeSpan.FromHours(6);

    /// <summary>
    /// How much longer responses are kept in the first hour after a start. The clock may have been set forward
    /// meanwhile, and clients still repeat requests from before. A change whose response is gone would be made twice.
    /// </summary>
    static readonly TimeSpan extraResponseLifetime = TimeSpan.FromDays(1);

    public static Task Run(Database database, RowStore store, TimeProvider clock, ILogger log, CancellationToken end)
    {
        var startTime = clock.GetUtcNow();
        long startTimestamp = clock.GetTimestamp();
        return Task.WhenAll(
            PeriodicTask.Run(() => Clean(database, store, startTime, clock.GetElapsedTime(startTimestamp)), interval,
                "Cleaning the database", clock, log, end),
            PeriodicTask.Run(database.BackUp, interval, "Copying the database", clock, log, end));
    }

    /// <summary>
    /// Returns the time that decides what is outdated, in Unix milliseconds. It follows the clock, but only takes small
    /// steps: after a start, the clock may be a year ahead until a time server corrects it.
    /// </summary>
    /// <param name="expectedTime">
    /// The time that the clock shows if nobody has set it since the start. An earlier time only delays the cleanup.
    /// </param>
    static async Task<long> Advance(Transaction transaction, RowStore store, DateTimeOffset expectedTime)
    {
        long now = Math.Min(new DateTimeOffset(store.UtcNow).ToUnixTimeMilliseconds(),
            expectedTime.ToUnixTimeMilliseconds());
        var row = await store.Lock<CleanupTime>(transaction, CleanupTime.Id);
        if (row == null)
        {
            await store.Add(transaction, "", new CleanupTime(now), CleanupTime.Id);
            return 0;
        }
        long time = Math.Min(now, row.Read<CleanupTime>().time + (long)maxStep.TotalMilliseconds);
        await store.Replace(transaction, row, new CleanupTime(time));
        return time;
    }

    /// <param name="startTime">The time when the server started.</param>
    /// <param name="uptime">The time since then, whatever the clock says.</param>
    internal static async Task Clean(Database database, RowStore store, DateTimeOffset startTime, TimeSpan uptime)
    {
        long now = await database.RunTransaction(transaction => Advance(transaction, store, startTime + uptime));
        var responseDelay = uptime < Limits.ResponseLifetime ? extraResponseLifetime : TimeSpan.Zero;
        string[] connectedServers = await database.GetConnectedRunIds();
        var values = new DynamicParameters(new
        {
            oldestResponse = now - (long)responseDelay.TotalMilliseconds,
            oldest = now - (long)rowLifetime.TotalMilliseconds,
            oldestMatch = now - (long)maxMatchTime.TotalMilliseconds,
            BatchSize
        });
        string servers = SqlQuery.AddInClause(values, "server", connectedServers);
        await Remove("answer", "account, request", "at < @oldestResponse");
        foreach (string expiring in RowPolicy.ExpiringClasses)
            await Remove("record", "class, id", $"class = '{expiring}' and updated < @oldest {OldestFirst}");
        // Keep matches that are running, however old they are: the machine may have been suspended during a match.
        await Remove("record", "class, id", $"""
            class = '{RunningMatch.Class}' and updated < @oldestMatch
            and (data->>'{nameof(RunningMatch.Machine)}' in {servers}
                and cast(data->>'{nameof(RunningMatch.IsOver)}' as text) in ('0', 'false')) is not true
            {OldestFirst}
            """);
        await Remove("record", "class, id", $"""
            class = '{StoredMatchRules.Class}' and updated < @oldest
            and not exists (select 1 from record match
                where match.class = '{RunningMatch.Class}' and match.data->>'{nameof(RunningMatch.Rules)}' = record.id)
            {OldestFirst}
            """);
        Func<Transaction, long, Task<int>>[] cleanups = [RoomStore.DeleteOldRooms, Presences.DeleteExpired,
            Conversations.DeleteOldConversations];
        foreach (var clean in cleanups) await Repeat(transaction => clean(transaction, now));

        Task Remove(string table, string key, string condition) => Repeat(transaction => transaction.Execute($"""
            delete from {table} where ({key}) in (select {key} from {table} where {condition} limit @BatchSize)
            """, values));

        // Deletes one batch after the other until no full batch is left.
        async Task Repeat(Func<Transaction, Task<int>> deleteBatch)
        {
            while (await database.RunTransaction(deleteBatch) >= BatchSize) { }
        }
    }
}
