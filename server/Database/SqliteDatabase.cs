using System.Data.Common;
using System.Diagnostics;
using System.Runtime.ExceptionServices;
using Dapper;
using Microsoft.Data.Sqlite;

namespace Velmora.Server;

/// <summary>A SQLite file for a single server. It stores one change at a time.</summary>
sealed class SqliteDatabase : Database
{
    readonly SemaphoreSlim writeLock = new(1);

    /// <summary>
    /// Waiting changes of callers within their quota, and of callers over it. Callers take turns, so a caller with a
    /// single change doesn't wait for all changes of another caller.
    /// </summary>
    readonly FairQueue<PendingChange> withinQuota = new(), overQuota = new();
    readonly string address;
    readonly SqliteFile databaseFile;
    volatile bool isClosed;

    /// <summary>Open connections, plus one until the database is closed.</summary>
    int openConnections = 1;
    readonly TaskCompletionSource allConnectionsClosed = new(TaskCreationOptions.RunContinuationsAsynchronously);

    static readonly TimeSpan maxCommitTime = TimeSpan.FromMilliseconds(10), shutdownTimeout = TimeSpan.FromSeconds(10);

    /// <summary>
    /// How long the last commit took. The next commit accepts changes for this long. It doesn't accept them longer,
    /// because each caller waits until the whole commit is stored.
    /// </summary>
    TimeSpan lastCommitTime = maxCommitTime;

    readonly int? maxStepsPerStatement;

    /// <param name="maxStepsPerStatement">See <see cref="ServerOptions.MaxStepsPerStatement"/>.</param>
    public SqliteDatabase(string file, int? maxStepsPerStatement)
    {
        this.maxStepsPerStatement = maxStepsPerStatement;
        Name = "The database " + Path.GetFullPath(file);
        // Only Initialize creates the file. SQLite would let other users read it.
        address = new SqliteConnectionStringBuilder
        {
            DataSource = file, DefaultTimeout = 10, Mode = SqliteOpenMode.ReadWrite,
            // A connection from the pool would take the limit with it.
            Pooling = maxStepsPerStatement == null
        }.ToString();
        databaseFile = new(Path.GetFullPath(file), address);
    }

    public override string JsonParameter(string parameter) => parameter;

    /// <summary>Empty, because only one change runs at a time.</summary>
    public override string LockClause => "";

    public override string NumberSql(string field) =>
        $"case when json_type(data, '$.{field}') in ('integer', 'real') then data->>'{field}' end";

    /// <summary>Also true if the disk is full, or can't be read for a moment.</summary>
    public override bool IsTransient(Exception exception) =>
        exception is SqliteException { SqliteErrorCode: Busy or Locked or Unreadable or Full }
            || base.IsTransient(exception);

    public override string Name { get; }

    public override string? ExplainOutage(Exception exception) =>
        (exception.GetBaseException() as SqliteException)?.SqliteErrorCode switch
    {
        Full => "its disk is full",
        Unreadable => "its disk doesn't work, or is full",
        Forbidden or ReadOnly or CantOpen => NoPermission,
        _ when IsDamage(exception) => "it is damaged. Restart the server, which then uses the backup copy",
        _ => null
    };

    public override bool IsDamage(Exception exception) => SqliteFile.IsDamage(exception.GetBaseException());

    static string NoPermission => $"user {Environment.UserName} may not write there";

    /// <summary>SQLite's error codes.</summary>
    const int Forbidden = 3, Busy = 5, Locked = 6, ReadOnly = 8, Unreadable = 10, Full = 13, CantOpen = 14;

    public override async Task<DbConnection> Open()
    {
        Interlocked.Increment(ref openConnections);
        var connection = new CountedConnection(address, ReleaseConnection);
        try
        {
            ObjectDisposedException.ThrowIf(isClosed, this);
            await connection.OpenAsync();
            if (maxStepsPerStatement is { } steps)
                SQLitePCL.raw.sqlite3_progress_handler(connection.Handle, steps, static _ => 1, null);
            return connection;
        }
        catch
        {
            await connection.DisposeAsync();
            throw;
        }
    }

    void ReleaseConnection()
    {
        if (Interlocked.Decrement(ref openConnections) == 0) allConnectionsClosed.TrySetResult();
    }

    sealed class CountedConnection(string address, Action onDispose) : SqliteConnection(address)
    {
        Action? onDispose = onDispose;

        protected override void Dispose(bool isDisposing)
        {
            base.Dispose(isDisposing);
            Interlocked.Exchange(ref onDispose, null)?.Invoke();
        }
    }

