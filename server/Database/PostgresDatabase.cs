using System.Data.Common;
using System.Net;
using Dapper;
using Npgsql;

namespace Velmora.Server;

/// <summary>A PostgreSQL database, which several servers can share.</summary>
sealed class PostgresDatabase : Database
{
    /// <summary>
    /// The size of the connection pool, unless the operator sets another size. Few connections serve many players, and
    /// other servers and programs need connections, too.
    /// </summary>
    const int PoolSize = 25;

    /// <summary>The driver's default for the size of the pool. It means that the operator has set none.</summary>
    const int NpgsqlDefault = 100;

    /// <summary>
    /// Maximum connections for changes of callers who are over their quota. They may use most of the pool, because a
    /// slow database puts everybody over the quota.
    /// </summary>
    internal const int MaxOverQuotaChanges = 15;

    /// <summary>Maximum prepared statements of a connection. Planning a query takes longer than running it.</summary>
    const int MaxPreparedStatements = 50;

    /// <summary>
    /// Milliseconds after which the database ends an idle transaction. If a server hangs during a transaction, other
    /// servers wait for its locks.
    /// </summary>
    const int MaxIdleMilliseconds = 5000;

    /// <summary>
    /// Keeps PostgreSQL from compiling queries and from starting processes for them. If it expects too many rows, that
    /// takes half a second on a busy machine, and the queries themselves take milliseconds.
    /// </summary>
    const string ShortQueryOptions = "-c jit=off -c max_parallel_workers_per_gather=0";

    /// <summary>PostgreSQL's error code if it has ended an idle transaction.</summary>
    const string IdleTransactionEnded = "25P03";

    /// <summary>Servers that create the tables at the same time take turns. Any number that others don't use.</summary>
    const int TableLock = 7305117;

    static readonly TimeSpan lockPollInterval = TimeSpan.FromMilliseconds(100);

    readonly NpgsqlDataSource source;
    readonly string user, database, unpooledAddress;
    readonly FairSemaphore overQuotaChanges = new(MaxOverQuotaChanges);

    public PostgresDatabase(string address)
    {
        NpgsqlConnectionStringBuilder settings;
        try { settings = new(address); }
        catch (ArgumentException exception)
        {
            throw new FormatException("invalid connection string for PostgreSQL: " + exception.Message);
        }
        settings.ApplicationName = RunId;
        user = settings.Username ?? Environment.UserName;
        database = settings.Database ?? user;
        Name = $"The database {database} at {settings.Host}"
            + (settings.Port == NpgsqlConnection.DefaultPort ? "" : $":{settings.Port}");
        if (settings.MaxPoolSize == NpgsqlDefault) settings.MaxPoolSize = PoolSize;
        // Npgsql would look for a Kerberos server before it connects. In a network without DNS, this takes ten seconds
        // for each connection.
        if (!address.Contains("gss", StringComparison.OrdinalIgnoreCase))
            settings.GssEncryptionMode = GssEncryptionMode.Disable;
        if (settings.MaxAutoPrepare == 0) settings.MaxAutoPrepare = MaxPreparedStatements;
        settings.Options =
            $"{settings.Options} -c idle_in_transaction_session_timeout={MaxIdleMilliseconds} {ShortQueryOptions}"
                .TrimStart();
        source = NpgsqlDataSource.Create(settings);
        settings.Pooling = false;
        unpooledAddress = settings.ConnectionString;
    }

    public override string Name { get; }

    public override string? ExplainOutage(Exception exception)
    {
        for (Exception? cause = exception; cause != null; cause = cause.InnerException)
            if (cause is PostgresException error) return ExplainErrorCode(error.SqlState);
            else if (cause is NpgsqlException { IsTransient: false }) return ExplainSignInFailure(cause);
            else if (cause is NpgsqlException { InnerException: TimeoutException })
                return "it doesn't respond in time. It is overloaded or unreachable";
            else if (cause is NpgsqlException)
                return "it doesn't respond. Check that PostgreSQL is running and accepts connections from here";
        return null;
    }

    /// <summary>
    /// Explains why signing in to the database failed. The driver has no error codes for this, only messages.
    /// </summary>
    string? ExplainSignInFailure(Exception exception)
    {
        if (exception.Message.StartsWith("No password", StringComparison.Ordinal))
            return $"the password of {user} is missing. Add Password=… to the connection string";
        if (exception.Message.Contains("SSL"))
            return $"there is no encrypted connection to it. {exception.GetBaseException().Message}";
        return null;
    }

    string? ExplainErrorCode(string errorCode) => errorCode switch
    {
        "28P01" => $"it rejects {user}'s password",
        "28000" => $"it rejects {user} from this machine. Add a line to its pg_hba.conf, or create the role",
        "3D000" => $"it doesn't exist. Create it with: createdb --owner {user} {database}",
        "42P01" => "it is empty, because no server has used it yet",
        "42501" => $"{user} may not create tables in it. Run: alter database {database} owner to {user}",
        "53300" => "it has no free connections. Raise its max_connections, or lower Maximum Pool Size on each server",
        "53100" or "58030" => "its disk is full or failing",
        ['5', '7', 'P', ..] => "it is starting or shutting down",
        _ => null
    };

