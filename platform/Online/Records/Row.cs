using System.Text.Json;

namespace Velmora.Online;

/// <summary>
/// A row of the server's records: named fields of one player's account, gear, mail or whatever its class holds.
/// What is set here reaches the server when the row is saved, and only that.
/// </summary>
public sealed class Row
{
    readonly Dictionary<string, JsonElement> fields = [], changed = [];

    public Row(RowData data)
    {
        Class = data.Class;
        Id = data.Id;
        CreatedAt = Time(data.Created);
        UpdatedAt = Time(data.Updated);
        foreach (var (name, value) in data.Fields) fields[name] = value;
    }

    public string Class { get; }

    /// <summary>Empty: there is no such row yet.</summary>
    public string Id { get; }

    /// <summary>World time.</summary>
    public DateTime CreatedAt { get; }
    public DateTime UpdatedAt { get; }

    public IReadOnlyDictionary<string, JsonElement> Changed => changed;

    public bool Has(string field) => fields.TryGetValue(field, out var value) && value.ValueKind != JsonValueKind.Null;

    public int Int(string field, int otherwise = 0) => (int)Long(field, otherwise);

    public long Long(string field, long otherwise = 0) =>
        !IsNumber(field, out var value) ? otherwise : value.TryGetInt64(out long whole) ? whole : (long)value.GetDouble();

    public float Float(string field, float otherwise = 0) => IsNumber(field, out var value) ? value.GetSingle() : otherwise;

    public bool Flag(string field, bool otherwise = false) =>
        !fields.TryGetValue(field, out var value) ? otherwise : value.ValueKind == JsonValueKind.True || (value.ValueKind != JsonValueKind.False && otherwise);

    public string Text(string field, string otherwise = "") =>
        fields.TryGetValue(field, out var value) && value.ValueKind == JsonValueKind.String ? value.GetString()! : otherwise;

    /// <summary>The time on the clock by which it was written.</summary>
    public DateTime? Time(string field) => As<DateTime?>(field);

    /// <summary>A map, a list or a record; null when the field is absent or holds something else.</summary>
    public T? As<T>(string field)
    {
        if (!Has(field)) return default;
        try { return CloudJson.Read<T>(fields[field]); }
        catch (JsonException) { return default; }
    }

    public void Set<T>(string field, T value) => fields[field] = changed[field] = CloudJson.Write(value);

    /// <summary>Adds to a number.</summary>
    public void Add(string field, long value) => Set(field, Long(field) + value);

    /// <summary>Puts an entry into a map; what else stands there stays.</summary>
    public void Put<T>(string map, string key, T value)
    {
        var entries = As<Dictionary<string, JsonElement>>(map) ?? [];
        entries[key] = CloudJson.Write(value);
        Set(map, entries);
    }

    /// <summary>An entry of a map.</summary>
    public T? Entry<T>(string map, string key) =>
        fields.TryGetValue(map, out var entries) && entries.ValueKind == JsonValueKind.Object && entries.TryGetProperty(key, out var value) ? CloudJson.Read<T>(value) : default;

    /// <summary>What a <see cref="Change"/> would write over; null: nothing.</summary>
    public JsonElement? Find(string field) => field.Split('/', 2) is not [var all, var key] ? As<JsonElement?>(field)
        : int.TryParse(key, out int place) && As<List<JsonElement>>(all) is { } list ? place < list.Count ? list[place] : null : Entry<JsonElement?>(all, key);

    /// <summary>To try something with: the row itself stays as it is.</summary>
    public Row Copy() => new(new(Class, Id, Milliseconds(CreatedAt), Milliseconds(UpdatedAt), fields));

    /// <summary>Of who has none yet.</summary>
    public static Row Empty(string className) => new(new(className, "", 0, 0, []));

    public override string ToString() => $"{Class} {string.Join(", ", fields.OrderBy(static field => field.Key, StringComparer.Ordinal).Select(static field => $"{field.Key}: {field.Value}"))}";

    bool IsNumber(string field, out JsonElement value) => fields.TryGetValue(field, out value) && value.ValueKind == JsonValueKind.Number;

    static long Milliseconds(DateTime time) => (long)(time - DateTime.UnixEpoch).TotalMilliseconds;

    static DateTime Time(long milliseconds) => DateTime.UnixEpoch.AddMilliseconds(milliseconds);
}

/// <summary>A row on its way. Times in Unix milliseconds.</summary>
public sealed record RowData(string Class, string Id, long Created, long Updated, Dictionary<string, JsonElement> Fields);
