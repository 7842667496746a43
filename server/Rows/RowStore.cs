using System.Text.Json;
using Dapper;

namespace Velmora.Server;

using Values = Dictionary<string, JsonElement>;

/// <summary>A row as the database gives it.</summary>
record Stored(string Class, string Id, string Owner, long Created, long Updated, string Data)
{
    public const string Columns = "class, id, owner, created, updated, data", Where = $"select {Columns} from record where";

    /// <summary>The beginning of a query for rows of a class.</summary>
    public static string Any<T>() where T : IRow => $"{Where} class = '{T.Class}'";

    /// <summary>The beginning of a query for rows of several classes.</summary>
    public static string AnyOf(IEnumerable<string> classes) => $"{Where} class in ('{string.Join("', '", classes)}')";

    public static string Everybodys(IEnumerable<string> classes) => AnyOf(classes) + " and owner = '' order by class, id";

    /// <summary>A player's rows of classes of which each player has one.</summary>
    public static string OneEach(IEnumerable<string> classes) => AnyOf(classes) + " and owner = @who and slot = ''";

    /// <param name="values">get the players</param>
    public static string OneEach(IEnumerable<string> classes, DynamicParameters values, IEnumerable<string> players) =>
        $"{AnyOf(classes)} and owner in {Query.List(values, "player", players)} and slot = ''";

    public Values Fields => JsonSerializer.Deserialize<Values>(Data, CloudJson.Options)!;

    /// <summary>The row as clients get it.</summary>
    public RowData Sent => new(Class, Id, Created, Updated, Fields);

    /// <summary>Reads a row that belongs to a player. Clients may have written odd values there.</summary>
    public T As<T>() where T : class, IRow, new() => new Row(Sent).As<T>();

    /// <summary>Reads a row that only the server uses.</summary>
    public T Read<T>() where T : class, IRow => JsonSerializer.Deserialize<T>(Data, CloudJson.Options)!;
}

/// <summary>Reads the players' rows, and writes them within the rights of each player.</summary>
sealed partial class RowStore(Database database, Ids ids, TimeProvider clock)
{
    public DateTime WorldTime => clock.GetUtcNow().UtcDateTime;

    long Now => clock.GetUtcNow().ToUnixTimeMilliseconds();

    /// <summary>Sends changed rows to their player's devices. Null in the operator's commands, which change no such rows.</summary>
    public Action<string, IEnumerable<Stored>>? Send { private get; init; }

    /// <summary>Sends the row to its player's devices after the commit, in its last version.</summary>
    void Report(Work work, Stored row)
    {
        if (Send is not { } send || row.Owner == "" || !Rights.Held.Contains(row.Class)) return;
        if (work.Rows.Count == 0)
            work.AfterCommit(() =>
            {
                foreach (var rows in work.Rows.GroupBy(static row => row.Key.Owner, static row => row.Value)) send(rows.Key, rows);
            });
        work.Rows[(row.Owner, row.Class)] = row;
    }

    public void Open(Desk desk)
    {
        desk.Answers<FindRows, RowData[]>(async (who, find) =>
        {
            var query = new Query(database, find.Search, who);
            return await database.Read(async connection =>
            {
                var (rows, size) = (new List<RowData>(), 0);
                await using var found = await connection.ExecuteReaderAsync(query.Rows);
                for (var read = found.GetRowParser<Stored>(); await found.ReadAsync();)
                {
                    var row = read(found);
                    if ((size += row.Data.Length) > Limits.LargestAnswer)
                    {
                        ((IWrappedDataReader)found).Command.Cancel();               // or the database sends all the rest, too
                        throw new CloudException(Refused.TooLarge, "these are too many rows for one answer");
                    }
                    rows.Add(row.Owner == who ? row.Sent : Rights.Of(row.Class).ForOthers(row.Sent));
                }
                return rows.ToArray();
            });
        });
        desk.Answers<CountRows, int>((who, count) =>
        {
            var query = new Query(database, count.Search, who, counts: true);
            return database.Read(c => c.ExecuteScalarAsync<int>(query.Count));
        });
        desk.Changes<SaveRows, RowData?[]>((who, save, work) => Save(work, who, save.Changes));
    }

