using System.Data.Common;
using Dapper;
using Microsoft.Data.Sqlite;

namespace Velmora.Server;

/// <summary>A single file, for one server.</summary>
sealed class SqliteDatabase : Database
{
    readonly SemaphoreSlim writer = new(1);
    readonly string place;

    public SqliteDatabase(string file)
    {
        if (Path.GetDirectoryName(Path.GetFullPath(file)) is { } folder) Directory.CreateDirectory(folder);
        place = new SqliteConnectionStringBuilder { DataSource = file, DefaultTimeout = 10 }.ToString();
    }

    public override string Json(string parameter) => parameter;

    public override async Task<DbConnection> Open()
    {
        var connection = new SqliteConnection(place);
        await connection.OpenAsync();
        return connection;
    }

    /// <summary>It takes one writer at a time: they wait here, not in the file.</summary>
    public override async Task<T> Change<T>(Func<Work, Task<T>> change)
    {
        await writer.WaitAsync();
        try { return await base.Change(change); }
        finally { writer.Release(); }
    }

    public override Task Say(Work work, string news)
    {
        work.AfterCommit(() => Hear(news));
        return Task.CompletedTask;
    }

    public override Task Say(string news)
    {
        Hear(news);
        return Task.CompletedTask;
    }

    public override Task<bool> IsRunning(Work work, string machine) => Task.FromResult(machine == Machine);

    public override async Task Prepare()
    {
        await Read(c => c.ExecuteAsync("pragma journal_mode = wal"));
        await CreateTables("text", "text");
    }

    public override ValueTask DisposeAsync()
    {
        using var any = new SqliteConnection(place);
        SqliteConnection.ClearPool(any);
        return ValueTask.CompletedTask;
    }
}
