using System.Data.Common;
using System.Globalization;
using System.Text;
using Dapper;
using Npgsql;

namespace Velmora.Server;

/// <summary>
/// A PostgreSQL server, which several of ours may share. It passes on what they say, and holds a lock for each as long as its
/// connection lives: that tells at once who is gone.
/// </summary>
sealed class PostgresDatabase(string place) : Database
{
    const int LongestNews = 7999;

    static readonly TimeSpan pause = TimeSpan.FromMilliseconds(200);

    readonly NpgsqlDataSource source = NpgsqlDataSource.Create(place);
    readonly CancellationTokenSource end = new();
    Task listening = Task.CompletedTask;

    public override string Json(string parameter) => parameter + "::jsonb";

    public override async Task<DbConnection> Open() => await source.OpenConnectionAsync();

    /// <summary>Servers that start together make the tables one after the other.</summary>
    public override async Task Prepare()
    {
        await CreateTables("jsonb", "text collate \"C\"", "select pg_advisory_xact_lock(7305117);");
        var joined = new TaskCompletionSource();
        listening = Listen(joined);
        await joined.Task;
    }

    public override Task Say(Work work, string news) => Encoding.UTF8.GetByteCount(news) <= LongestNews
        ? work.First<object>("select pg_notify('velmora', @news)::text", new { news })
        : throw new CloudException(Refused.TooLarge, "this is too much to tell others");

    public override async Task<bool> IsRunning(Work work, string machine) =>
        machine == Machine || !await work.First<bool>("select pg_try_advisory_xact_lock(@key)", new { key = Key(machine) });

    public override Task Alone(Work work, long what) => work.First<object>("select pg_advisory_xact_lock(@what)::text", new { what });

    static long Key(string machine) => long.Parse(machine, NumberStyles.HexNumber, CultureInfo.InvariantCulture);

    async Task Listen(TaskCompletionSource joined)
    {
        while (!end.IsCancellationRequested)
            try
            {
                await using var connection = await source.OpenConnectionAsync(end.Token);
                connection.Notification += (_, news) => Hear(news.Payload);
                // A machine that has lost its power says no goodbye: the database asks for it every second.
                await connection.ExecuteAsync("set tcp_keepalives_idle = 1; set tcp_keepalives_interval = 1; set tcp_keepalives_count = 3");
                await connection.ExecuteAsync("select pg_advisory_lock(@key)", new { key = Key(Machine) });
                await connection.ExecuteAsync("listen velmora;");
                if (!joined.TrySetResult()) Miss();
                while (true) await connection.WaitAsync(end.Token);
            }
            catch (Exception) when (end.IsCancellationRequested) { }
            catch (DbException) { await Task.Delay(pause); }            // it starts anew, perhaps
    }

    public override async ValueTask DisposeAsync()
    {
        await end.CancelAsync();
        await listening;
        await source.DisposeAsync();
    }
}
