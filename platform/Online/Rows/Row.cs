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

    /// <summary>Corrects what old rows may contain. Called after reading.</summary>
    void Repair() { }
}

/// <summary>
/// A row of the server's database. The class says what the row holds, such as a player's account,
/// heirlooms or a mail. When the row is saved, only the changed fields are sent.
/// </summary>
public sealed class Row
{
    readonly Dictionary<string, JsonElement> fields = [], changed = [];
    readonly List<object> typed = [];

    public Row(RowData data)
    {
        Class = data.Class;
        Id = data.Id;
        CreatedAt = Time(data.Created);
        UpdatedAt = Time(data.Updated);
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
            return changed;
        }
    }

    /// <summary>
    /// Returns the fields as an object of this type. Changing the object changes the row, field by field.
    /// </summary>
    public T As<T>() where T : class, IRow, new()
    {
        if (Class != T.Class)
            throw new InvalidOperationException($"a row of {Class} can't be read as {typeof(T).Name}");
        if (typed.OfType<T>().FirstOrDefault() is { } known) return known;
        var all = (T)Read(typeof(T));
        typed.Add(all);
        return all;
    }

    /// <summary>
    /// Marks all fields as changed, so that saving creates the row even if all of them have their defaults.
    /// </summary>
    public void MarkAllChanged<T>() where T : class, IRow, new()
    {
        object all = As<T>();
        foreach (var field in StoredFieldsOf(all)) Write(field.Name, field.Get!(all));
    }

    /// <summary>
    /// Returns the value that <see cref="SaveSettings"/> would replace, or null. "field/key" stands for an entry of a
    /// map or a list.
    /// </summary>
    public JsonElement? GetValue(string field)
    {
        if (field.Split('/', 2) is not [var all, var key]) return Has(field) ? fields[field] : null;
        if (!Has(all)) return null;
        var entries = fields[all];
        if (entries.ValueKind == JsonValueKind.Array)
            return int.TryParse(key, out int index) && index < entries.GetArrayLength() ? entries[index] : null;
        return entries.ValueKind == JsonValueKind.Object && entries.TryGetProperty(key, out var entry) ? entry : null;
    }

    /// <summary>Sets a value. The names are those of <see cref="GetValue"/>.</summary>
    public void SetValue(string field, JsonElement value)
    {
        string all = field.Split('/', 2)[0];
        string key = field[Math.Min(all.Length + 1, field.Length)..];
        if (typed.Find(kind => FieldsOf(kind).Any(known => known.Name == all)) is { } owner)
            throw new InvalidOperationException($"{all} can only be changed in {owner.GetType().Name}");
        if (all == field) Write(field, value);
        else if (int.TryParse(key, out int index))
        {
            if (!Has(all) || fields[all].ValueKind != JsonValueKind.Array) return;
            if (index >= fields[all].GetArrayLength()) return;
            var list = CloudJson.Read<List<JsonElement>>(fields[all]);
            list[index] = value;
            Write(all, list);
        }
        else
        {
            bool isMap = Has(all) && fields[all].ValueKind == JsonValueKind.Object;
            var map = isMap ? CloudJson.Read<Dictionary<string, JsonElement>>(fields[all]) : [];
            map[key] = value;
            Write(all, map);
        }
    }

    /// <summary>Returns a copy that can be changed without affecting this row.</summary>
    public Row Copy()
    {
        CollectChanges();
        return new(new(Class, Id, Milliseconds(CreatedAt), Milliseconds(UpdatedAt), fields));
    }

    /// <summary>Returns an empty row, for players who don't have a row of this class yet.</summary>
    public static Row Empty(string className) => new(new(className, "", 0, 0, []));

    public override string ToString()
    {
        var sorted = fields.OrderBy(static field => field.Key, StringComparer.Ordinal);
        return $"{Class} {string.Join(", ", sorted.Select(static field => $"{field.Key}: {field.Value}"))}";
    }

    object Read(Type type)
    {
        var info = CloudJson.Options.GetTypeInfo(type);
        object all = info.CreateObject!();
        foreach (var field in info.Properties)
            if (field.Set != null && Has(field.Name) && Value(field) is { } value) field.Set(all, value);
        ((IRow)all).Repair();
        return all;
    }

    object? Value(JsonPropertyInfo field)
    {
        var value = fields[field.Name];
        // Old rows contain whole numbers with a decimal point.
        if (field.PropertyType == typeof(int) && value.ValueKind == JsonValueKind.Number)
            return value.TryGetInt64(out long whole) ? (int)whole : (int)value.GetDouble();
        try { return value.Deserialize(field.PropertyType, CloudJson.Options); }
        catch (JsonException) { return null; }
    }

    /// <summary>
    /// Copies changed fields from the typed objects into the row. If the server doesn't have the row yet, all fields
    /// are copied, because searches compare them.
    /// </summary>
    void CollectChanges() => typed.ForEach(CollectChanges);

    void CollectChanges(object all)
    {
        object before = Read(all.GetType());
        var differing = FieldsOf(all).Where(field => !IsSame(field.Get!(all), field.Get(before))).ToArray();
        // A map with an invalid entry can't be read. Adding an entry would therefore delete all others.
        var invalid = Array.Find(differing,
            field => !IsPlain(field.PropertyType) && Has(field.Name) && Value(field) == null);
        if (invalid != null)
            throw new InvalidDataException($"{Class} {Id} can't be saved: {invalid.Name} contains an invalid value");
        var written = differing.Length > 0 && Id.Length == 0 ? StoredFieldsOf(all) : differing;
        foreach (var field in written) Write(field.Name, field.Get!(all));
    }

    void Write<T>(string field, T value) => fields[field] = changed[field] = CloudJson.Write(value);

    static IEnumerable<JsonPropertyInfo> FieldsOf(object all) =>
        CloudJson.Options.GetTypeInfo(all.GetType()).Properties.Where(static field => field.Get != null);

    /// <summary>Returns the fields that a new row stores: all that aren't null.</summary>
    static IEnumerable<JsonPropertyInfo> StoredFieldsOf(object all) =>
        FieldsOf(all).Where(field => field.Get!(all) != null);

    static bool IsSame(object? one, object? other) =>
        Equals(one, other) || one != null && !IsPlain(one.GetType()) && Text(one).AsSpan().SequenceEqual(Text(other));

    static bool IsPlain(Type type) => type.IsValueType || type == typeof(string);

    static byte[] Text(object? value) => JsonSerializer.SerializeToUtf8Bytes(value, CloudJson.Options);

    bool Has(string field) => fields.TryGetValue(field, out var value) && value.ValueKind != JsonValueKind.Null;

    static long Milliseconds(DateTime time) => (long)(time - DateTime.UnixEpoch).TotalMilliseconds;

    static DateTime Time(long milliseconds) => DateTime.UnixEpoch.AddMilliseconds(milliseconds);
}

/// <summary>A row as it is sent. Times are in Unix milliseconds.</summary>
public sealed record RowData(string Class, string Id, long Created, long Updated,
    Dictionary<string, JsonElement> Fields);