    /// <summary>
    /// Adds a change to the next commit. Only one commit can run at a time, and each waits for the disk, so several
    /// changes share a commit.
    /// </summary>
    protected override async Task<T> Commit<T>(CallerContext? caller, Func<Transaction, Task<T>> change)
    {
        var result = new TaskCompletionSource<T>(TaskCreationOptions.RunContinuationsAsynchronously);
        bool isOverQuota = caller?.IsOverQuota(Limits.WriteMilliseconds) == true;
        var queue = isOverQuota ? overQuota : withinQuota;
        // Each change of the server itself is queued like that of a separate caller.
        string quotaKey = caller?.QuotaKey ?? $"{Guid.NewGuid()}";
        var pending = new PendingChange(quotaKey, queue, async transaction =>
        {
            var value = await change(transaction);
            return () => result.TrySetResult(value);
        }, exception => result.TrySetException(exception));
        queue.Add(quotaKey, isOverQuota && caller!.IsAccountOverQuota(Limits.WriteMilliseconds), pending);
        _ = Write();                        // not awaited, because it may also run changes of other callers
        return await result.Task;
    }

    async Task Write()
    {
        await writeLock.WaitAsync();
        try { await CommitBatch(); }
        finally { writeLock.Release(); }
    }

    /// <param name="Queue">The queue in which the change waits.</param>
    /// <param name="Run">Makes the change. Returns an action to call after the commit.</param>
    sealed record PendingChange(string QuotaKey, FairQueue<PendingChange> Queue, Func<Transaction, Task<Action>> Run,
        Action<Exception> Fail);

    /// <summary>Commits some of the waiting changes, at least one. Each waiting caller calls this once.</summary>
    async Task CommitBatch()
    {
        var batch = new List<PendingChange>();
        var completedChanges = new List<(PendingChange Change, Transaction Work, Action Succeed)>();
        long start = Stopwatch.GetTimestamp();
        if (!AddNextChange()) return;
        try
        {
            await using var connection = await Open();
            await using var dbTransaction = await connection.BeginTransactionAsync();
            do
            {
                var change = batch[^1];
                var transaction = new Transaction(connection, dbTransaction, this);
                await transaction.Execute("savepoint one");
                long changeStart = Stopwatch.GetTimestamp();
                try
                {
                    var succeed = await change.Run(transaction);
                    completedChanges.Add((change, transaction, succeed));
                }
                catch (Exception exception)
                {
                    change.Fail(exception);
                    try { await transaction.Execute("rollback to one"); }
                    // SQLite has ended the whole transaction, for example because the disk is full. All its changes
                    // fail for this reason.
                    catch (InvalidOperationException) { ExceptionDispatchInfo.Throw(exception); }
                }
                await transaction.Execute("release one");
                change.Queue.AddCost(change.QuotaKey, Stopwatch.GetElapsedTime(changeStart));
            }
            while (AddNextChange());
            long commitStart = Stopwatch.GetTimestamp();
            await dbTransaction.CommitAsync();
            var commitTime = Stopwatch.GetElapsedTime(commitStart);
            lastCommitTime = commitTime < maxCommitTime ? commitTime : maxCommitTime;
        }
        catch (Exception exception)
        {
            foreach (var change in batch) change.Fail(exception);
            return;
        }
        foreach (var (change, transaction, succeed) in completedChanges)
            try
            {
                transaction.RunAfterCommit();
                succeed();
            }
            catch (Exception exception) { change.Fail(exception); }

        // Callers over their quota go last, but each commit includes at least one of their changes.
        bool AddNextChange()
        {
            bool isTimeUp = batch.Count > 0 && Stopwatch.GetElapsedTime(start) > lastCommitTime;
            if (!isTimeUp && withinQuota.TryNext(out _, out var next))
            {
                batch.Add(next);
                return true;
            }
            if (isTimeUp && batch.Exists(change => change.Queue == overQuota)) return false;
            if (!overQuota.TryNext(out _, out next)) return false;
            batch.Add(next);
            return true;
        }
    }

    public override async Task Initialize()
    {
        // An earlier attempt may have replaced a damaged file before it failed.
        Damage = await databaseFile.Repair() ?? Damage;
        try { databaseFile.Create(); }
        catch (UnauthorizedAccessException) { throw new IOException($"{Name} can't be used: {NoPermission}"); }
        HasOtherServer = !databaseFile.Reserve();
        await Read(c => c.ExecuteAsync("pragma journal_mode = wal"));
        var statements = GetIndexSql("if not exists").Values.Prepend(GetTableSql("text", "text"))
            .Concat(formerIndexes.Select(static name => $"drop index if exists {name}"));
        await RunTransaction(transaction => transaction.Execute(string.Join(";\n", statements)));
    }

    public override Task BackUp() => databaseFile.BackUp();

    public override string? NewerBackup => databaseFile.NewerBackup;

    /// <summary>
    /// Waits for running queries and changes, then closes the file. Later queries and changes fail, because they would
    /// open the file again.
    /// </summary>
    public override async ValueTask DisposeAsync()
    {
        // Another program may keep the file locked, so that the last write doesn't end.
        bool hasLock = await writeLock.WaitAsync(shutdownTimeout);
        isClosed = true;
        if (hasLock) writeLock.Release();
        ReleaseConnection();
        await Task.WhenAny(allConnectionsClosed.Task, Task.Delay(shutdownTimeout));
        using var connection = new SqliteConnection(address);
        SqliteConnection.ClearPool(connection);
        databaseFile.Dispose();
    }
}
