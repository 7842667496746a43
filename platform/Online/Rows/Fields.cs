using System.Text.Json;

namespace Velmora.Online;

/// <summary>Values by field name: <c>new Fields { ["coin"] = 5, ["name"] = "咪咪" }</c>.</summary>
public sealed class Fields : Dictionary<string, JsonElement>
{
    public Fields() { }

    public Fields(IEnumerable<KeyValuePair<string, JsonElement>> values) : base(values) { }

    /// <summary>Returns all fields of a new row. A field that is null isn't stored.</summary>
    public static Fields FromRow(IRow row) =>
        new(CloudJson.Write<object>(row).EnumerateObject()
            .Where(static field => field.Value.ValueKind != JsonValueKind.Null)
            .Select(static field => KeyValuePair.Create(field.Name, field.Value)));

    public new object? this[string field] { set => base[field] = CloudJson.Write(value); }
}
