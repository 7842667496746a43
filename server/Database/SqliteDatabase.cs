using System.Data.Common;
using System.Diagnostics;
using Dapper;
using Microsoft.Data.Sqlite;

namespace Velmora.Server;

/// <summary>A SQLite file for a single server. It stores one change at a time.</summary>
sealed class SqliteDatabase : Database
{
    readonly SemaphoreSlim writer = new(1);

    /// <summary>
    /// Changes of callers within their quota, and of those over it. Callers take turns, so one with a single change doesn't wait for all changes of
    /// another.
    /// </summary>
    readonly Rounds<Waiting> modest = new(), greedy = new();
    readonly string address;
    readonly SavedFile saved;
    volatile bool isClosed;

    /// <summary>Open connections, plus one until the database is closed.</summary>
    int users = 1;
    readonly TaskCompletionSource unused = new(TaskCreationOptions.RunContinuationsAsynchronously);

    static readonly TimeSpan longest = TimeSpan.FromMilliseconds(10), longestParting = TimeSpan.FromSeconds(10);

    /// <summary>
    /// How long the last commit took. The next one includes changes that arrive within this time, because everybody in a commit waits for the others.
    /// </summary>
    TimeSpan lasted = longest;

    public SqliteDatabase(string file)
    {
        Name = "The database " + Path.GetFullPath(file);
        try { Directory.CreateDirectory(Path.GetDirectoryName(Path.GetFullPath(file))!); }
        catch (UnauthorizedAccessException) { throw new IOException($"{Name} can't be used: {Closed}"); }
        address = new SqliteConnectionStringBuilder { DataSource = file, DefaultTimeout = 10 }.ToString();
        saved = new(Path.GetFullPath(file), address);
    }

    public override string Json(string parameter) => parameter;

    /// <summary>Empty, because nobody else changes anything meanwhile.</summary>
    public override string Hold => "";

    public override string Number(string field) => $"case when json_type(data, '$.{field}') in ('integer', 'real') then data->>'{field}' end";

    /// <summary>Includes a full disk, and one that can't be read for a moment.</summary>
    public override bool Passes(Exception fault) => fault is SqliteException { SqliteErrorCode: Busy or Locked or Unreadable or Full } || base.Passes(fault);

    public override string Name { get; }

    public override string? Lacks(Exception fault) => (fault.GetBaseException() as SqliteException)?.SqliteErrorCode switch
    {
        Full => "its disk is full",
        Unreadable => "its disk doesn't work, or is full",
        Forbidden or ReadOnly or CantOpen => Closed,
        _ => null
    };

    static string Closed => $"user {Environment.UserName} may not write there";

    const int Forbidden = 3, Busy = 5, Locked = 6, ReadOnly = 8, Unreadable = 10, Full = 13, CantOpen = 14;

    public override async Task<DbConnection> Open()
    {
        Interlocked.Increment(ref users);
        var connection = new Use(address, Leave);
        try
        {
            ObjectDisposedException.ThrowIf(isClosed, this);
            await connection.OpenAsync();
            return connection;
        }
        catch
        {
            await connection.DisposeAsync();
            throw;
        }
    }

    void Leave()
    {
        if (Interlocked.Decrement(ref users) == 0) unused.TrySetResult();
    }

    sealed class Use(string address, Action end) : SqliteConnection(address)
    {
        Action? end = end;

        protected override void Dispose(bool isDisposing)
        {
            base.Dispose(isDisposing);
            Interlocked.Exchange(ref end, null)?.Invoke();
        }
    }

    /// <summary>
    /// Adds a change to the next commit. The file takes one writer at a time and each commit waits for the disk, so changes share it.
    /// </summary>
    protected override async Task<T> Commit<T>(Asker? asker, Func<Work, Task<T>> change)
    {
        var result = new TaskCompletionSource<T>(TaskCreationOptions.RunContinuationsAsynchronously);
        bool hasHad = asker?.HasHad(Limits.Changed) == true;
        var turns = hasHad ? greedy : modest;
        string who = asker?.Who ?? $"{Guid.NewGuid()}";             // the server's own changes each take their own turn
        var own = new Waiting(who, turns, async work =>
        {
            var value = await change(work);
            return () => result.TrySetResult(value);
        }, fault => result.TrySetException(fault));
        turns.Add(who, hasHad && asker!.HasHadMuch(Limits.Changed), own);
        _ = Write();                        // don't await: it may go on with the changes of others
        return await result.Task;
    }

    async Task Write()
    {
        await writer.WaitAsync();
        try { await CommitSome(); }
        finally { writer.Release(); }
    }

    /// <param name="Turns">The queue in which the change waits.</param>
    /// <param name="Run">Makes the change. Returns an action to call after the commit.</param>
    sealed record Waiting(string Who, Rounds<Waiting> Turns, Func<Work, Task<Action>> Run, Action<Exception> Fail);

    /// <summary>Commits some of the waiting changes, at least one. Each waiting caller calls this once.</summary>
    async Task CommitSome()
    {
        var (all, lasting) = (new List<Waiting>(), new List<(Waiting Change, Work Work, Action Succeed)>());
        long start = Stopwatch.GetTimestamp();
        if (!Next()) return;
        try
        {
            await using var connection = await Open();
            await using var transaction = await connection.BeginTransactionAsync();
            do
            {
                var (one, work) = (all[^1], new Work(connection, transaction, this));
                await work.Execute("savepoint one");
                long begun = Stopwatch.GetTimestamp();
                try { lasting.Add((one, work, await one.Run(work))); }
                catch (Exception fault)
                {
                    await work.Execute("rollback to one");
                    one.Fail(fault);
                }
                await work.Execute("release one");
                one.Turns.Pay(one.Who, Stopwatch.GetElapsedTime(begun));
            }
            while (Next());
            long ended = Stopwatch.GetTimestamp();
            await transaction.CommitAsync();
            lasted = Stopwatch.GetElapsedTime(ended) is var took && took < longest ? took : longest;
        }
        catch (Exception fault)
        {
            foreach (var one in all) one.Fail(fault);
            return;
        }
        foreach (var (change, work, succeed) in lasting)
            try
            {
                work.Done();
                succeed();
            }
            catch (Exception fault) { change.Fail(fault); }

        // Callers over their quota go last, but each commit includes at least one of their changes.
        bool Next()
        {
            bool isOver = all.Count > 0 && Stopwatch.GetElapsedTime(start) > lasted;
            if ((isOver || !modest.TryNext(out _, out var next))
                && (isOver && all.Exists(one => one.Turns == greedy) || !greedy.TryNext(out _, out next))) return false;
            all.Add(next);
            return true;
        }
    }

    public override async Task Prepare()
    {
        Damage = await saved.Mend();
        await Read(c => c.ExecuteAsync("pragma journal_mode = wal"));
        await CreateTables("text", "text");
    }

    public override Task Copy() => saved.Copy();

    /// <summary>Waits for running queries and changes, then closes the file. Later ones would open it again, so they fail.</summary>
    public override async ValueTask DisposeAsync()
    {
        await writer.WaitAsync();
        isClosed = true;
        writer.Release();
        Leave();
        await Task.WhenAny(unused.Task, Task.Delay(longestParting));
        using var any = new SqliteConnection(address);
        SqliteConnection.ClearPool(any);
    }
}
