using System.Text.Json;
using Dapper;

namespace Velmora.Server;

using Values = Dictionary<string, JsonElement>;

/// <summary>A row as it is stored in the database.</summary>
record StoredRow(string Class, string Id, string Owner, long Created, long Updated, string Data)
{
    public const string Columns = "class, id, owner, created, updated, data";
    public const string SelectWhere = $"select {Columns} from record where";

    /// <summary>The beginning of a query for rows of a class.</summary>
    public static string SelectFrom<T>() where T : IRow => $"{SelectWhere} class = '{T.Class}'";

    /// <summary>The beginning of a query for rows of several classes.</summary>
    public static string SelectFromAny(IEnumerable<string> classes) =>
        $"{SelectWhere} class in ('{string.Join("', '", classes)}')";

    public static string SelectGlobal(IEnumerable<string> classes) =>
        SelectFromAny(classes) + " and owner = '' order by class, id";

    /// <summary>The query for a player's rows in classes with one row per player.</summary>
    public static string SelectSingleRows(IEnumerable<string> classes) =>
        SelectFromAny(classes) + " and owner = @who and slot = ''";

    /// <summary>The query for several players' rows in classes with one row per player.</summary>
    /// <param name="values">receives the account IDs as parameters of the query</param>
    public static string SelectSingleRows(IEnumerable<string> classes, DynamicParameters values,
        IEnumerable<string> players) =>
        $"{SelectFromAny(classes)} and owner in {SqlQuery.AddInClause(values, "player", players)} and slot = ''";

    public Values Fields => JsonSerializer.Deserialize<Values>(Data, CloudJson.Options)!;

    /// <summary>The row as clients get it.</summary>
    public RowData AsRowData => new(Class, Id, Created, Updated, Fields);

    /// <summary>Reads a row that belongs to a player. Clients may have written odd values there.</summary>
    public T As<T>() where T : class, IRow, new() => new Row(AsRowData).As<T>();

    /// <summary>Reads a row that only the server uses.</summary>
    public T Read<T>() where T : class, IRow => JsonSerializer.Deserialize<T>(Data, CloudJson.Options)!;
}

/// <summary>Reads and writes rows, and checks what each player may do with them, see <see cref="RowPolicy"/>.</summary>
sealed partial class RowStore(Database database, IdGenerator ids, TimeProvider clock)
{
    public DateTime UtcNow => clock.GetUtcNow().UtcDateTime;

    long Now => clock.GetUtcNow().ToUnixTimeMilliseconds();

    /// <summary>
    /// Sends changed rows to their player's devices. Null in the operator's commands, which change no such rows.
    /// </summary>
    public Action<string, IEnumerable<StoredRow>>? Send { private get; init; }

    /// <summary>Sends the row to its player's devices after the commit, in its last version.</summary>
    void Report(UnitOfWork work, StoredRow row)
    {
        if (Send is not { } send || row.Owner == "" || !RowPolicy.Held.Contains(row.Class)) return;
        if (work.Rows.Count == 0)
            work.AfterCommit(() =>
            {
                foreach (var rows in work.Rows.GroupBy(static row => row.Key.Owner, static row => row.Value))
                    send(rows.Key, rows);
            });
        work.Rows[(row.Owner, row.Class)] = row;
    }

    public void RegisterHandlers(RequestDispatcher dispatcher)
    {
        dispatcher.Handle<FindRows, RowData[]>(async (accountId, find) =>
        {
            var query = new SqlQuery(database, find.Search, accountId);
            return await database.Read(async connection =>
            {
                var rows = new List<RowData>();
                int size = 0;
                await using var found = await connection.ExecuteReaderAsync(query.Rows);
                var read = found.GetRowParser<StoredRow>();
                while (await found.ReadAsync())
                {
                    var row = read(found);
                    size += row.Data.Length;
                    if (size > Limits.MaxResponseCharacters)
                    {
                        // Otherwise the database would send all remaining rows.
                        ((IWrappedDataReader)found).Command.Cancel();
                        throw new CloudException(CloudError.TooLarge, "there are too many rows for one response");
                    }
                    rows.Add(row.Owner == accountId ? row.AsRowData
                        : RowPolicy.Require(row.Class).ForOthers(row.AsRowData));
                }
                return rows.ToArray();
            });
        });
        dispatcher.Handle<CountRows, int>((accountId, count) =>
        {
            var query = new SqlQuery(database, count.Search, accountId, counts: true);
            return database.Read(c => c.ExecuteScalarAsync<int>(query.Count));
        });
        dispatcher.HandleChange<SaveRows, RowData?[]>((accountId, save, work) => Save(work, accountId, save.Changes));
    }

