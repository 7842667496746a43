using Dapper;

namespace Velmora.Server;

/// <summary>The time of the last cleanup, see <see cref="DatabaseCleanup"/>.</summary>
/// <param name="time">in Unix milliseconds</param>
sealed record CleanupTime(long time) : IRow
{
    public const string Id = "all";

    public static string Class => "_Cleanup";
}

/// <summary>
/// The cleanup of outdated rows, at the start and then every ten minutes. The clock may be years ahead or behind until
/// a time server corrects it, and nothing may be deleted because of that.
/// </summary>
sealed class DatabaseCleanup(Database database, RowStore store, RoomStore roomStore, TimeProvider clock)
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

    /// <summary>How far the time for the cleanup moves at once, see <see cref="Advance"/>.</summary>
    static readonly TimeSpan maxStep = TimeSpan.FromHours(6);

    /// <summary>
    /// How much longer responses are kept in the first hour after the clock was set forward. Clients still repeat
    /// requests from before, and a change whose response is gone would be made twice. The time for the cleanup advances
    /// less than this in an hour, even if eight servers share the database and each of them moves it.
    /// </summary>
    static readonly TimeSpan extraResponseLifetime = TimeSpan.FromDays(14);

    /// <summary>Smaller changes of the clock have no effect.</summary>
    static readonly TimeSpan clockTolerance = TimeSpan.FromMinutes(1);

    /// <summary>
    /// The timestamp at which this object noticed that the clock was set forward. It may also have happened before the
    /// server's start.
    /// </summary>
    long lastClockChange = clock.GetTimestamp();

    /// <summary>The time that the clock shows at timestamp 0. It only changes when the clock is set.</summary>
    DateTimeOffset clockStart = clock.GetUtcNow() - clock.GetElapsedTime(0);

    public Task Run(ILogger log, CancellationToken end) => Task.WhenAll(
        PeriodicTask.Run(Clean, interval, "Cleaning the database", clock, log, end),
        PeriodicTask.Run(database.BackUp, interval, "Copying the database", clock, log, end));

    /// <summary>
    /// Returns the time of the last cleanup, and the time that now decides what is outdated, in Unix milliseconds. It
    /// follows the clock in small steps, and is never later than the clock. In the first cleanup, nothing is outdated.
    /// </summary>
    async Task<(long LastTime, long Time)> Advance(Transaction transaction, long clockTime)
    {
        var row = await store.Lock<CleanupTime>(transaction, CleanupTime.Id);
        if (row == null)
        {
            await store.Add(transaction, "", new CleanupTime(clockTime), CleanupTime.Id);
            return (0, 0);
        }
        long lastTime = row.Read<CleanupTime>().time, maxChange = (long)maxStep.TotalMilliseconds;
        // The time also goes back in small steps. Otherwise, if the clock showed 1970 for some minutes, the time would
        // need more than a year to return.
        long time = Math.Clamp(clockTime, lastTime - maxChange, lastTime + maxChange);
        await store.Replace(transaction, row, new CleanupTime(time));
        return (lastTime, Math.Min(clockTime, time));
    }

    /// <summary>Notices if the clock was set forward after the last cleanup.</summary>
    void CheckClock()
    {
        var lastClockStart = clockStart;
        clockStart = clock.GetUtcNow() - clock.GetElapsedTime(0);
        if (clockStart - lastClockStart > clockTolerance) lastClockChange = clock.GetTimestamp();
    }

    /// <summary>Runs the cleanup once.</summary>
    internal async Task Clean()
    {
        CheckClock();
        bool isClockNew = clock.GetElapsedTime(lastClockChange) < Limits.ResponseLifetime;
        long clockTime = clock.GetUtcNow().ToUnixTimeMilliseconds();
        var (lastTime, time) = await database.RunTransaction(transaction => Advance(transaction, clockTime));
        // While the clock is still behind, rows would look outdated even with its current time.
        bool isBehind = clockTime <= lastTime - extraResponseLifetime.TotalMilliseconds;
        if (isClockNew && !isBehind) await RenewRows(lastTime, clockTime);
        await RemoveRows(time, responseDelay: isClockNew ? extraResponseLifetime : TimeSpan.Zero);
    }

    /// <summary>
    /// Gives the current time to rows that were stored while the clock was behind. They seem so old that the last
    /// cleanup would have deleted them.
    /// </summary>
    async Task RenewRows(long lastTime, long clockTime)
    {
        await Renew("answer", "account, request", "at", "at < @oldest", extraResponseLifetime);
        foreach (string expiring in RowPolicy.ExpiringClasses) await RenewClass(expiring, rowLifetime);
        await RenewClass(StoredConversation.Class, Conversations.Lifetime);

        Task RenewClass(string name, TimeSpan lifetime) => Renew("record", "class, id", "updated",
            $"class = '{name}' and updated < @oldest {OldestFirst}", lifetime);

        Task Renew(string table, string key, string timeColumn, string condition, TimeSpan lifetime) =>
            Repeat(transaction => transaction.Execute($"""
                update {table} set {timeColumn} = @clockTime
                where ({key}) in (select {key} from {table} where {condition} limit @BatchSize)
                """, new { clockTime, oldest = lastTime - (long)lifetime.TotalMilliseconds, BatchSize }));
    }

    /// <param name="now">the time that decides what is outdated, in Unix milliseconds</param>
    /// <param name="responseDelay">how much longer responses are kept</param>
    async Task RemoveRows(long now, TimeSpan responseDelay)
    {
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
        foreach (string expiring in RowPolicy.ExpiringClasses.Where(static name => name != MatchOutcome.Class))
            await Remove("record", "class, id", $"class = '{expiring}' and updated < @oldest {OldestFirst}");
        // While a match has a result, a player without an outcome gets the reward.
        await Remove("record", "class, id", $"""
            class = '{MatchOutcome.Class}' and updated < @oldest
            and not exists (select 1 from record result where result.class = '{MatchResult.Class}'
                and result.id = replace(record.id, ':' || record.owner, ''))
            {OldestFirst}
            """);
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
        await Repeat(roomStore.DeleteOldRooms);
        await Repeat(transaction => Presences.DeleteExpired(transaction, now));
        await Repeat(transaction => Conversations.DeleteOldConversations(transaction, now));

        Task Remove(string table, string key, string condition) => Repeat(transaction => transaction.Execute($"""
            delete from {table} where ({key}) in (select {key} from {table} where {condition} limit @BatchSize)
            """, values));
    }

    /// <summary>Changes one batch after the other until no full batch is left.</summary>
    async Task Repeat(Func<Transaction, Task<int>> changeBatch)
    {
        while (await database.RunTransaction(changeBatch) >= BatchSize) { }
    }
}
