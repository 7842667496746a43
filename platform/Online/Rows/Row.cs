using System.Text.Json;
using System.Text.Json.Serialization.Metadata;

namespace Velmora.Online;

/// <summary>
/// The fields of a class of rows, as plain C# fields with the same names. If a row lacks a field, or holds a value of
/// another type, the C# field keeps its default. See <see cref="Row.As{T}()"/>.
/// </summary>
public interface IRow
{
    static abstract string Class { get; }

    /// <summary>Corrects outdated values in old rows. Called after reading.</summary>
    void Repair() { }
}

/// <summary>
/// A row of the server's database. The class says what the row holds, such as a player's account,
/// heirlooms or a mail. When the row is saved, only the changed fields are sent.
/// </summary>
public sealed class Row
{
    readonly Dictionary<string, JsonElement> fields = [], changedFields = [];
    readonly List<object> typedRows = [];

    public Row(RowData data)
    {
        Class = data.Class;
        Id = data.Id;
        CreatedAt = ToDateTime(data.Created);
        UpdatedAt = ToDateTime(data.Updated);
        foreach (var (name, value) in data.Fields) fields[name] = value;
    }

    public string Class { get; }

    /// <summary>Empty if the row doesn't exist yet.</summary>
    public string Id { get; }

    /// <summary>The account ID of the owner; empty if the row belongs to nobody.</summary>
    public string Owner => fields.TryGetValue("userId", out var owner) && owner.ValueKind == JsonValueKind.String
        ? owner.GetString()! : "";

    /// <summary>By the server's clock, UTC.</summary>
    public DateTime CreatedAt { get; }
    public DateTime UpdatedAt { get; }

    public IReadOnlyDictionary<string, JsonElement> ChangedFields
    {
        get
        {
            CollectChanges();
            return changedFields;
        }
    }

    /// <summary>
    /// Returns the fields as an object of this type. Changing the object changes the row, field by field.
    /// </summary>
    public T As<T>() where T : class, IRow, new()
    {
        if (Class != T.Class)
            throw new InvalidOperationException($"a row of {Class} can't be read as {typeof(T).Name}");
        if (typedRows.OfType<T>().FirstOrDefault() is { } existingRow) return existingRow;
        var typedRow = (T)Read(typeof(T));
        typedRows.Add(typedRow);
        return typedRow;
    }

    /// <summary>
    /// Marks all fields as changed, so that saving creates the row even if all of them have their defaults.
    /// </summary>
    public void MarkAllChanged<T>() where T : class, IRow, new()
    {
        object typedRow = As<T>();
        foreach (var field in StoredFieldsOf(typedRow)) Write(field.Name, field.Get!(typedRow));
    }

    /// <summary>
    /// Returns the value that <see cref="SaveSettings"/> would replace, or null. "field/key" stands for an entry of a
    /// map or a list.
    /// </summary>
    public JsonElement? GetValue(string field)
    {
        if (field.Split('/', 2) is not [var container, var key]) return Has(field) ? fields[field] : null;
        if (!Has(container)) return null;
        var entries = fields[container];
        if (entries.ValueKind == JsonValueKind.Array)
            return int.TryParse(key, out int index) && index < entries.GetArrayLength() ? entries[index] : null;
        return entries.ValueKind == JsonValueKind.Object && entries.TryGetProperty(key, out var entry) ? entry : null;
    }

    /// <summary>Sets a value. "field/key" stands for an entry of a map or a list.</summary>
    public void SetValue(string field, JsonElement value)
    {
        string[] path = field.Split('/', 2);
        string container = path[0];
        if (typedRows.Find(kind => FieldsOf(kind).Any(property => property.Name == container)) is { } owner)
            throw new InvalidOperationException($"{container} can only be changed in {owner.GetType().Name}");
        if (path is not [_, var key]) Write(field, value);
        else if (int.TryParse(key, out int index))
        {
            if (!Has(container) || fields[container].ValueKind != JsonValueKind.Array) return;
            if (index >= fields[container].GetArrayLength()) return;
            var list = CloudJson.Read<List<JsonElement>>(fields[container]);
            list[index] = value;
            Write(container, list);
        }
        else
        {
            bool isMap = Has(container) && fields[container].ValueKind == JsonValueKind.Object;
            var map = isMap ? CloudJson.Read<Dictionary<string, JsonElement>>(fields[container]) : [];
            map[key] = value;
            Write(container, map);
        }
    }