    async Task<RowData?[]> Save(UnitOfWork work, string accountId, RowChange[] changes)
    {
        if (changes.Length > Limits.MaxChangesPerCall)
            throw new CloudException(CloudError.TooLarge,
                $"a request can change {Limits.MaxChangesPerCall} rows at most");
        var rows = new RowData?[changes.Length];
        (string, string)? last = null;
        // Always in the same order, the account first, to prevent deadlocks.
        var order = Enumerable.Range(0, rows.Length)
            .OrderBy(i => changes[i].Class != Account.Class)
            .ThenBy(i => changes[i].Class, StringComparer.Ordinal)
            .ThenBy(i => GetKey(changes[i]), StringComparer.Ordinal);
        foreach (int i in order)
        {
            var change = changes[i];
            var key = (change.Class, GetKey(change));
            if (key == last
                && (change.Id != null || RowPolicy.Require(change.Class).Cardinality != RowCardinality.Many))
                throw new CloudException(CloudError.BadRequest, "a request can only change each row once");
            last = key;
            int before = work.CharactersWritten;
            int max = RowPolicy.Require(change.Class).MaxCharacters;
            rows[i] = await Save(work, accountId, change);
            if (work.CharactersWritten - before > max)
                throw new CloudException(CloudError.TooLarge,
                    $"a row of {change.Class} holds {max} characters at most");
        }
        return rows;

        string GetKey(RowChange change) => change.Id ?? change.Owner ?? accountId;
    }

    async Task<RowData?> Save(UnitOfWork work, string accountId, RowChange change)
    {
        var policy = RowPolicy.Require(change.Class);
        ValueCheck.Check(change.InitialFields);
        ValueCheck.Check(change.Set);
        string owner = change.Owner ?? accountId;
        await CheckAccess(work, policy, accountId, owner, change);
        if (change.Id == null && policy.Cardinality == RowCardinality.Many)
            return (await Insert(work, change.Class, owner, policy, change.InitialFields ?? []))!.AsRowData;
        var row = await Lock(work, change.Class, change.Id, owner);
        if (row == null && change is { Id: null, InitialFields: not null })
        {
            var created = await Insert(work, change.Class, owner, policy, Merge(change.InitialFields, change.Set));
            if (created != null) return created.AsRowData;
            row = await Lock(work, change.Class, null, owner);      // another request has just created it
        }
        if (row == null) return null;
        if (policy.Writers == Writers.Owner && row.Owner != accountId)
            throw new CloudException(CloudError.Forbidden, "this row belongs to another player");
        if (change.Set == null) return row.AsRowData;
        var after = WithValues(row, change.Set);
        policy.Check(change.Set.Keys.Select(static field => field.Split('/')[0]), after);
        return (await Replace(work, row, after)).AsRowData;
    }

    /// <summary>Writes new values into a row that the caller has locked.</summary>
    public Task<StoredRow> Write(UnitOfWork work, StoredRow row, Values set) =>
        Replace(work, row, WithValues(row, set));

    static Values WithValues(StoredRow row, Values set)
    {
        var before = row.Fields;
        var after = Merge(before, set);
        if (before.TryGetValue("userId", out var owner)) after["userId"] = owner;          // the owner never changes
        return after;
    }

