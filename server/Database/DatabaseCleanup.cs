namespace Velmora.Server;

/// <summary>The cleanup of outdated rows, at the start and then every ten minutes.</summary>
static class DatabaseCleanup
{
    static readonly TimeSpan rowLifetime = TimeSpan.FromDays(30), interval = TimeSpan.FromMinutes(10),
        maxMatchTime = TimeSpan.FromHours(3);

    /// <summary>Maximum rows to delete in one transaction, because other transactions wait for it.</summary>
    const int BatchSize = 1000;

    public static Task Run(Database database, TimeProvider clock, ILogger log, CancellationToken end) => Task.WhenAll(
        PeriodicTask.Run(() => Clean(database, clock.GetUtcNow().ToUnixTimeMilliseconds()), interval,
            "Cleaning the database", clock, log, end),
        PeriodicTask.Run(database.BackUp, interval, "Copying the database", clock, log, end));

    static async Task Clean(Database database, long now)
    {
        var values = new
        {
            now,
            oldest = now - (long)rowLifetime.TotalMilliseconds,
            oldestMatch = now - (long)maxMatchTime.TotalMilliseconds,
            Machine = database.RunId,
            BatchSize
        };
        await Remove("answer", "account, request", "at < @now");
        await Remove("record", "class, id",
            $"class in ('{string.Join("', '", RowPolicy.ExpiringClasses)}') and updated < @oldest");
        // Keep matches that run on this server, however old they are: the machine may have been suspended during a
        // match.
        await Remove("record", "class, id", $"""
            class = '{RunningMatch.Class}' and updated < @oldestMatch
            and not (data->>'{nameof(RunningMatch.Machine)}' = @Machine
                and cast(data->>'{nameof(RunningMatch.IsOver)}' as text) in ('0', 'false'))
            """);
        await Remove("record", "class, id", $"""
            class = '{StoredMatchRules.Class}' and updated < @oldest
            and not exists (select 1 from record match
                where match.class = '{RunningMatch.Class}' and match.data->>'{nameof(RunningMatch.Rules)}' = record.id)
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
