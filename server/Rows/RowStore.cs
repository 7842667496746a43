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

    /// <summary>
    /// The query for a player's rows in classes with one row per player. The parameter <c>@accountId</c> is the player.
    /// </summary>
    public static string SelectSingleRows(IEnumerable<string> classes) =>
        SelectFromAny(classes) + " and owner = @accountId and slot = ''";

    /// <summary>The query for several players' rows in classes with one row per player.</summary>
    /// <param name="values">receives the account IDs as parameters of the query</param>
    public static string SelectSingleRows(IEnumerable<string> classes, DynamicParameters values,
        IEnumerable<string> players) =>
        $"{SelectFromAny(classes)} and owner in {SqlQuery.AddInClause(values, "player", players)} and slot = ''";

    /// <summary>The fields. Each call parses them, so keep the result.</summary>
    public Values Fields => JsonSerializer.Deserialize<Values>(Data, CloudJson.Options)!;

    /// <summary>The row as clients get it.</summary>
    public RowData AsRowData => new(Class, Id, Created, Updated, Fields);

    /// <summary>
    /// Reads a row that belongs to a player. Ignores values of a wrong type, which clients may have written.
    /// </summary>
    public T As<T>() where T : class, IRow, new() => new Row(AsRowData).As<T>();

    /// <summary>Reads a row that only the server uses.</summary>
    public T Read<T>() where T : class, IRow => JsonSerializer.Deserialize<T>(Data, CloudJson.Options)!;
}

/// <summary>Reads and writes rows.</summary>
sealed partial class RowStore(Database database, IdGenerator ids, TimeProvider clock)
{
    public DateTime UtcNow => clock.GetUtcNow().UtcDateTime;

    long Now => clock.GetUtcNow().ToUnixTimeMilliseconds();

    /// <summary>
    /// Sends changed rows to their player's devices. Null in the operator's commands, which change no such rows.
    /// </summary>
    public Action<string, IEnumerable<StoredRow>>? Send { private get; init; }

    /// <summary>Sends the row to its player's devices after the commit, in its last version.</summary>
    void SendAfterCommit(Transaction transaction, StoredRow row)
    {
        if (Send is not { } send || row.Owner == "" || !RowPolicy.SyncedClasses.Contains(row.Class)) return;
        if (transaction.Rows.Count == 0)                // one action sends all rows of the transaction
            transaction.AfterCommit(() =>
            {
                foreach (var rows in transaction.Rows.GroupBy(static row => row.Key.Owner, static row => row.Value))
                    send(rows.Key, rows);
            });
        transaction.Rows[(row.Owner, row.Class)] = row;
    }

    /// <summary>Writes settings that a player has chosen, and creates their row if there is none.</summary>
    public async Task<StoredRow> SaveSettings(Transaction transaction, string className, string player, Values changes)
    {
        var policy = RowPolicy.Require(className);
        ValueCheck.Check(changes);
        policy.CheckTypes(Merge([], changes));
        var row = await Lock(transaction, className, id: null, player);
        policy.CheckWritable(isNew: row == null);
        row ??= await Insert(transaction, className, ids.Next(), player, new Fields { ["userId"] = player })
            ?? await Lock(transaction, className, id: null, player);       // another request has just created it
        var newFields = WithValues(row!, changes);
        policy.Check(changes.Keys.Select(static field => field.Split('/')[0]), newFields);
        var savedRow = await Replace(transaction, row!, newFields);
        if (savedRow.Data.Length <= policy.MaxCharacters) return savedRow;
        throw new CloudException(CloudError.TooLarge,
            $"a row of {className} holds {policy.MaxCharacters} characters at most");
    }

    /// <summary>Writes new values into a row that the caller has locked.</summary>
    public Task<StoredRow> Write(Transaction transaction, StoredRow row, Values changes) =>
        Replace(transaction, row, WithValues(row, changes));

    static Values WithValues(StoredRow row, Values changes)
    {
        var lastFields = row.Fields;
        var newFields = Merge(lastFields, changes);
        if (lastFields.TryGetValue("userId", out var owner)) newFields["userId"] = owner;     // the owner never changes
        return newFields;
    }

