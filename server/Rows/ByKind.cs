using System.Text.Json;

namespace Velmora.Server;

/// <summary>
/// Rows by their kinds: <c>store.Lock&lt;Gear&gt;(work, of: who)</c>. What players own is a class whose fields change one by one, see
/// <see cref="Change{T}"/>. What the server keeps for itself is a record, and written as a whole.
/// </summary>
sealed partial class RowStore
{
    // ---- any kind

    public static Task<Stored?> Find<T>(Work work, string id) where T : IRow => work.First<Stored>($"{Stored.Any<T>()} and id = @id", new { id });

    public static async Task<bool> Has<T>(Work work, string id) where T : IRow =>
        await work.First<int>($"select count(*) from record where class = '{T.Class}' and id = @id", new { id }) > 0;

    public static async Task<bool> Remove<T>(Work work, string id) where T : IRow =>
        await work.Execute($"delete from record where class = '{T.Class}' and id = @id", new { id }) > 0;

    public static Task<int> Count<T>(Work work, string owner) where T : IRow =>
        work.First<int>($"select count(*) from record where class = '{T.Class}' and owner = @owner", new { owner });

    /// <summary>All that somebody has, the oldest first.</summary>
    public static Task<Stored[]> AllOf<T>(Work work, string owner) where T : IRow =>
        work.All<Stored>($"{Stored.Any<T>()} and owner = @owner order by created, id", new { owner });

    /// <summary>All whose ids begin so, and go on behind a colon.</summary>
    public static Task<Stored[]> Under<T>(Work work, string id) where T : IRow =>
        work.All<Stored>($"{Stored.Any<T>()} and id > @from and id < @to", new { from = id + ":", to = id + ";" });

    /// <summary>Holds a row until the change is through.</summary>
    /// <param name="of">whose; of kinds of which he has one</param>
    public Task<Stored?> Lock<T>(Work work, string? id = null, string of = "") where T : IRow => Lock(work, T.Class, id, of);

    /// <summary>Gives a player one more of a kind of which he has many.</summary>
    /// <param name="owner">empty: it belongs to nobody</param>
    /// <returns>null: there is one with this id</returns>
    public async Task<Stored?> Add<T>(Work work, string owner, T all, string? id = null) where T : class, IRow
    {
        var (fields, rights) = (Fields.Of(all), Rights.Line(T.Class));
        if (owner != "" && !rights.IsOurs) fields["userId"] = owner;
        if (rights is { IsOurs: true, Most: < int.MaxValue }) await CheckRoom(work, T.Class, owner, rights.Most);
        return await Insert(work, T.Class, id ?? ids.Next(), owner, fields);
    }

    // ---- what players own

    /// <summary>
    /// Changes what a player has of a kind: <c>Change&lt;Gear&gt;(work, who, gear => gear.keyCount++)</c>. Who has none yet gets a new one.
    /// </summary>
    public async Task<Stored> Change<T>(Work work, string owner, Action<T> change) where T : class, IRow, new()
    {
        var held = await Lock<T>(work, of: owner);
        var row = held != null ? new Row(held.Sent) : Row.Empty(T.Class);
        change(row.As<T>());
        return await Keep(work, T.Class, owner, held, row.Changed);
    }

    /// <summary>What a player has of a kind; null: nothing yet.</summary>
    public static async Task<T?> Read<T>(Work work, string owner) where T : class, IRow, new() =>
        (await work.First<Stored>($"{Stored.Any<T>()} and owner = @owner and slot = ''", new { owner }))?.As<T>();

    /// <summary>What everybody has of a kind, such as prices.</summary>
    public async Task<T[]> Everybodys<T>(Work work) where T : class, IRow, new() => [.. (await Everybodys(work, T.Class)).Select(static row => row.As<T>())];

    // ---- what the server keeps for itself

    /// <summary>Writes a row anew that the caller holds. What another version has there as well stays.</summary>
    public Task<Stored> Replace<T>(Work work, Stored row, T all) where T : class, IRow
    {
        var fields = row.Fields;
        foreach (var field in CloudJson.Write(all).EnumerateObject())
            if (field.Value.ValueKind == JsonValueKind.Null) fields.Remove(field.Name);
            else fields[field.Name] = field.Value;
        return Replace(work, row, fields);
    }
}
