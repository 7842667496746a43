using System.Text.Json;
using System.Text.Json.Serialization.Metadata;

namespace Velmora.Online;

/// <summary>
/// What rows of a class hold: a plain field for each of theirs, by the name that it has there. One that a row hasn't, or that holds
/// something else, is as in a new one. See <see cref="Row.As{T}()"/>.
/// </summary>
public interface IRow
{
    static abstract string Class { get; }

    /// <summary>It has just been read: puts right what an old row may have.</summary>
    void Mend() { }
}

/// <summary>
/// A row of the server's records: named fields of one player's account, gear, mail or whatever its class holds.
/// What is set here reaches the server when the row is saved, and only that.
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

    /// <summary>Empty: there is no such row yet.</summary>
    public string Id { get; }

    /// <summary>World time.</summary>
    public DateTime CreatedAt { get; }
    public DateTime UpdatedAt { get; }

    public IReadOnlyDictionary<string, JsonElement> Changed
    {
        get
        {
            Settle();
            return changed;
        }
    }

    /// <summary>All that it holds. What is changed there is changed in the row, field by field.</summary>
    public T As<T>() where T : class, IRow, new()
    {
        if (Class != T.Class) throw new InvalidOperationException($"a row of {Class} is no {typeof(T).Name}");
        if (typed.OfType<T>().FirstOrDefault() is not { } all) typed.Add(all = (T)Read(typeof(T)));
        return all;
    }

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

    public void Set<T>(string field, T value)
    {
        if (typed.Find(all => FieldsOf(all).Any(known => known.Name == field)) is { } owner) throw new InvalidOperationException($"{field} is changed in {owner.GetType().Name}");
        Write(field, value);
    }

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

    /// <summary>Writes what <see cref="Find"/> finds.</summary>
    public void Lay(string field, JsonElement value)
    {
        if (field.Split('/', 2) is not [var all, var key]) Set(field, value);
        else if (!int.TryParse(key, out int place)) Put(all, key, value);
        else if (As<List<JsonElement>>(all) is { } list && place < list.Count)
        {
            list[place] = value;
            Set(all, list);
        }
    }

    /// <summary>To try something with: the row itself stays as it is.</summary>
    public Row Copy()
    {
        Settle();
        return new(new(Class, Id, Milliseconds(CreatedAt), Milliseconds(UpdatedAt), fields));
    }

    /// <summary>Of who has none yet.</summary>
    public static Row Empty(string className) => new(new(className, "", 0, 0, []));

    public override string ToString() => $"{Class} {string.Join(", ", fields.OrderBy(static field => field.Key, StringComparer.Ordinal).Select(static field => $"{field.Key}: {field.Value}"))}";

    object Read(Type type)
    {
        var info = CloudJson.Options.GetTypeInfo(type);
        object all = info.CreateObject!();
        foreach (var field in info.Properties)
            if (field.Set != null && Has(field.Name) && Value(field) is { } value) field.Set(all, value);
        ((IRow)all).Mend();
        return all;
    }

    object? Value(JsonPropertyInfo field)
    {
        if (field.PropertyType == typeof(int)) return Int(field.Name);
        try { return fields[field.Name].Deserialize(field.PropertyType, CloudJson.Options); }
        catch (JsonException) { return null; }
    }

    /// <summary>Takes over what has changed in the type. A row that is still to be made has all its fields at once: searches go by them.</summary>
    void Settle() => typed.ForEach(Settle);

    void Settle(object all)
    {
        object before = Read(all.GetType());
        var others = FieldsOf(all).Where(field => !IsSame(field.Get!(all), field.Get(before))).ToArray();
        // Else a map with one odd entry would lose all others with the next one that is added.
        if (Array.Find(others, field => !IsPlain(field.PropertyType) && Has(field.Name) && Value(field) == null) is { } odd) throw new InvalidDataException($"{Class} {Id} has something else as {odd.Name}, and keeps it");
        foreach (var field in others.Length > 0 && Id.Length == 0 ? FieldsOf(all) : others) Write(field.Name, field.Get!(all));
    }

    void Write<T>(string field, T value) => fields[field] = changed[field] = CloudJson.Write(value);

    static IEnumerable<JsonPropertyInfo> FieldsOf(object all) => CloudJson.Options.GetTypeInfo(all.GetType()).Properties.Where(static field => field.Get != null);

    static bool IsSame(object? one, object? other) => Equals(one, other) || one != null && !IsPlain(one.GetType()) && Text(one).AsSpan().SequenceEqual(Text(other));

    static bool IsPlain(Type type) => type.IsValueType || type == typeof(string);

    static byte[] Text(object? value) => JsonSerializer.SerializeToUtf8Bytes(value, CloudJson.Options);

    bool IsNumber(string field, out JsonElement value) => fields.TryGetValue(field, out value) && value.ValueKind == JsonValueKind.Number;

    static long Milliseconds(DateTime time) => (long)(time - DateTime.UnixEpoch).TotalMilliseconds;

    static DateTime Time(long milliseconds) => DateTime.UnixEpoch.AddMilliseconds(milliseconds);
}

/// <summary>A row on its way. Times in Unix milliseconds.</summary>
public sealed record RowData(string Class, string Id, long Created, long Updated, Dictionary<string, JsonElement> Fields);