    /// <summary>
    /// Merges new values into a row. A name such as "map/entry" changes a single entry of a map. Each map is read and
    /// written only once, because other requests wait for the row.
    /// </summary>
    internal static Values Merge(Values fields, Values? changes)
    {
        var newFields = new Values(fields);
        var maps = new Dictionary<string, Values>();
        foreach (var (name, value) in changes ?? [])
        {
            if (name.Split('/', 2) is [var map, var entry])
            {
                if (!maps.TryGetValue(map, out var entries))
                {
                    entries = ReadMap(newFields, map);
                    maps[map] = entries;
                }
                entries[entry] = value;
                continue;
            }
            newFields[name] = value;
            maps.Remove(name);                          // earlier changes of single entries don't count any more
        }
        foreach (var (map, entries) in maps) newFields[map] = CloudJson.Write(entries);
        return newFields;
    }

    static Values ReadMap(Values fields, string name)
    {
        var entries = new Values();
        if (fields.TryGetValue(name, out var map) && map.ValueKind == JsonValueKind.Object)
            foreach (var entry in map.EnumerateObject()) entries[entry.Name] = entry.Value;
        return entries;
    }

    public async Task<StoredRow> Replace(Transaction transaction, StoredRow row, Values fields)
    {
        // The time is later than before, even if the clock was set back.
        row = row with { Data = Serialize(fields), Updated = Math.Max(Now, row.Updated + 1) };
        transaction.CharactersWritten += row.Data.Length;
        string dataSql = transaction.Json("@Data");
        await transaction.Execute(
            $"update record set data = {dataSql}, updated = @Updated where class = @Class and id = @Id", row);
        SendAfterCommit(transaction, row);
        return row;
    }

    /// <summary>Locks a row until the transaction ends, without changing it.</summary>
    public Task<StoredRow?> Lock(Transaction transaction, string className, string? id, string owner)
    {
        string condition = id != null ? "id = @id" : "owner = @owner and slot = ''";
        return transaction.QueryFirst<StoredRow>(
            $"{StoredRow.SelectWhere} class = @className and {condition} {database.LockClause}",
            new { className, id, owner });
    }

    /// <summary>Returns the rows of classes that all players share.</summary>
    public Task<StoredRow[]> GetGlobal(Transaction transaction, params string[] classes) =>
        transaction.QueryAll<StoredRow>(StoredRow.SelectGlobal(classes));

    /// <summary>Writes the server's own changes into a player's row, or creates the row.</summary>
    public async Task<StoredRow> SaveFields(Transaction transaction, string className, string owner, StoredRow? row,
        IEnumerable<KeyValuePair<string, JsonElement>> changes)
    {
        var fields = row?.Fields ?? [];
        foreach (var (name, value) in changes) fields[name] = value;
        if (row != null) return await Replace(transaction, row, fields);
        fields["userId"] = CloudJson.Write(owner);
        return await Insert(transaction, className, ids.Next(), owner, fields)
            ?? throw new CloudException(CloudError.TryLater, "another request is creating this row");
    }

    static async Task CheckRowCount(Transaction transaction, string className, string owner, int max)
    {
        int count = await transaction.QueryFirst<int>(
            "select count(*) from record where class = @className and owner = @owner", new { className, owner });
        if (count >= max)
            throw new CloudException(CloudError.TooLarge, $"a player has {max} rows of {className} at most");
    }

    /// <returns>
    /// null if the ID is taken, or if the owner can only have one row of this class and has it already
    /// </returns>
    public async Task<StoredRow?> Insert(Transaction transaction, string className, string id, string owner,
        Values fields)
    {
        long now = Now;
        var row = new StoredRow(className, id, owner, now, now, Serialize(fields));
        string slot = RowPolicy.Get(className).Cardinality == RowCardinality.OnePerPlayer ? "" : id;
        int insertedRows = await transaction.Execute($"""
            insert into record (class, id, owner, slot, revision, created, updated, data)
            values (@className, @Id, @Owner, @slot, 1, @Created, @Created, {transaction.Json("@Data")})
            on conflict do nothing
            """, new { className, row.Id, row.Owner, row.Created, row.Data, slot });
        if (insertedRows == 0) return null;
        transaction.CharactersWritten += row.Data.Length;
        SendAfterCommit(transaction, row);
        return row;
    }

    static string Serialize(Values fields) => JsonSerializer.Serialize(fields, CloudJson.Options);
}
