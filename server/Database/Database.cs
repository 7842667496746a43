using System.Data.Common;
using System.Diagnostics;
using System.Net;
using System.Security.Cryptography;
using Dapper;

namespace Velmora.Server;

/// <summary>
/// Where everything lies that must last. One SQL text serves both kinds; what differs stands in their classes. Whoever looks or changes
/// something does so on threads of the machine's own, and not where he has come from: others wait for what he holds meanwhile.
/// </summary>
abstract class Database : IAsyncDisposable
{
    /// <summary>All databases have the same tables: what Dapper has compiled for one of them, each statement's parameters and rows, is good for all.</summary>
    static Database() => SqlMapper.ConnectionStringComparer = EqualityComparer<string>.Create(static (_, _) => true, static _ => 0);

    /// <summary>A connection string names a PostgreSQL server, anything else is a file.</summary>
    public static Database At(string address) => address.Contains('=') ? new PostgresDatabase(address) : new SqliteDatabase(address);

    /// <summary>This machine among those that share the database, from its start to its end.</summary>
    public string Machine { get; } = Convert.ToHexStringLower(RandomNumberGenerator.GetBytes(8));

    /// <summary>Several machines may have it in common.</summary>
    public virtual bool IsShared => false;

    /// <summary>The machines that are connected to it at this moment. Whoever uses a copy isn't among them, whatever was copied.</summary>
    public virtual Task<string[]> Present() => Task.FromResult<string[]>([Machine]);

    /// <summary>Where this machine is for the others: as the database sees it.</summary>
    public virtual Task<IPAddress> Address() => Task.FromResult(IPAddress.Loopback);

    /// <summary>What this change holds is free when it is through, however long that takes: nobody plays yet.</summary>
    public virtual Task TakeTime(Work work) => Task.CompletedTask;

    /// <summary>How a parameter that holds JSON is written in a statement.</summary>
    public abstract string Json(string parameter);

    /// <summary>Behind a search in a change: what it finds stays so until that is through.</summary>
    public abstract string Hold { get; }

    /// <summary>A field's number; null for what is none.</summary>
    public abstract string Number(string field);

    /// <summary>This fault is over sometime: whoever asks again then gets what he asked for.</summary>
    public virtual bool Passes(Exception fault) => fault is DbException { IsTransient: true } or CloudException { MayPass: true };

    /// <summary>What it is called in the log.</summary>
    public abstract string Name { get; }

    /// <summary>Why it can't be used now, and what helps. Null: this fault has another reason.</summary>
    public abstract string? Lacks(Exception fault);

    /// <summary>For who runs it: when it can't be used, he reads why.</summary>
    public async Task<T> OrWhy<T>(Func<Task<T>> work)
    {
        try { return await work(); }
        catch (Exception fault) when (Lacks(fault) is { } why) { throw new IOException($"{Name} can't be used: {why}", fault); }
    }

    /// <summary>What time it is for all who share it. Null: nobody does.</summary>
    public virtual Task<DateTime?> Time() => Task.FromResult<DateTime?>(null);

    /// <summary>Fails while nothing lasts here.</summary>
    public Task Try() => Change(static work => work.Execute("""
        insert into answer (account, request, at) values ('', '', 1) on conflict (account, request) do update set at = answer.at + 1
        """));

    public abstract Task<DbConnection> Open();

    public Task<T> Read<T>(Func<DbConnection, Task<T>> work)
    {
        var asker = Asker.Current;
        var next = looking.Take(asker, Limits.Looked);
        return Task.Run(async () =>
        {
            using var turn = await next;
            await using var connection = await Open();
            long start = Stopwatch.GetTimestamp();
            try { return await work(connection); }
            finally { asker?.Pay(Limits.Looked, Stopwatch.GetElapsedTime(start)); }
        });
    }

    /// <summary>So many look at once of those who have had more than their share.</summary>
    public const int Lookers = 4;

    readonly Turns looking = new(Lookers);

    /// <summary>All that the work does, or nothing. Whatever it reads meanwhile belongs to it: nobody waits for a turn who holds up others.</summary>
    public Task<T> Change<T>(Func<Work, Task<T>> change)
    {
        var asker = Asker.Current;
        return Task.Run(() => Commit(asker, async work =>
        {
            Asker.Leave();
            long start = Stopwatch.GetTimestamp();
            try { return await change(work); }
            finally { asker?.Pay(Limits.Changed, Stopwatch.GetElapsedTime(start)); }
        }));
    }

