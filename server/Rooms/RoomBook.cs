using System.Collections.Concurrent;
using System.Data.Common;
using System.Text;
using System.Text.Json;
using Dapper;

namespace Velmora.Server;

/// <summary>
/// All rooms, as this machine knows them. Whoever wants something of them waits in one line, behind the other machines, too: so
/// everything happens in one order. What has gathered while the last changes were on their way to the disk is done together and
/// stored in one go; then the players hear of it.
/// </summary>
sealed class RoomBook(Database database, TimeProvider clock)
{
    const long Line = 7305118;
    const int StoredAtOnce = 100;

    /// <summary>A machine with rooms writes something so often, be it only that it lives; what is gone is remembered for others.</summary>
    const long Heartbeat = 10_000, Nap = 30_000, Remembered = 300_000;

    sealed record Waiting(Func<Work, Task> Run, Action Succeed, Action<Exception> Fail);

    sealed record Row(string Id, long Changed, string? Data);

    readonly Dictionary<string, HeldRoom> rooms = [];
    readonly Dictionary<string, List<HeldRoom>> seats = [];
    readonly List<string> closed = [];
    readonly ConcurrentQueue<Waiting> waiting = [];
    readonly SemaphoreSlim turn = new(1);

    /// <summary>The newest change that is known here. It is a time, and never goes back.</summary>
    long known, caughtUp;

    /// <summary>What the clock showed when time began. It may be set later, and nobody has been silent for that.</summary>
    readonly long begun = (clock.GetUtcNow() - clock.GetElapsedTime(0)).ToUnixTimeMilliseconds();

    /// <summary>What the members of rooms have to hear, when it has lasted.</summary>
    public required Action<IReadOnlyList<(Member[] To, RoomNotice Notice)>> Tell { get; init; }

    /// <summary>When the changes of this turn happen, in Unix milliseconds.</summary>
    public long Now { get; private set; }

    public IReadOnlyCollection<HeldRoom> Rooms => rooms.Values;

    public HeldRoom? Find(string place, string name) => rooms.GetValueOrDefault(HeldRoom.KeyOf(place, name));

    /// <summary>Rooms in which a player has a place.</summary>
    public IReadOnlyList<HeldRoom> Of(string user) => seats.GetValueOrDefault(user) ?? [];

    public void Add(HeldRoom room)
    {
        rooms[room.Key] = room;
        room.IsChanged = true;
        foreach (var member in room.Members) Seat(member.User, room);
    }

    public void Close(HeldRoom room)
    {
        Remove(room.Key);
        closed.Add(room.Key);
    }

    void Remove(string key)
    {
        if (!rooms.Remove(key, out var room)) return;
        foreach (var member in room.Members) Unseat(member.User, room);
    }

    public void Seat(string user, HeldRoom room)
    {
        if (!seats.TryGetValue(user, out var own)) seats[user] = own = [];
        if (!own.Contains(room)) own.Add(room);
    }

    public void Unseat(string user, HeldRoom room)
    {
        if (seats.TryGetValue(user, out var own) && own.Remove(room) && own.Count == 0) seats.Remove(user);
    }

    /// <summary>Answers when it is this question's turn. All that is said about rooms here is to be said inside.</summary>
    public Task<T> Ask<T>(Func<T> answer) => Ask(_ => Task.FromResult(answer()));

    public async Task<T> Ask<T>(Func<Work, Task<T>> answer)
    {
        var result = new TaskCompletionSource<T>(TaskCreationOptions.RunContinuationsAsynchronously);
        T value = default!;
        waiting.Enqueue(new(async work => value = await answer(work), () => result.TrySetResult(value), fault => result.TrySetException(fault)));
        await turn.WaitAsync();
        try { await AnswerAll(); }
        finally { turn.Release(); }
        return await result.Task;
    }

    async Task AnswerAll()
    {
        var all = new List<Waiting>();
        while (waiting.TryDequeue(out var one)) all.Add(one);
        if (all.Count == 0) return;
        var done = new List<Waiting>();
        try
        {
            await database.Change(async work =>
            {
                await database.Alone(work, Line);
                await CatchUp(work);
                foreach (var one in all)
                    try
                    {
                        await one.Run(work);
                        done.Add(one);
                    }
                    catch (Exception fault) when (fault is not DbException) { one.Fail(fault); }
                await Store(work);
                return true;
            });
        }
        catch (Exception fault)                 // nobody knows what has lasted: it is read anew
        {
            Forget();
            foreach (var one in all) one.Fail(fault);
            return;
        }
        Tell(TakeNews());
        foreach (var one in done) one.Succeed();
    }

    void Forget()
    {
        rooms.Clear();
        seats.Clear();
        closed.Clear();
        known = 0;
    }

    /// <summary>Learns what other machines have done.</summary>
    async Task CatchUp(Work work)
    {
        long time = begun + (long)clock.GetElapsedTime(0).TotalMilliseconds;
        if (time - caughtUp > Remembered / 2) Forget();
        caughtUp = time;
        bool isNew = known == 0;
        foreach (var (id, changed, data) in await work.All<Row>("select id, changed, data from room where changed > @known", new { known }))
        {
            known = Math.Max(known, changed);
            Remove(id);
            if (data == null) continue;
            var room = JsonSerializer.Deserialize<HeldRoom>(data, CloudJson.Options)!;
            Add(room);
            (room.IsChanged, room.Told) = (false, room.Number);
        }
        Now = Math.Max(known + 1, time);
        if (!isNew || Now - known < Nap) return;
        foreach (var room in rooms.Values)      // no server has run since then
            foreach (var member in room.Present.ToArray()) room.Drop(member, known);
    }

    async Task Store(Work work)
    {
        var rows = rooms.Values.Where(r => r.IsChanged).Select(r => new Row(r.Key, Now, r.Write(Now)))
            .Concat(closed.Where(key => !rooms.ContainsKey(key)).Distinct().Select(key => new Row(key, Now, null))).ToList();
        closed.Clear();
        if (rows.Count == 0 && rooms.Count > 0 && Now - known > Heartbeat)
        {
            rows.Add(new("", Now, null));
            await work.Execute("delete from room where data is null and changed < @then", new { then = Now - Remembered });
        }
        foreach (var part in rows.Chunk(StoredAtOnce))
        {
            var (text, values) = (new StringBuilder("insert into room (id, changed, data) values "), new DynamicParameters());
            for (int i = 0; i < part.Length; i++)
            {
                text.Append(i == 0 ? "" : ", ").Append($"(@i{i}, {Now}, @d{i})");
                values.Add("i" + i, part[i].Id);
                values.Add("d" + i, part[i].Data, System.Data.DbType.String);
            }
            await work.Execute(text.Append(" on conflict (id) do update set changed = excluded.changed, data = excluded.data").ToString(), values);
        }
        if (rows.Count > 0) known = Now;
    }

    List<(Member[], RoomNotice)> TakeNews()
    {
        var news = new List<(Member[], RoomNotice)>();
        foreach (var room in rooms.Values.Where(r => r.IsChanged))
        {
            room.IsChanged = false;
            if (room.Told < room.Number) news.Add(([.. room.Present], new(room.Name, room.Number, room.After(room.Told) ?? [])));
            room.Told = room.Number;
        }
        return news;
    }
}
