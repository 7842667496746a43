using System.Collections.Concurrent;
using System.Data.Common;
using Dapper;
using Microsoft.Data.Sqlite;

namespace Velmora.Server;

/// <summary>A single file, for one server. It takes one change after the other.</summary>
sealed class SqliteDatabase : Database
{
    readonly SemaphoreSlim writer = new(1);
    readonly ConcurrentQueue<Waiting> waiting = [];
    readonly string address;
    readonly SavedFile saved;
    volatile bool isClosed;

    public SqliteDatabase(string file) : base(changers: 1)
    {
        if (Path.GetDirectoryName(Path.GetFullPath(file)) is { } folder) Directory.CreateDirectory(folder);
        address = new SqliteConnectionStringBuilder { DataSource = file, DefaultTimeout = 10 }.ToString();
        saved = new(Path.GetFullPath(file), address);
    }

    public override string Json(string parameter) => parameter;

    public override string Number(string field) => $"case when json_type(data, '$.{field}') in ('integer', 'real') then data->>'{field}' end";

    /// <summary>Also a disk that is full, or that can't be read for a moment.</summary>
    public override bool Passes(Exception fault) => fault is SqliteException { SqliteErrorCode: Busy or Locked or Unreadable or Full } || base.Passes(fault);

    const int Busy = 5, Locked = 6, Unreadable = 10, Full = 13;

    public override async Task<DbConnection> Open()
    {
        ObjectDisposedException.ThrowIf(isClosed, this);
        var connection = new SqliteConnection(address);
        await connection.OpenAsync();
        return connection;
    }

    /// <summary>
    /// The file takes one writer at a time, and a commit waits for the disk: whoever has come meanwhile shares the next one.
    /// </summary>
    protected override async Task<T> Commit<T>(Func<Work, Task<T>> change)
    {
        var result = new TaskCompletionSource<T>(TaskCreationOptions.RunContinuationsAsynchronously);
        waiting.Enqueue(new(async work =>
        {
            var value = await change(work);
            return () => result.TrySetResult(value);
        }, fault => result.TrySetException(fault)));
        await writer.WaitAsync();
        try { await CommitAll(); }
        finally { writer.Release(); }
        return await result.Task;
    }

    /// <param name="Run">makes the change; what it returns is called when that has lasted</param>
    sealed record Waiting(Func<Work, Task<Action>> Run, Action<Exception> Fail);

    async Task CommitAll()
    {
        var all = new List<Waiting>();
        while (waiting.TryDequeue(out var one)) all.Add(one);
        if (all.Count == 0) return;
        var lasting = new List<(Waiting Change, Work Work, Action Succeed)>();
        try
        {
            await using var connection = await Open();
            await using var transaction = await connection.BeginTransactionAsync();
            foreach (var one in all)
            {
                var work = new Work(connection, transaction, this);
                await work.Execute("savepoint one");
                try { lasting.Add((one, work, await one.Run(work))); }
                catch (Exception fault)
                {
                    await work.Execute("rollback to one");
                    one.Fail(fault);
                }
                await work.Execute("release one");
            }
            await transaction.CommitAsync();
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
    }

    public override async Task Prepare()
    {
        Damage = await saved.Mend();
        await Read(c => c.ExecuteAsync("pragma journal_mode = wal"));
        await CreateTables("text", "text");
    }

    public override Task Copy() => saved.Copy();

    /// <summary>What is being written ends first; what comes after it would open the file again.</summary>
    public override async ValueTask DisposeAsync()
    {
        await writer.WaitAsync();
        isClosed = true;
        writer.Release();
        using var any = new SqliteConnection(address);
        SqliteConnection.ClearPool(any);
    }
}