    /// <summary>
    /// Merges new values into a row. Each map is read and written once, because others wait for the row.
    /// </summary>
    internal static Values Merge(Values before, Values? set)
    {
        var after = new Values(before);
        var maps = new Dictionary<string, Values>();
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
                    all = [];
                    maps[map] = all;
                    if (after.TryGetValue(map, out var old) && old.ValueKind == JsonValueKind.Object)
                        foreach (var one in old.EnumerateObject()) all[one.Name] = one.Value;
                }
                all[entry] = value;
            }
        foreach (var (map, all) in maps) after[map] = CloudJson.Write(all);
        return after;
    }

    public async Task<StoredRow> Replace(UnitOfWork work, StoredRow row, Values fields)
    {
        row = row with { Data = Text(fields), Updated = Math.Max(Now, row.Updated + 1) };
        work.CharactersWritten += row.Data.Length;
        await work.Execute(
            $"update record set data = {work.Json("@Data")}, updated = @Updated where class = @Class and id = @Id",
            row);
        Report(work, row);
        return row;
    }

    /// <summary>Locks a row until the transaction ends. That alone writes nothing.</summary>
    public Task<StoredRow?> Lock(UnitOfWork work, string className, string? id, string owner)
    {
        string condition = id != null ? "id = @id" : "owner = @owner and slot = ''";
        return work.QueryFirst<StoredRow>(
            $"{StoredRow.SelectWhere} class = @className and {condition} {database.LockClause}",
            new { className, id, owner });
    }

    /// <summary>Returns the rows of classes that all players share.</summary>
    public Task<StoredRow[]> GetGlobal(UnitOfWork work, params string[] classes) =>
        work.QueryAll<StoredRow>(StoredRow.SelectGlobal(classes));

    /// <summary>Writes the server's own changes into a player's row, or creates the row.</summary>
    public async Task<StoredRow> SaveFields(UnitOfWork work, string className, string owner, StoredRow? row,
        IEnumerable<KeyValuePair<string, JsonElement>> set)
    {
        var fields = row?.Fields ?? [];
        foreach (var (name, value) in set) fields[name] = value;
        if (row != null) return await Replace(work, row, fields);
        fields["userId"] = CloudJson.Write(owner);
        return await Insert(work, className, ids.Next(), owner, fields)
            ?? throw new CloudException(CloudError.TryLater, "another request is creating this row");
    }

    /// <summary>Creates a row for a player. Returns null if the player can only have one and has it already.</summary>
    async Task<StoredRow?> Insert(UnitOfWork work, string className, string owner, RowPolicy policy, Values given)
    {
        policy.CheckNew(given);
        var fields = new Values(given);
        if (className != MatchHistoryDetails.Class) fields["userId"] = CloudJson.Write(owner);
        if (policy.Cardinality == RowCardinality.Many) await CheckRowCount(work, className, owner, policy.MaxRows);
        return await Insert(work, className, ids.Next(), owner, fields);
    }

    static async Task CheckRowCount(UnitOfWork work, string className, string owner, int max)
    {
        int count = await work.QueryFirst<int>(
            "select count(*) from record where class = @className and owner = @owner", new { className, owner });
        if (count >= max)
            throw new CloudException(CloudError.TooLarge, $"a player has {max} rows of {className} at most");
    }

    /// <returns>
    /// null if the ID is taken, or if the owner can only have one row of this class and has it already
    /// </returns>
    public async Task<StoredRow?> Insert(UnitOfWork work, string className, string id, string owner, Values fields)
    {
        long now = Now;
        var row = new StoredRow(className, id, owner, now, now, Text(fields));
        string slot = RowPolicy.Get(className).Cardinality == RowCardinality.OnePerPlayer ? "" : id;
        int made = await work.Execute($"""
            insert into record (class, id, owner, slot, revision, created, updated, data)
            values (@className, @Id, @Owner, @slot, 1, @Created, @Created, {work.Json("@Data")}) on conflict do nothing
            """, new { className, row.Id, row.Owner, row.Created, row.Data, slot });
        if (made == 0) return null;
        work.CharactersWritten += row.Data.Length;
        Report(work, row);
        return row;
    }

    async Task CheckAccess(UnitOfWork work, RowPolicy policy, string accountId, string owner, RowChange change)
    {
        if (change.InitialFields != null && change.InitialFields.TryGetValue("userId", out var userId)
            && !userId.ValueEquals(owner))
            throw new CloudException(CloudError.Forbidden, "the userId of a new row must be its owner's");
        bool may = policy.Writers switch
        {
            Writers.Owner => owner == accountId,
            Writers.Administrators => await IsAdministrator(work, accountId),
            _ => false
        };
        if (!may) throw new CloudException(CloudError.Forbidden, "this player can't write " + change.Class);
    }

    async Task<bool> IsAdministrator(UnitOfWork work, string accountId) =>
        (await GetGlobal<ChatModerators>(work)).FirstOrDefault()?.administrators.Contains(accountId) == true;

    static string Text(Values fields) => JsonSerializer.Serialize(fields, CloudJson.Options);
}
