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

    /// <summary>Whose it is.</summary>
    public string Owner => fields.TryGetValue("userId", out var whose) && whose.ValueKind == JsonValueKind.String ? whose.GetString()! : "";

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

    /// <summary>From now on there is such a row, also when nothing of its own stands in it yet.</summary>
    public void Make<T>() where T : class, IRow, new()
    {
        object all = As<T>();
        foreach (var field in Said(all)) Write(field.Name, field.Get!(all));
    }

    /// <summary>What a <see cref="Change"/> would write over, whatever the row is about; null: nothing.</summary>
    public JsonElement? Find(string field)
    {
        if (field.Split('/', 2) is not [var all, var key]) return Has(field) ? fields[field] : null;
        if (!Has(all)) return null;
        var entries = fields[all];
        if (entries.ValueKind == JsonValueKind.Array) return int.TryParse(key, out int place) && place < entries.GetArrayLength() ? entries[place] : null;
        return entries.ValueKind == JsonValueKind.Object && entries.TryGetProperty(key, out var entry) ? entry : null;
    }

    /// <summary>Writes what <see cref="Find"/> finds.</summary>
    public void Lay(string field, JsonElement value)
    {
        string all = field.Split('/', 2)[0], key = field[Math.Min(all.Length + 1, field.Length)..];
        if (typed.Find(kind => FieldsOf(kind).Any(known => known.Name == all)) is { } owner)
            throw new InvalidOperationException($"{all} is changed in {owner.GetType().Name}");
        if (all == field) Write(field, value);
        else if (int.TryParse(key, out int place))
        {
            if (!Has(all) || fields[all].ValueKind != JsonValueKind.Array || place >= fields[all].GetArrayLength()) return;
            var list = CloudJson.Read<List<JsonElement>>(fields[all]);
            list[place] = value;
            Write(all, list);
        }
        else
        {
            var map = Has(all) && fields[all].ValueKind == JsonValueKind.Object ? CloudJson.Read<Dictionary<string, JsonElement>>(fields[all]) : [];
            map[key] = value;
            Write(all, map);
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

    public override string ToString() =>
        $"{Class} {string.Join(", ", fields.OrderBy(static field => field.Key, StringComparer.Ordinal).Select(static field => $"{field.Key}: {field.Value}"))}";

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
        var value = fields[field.Name];
        // Old rows have counts with a point in them.
        if (field.PropertyType == typeof(int) && value.ValueKind == JsonValueKind.Number)
            return value.TryGetInt64(out long whole) ? (int)whole : (int)value.GetDouble();
        try { return value.Deserialize(field.PropertyType, CloudJson.Options); }
        catch (JsonException) { return null; }
    }

    /// <summary>Takes over what has changed in the type. A row that is still to be made has all its fields at once: searches go by them.</summary>
    void Settle() => typed.ForEach(Settle);

    void Settle(object all)
    {
        object before = Read(all.GetType());
        var others = FieldsOf(all).Where(field => !IsSame(field.Get!(all), field.Get(before))).ToArray();
        // Else a map with one odd entry would lose all others with the next one that is added.
        if (Array.Find(others, field => !IsPlain(field.PropertyType) && Has(field.Name) && Value(field) == null) is { } odd)
            throw new InvalidDataException($"{Class} {Id} has something else as {odd.Name}, and keeps it");
        foreach (var field in others.Length > 0 && Id.Length == 0 ? Said(all) : others) Write(field.Name, field.Get!(all));
    }

    void Write<T>(string field, T value) => fields[field] = changed[field] = CloudJson.Write(value);

    static IEnumerable<JsonPropertyInfo> FieldsOf(object all) =>
        CloudJson.Options.GetTypeInfo(all.GetType()).Properties.Where(static field => field.Get != null);

    /// <summary>What a new row has: what is null there it hasn't.</summary>
    static IEnumerable<JsonPropertyInfo> Said(object all) => FieldsOf(all).Where(field => field.Get!(all) != null);

    static bool IsSame(object? one, object? other) =>
        Equals(one, other) || one != null && !IsPlain(one.GetType()) && Text(one).AsSpan().SequenceEqual(Text(other));

    static bool IsPlain(Type type) => type.IsValueType || type == typeof(string);

    static byte[] Text(object? value) => JsonSerializer.SerializeToUtf8Bytes(value, CloudJson.Options);

    bool Has(string field) => fields.TryGetValue(field, out var value) && value.ValueKind != JsonValueKind.Null;

    static long Milliseconds(DateTime time) => (long)(time - DateTime.UnixEpoch).TotalMilliseconds;

    static DateTime Time(long milliseconds) => DateTime.UnixEpoch.AddMilliseconds(milliseconds);
}

/// <summary>A row on its way. Times in Unix milliseconds.</summary>
public sealed record RowData(string Class, string Id, long Created, long Updated, Dictionary<string, JsonElement> Fields);
