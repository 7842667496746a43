using System.Text.Json;

namespace Velmora.Online;

/// <summary>Values by field: <c>new Fields { ["coin"] = 5, ["name"] = "咪咪" }</c>.</summary>
public sealed class Fields : Dictionary<string, JsonElement>
{
    public Fields() { }

    public Fields(IEnumerable<KeyValuePair<string, JsonElement>> from) : base(from) { }

    public new object? this[string field] { set => base[field] = CloudJson.Write(value); }
}