    async Task<RowData?[]> Save(Work work, string who, Change[] changes)
    {
        if (changes.Length > Limits.Changes) throw new CloudException(Refused.TooLarge, $"a call changes {Limits.Changes} rows at most");
        var rows = new RowData?[changes.Length];
        (string, string)? last = null;
        // Always in the same order, the account first, to prevent deadlocks.
        foreach (int i in Enumerable.Range(0, rows.Length).OrderBy(i => changes[i].Class != Account.Class)
            .ThenBy(i => changes[i].Class, StringComparer.Ordinal).ThenBy(i => Which(changes[i]), StringComparer.Ordinal))
        {
            var (change, which) = (changes[i], (changes[i].Class, Which(changes[i])));
            if (which == last && (change.Id != null || Rights.Of(change.Class).Rows != Rows.Many))
                throw new CloudException(Refused.BadRequest, "a call changes each row once");
            last = which;
            int before = work.Written, most = Rights.Of(change.Class).Size;
            rows[i] = await Save(work, who, change);
            if (work.Written - before > most) throw new CloudException(Refused.TooLarge, $"a row of {change.Class} holds {most} characters at most");
        }
        return rows;

        string Which(Change change) => change.Id ?? change.Of ?? who;
    }

    async Task<RowData?> Save(Work work, string who, Change change)
    {
        var rights = Rights.Of(change.Class);
        Readable.Check(change.First);
        Readable.Check(change.Set);
        string owner = change.Of ?? who;
        await Permit(work, rights, who, owner, change);
        if (change.Id == null && rights.Rows == Rows.Many) return (await Insert(work, change.Class, owner, rights, change.First ?? []))!.Sent;
        var row = await Lock(work, change.Class, change.Id, owner);
        if (row == null && change is { Id: null, First: not null })
        {
            if (await Insert(work, change.Class, owner, rights, Merge(change.First, change.Set)) is { } created) return created.Sent;
            row = await Lock(work, change.Class, null, owner);      // another call was quicker
        }
        if (row == null) return null;
        if (rights.Writers == Writers.Owner && row.Owner != who) throw new CloudException(Refused.Forbidden, "this row belongs to another player");
        if (change.Set == null) return row.Sent;
        var after = With(row, change.Set);
        rights.Check(change.Set.Keys.Select(static field => field.Split('/')[0]), after);
        return (await Replace(work, row, after)).Sent;
    }

    /// <summary>Puts new values into a row that the caller holds.</summary>
    public Task<Stored> Write(Work work, Stored row, Values set) => Replace(work, row, With(row, set));

    static Values With(Stored row, Values set)
    {
        Values before = row.Fields, after = Merge(before, set);
        if (before.TryGetValue("userId", out var whose)) after["userId"] = whose;          // the owner never changes
        return after;
    }

    /// <summary>Merges new values into a row. Each map is read and written once, because others wait for the row.</summary>
    internal static Values Merge(Values before, Values? set)
    {
        var (after, maps) = (new Values(before), new Dictionary<string, Values>());
        foreach (var (name, value) in set ?? [])
            if (name.Split('/', 2) is not [var map, var entry])
            {
                after[name] = value;
                maps.Remove(name);
            }
            else
            {
                if (!maps.TryGetValue(map, out var all))
                {
                    maps[map] = all = [];
                    if (after.TryGetValue(map, out var old) && old.ValueKind == JsonValueKind.Object)
                        foreach (var one in old.EnumerateObject()) all[one.Name] = one.Value;
                }
                all[entry] = value;
            }
        foreach (var (map, all) in maps) after[map] = CloudJson.Write(all);
        return after;
    }

