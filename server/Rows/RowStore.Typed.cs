using System.Text.Json;

namespace Velmora.Server;

// Access to rows by their type, such as store.Lock<HeirloomInventory>(transaction, owner: accountId). Rows that players
// own are C# classes, and their fields change one by one, see Update. Rows that only the server uses are C# records,
// and are written as a whole.
sealed partial class RowStore
{
    // ---- all classes

    public static Task<StoredRow?> Find<T>(Transaction transaction, string id) where T : IRow =>
        transaction.QueryFirst<StoredRow>($"{StoredRow.SelectFrom<T>()} and id = @id", new { id });

    public static async Task<bool> Has<T>(Transaction transaction, string id) where T : IRow =>
        await transaction.QueryFirst<int>($"select count(*) from record where class = '{T.Class}' and id = @id",
            new { id }) > 0;

    public static async Task<bool> Remove<T>(Transaction transaction, string id) where T : IRow =>
        await transaction.Execute($"delete from record where class = '{T.Class}' and id = @id", new { id }) > 0;

    public static Task<int> Count<T>(Transaction transaction, string owner) where T : IRow =>
        transaction.QueryFirst<int>($"select count(*) from record where class = '{T.Class}' and owner = @owner",
            new { owner });

    /// <summary>Returns all rows of an owner, the oldest first.</summary>
    public static Task<StoredRow[]> GetAll<T>(Transaction transaction, string owner) where T : IRow =>
        transaction.QueryAll<StoredRow>($"{StoredRow.SelectFrom<T>()} and owner = @owner order by created, id",
            new { owner });

    /// <summary>Returns all rows whose IDs begin with this one and a colon.</summary>
    public static Task<StoredRow[]> GetByIdPrefix<T>(Transaction transaction, string id) where T : IRow =>
        transaction.QueryAll<StoredRow>($"{StoredRow.SelectFrom<T>()} and id > @from and id < @to",
            new { from = id + ":", to = id + ";" });

    /// <summary>Locks a row until the transaction ends, and returns it.</summary>
    /// <param name="owner">the owner, for classes with one row per player</param>
    public Task<StoredRow?> Lock<T>(Transaction transaction, string? id = null, string owner = "") where T : IRow =>
        Lock(transaction, T.Class, id, owner);

    /// <summary>Adds a row to a class that may have several per player.</summary>
    /// <param name="owner">empty if the row belongs to nobody</param>
    /// <returns>null if there is a row with this ID already</returns>
    public async Task<StoredRow?> Add<T>(Transaction transaction, string owner, T data, string? id = null)
        where T : class, IRow
    {
        var fields = Fields.FromRow(data);
        var policy = RowPolicy.Get(T.Class);
        if (owner != "" && !policy.IsInternal) fields["userId"] = owner;
        if (policy.MaxRows < int.MaxValue) await CheckRowCount(transaction, T.Class, owner, policy.MaxRows);
        return await Insert(transaction, T.Class, id ?? ids.Next(), owner, fields);
    }

    // ---- what players own

    /// <summary>
    /// Changes a player's row of this class, and creates it if there is none:
    /// <c>Update&lt;HeirloomInventory&gt;(transaction, accountId, heirlooms => heirlooms.keyCount++)</c>
    /// </summary>
    public async Task<StoredRow> Update<T>(Transaction transaction, string owner, Action<T> change)
        where T : class, IRow, new()
    {
        var storedRow = await Lock<T>(transaction, owner: owner);
        var row = storedRow != null ? new Row(storedRow.AsRowData) : Row.Empty(T.Class);
        change(row.As<T>());
        return await SaveFields(transaction, T.Class, owner, storedRow, row.ChangedFields);
    }

    /// <summary>Returns a player's row of this class, or null if they have none yet.</summary>
    public static async Task<T?> Read<T>(Transaction transaction, string owner) where T : class, IRow, new()
    {
        var row = await transaction.QueryFirst<StoredRow>(
            $"{StoredRow.SelectFrom<T>()} and owner = @owner and slot = ''", new { owner });
        return row?.As<T>();
    }

    /// <summary>Returns the rows that are the same for all players, such as prices.</summary>
    public async Task<T[]> GetGlobal<T>(Transaction transaction) where T : class, IRow, new() =>
        [.. (await GetGlobal(transaction, T.Class)).Select(static row => row.As<T>())];

    // ---- the server's own data

    /// <summary>
    /// Writes a row that the caller has locked. Fields that only another version of the server knows stay as they are.
    /// </summary>
    public Task<StoredRow> Replace<T>(Transaction transaction, StoredRow row, T data) where T : class, IRow
    {
        var fields = row.Fields;
        foreach (var field in CloudJson.Write(data).EnumerateObject())
            if (field.Value.ValueKind == JsonValueKind.Null) fields.Remove(field.Name);
            else fields[field.Name] = field.Value;
        return Replace(transaction, row, fields);
    }
}
