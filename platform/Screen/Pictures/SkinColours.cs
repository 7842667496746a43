using System.Text.Json;

namespace Velmora.Screen.Pictures;

/// <summary>
/// The colours of effects that match a hero's skin. "skin_1.json" in the hero's folder lists the effects that have
/// other colours with the first skin. The look "fx/furball_1" is the effect "fx/furball" in the colours of that skin.
/// </summary>
sealed class SkinColours(string? heroes)
{
    readonly Lazy<Dictionary<string, (string Effect, Dictionary<string, string> Colours)>> effectsByName =
        new(() => Read(heroes));

    public IEnumerable<string> Names => effectsByName.Value.Keys;

    /// <summary>Returns the drawing in which a look is stored: "fx/furball" for "fx/furball_1".</summary>
    public string DrawingOf(string look) => Find(look)?.Effect ?? look;

    /// <summary>Returns the colours that replace those of the drawing; null for none.</summary>
    public Dictionary<string, string>? ColoursOf(string name) => Find(name)?.Colours;

    (string Effect, Dictionary<string, string> Colours)? Find(string name) =>
        name.StartsWith("fx/", StringComparison.Ordinal) && char.IsAsciiDigit(name[^1])
        && effectsByName.Value.TryGetValue(name, out var found) ? found : null;

    static Dictionary<string, (string, Dictionary<string, string>)> Read(string? heroes)
    {
        var result = new Dictionary<string, (string, Dictionary<string, string>)>();
        if (heroes == null) return result;
        foreach (var file in Directory.GetFiles(heroes, "skin_*.json", SearchOption.AllDirectories))
        {
            using var skin = JsonDocument.Parse(File.ReadAllText(file));
            var colours = skin.RootElement.GetProperty("colours").EnumerateObject()
                .ToDictionary(c => c.Name, c => c.Value.GetString()!);
            string number = Path.GetFileNameWithoutExtension(file)["skin".Length..];
            var effects = skin.RootElement.GetProperty("effects").EnumerateArray().Select(e => e.GetString()!);
            foreach (string effect in effects) result[$"fx/{effect}{number}"] = ("fx/" + effect, colours);
        }
        return result;
    }
}