    /// <summary>Returns a copy that can be changed without affecting this row.</summary>
    public Row Copy()
    {
        CollectChanges();
        return new(new(Class, Id, ToUnixMilliseconds(CreatedAt), ToUnixMilliseconds(UpdatedAt), fields));
    }

    /// <summary>
    /// Returns the name of a field whose value has another type than the C# field; null if there is none.
    /// </summary>
    /// <param name="type">the type of the row</param>
    public static string? FindInvalidField(Type type, Dictionary<string, JsonElement> fields)
    {
        var row = new Row(new("", "", 0, 0, fields));
        return CloudJson.Options.GetTypeInfo(type).Properties.FirstOrDefault(row.IsInvalid)?.Name;
    }

    /// <summary>Returns an empty row, for players who don't have a row of this class yet.</summary>
    public static Row Empty(string className) => new(new(className, "", 0, 0, []));

    public override string ToString()
    {
        var sortedFields = fields.OrderBy(static field => field.Key, StringComparer.Ordinal);
        return $"{Class} {string.Join(", ", sortedFields.Select(static field => $"{field.Key}: {field.Value}"))}";
    }

    object Read(Type type)
    {
        var info = CloudJson.Options.GetTypeInfo(type);
        object typedRow = info.CreateObject!();
        foreach (var field in info.Properties)
            if (field.Set != null && Has(field.Name) && ReadField(field) is { } value) field.Set(typedRow, value);
        ((IRow)typedRow).Repair();
        return typedRow;
    }

    object? ReadField(JsonPropertyInfo field)
    {
        var value = fields[field.Name];
        // Old rows contain whole numbers with a decimal point.
        if (field.PropertyType == typeof(int) && value.ValueKind == JsonValueKind.Number)
            return value.TryGetInt64(out long number) ? (int)number : (int)value.GetDouble();
        try { return value.Deserialize(field.PropertyType, CloudJson.Options); }
        catch (JsonException) { return null; }
    }

    bool IsInvalid(JsonPropertyInfo field) => Has(field.Name) && ReadField(field) == null;

    /// <summary>
    /// Copies changed fields from the typed objects into the row. If the server doesn't have the row yet, all fields
    /// are copied, because searches compare them.
    /// </summary>
    void CollectChanges() => typedRows.ForEach(CollectChanges);

    void CollectChanges(object typedRow)
    {
        object oldRow = Read(typedRow.GetType());
        var changes = FieldsOf(typedRow).Where(field => !IsSame(field.Get!(typedRow), field.Get(oldRow))).ToArray();
        // A map with an invalid entry can't be read. Adding an entry would then delete the other entries.
        var invalid = Array.Find(changes, field => !IsPlain(field.PropertyType) && IsInvalid(field));
        if (invalid != null)
            throw new InvalidDataException($"{Class} {Id} can't be saved: {invalid.Name} contains an invalid value");
        var fieldsToWrite = changes.Length > 0 && Id.Length == 0 ? StoredFieldsOf(typedRow) : changes;
        foreach (var field in fieldsToWrite) Write(field.Name, field.Get!(typedRow));
    }

    void Write<T>(string field, T value) => fields[field] = changedFields[field] = CloudJson.Write(value);

    static IEnumerable<JsonPropertyInfo> FieldsOf(object typedRow) =>
        CloudJson.Options.GetTypeInfo(typedRow.GetType()).Properties.Where(static field => field.Get != null);

    /// <summary>Returns the fields that a new row stores: all that aren't null.</summary>
    static IEnumerable<JsonPropertyInfo> StoredFieldsOf(object typedRow) =>
        FieldsOf(typedRow).Where(field => field.Get!(typedRow) != null);

    static bool IsSame(object? a, object? b) =>
        Equals(a, b) || a != null && !IsPlain(a.GetType()) && Serialize(a).AsSpan().SequenceEqual(Serialize(b));

    static bool IsPlain(Type type) => type.IsValueType || type == typeof(string);

    static byte[] Serialize(object? value) => JsonSerializer.SerializeToUtf8Bytes(value, CloudJson.Options);

    bool Has(string field) => fields.TryGetValue(field, out var value) && value.ValueKind != JsonValueKind.Null;

    static long ToUnixMilliseconds(DateTime time) => (long)(time - DateTime.UnixEpoch).TotalMilliseconds;

    static DateTime ToDateTime(long milliseconds) => DateTime.UnixEpoch.AddMilliseconds(milliseconds);
}

/// <summary>A row as it is sent. Times are in Unix milliseconds.</summary>
public sealed record RowData(string Class, string Id, long Created, long Updated,
    Dictionary<string, JsonElement> Fields);
