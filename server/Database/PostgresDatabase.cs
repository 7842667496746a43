using System.Data.Common;
using Npgsql;

namespace Velmora.Server;

/// <summary>A PostgreSQL server, which several of ours may share.</summary>
sealed class PostgresDatabase(string place) : Database
{
    readonly NpgsqlDataSource source = NpgsqlDataSource.Create(place);

    public override string Json(string parameter) => parameter + "::jsonb";

    public override async Task<DbConnection> Open() => await source.OpenConnectionAsync();

    /// <summary>Servers that start together make the tables one after the other.</summary>
    public override Task Prepare() => CreateTables("jsonb", "text collate \"C\"", "select pg_advisory_xact_lock(7305117);");

    public override ValueTask DisposeAsync() => source.DisposeAsync();
}
