using System.Data;
using System.Text;
using System.Threading.Channels;
using Dapper;

namespace Velmora.Server;

/// <summary>
/// Stores rooms in the database, so that they survive the failure of their server. Rooms that change during a write are
/// stored together in the next write.
/// </summary>
sealed class RoomStore(Database database, TimeProvider clock)
{
    const int MaxBatch = 100;

    /// <summary>Milliseconds after which a closed room is deleted.</summary>
    const long ClosedRoomLifetime = 300_000;

    /// <summary>
    /// How many milliseconds <see cref="FollowTime"/> moves the time at once. With large steps, players would look
    /// disconnected.
    /// </summary>
    const long MaxTimeStep = 1000;

    /// <summary>How long an unused room is kept. Players who return later don't find it any more.</summary>
    public static readonly TimeSpan RoomLifetime = TimeSpan.FromMilliseconds(3 * Limits.MaxRoomWaitMilliseconds);

    /// <param name="LastStored">when the room was last stored</param>
    /// <param name="Data">null if the room is closed</param>
    sealed record Row(string Id, long LastStored, long Changed, string? Data)
    {
        public TaskCompletionSource<bool> Completion { get; } = new(TaskCreationOptions.RunContinuationsAsynchronously);
    }

    /// <summary>The number of rooms on this server.</summary>
    public int RoomCount;

    public sealed record StoredRoom(long Changed, string? Data);

    readonly Channel<Row> queue = Channel.CreateUnbounded<Row>(new() { SingleReader = true });

    /// <summary>
    /// The time at which the monotonic clock started, in Unix milliseconds. <see cref="Now"/> is based on it, so
    /// changes to the system clock don't make players look disconnected.
    /// </summary>
    long startTime = (clock.GetUtcNow() - clock.GetElapsedTime(0)).ToUnixTimeMilliseconds();

    /// <summary>The current time in Unix milliseconds.</summary>
    public long Now => startTime + (long)clock.GetElapsedTime(0).TotalMilliseconds;

    /// <summary>
    /// How far the system clock is ahead of <see cref="Now"/> in milliseconds, because it is wrong or was corrected.
    /// </summary>
    public long ClockChange => clock.GetUtcNow().ToUnixTimeMilliseconds() - Now;

    /// <summary>
    /// Corrects <see cref="Now"/> at the start, because the system clock may be wrong. Servers that share a database
    /// use its time, because rooms move between them. A single server continues from the newest stored room: if its
    /// clock was set back since then, players who are away would otherwise keep their seats until that time comes
    /// again.
    /// </summary>
    public async Task SetTime()
    {
        if (await database.GetUtcTime() is { } sharedTime)
        {
            startTime += GetDifference(sharedTime);
            return;
        }
        long? lastChange = await database.Read(c => c.ExecuteScalarAsync<long?>("select max(changed) from room"));
        startTime += Math.Max((lastChange ?? 0) - Now, 0);
    }

    /// <summary>
    /// Moves <see cref="Now"/> a small step towards the time of the shared database. If that clock was corrected,
    /// servers that start later use the new time, and could take the rooms of this server for abandoned ones.
    /// </summary>
    public void FollowTime(DateTime sharedTime) =>
        startTime += Math.Clamp(GetDifference(sharedTime), -MaxTimeStep, MaxTimeStep);

    /// <summary>Returns how far a time in UTC is ahead of <see cref="Now"/>, in milliseconds.</summary>
    long GetDifference(DateTime utcTime) => new DateTimeOffset(utcTime, TimeSpan.Zero).ToUnixTimeMilliseconds() - Now;

    public Task<StoredRoom?> Load(string id) =>
        database.Read(c => c.QueryFirstOrDefaultAsync<StoredRoom>(
            "select changed, data from room where id = @id", new { id }));

    /// <summary>Returns all open rooms whose IDs begin with this text.</summary>
    public async Task<StoredRoom[]> LoadAll(string idPrefix)
    {
        string to = idPrefix[..^1] + (char)(idPrefix[^1] + 1);      // above all texts that begin with the prefix
        return [.. await database.Read(c => c.QueryAsync<StoredRoom>(
            "select changed, data from room where id > @from and id < @to and data is not null",
            new { from = idPrefix, to }))];
    }

    /// <summary>Returns whether the match that began in this room has been played or called off.</summary>
    public Task<bool> IsOver(string key, Guid room) => database.Read(c => c.ExecuteScalarAsync<bool>($"""
        select exists (select 1 from record
            where class = '{RunningMatch.Class}' and owner = @key and data->>'{nameof(RunningMatch.Room)}' = @room
                and ({SqlQuery.IsTrue(nameof(RunningMatch.IsDecided))}
                    or {SqlQuery.IsTrue(nameof(RunningMatch.IsOver))}))
        """, new { key, room = $"{room}" }));

    /// <returns>when the room was stored; null if another server has taken it over</returns>
    public async Task<long?> Save(string id, long lastStored, string? data)
    {
        var row = new Row(id, lastStored, Math.Max(lastStored + 1, Now), data);
        await queue.Writer.WriteAsync(row);
        return await row.Completion.Task ? row.Changed : null;
    }

    /// <summary>Writes the rooms that are waiting in the queue, until the server stops.</summary>
    public async Task Run(CancellationToken shutdownToken)
    {
        var rows = new List<Row>();
        try
        {
            while (await queue.Reader.WaitToReadAsync(shutdownToken))
            {
                rows.Clear();
                while (rows.Count < MaxBatch && queue.Reader.TryRead(out var row)) rows.Add(row);
                try
                {
                    var saved = (await Save(rows)).ToHashSet();
                    foreach (var row in rows) row.Completion.SetResult(saved.Contains(row.Id));
                }
                catch (Exception exception)
                {
                    foreach (var row in rows) row.Completion.SetException(exception);
                }
            }
        }
        catch (OperationCanceledException) { }
    }

    /// <summary>
    /// Stores the rooms and returns their IDs. It skips rooms that another server has taken over. Their time in the
    /// database is later than the one that this server knows.
    /// </summary>
    Task<string[]> Save(List<Row> rows)
    {
        var text = new StringBuilder("with given (id, old, changed, data) as (values ");
        var values = new DynamicParameters();
        for (int i = 0; i < rows.Count; i++)
        {
            text.Append(i == 0 ? "" : ", ").Append($"(@i{i}, @o{i}, @c{i}, @d{i})");
            values.Add("i" + i, rows[i].Id, DbType.String);
            values.Add("o" + i, rows[i].LastStored, DbType.Int64);
            values.Add("c" + i, rows[i].Changed, DbType.Int64);
            values.Add("d" + i, rows[i].Data, DbType.String);
        }
        // SQLite needs "where true" to tell "on conflict" from a join.
        return database.RunTransaction<string>(text.Append("""
            ) insert into room (id, changed, data) select id, changed, data from given where true
            on conflict (id) do update set changed = excluded.changed, data = excluded.data
            where room.changed = (select old from given where given.id = excluded.id)
            returning id
            """).ToString(), values);
    }

    /// <summary>Deletes closed rooms, and rooms whose players never came back.</summary>
    public Task<int> DeleteOldRooms(Transaction transaction) =>
        transaction.Execute("delete from room where changed < @oldest or data is null and changed < @oldestClosed",
            new { oldest = Now - (long)RoomLifetime.TotalMilliseconds, oldestClosed = Now - ClosedRoomLifetime });
}
