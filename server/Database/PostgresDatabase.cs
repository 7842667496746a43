using System.Data.Common;
using System.Globalization;
using System.Net;
using System.Text;
using System.Threading.Channels;
using Dapper;
using Npgsql;

namespace Velmora.Server;

/// <summary>A PostgreSQL server, which several of ours may share. It passes on what they say to each other.</summary>
sealed class PostgresDatabase : Database
{
    /// <summary>Few connections do the work of many players, and other machines and programs need some, too.</summary>
    const int Share = 25, UnlessSaid = 100;

    const int LongestNews = 7999, SaidAtOnce = 200, MostUnsaid = 100_000, Attempts = 5;

    /// <summary>Milliseconds. A machine that hangs in the middle of a change holds it, and whoever asks for the same waits.</summary>
    const int LongestIdle = 5000;

    const string Patient = "set local idle_in_transaction_session_timeout = 0;";

    static readonly TimeSpan pause = TimeSpan.FromMilliseconds(200);

    readonly string place;
    readonly NpgsqlDataSource source;
    readonly Neighbours neighbours;
    readonly CancellationTokenSource end = new();
    readonly Channel<string> unsaid = Channel.CreateBounded<string>(new BoundedChannelOptions(MostUnsaid) { FullMode = BoundedChannelFullMode.DropOldest, SingleReader = true });
    Task listening = Task.CompletedTask, saying = Task.CompletedTask;

    public PostgresDatabase(string place)
    {
        NpgsqlConnectionStringBuilder settings;
        try { settings = new(place); }
        catch (ArgumentException mistake) { throw new FormatException("this doesn't say how to reach PostgreSQL: " + mistake.Message); }
        if (settings.MaxPoolSize == UnlessSaid) settings.MaxPoolSize = Share;
        settings.Options = $"{settings.Options} -c idle_in_transaction_session_timeout={LongestIdle}".TrimStart();
        source = NpgsqlDataSource.Create(settings);
        settings.Pooling = false;                   // the one that listens needs no turn among the others
        this.place = settings.ToString();
        neighbours = new(Machine, Meet, Lose, static () => Environment.TickCount64);
    }

    public override string Json(string parameter) => parameter + "::jsonb";

    public override bool IsShared => true;

    /// <summary>A socket file has no address: the database runs on the same machine.</summary>
    public override async Task<IPAddress> Address() => await Read(c => c.ExecuteScalarAsync<string>("select host(inet_client_addr())")) is { } address ? IPAddress.Parse(address) : IPAddress.Loopback;

    public override string Number(string field) => $"case jsonb_typeof(data->'{field}') when 'number' then cast(data->>'{field}' as numeric) end";

    public override async Task<DbConnection> Open() => await source.OpenConnectionAsync();

    /// <summary>Servers that start together make the tables one after the other.</summary>
    public override async Task Prepare()
    {
        await CreateTables("jsonb", "text collate \"C\"", " nulls last", Patient + "select pg_advisory_xact_lock(7305117);");
        var joined = new TaskCompletionSource();
        listening = Listen(joined);
        saying = SayAll();
        await joined.Task;
    }

    protected override void Check(string news)
    {
        if (Encoding.UTF8.GetByteCount(news) > LongestNews) throw new CloudException(Refused.TooLarge, "this is too much to tell others");
    }

    public override Task Say(string news)
    {
        Check(news);
        unsaid.Writer.TryWrite(news);
        return Task.CompletedTask;
    }

    /// <summary>What has come meanwhile is said together: each time costs a commit that all machines wait for.</summary>
    async Task SayAll()
    {
        var words = new List<string>();
        try
        {
            while (await unsaid.Reader.WaitToReadAsync(end.Token))
            {
                while (words.Count < SaidAtOnce && unsaid.Reader.TryRead(out string? word)) words.Add(word);
                for (int attempt = 0; words.Count > 0 && attempt < Attempts; attempt++)
                    try
                    {
                        await Read(c => c.ExecuteAsync("select pg_notify('velmora', word) from unnest(@words) word", new { words }));
                        words.Clear();
                    }
                    catch (DbException) { await Task.Delay(pause, end.Token); }
                words.Clear();                      // the database was away: everybody asks for what he has missed
            }
        }
        catch (OperationCanceledException) { }
    }

    /// <summary>
    /// A machine that is gone has lost its lock, too; but so has every machine for a moment after the database has started anew.
    /// </summary>
    public override async Task<bool> IsRunning(Work work, string machine) => neighbours.IsThere(machine)
        ?? (await work.First<bool>("select now() - pg_postmaster_start_time() > interval '10 seconds' and pg_try_advisory_xact_lock(@key)", new { key = Key(machine) }) ? false
        : throw new CloudException(Refused.Later, "another machine hasn't been heard for a moment"));

    public override Task TakeTime(Work work) => work.Execute(Patient);

    public override Task Alone(Work work, long what) => work.First<object>("select pg_advisory_xact_lock(@what)::text", new { what });

    static long Key(string machine) => long.Parse(machine, NumberStyles.HexNumber, CultureInfo.InvariantCulture);

    async Task Listen(TaskCompletionSource joined)
    {
        while (!end.IsCancellationRequested)
            try
            {
                await using var connection = new NpgsqlConnection(place);
                await connection.OpenAsync(end.Token);
                connection.Notification += (_, news) =>
                {
                    if (news.Channel == "velmora") Hear(news.Payload);
                    else neighbours.Hear(news.Payload);
                };
                // A machine that has lost its power says no goodbye: the database asks for it every second.
                await connection.ExecuteAsync("set tcp_keepalives_idle = 1; set tcp_keepalives_interval = 1; set tcp_keepalives_count = 3");
                await connection.ExecuteAsync("select pg_advisory_lock(@key)", new { key = Key(Machine) });
                await connection.ExecuteAsync("listen velmora; listen velmora_life;");
                neighbours.Begin();
                if (!joined.TrySetResult()) Miss();
                while (true)
                {
                    if (neighbours.IsSignDue()) await connection.ExecuteAsync("select pg_notify('velmora_life', @Machine)", new { Machine });
                    await connection.WaitAsync(Neighbours.Beat, end.Token);
                }
            }
            catch (Exception) when (end.IsCancellationRequested) { }
            catch (Exception fault) when (fault is DbException or IOException or TimeoutException) { await Task.Delay(pause); }       // it starts anew, perhaps
    }

    public override async ValueTask DisposeAsync()
    {
        await end.CancelAsync();
        await listening;
        await saying;
        await source.DisposeAsync();
    }
}