    /// <summary>
    /// A change of a single statement: all that it does, or nothing. A machine that hangs in the middle of it holds up nobody who wants the same.
    /// </summary>
    public virtual Task<T[]> Change<T>(string sql, object values) => Change(work => work.All<T>(sql, values));

    /// <summary>The same for what only this server knows, and nobody says again: it is tried until it has lasted, however long the database is away.</summary>
    public Task<T> Insist<T>(Func<Work, Task<T>> change) => Retry.Run(() => Change(change), attempts: int.MaxValue, mayPass: Passes);

    /// <param name="asker">for whom; whoever has had more than his share comes after the others</param>
    protected abstract Task<T> Commit<T>(Asker? asker, Func<Work, Task<T>> change);

    /// <summary>Makes what is missing.</summary>
    public abstract Task Prepare();

    /// <summary>What was wrong with what lay there; null: nothing.</summary>
    public Damage? Damage { get; protected set; }

    /// <summary>Keeps a copy, where nobody else does.</summary>
    public virtual Task Copy() => Task.CompletedTask;

    /// <param name="text">a kind of text that is compared letter by letter, by its number</param>
    /// <param name="last">how an index puts rows without a value behind the others, as searches want them</param>
    protected async Task CreateTables(string json, string text, string last = "", string before = "") => await Change(work => work.Execute($"""
        {before}
        create table if not exists record (
            class {text} not null, id {text} not null, owner {text} not null, slot {text} not null, revision bigint not null,
            created bigint not null, updated bigint not null, data {json} not null,
            score double precision generated always as
                (case when class = '{Person.Class}' then cast(data->>'{nameof(Person.score)}' as double precision) end) stored,
            primary key (class, id), unique (class, owner, slot));
        create table if not exists answer (account {text} not null, request {text} not null, reply text, at bigint not null, primary key (account, request));
        create table if not exists room (id {text} not null primary key, changed bigint not null, data text);
        create table if not exists presence
            (account {text} not null primary key, machine {text} not null, online bigint not null, changed bigint not null, keys text not null);
        create index if not exists presence_machine on presence (machine) where online = 1;
        create index if not exists room_changed on room (changed);
        create index if not exists answer_age on answer (at);
        create index if not exists record_score on record (score desc) where score is not null;
        create index if not exists record_owner on record (class, owner, updated);
        create index if not exists record_name on record ((data->>'{nameof(Account.userName)}')) where class = '{Account.Class}';
        drop index if exists record_nickname;
        create index if not exists record_called on record (lower(data->>'{nameof(Person.nickname)}')) where class = '{Person.Class}';
        create unique index if not exists record_code on record ((data->>'{nameof(Person.shortId)}')) where class = '{Person.Class}';
        drop index if exists record_rank;
        create index if not exists record_ladder on record
            (class, cast(data->>'{nameof(PlayerRank.level)}' as numeric) desc{last}, cast(data->>'{nameof(PlayerRank.stars)}' as numeric) desc{last}, id)
            where class = '{PlayerRank.Class}';
        """));

    public abstract ValueTask DisposeAsync();
}

/// <summary>A running transaction.</summary>
sealed class Work(DbConnection connection, DbTransaction transaction, Database database)
{
    readonly List<Action> after = [];

    public string Json(string parameter) => database.Json(parameter);

    /// <summary>Characters that players have written to the disk with it.</summary>
    public int Written { get; set; }

    public Task<int> Execute(string sql, object? values = null) => connection.ExecuteAsync(sql, values, transaction);

    public async Task<T?> First<T>(string sql, object? values = null) => await connection.QueryFirstOrDefaultAsync<T>(sql, values, transaction);

    public async Task<T[]> All<T>(string sql, object? values = null) => [.. await connection.QueryAsync<T>(sql, values, transaction)];

    /// <summary>What others are told waits until the change has lasted.</summary>
    public void AfterCommit(Action action) => after.Add(action);

    /// <summary>The change has been refused after all.</summary>
    public void Forget() => after.Clear();

    internal void Done() => after.ForEach(a => a());
}