    public override string JsonParameter(string parameter) => parameter + "::jsonb";

    public override string LockClause => "for update";

    public override bool IsShared => true;

    public override async Task<string[]> GetConnectedRunIds() =>
        [.. await Read(static c => c.QueryAsync<string>(
            "select distinct application_name from pg_stat_activity where datname = current_database()"))];

    public override async Task<DateTime?> GetUtcTime() =>
        await Read(static c => c.ExecuteScalarAsync<DateTime>("select clock_timestamp() at time zone 'utc'"));

    /// <summary>
    /// Returns the loopback address for a Unix socket, because the database is then on the same machine.
    /// </summary>
    public override async Task<IPAddress> GetServerIpAddress()
    {
        string? address = await Read(c => c.ExecuteScalarAsync<string>("select host(inet_client_addr())"));
        return address != null ? IPAddress.Parse(address) : IPAddress.Loopback;
    }

    /// <summary>Also true if the database has ended a transaction because this server hung during it.</summary>
    public override bool IsTransient(Exception exception) =>
        exception is PostgresException { SqlState: IdleTransactionEnded } or TimeoutException
            || base.IsTransient(exception);

    public override string NumberSql(string field) =>
        $"case jsonb_typeof(data->'{field}') when 'number' then cast(data->>'{field}' as numeric) end";

    public override async Task<DbConnection> Open() => await source.OpenConnectionAsync();

    protected override async Task<T> Commit<T>(CallerContext? caller, Func<Transaction, Task<T>> change)
    {
        using var permit = await overQuotaChanges.Acquire(caller, Limits.WriteMilliseconds);
        await using var connection = await Open();
        await using var dbTransaction = await connection.BeginTransactionAsync();
        var transaction = new Transaction(connection, dbTransaction, this);
        var result = await change(transaction);
        await dbTransaction.CommitAsync();
        transaction.RunAfterCommit();
        return result;
    }

    public override async Task<T[]> RunTransaction<T>(string sql, object values)
    {
        await using var connection = await Open();
        return [.. await connection.QueryAsync<T>(sql, values)];
    }

    /// <summary>
    /// Creates the tables and indexes that are missing, however long it takes. Servers that start at the same time take
    /// turns. Running servers aren't delayed.
    /// </summary>
    public override async Task Initialize()
    {
        // The lock ends with the connection. If this machine fails, the database notices that after a while.
        await using var connection = new NpgsqlConnection(unpooledAddress);
        await connection.OpenAsync();
        await connection.ExecuteAsync(
            "set tcp_keepalives_idle = 10; set tcp_keepalives_interval = 10; set tcp_keepalives_count = 3");
        // Poll, because the other server can't complete its indexes while a query waits for the lock.
        while (!await connection.ExecuteScalarAsync<bool>($"select pg_try_advisory_lock({TableLock})"))
            await Task.Delay(lockPollInterval);
        await connection.ExecuteAsync(GetTableSql("jsonb", "text collate \"C\""), commandTimeout: 0);
        await CreateIndexes(connection);
        await RenewStatisticsOften();
    }

    /// <summary>
    /// Creates missing indexes, and deletes former ones. An index that isn't valid was left by a server that was
    /// stopped while it created the index.
    /// </summary>
    async Task CreateIndexes(DbConnection connection)
    {
        // Without "concurrently", all players' changes would wait until the index is complete.
        var indexes = GetIndexSql("concurrently", nullsLast: " nulls last");
        var existing = (await connection.QueryAsync<(string Name, bool IsValid)>("""
            select relname, indisvalid from pg_index join pg_class on pg_class.oid = indexrelid
            where relnamespace = current_schema()::regnamespace
            """)).ToArray();
        foreach (var (name, isValid) in existing)
            if (formerIndexes.Contains(name) || !isValid && indexes.ContainsKey(name))
                await connection.ExecuteAsync($"drop index concurrently {name}", commandTimeout: 0);
        var validNames = existing.Where(static index => index.IsValid).Select(static index => index.Name);
        foreach (string name in indexes.Keys.Except(validNames))
            await connection.ExecuteAsync(indexes[name], commandTimeout: 0);
    }

    /// <summary>
    /// PostgreSQL renews the statistics of a table after a tenth of it has changed. In a large table, that takes too
    /// long: if thousands of players use a new gift code, each query for one of them would read them all.
    /// </summary>
    async Task RenewStatisticsOften()
    {
        try
        {
            await Read(static c => c.ExecuteAsync("""
                do $$ begin
                    if not exists (select 1 from pg_class
                        where oid = 'record'::regclass and reloptions::text like '%analyze_scale_factor%') then
                        set local lock_timeout = 100;
                        alter table record set (autovacuum_analyze_scale_factor = 0.001);
                    end if;
                end $$
                """));
        }
        catch (PostgresException) { }                   // the table is being vacuumed, so the next start tries again
    }

    public override Task RemoveTimeLimit(Transaction transaction) =>
        transaction.Execute("set local idle_in_transaction_session_timeout = 0");

    public override ValueTask DisposeAsync() => source.DisposeAsync();
}
