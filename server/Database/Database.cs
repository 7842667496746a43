using System.Data.Common;
using System.Diagnostics;
using System.Net;
using System.Security.Cryptography;
using Dapper;

namespace Velmora.Server;

/// <summary>
/// The database. The same SQL works for PostgreSQL and SQLite, and a subclass for each contains the differences.
/// Queries and changes run on the thread pool. In the caller's context, such as a grain's, they would delay other
/// calls.
/// </summary>
abstract class Database : IAsyncDisposable
{
    /// <summary>Dapper shares its compiled statements between databases, because all have the same tables.</summary>
    static Database() =>
        SqlMapper.ConnectionStringComparer = EqualityComparer<string>.Create(static (_, _) => true, static _ => 0);

    /// <summary>Opens a PostgreSQL database for a connection string, or a SQLite file for a path.</summary>
    /// <param name="maxStepsPerStatement">See <see cref="ServerOptions.MaxStepsPerStatement"/>.</param>
    public static Database Create(string address, int? maxStepsPerStatement = null) =>
        address.Contains('=') ? new PostgresDatabase(address) : new SqliteDatabase(address, maxStepsPerStatement);

    /// <summary>The ID of this server process. It changes with each start.</summary>
    public string RunId { get; } = Convert.ToHexStringLower(RandomNumberGenerator.GetBytes(8));

    /// <summary>Whether several servers can share the database.</summary>
    public virtual bool IsShared => false;

    /// <summary>
    /// Returns the run IDs of the servers that are connected to this database. If it is a copy of another database,
    /// servers that use the original aren't included.
    /// </summary>
    public virtual Task<string[]> GetConnectedRunIds() => Task.FromResult<string[]>([RunId]);

    /// <summary>
    /// Returns the IP address at which the other servers reach this one. It is the address that the database sees.
    /// </summary>
    public virtual Task<IPAddress> GetServerIpAddress() => Task.FromResult(IPAddress.Loopback);

    /// <summary>
    /// Removes the time limit of a transaction. Only use this while the server starts, when no player waits for locks.
    /// </summary>
    public virtual Task RemoveTimeLimit(Transaction transaction) => Task.CompletedTask;

    /// <summary>Returns the SQL for a parameter that contains JSON.</summary>
    public abstract string JsonParameter(string parameter);

    /// <summary>
    /// SQL condition for the entries of players' finished matches. An index with this condition counts them without
    /// reading the entries, because players may have thousands.
    /// </summary>
    public string FinishedMatchSql => $"""
        class = '{MatchHistoryEntry.Class}'
            and data->'{nameof(MatchHistoryEntry.isFinish)}' = {JsonParameter("'true'")}
        """;

    /// <summary>SQL at the end of a query in a transaction. It locks the rows that the query finds.</summary>
    public abstract string LockClause { get; }

    /// <summary>Returns the SQL for a field's number. Its value is null if the field isn't a number.</summary>
    public abstract string NumberSql(string field);

    /// <summary>Returns whether an exception is temporary, so that a retry can succeed.</summary>
    public virtual bool IsTransient(Exception exception) =>
        exception is DbException { IsTransient: true } or CloudException { IsTransient: true };

    /// <summary>The database's name in log entries.</summary>
    public abstract string Name { get; }

    /// <summary>
    /// Returns why the database can't be used and what helps, or null if the exception has another cause.
    /// </summary>
    public abstract string? ExplainOutage(Exception exception);

    /// <summary>
    /// Returns whether an exception means that the database file is damaged. It stays so until the server restarts,
    /// although some requests may succeed.
    /// </summary>
    public virtual bool IsDamage(Exception exception) => false;

    /// <summary>Runs an operator's command. If the database can't be used, the exception explains why.</summary>
    public async Task<T> RunOrExplain<T>(Func<Task<T>> action)
    {
        try { return await action(); }
        catch (Exception exception) when (ExplainOutage(exception) is { } reason)
        {
            throw new IOException($"{Name} can't be used: {reason}", exception);
        }
    }

