namespace Velmora.Server;

/// <summary>The cleanup of outdated rows, at the start and then every ten minutes.</summary>
static class DatabaseCleanup
{
    static readonly TimeSpan rowLifetime = TimeSpan.FromDays(30), interval = TimeSpan.FromMinutes(10),
        maxMatchTime = TimeSpan.FromHours(3);

    /// <summary>Maximum rows to delete in one change, because other changes wait for it.</summary>
    const int AtOnce = 1000;

    public static Task Run(Database database, TimeProvider clock, ILogger log, CancellationToken end) => Task.WhenAll(
        PeriodicTask.Run(() => Clean(database, clock.GetUtcNow().ToUnixTimeMilliseconds()), interval,
            "Cleaning the database", clock, log, end),
        PeriodicTask.Run(database.BackUp, interval, "Copying the database", clock, log, end));

    static async Task Clean(Database database, long now)
    {
        var values = new
        {
            now,
            then = now - (long)rowLifetime.TotalMilliseconds,
            begun = now - (long)maxMatchTime.TotalMilliseconds,
            database.Machine,
            AtOnce
        };
        await Remove("answer", "account, request", "at < @now");
        await Remove("record", "class, id",
            $"class in ('{string.Join("', '", RowPolicy.ExpiringClasses)}') and updated < @then");
        // A match that runs on this server is needed, however old it is: the machine may have been suspended during it.
        await Remove("record", "class, id", $"""
            class = '{RunningMatch.Class}' and updated < @begun
            and not (data->>'{nameof(RunningMatch.Machine)}' = @Machine
                and cast(data->>'{nameof(RunningMatch.IsOver)}' as text) in ('0', 'false'))
            """);
        await Remove("record", "class, id", $"""
            class = '{StoredMatchRules.Class}' and updated < @then
            and not exists (select 1 from record match
                where match.class = '{RunningMatch.Class}' and match.data->>'{nameof(RunningMatch.Rules)}' = record.id)
            """);
        Func<UnitOfWork, long, Task<int>>[] cleanups = [RoomStore.Clean, Presences.Clean, Conversations.Clean];
        foreach (var clean in cleanups) await All(work => clean(work, now));

        Task Remove(string table, string key, string which) => All(work => work.Execute($"""
            delete from {table} where ({key}) in (select {key} from {table} where {which} limit @AtOnce)
            """, values));

        async Task All(Func<UnitOfWork, Task<int>> some)
        {
            while (await database.RunTransaction(some) >= AtOnce) { }
        }
    }
}