    public async Task<Stored> Replace(Work work, Stored row, Values fields)
    {
        row = row with { Data = Text(fields), Updated = Math.Max(Now, row.Updated + 1) };
        work.Written += row.Data.Length;
        await work.Execute($"update record set data = {work.Json("@Data")}, updated = @Updated where class = @Class and id = @Id", row);
        Report(work, row);
        return row;
    }

    /// <summary>Locks a row until the transaction ends. That alone writes nothing.</summary>
    public Task<Stored?> Lock(Work work, string className, string? id, string owner) =>
        work.First<Stored>($"{Stored.Where} class = @className and {(id != null ? "id = @id" : "owner = @owner and slot = ''")} {database.Hold}",
            new { className, id, owner });

    /// <summary>Returns the rows of classes that all players share.</summary>
    public Task<Stored[]> Everybodys(Work work, params string[] classes) => work.All<Stored>(Stored.Everybodys(classes));

    /// <summary>Writes the server's own changes into a player's row, or creates the row.</summary>
    public async Task<Stored> Keep(Work work, string className, string owner, Stored? row, IEnumerable<KeyValuePair<string, JsonElement>> set)
    {
        var fields = row?.Fields ?? [];
        foreach (var (name, value) in set) fields[name] = value;
        if (row == null) fields["userId"] = CloudJson.Write(owner);
        if (row != null) return await Replace(work, row, fields);
        return await Insert(work, className, ids.Next(), owner, fields)
            ?? throw new CloudException(Refused.Later, "this row is just being made");
    }

    /// <summary>Null when the owner has such a row already.</summary>
    async Task<Stored?> Insert(Work work, string className, string owner, Rights rights, Values given)
    {
        rights.CheckNew(given);
        var fields = new Values(given);
        if (className != FinishedMatch.Class) fields["userId"] = CloudJson.Write(owner);
        if (rights.Rows == Rows.Many) await CheckRoom(work, className, owner, rights.Most);
        return await Insert(work, className, ids.Next(), owner, fields);
    }

    static async Task CheckRoom(Work work, string className, string owner, int most)
    {
        if (await work.First<int>("select count(*) from record where class = @className and owner = @owner", new { className, owner }) >= most)
            throw new CloudException(Refused.TooLarge, $"a player has {most} rows of {className} at most");
    }

    /// <returns>null: there is one with this id, or of which its owner has only one</returns>
    public async Task<Stored?> Insert(Work work, string className, string id, string owner, Values fields)
    {
        long now = Now;
        var row = new Stored(className, id, owner, now, now, Text(fields));
        int made = await work.Execute($"""
            insert into record (class, id, owner, slot, revision, created, updated, data)
            values (@className, @Id, @Owner, @slot, 1, @Created, @Created, {work.Json("@Data")}) on conflict do nothing
            """, new { className, row.Id, row.Owner, row.Created, row.Data, slot = Rights.Line(className).Rows == Rows.OneEach ? "" : id });
        if (made == 0) return null;
        work.Written += row.Data.Length;
        Report(work, row);
        return row;
    }

    async Task Permit(Work work, Rights rights, string who, string owner, Change change)
    {
        if (change.First != null && change.First.TryGetValue("userId", out var named) && named.ValueEquals(owner) == false)
            throw new CloudException(Refused.Forbidden, "a row belongs to whom its userId names");
        bool may = rights.Writers switch
        {
            Writers.Owner => owner == who,
            Writers.Administrators => await IsAdministrator(work, who),
            _ => false
        };
        if (!may) throw new CloudException(Refused.Forbidden, "this player doesn't write " + change.Class);
    }

    async Task<bool> IsAdministrator(Work work, string who) => (await Everybodys<Helpers>(work)).FirstOrDefault()?.administrators.Contains(who) == true;

    static string Text(Values fields) => JsonSerializer.Serialize(fields, CloudJson.Options);
}