    /// <summary>Returns the time of the shared database, or null if the database isn't shared.</summary>
    public virtual Task<DateTime?> GetUtcTime() => Task.FromResult<DateTime?>(null);

    /// <summary>Tests whether the database stores changes. Throws if it doesn't.</summary>
    public Task TestWrite() => RunTransaction(static transaction => transaction.Execute("""
        insert into answer (account, request, at) values ('', '', 1)
        on conflict (account, request) do update set at = answer.at + 1
        """));

    public abstract Task<DbConnection> Open();

    /// <summary>Runs a query outside a transaction. Callers who are over their quota may have to wait.</summary>
    public Task<T> Read<T>(Func<DbConnection, Task<T>> query)
    {
        var caller = CallerContext.Current;
        var permitTask = overQuotaQueries.Acquire(caller, Limits.ReadMilliseconds);
        return Task.Run(async () =>
        {
            using var permit = await permitTask;
            await using var connection = await Open();
            long start = Stopwatch.GetTimestamp();
            try { return await query(connection); }
            finally { caller?.Charge(Limits.ReadMilliseconds, Stopwatch.GetElapsedTime(start)); }
        });
    }

    /// <summary>Maximum concurrent queries for callers who are over their quota.</summary>
    public const int MaxOverQuotaQueries = 4;

    readonly FairSemaphore overQuotaQueries = new(MaxOverQuotaQueries);

    /// <summary>
    /// Runs a transaction: all of it is stored, or nothing. Queries inside a transaction aren't queued, because other
    /// callers wait for the transaction's locks.
    /// </summary>
    public Task<T> RunTransaction<T>(Func<Transaction, Task<T>> change)
    {
        var caller = CallerContext.Current;
        return Task.Run(() => Commit(caller, async transaction =>
        {
            CallerContext.ClearCurrent();
            long start = Stopwatch.GetTimestamp();
            try { return await change(transaction); }
            finally { caller?.Charge(Limits.WriteMilliseconds, Stopwatch.GetElapsedTime(start)); }
        }));
    }

    /// <summary>
    /// Runs a change that is a single statement. If this server hangs during the change, other servers don't wait for
    /// locks.
    /// </summary>
    public virtual Task<T[]> RunTransaction<T>(string sql, object values) =>
        RunTransaction(transaction => transaction.QueryAll<T>(sql, values));

    /// <summary>
    /// Repeats a change until it is stored, however long the database is down. For data that only this server has.
    /// </summary>
    public Task<T> RunTransactionWithRetry<T>(Func<Transaction, Task<T>> change) =>
        Retry.Run(() => RunTransaction(change), attempts: int.MaxValue, canRetry: IsTransient);

    /// <param name="caller">The caller. Callers over their quota are served last.</param>
    protected abstract Task<T> Commit<T>(CallerContext? caller, Func<Transaction, Task<T>> change);

    /// <summary>Creates the tables that are missing.</summary>
    public abstract Task Initialize();

    /// <summary>The damage or loss of the database file that the start has repaired, otherwise null.</summary>
    public Damage? Damage { get; protected set; }

    /// <summary>The file of a backup copy that was newer than the database at the start, otherwise null.</summary>
    public virtual string? NewerBackup => null;

    /// <summary>Whether another server was using the database at the start, although servers can't share it.</summary>
    public bool HasOtherServer { get; protected set; }

    /// <summary>Makes a backup copy, unless the operator is responsible for it.</summary>
    public virtual Task BackUp() => Task.CompletedTask;

    /// <summary>Indexes of earlier versions, which nothing uses any more.</summary>
    protected static readonly string[] formerIndexes = ["record_nickname", "record_rank"];

