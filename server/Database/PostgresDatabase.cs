using System.Data.Common;
using System.Net;
using Dapper;
using Npgsql;

namespace Velmora.Server;

/// <summary>A PostgreSQL server, which several of ours may share.</summary>
sealed class PostgresDatabase : Database
{
    /// <summary>
    /// Few connections do the work of many players, and other machines and programs need some, too. When it is slow, all have had more than
    /// their share: those get most of them.
    /// </summary>
    const int Share = 25, UnlessSaid = 100;

    internal const int Changers = 15;

    /// <summary>To plan a question takes it longer than to answer one: what a connection asks often it plans once.</summary>
    const int Planned = 50;

    /// <summary>Milliseconds. A machine that hangs in the middle of a change holds it, and whoever asks for the same waits.</summary>
    const int LongestIdle = 5000;

    /// <summary>What it says of that.</summary>
    const string StoodStill = "25P03";

    const string Patient = "set local idle_in_transaction_session_timeout = 0;";

    readonly NpgsqlDataSource source;
    readonly string user, database;
    readonly Turns changing = new(Changers);

    public PostgresDatabase(string address)
    {
        NpgsqlConnectionStringBuilder settings;
        try { settings = new(address); }
        catch (ArgumentException mistake) { throw new FormatException("this doesn't say how to reach PostgreSQL: " + mistake.Message); }
        settings.ApplicationName = Machine;
        (user, database) = (settings.Username ?? Environment.UserName, settings.Database ?? settings.Username ?? Environment.UserName);
        Name = $"The database {database} at {settings.Host}" + (settings.Port == NpgsqlConnection.DefaultPort ? "" : $":{settings.Port}");
        if (settings.MaxPoolSize == UnlessSaid) settings.MaxPoolSize = Share;
        // It would look for a Kerberos first, which takes ten seconds for each connection in a network without names.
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
            else if (at is NpgsqlException { IsTransient: false }) return $"it wants {user}'s password: add Password=… to where it stands";
            else if (at is NpgsqlException { InnerException: TimeoutException }) return "it doesn't answer in time. It has too much to do, or is out of reach";
            else if (at is NpgsqlException) return "it doesn't answer. Does PostgreSQL run there, and does it listen for this machine?";
        return null;
    }

    string? Lacks(string said) => said switch
    {
        "28P01" => $"it refuses {user}'s password",
        "28000" => $"it doesn't let {user} in from here: pg_hba.conf there has no line for him, or he has no role",
        "3D000" => $"there is none: createdb --owner {user} {database}",
        "42P01" => "no server has run with it yet",
        "42501" => $"{user} may make no tables in it: alter database {database} owner to {user}",
        "53300" => "it takes no more connections. Give it more max_connections, or each server fewer with Maximum Pool Size",
        "53100" or "58030" => "its disk is full, or doesn't work",
        ['5', '7', 'P', ..] => "it starts or ends",
        _ => null
    };

    public override string Json(string parameter) => parameter + "::jsonb";

    public override string Hold => "for update";

    public override bool IsShared => true;

    public override async Task<string[]> Present() =>
        [.. await Read(static c => c.QueryAsync<string>("select distinct application_name from pg_stat_activity where datname = current_database()"))];

    public override async Task<DateTime?> Time() => await Read(static c => c.ExecuteScalarAsync<DateTime>("select clock_timestamp() at time zone 'utc'"));

    /// <summary>A socket file has no address: the database runs on the same machine.</summary>
    public override async Task<IPAddress> Address() =>
        await Read(c => c.ExecuteScalarAsync<string>("select host(inet_client_addr())")) is { } address ? IPAddress.Parse(address) : IPAddress.Loopback;

    /// <summary>Also when it has ended a change because this machine stood still in the middle of it.</summary>
    public override bool Passes(Exception fault) => fault is PostgresException { SqlState: StoodStill } or TimeoutException || base.Passes(fault);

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

    /// <summary>Servers that start together make the tables one after the other.</summary>
    public override Task Prepare() => CreateTables("jsonb", "text collate \"C\"", " nulls last", Patient + "select pg_advisory_xact_lock(7305117);");

    public override Task TakeTime(Work work) => work.Execute(Patient);

    public override ValueTask DisposeAsync() => source.DisposeAsync();
}
