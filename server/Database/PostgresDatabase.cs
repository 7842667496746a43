using System.Data.Common;
using System.Net;
using Dapper;
using Npgsql;

namespace Velmora.Server;

/// <summary>A PostgreSQL database, which several servers can share.</summary>
sealed class PostgresDatabase : Database
{
    /// <summary>
    /// The size of the connection pool, unless the operator sets another one. Few connections serve many players, and other servers and programs need
    /// some, too.
    /// </summary>
    const int PoolSize = 25, NpgsqlDefault = 100;

    /// <summary>
    /// Connections for changes of callers who are over their quota. They get most of the pool, because everybody is over it while the database is
    /// slow.
    /// </summary>
    internal const int Changers = 15;

    /// <summary>Maximum prepared statements of a connection. Planning a query takes longer than running it.</summary>
    const int Planned = 50;

    /// <summary>
    /// Milliseconds after which the database ends an idle transaction. If a server hangs in the middle of one, others wait for its locks.
    /// </summary>
    const int LongestIdle = 5000;

    /// <summary>The database's error code for this.</summary>
    const string IdleTransactionEnded = "25P03";

    const string Patient = "set local idle_in_transaction_session_timeout = 0;";

    readonly NpgsqlDataSource source;
    readonly string user, database;
    readonly Turns changing = new(Changers);

    public PostgresDatabase(string address)
    {
        NpgsqlConnectionStringBuilder settings;
        try { settings = new(address); }
        catch (ArgumentException mistake) { throw new FormatException("invalid connection string for PostgreSQL: " + mistake.Message); }
        settings.ApplicationName = Machine;
        (user, database) = (settings.Username ?? Environment.UserName, settings.Database ?? settings.Username ?? Environment.UserName);
        Name = $"The database {database} at {settings.Host}" + (settings.Port == NpgsqlConnection.DefaultPort ? "" : $":{settings.Port}");
        if (settings.MaxPoolSize == NpgsqlDefault) settings.MaxPoolSize = PoolSize;
        // Otherwise Npgsql looks for a Kerberos server first, which takes ten seconds for each connection in a network without DNS.
        if (!address.Contains("gss", StringComparison.OrdinalIgnoreCase)) settings.GssEncryptionMode = GssEncryptionMode.Disable;
        if (settings.MaxAutoPrepare == 0) settings.MaxAutoPrepare = Planned;
        settings.Options = $"{settings.Options} -c idle_in_transaction_session_timeout={LongestIdle}".TrimStart();
        source = NpgsqlDataSource.Create(settings);
    }

    public override string Name { get; }

    public override string? Lacks(Exception fault)
    {
        for (Exception? at = fault; at != null; at = at.InnerException)
            if (at is PostgresException said) return Lacks(said.SqlState);
            else if (at is NpgsqlException { IsTransient: false }) return LacksToSignIn(at);
            else if (at is NpgsqlException { InnerException: TimeoutException }) return "it doesn't respond in time. It is overloaded or unreachable";
            else if (at is NpgsqlException) return "it doesn't respond. Check that PostgreSQL is running and accepts connections from here";
        return null;
    }

    /// <summary>The driver has no codes for this, only words.</summary>
    string? LacksToSignIn(Exception fault) =>
        fault.Message.StartsWith("No password", StringComparison.Ordinal) ? $"it wants {user}'s password: add Password=… to where it stands"
        : fault.Message.Contains("SSL") ? $"there is no encrypted connection to it. {fault.GetBaseException().Message}"
        : null;

    string? Lacks(string said) => said switch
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

    public override string Json(string parameter) => parameter + "::jsonb";

    public override string Hold => "for update";

    public override bool IsShared => true;

    public override async Task<string[]> Present() =>
        [.. await Read(static c => c.QueryAsync<string>("select distinct application_name from pg_stat_activity where datname = current_database()"))];

    public override async Task<DateTime?> Time() => await Read(static c => c.ExecuteScalarAsync<DateTime>("select clock_timestamp() at time zone 'utc'"));

    /// <summary>Returns the loopback address for a Unix socket, because the database is then on the same machine.</summary>
    public override async Task<IPAddress> Address() =>
        await Read(c => c.ExecuteScalarAsync<string>("select host(inet_client_addr())")) is { } address ? IPAddress.Parse(address) : IPAddress.Loopback;

    /// <summary>Includes transactions that the database has ended because this server hung in the middle of them.</summary>
    public override bool Passes(Exception fault) => fault is PostgresException { SqlState: IdleTransactionEnded } or TimeoutException || base.Passes(fault);

    public override string Number(string field) => $"case jsonb_typeof(data->'{field}') when 'number' then cast(data->>'{field}' as numeric) end";

    public override async Task<DbConnection> Open() => await source.OpenConnectionAsync();

    protected override async Task<T> Commit<T>(Asker? asker, Func<Work, Task<T>> change)
    {
        using var turn = await changing.Take(asker, Limits.Changed);
        await using var connection = await Open();
        await using var transaction = await connection.BeginTransactionAsync();
        var work = new Work(connection, transaction, this);
        var result = await change(work);
        await transaction.CommitAsync();
        work.Done();
        return result;
    }

    public override async Task<T[]> Change<T>(string sql, object values)
    {
        await using var connection = await Open();
        return [.. await connection.QueryAsync<T>(sql, values)];
    }

    /// <summary>Creates the tables. Servers that start at the same time take turns.</summary>
    public override Task Prepare() => CreateTables("jsonb", "text collate \"C\"", " nulls last", Patient + "select pg_advisory_xact_lock(7305117);");

    public override Task TakeTime(Work work) => work.Execute(Patient);

    public override ValueTask DisposeAsync() => source.DisposeAsync();
}