    /// <summary>Returns the SQL that creates the tables, if they are missing.</summary>
    /// <param name="text">The type of text columns that compare by code point.</param>
    protected static string GetTableSql(string json, string text) => $"""
        create table if not exists record (
            class {text} not null, id {text} not null, owner {text} not null, slot {text} not null,
            revision bigint not null, created bigint not null, updated bigint not null, data {json} not null,
            score double precision generated always as (case when class = '{PlayerProfile.Class}'
                then cast(data->>'{nameof(PlayerProfile.score)}' as double precision) end) stored,
            primary key (class, id), unique (class, owner, slot));
        -- responses for clients that repeat a request, each with the time from which it can be deleted
        create table if not exists answer
            (account {text} not null, request {text} not null, reply text, at bigint not null,
            primary key (account, request));
        create table if not exists room (id {text} not null primary key, changed bigint not null, data text);
        -- rooms that version 1.10 or older has stored, because clients would misread them
        delete from room where data not like '%"StateNumber":%';
        create table if not exists presence
            (account {text} not null primary key, machine {text} not null, online bigint not null,
            changed bigint not null, keys text not null)
        """;

    /// <summary>Returns the indexes by name, each with the SQL that creates it.</summary>
    /// <param name="options">SQL between "create index" and the name.</param>
    /// <param name="nullsLast">Sorts rows without a value last in an index, as queries expect.</param>
    protected Dictionary<string, string> GetIndexSql(string options, string nullsLast = "")
    {
        var indexes = new Dictionary<string, string>
        {
            ["presence_machine"] = "presence (machine) where online = 1",
            ["room_changed"] = "room (changed)",
            ["answer_age"] = "answer (at)",
            ["record_score"] = "record (score desc) where score is not null",
            ["record_owner"] = "record (class, owner, updated)",
            ["record_age"] = "record (class, updated)",
            ["record_finished"] = $"record (owner) where {FinishedMatchSql}",
            ["record_name"] = $"record ((data->>'{nameof(Account.userName)}')) where class = '{Account.Class}'",
            ["record_called"] =
                $"record (lower(data->>'{nameof(PlayerProfile.nickname)}')) where class = '{PlayerProfile.Class}'",
            [UniqueIndex] =
                $"record ((data->>'{nameof(PlayerProfile.shortId)}')) where class = '{PlayerProfile.Class}'",
            ["record_ladder"] = $"""
                record (class, cast(data->>'{nameof(PlayerRank.level)}' as numeric) desc{nullsLast},
                cast(data->>'{nameof(PlayerRank.stars)}' as numeric) desc{nullsLast}, id)
                where class = '{PlayerRank.Class}'
                """
        };
        return indexes.ToDictionary(static index => index.Key, index =>
            $"create {(index.Key == UniqueIndex ? "unique " : "")}index {options} {index.Key} on {index.Value}");
    }

    const string UniqueIndex = "record_code";

    public abstract ValueTask DisposeAsync();
}

/// <summary>A running transaction.</summary>
sealed class Transaction(DbConnection connection, DbTransaction transaction, Database database)
{
    readonly List<Action> afterCommitActions = [];

    public string Json(string parameter) => database.JsonParameter(parameter);

    /// <summary>Characters that players have stored with this transaction.</summary>
    public int CharactersWritten { get; set; }

    public Task<int> Execute(string sql, object? values = null) => connection.ExecuteAsync(sql, values, transaction);

    public async Task<T?> QueryFirst<T>(string sql, object? values = null) =>
        await connection.QueryFirstOrDefaultAsync<T>(sql, values, transaction);

    public async Task<T[]> QueryAll<T>(string sql, object? values = null) =>
        [.. await connection.QueryAsync<T>(sql, values, transaction)];

    /// <summary>
    /// The rows that this transaction has written, in their last version. Only rows that players' devices have copies
    /// of.
    /// </summary>
    public Dictionary<(string Owner, string Class), StoredRow> Rows { get; } = [];

    /// <summary>Runs an action after the commit, such as a notification.</summary>
    public void AfterCommit(Action action) => afterCommitActions.Add(action);

    /// <summary>Forgets the planned actions and the written rows, because the change was rejected.</summary>
    public void DropAfterCommit()
    {
        afterCommitActions.Clear();
        Rows.Clear();
    }

    internal void RunAfterCommit() => afterCommitActions.ForEach(a => a());
}
