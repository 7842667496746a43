using System.Text.Json.Nodes;
using Velmora.Running;

namespace Velmora.Screen.Storage;

/// <summary>
/// What this device remembers: numbers and texts by name, in one file of the user's settings folder. The file is
/// replaced as a whole, so a crash leaves the old one or the new one. A file that can't be read is set aside. Several windows
/// share it: each writes only what it has changed.
/// </summary>
public sealed class Preferences
{
    readonly string file;
    readonly JsonObject values;
    readonly HashSet<string> changed = [];
    bool hasFailed;

    public Preferences(string? file = null)
    {
        this.file = file ?? HomePath.Of("preferences.json");
        values = Read() ?? [];
    }

    public bool Has(string key) => values.ContainsKey(key);
    public int GetInt(string key, int other = 0) => Number(key) is { } n && n == Math.Floor(n) && Math.Abs(n) <= int.MaxValue ? (int)n : other;
    public float GetFloat(string key, float other = 0) => Number(key) is { } n ? (float)n : other;
    public string GetText(string key, string other = "") => values[key] is JsonValue v && v.TryGetValue(out string? s) ? s : other;

    public void SetInt(string key, int value) => Set(key, JsonValue.Create(value));
    public void SetFloat(string key, float value) => Set(key, JsonValue.Create(float.IsFinite(value) ? value : 0));
    public void SetText(string key, string value) => Set(key, JsonValue.Create(value));

    public void Delete(string key)
    {
        if (values.Remove(key)) changed.Add(key);
    }

    /// <summary>Writes what has changed. The window does so once a second and at its end.</summary>
    public void Save()
    {
        // Who can't read what is there would write over it.
        if (changed.Count == 0 || Read() is not { } now) return;
        foreach (string key in changed)
            if (values[key] is { } value) now[key] = value.DeepClone();
            else now.Remove(key);
        try
        {
            Directory.CreateDirectory(Path.GetDirectoryName(Path.GetFullPath(file))!);
            var fresh = file + ".new";
            File.WriteAllText(fresh, now.ToJsonString());
            File.Move(fresh, file, true);
            changed.Clear();                                    // not before: what isn't there yet is written the next time
            hasFailed = false;
        }
        catch (Exception e) when (e is IOException or UnauthorizedAccessException)
        {
            if (!hasFailed) Console.Error.WriteLine($"The settings can't be kept: {e.Message}");
            hasFailed = true;
        }
    }

    double? Number(string key) => values[key] is not JsonValue v ? null
        : v.TryGetValue(out double d) ? d : v.TryGetValue(out int i) ? i : v.TryGetValue(out float f) ? f : null;

    void Set(string key, JsonValue value)
    {
        if (values[key] is { } old && JsonNode.DeepEquals(old, value)) return;
        values[key] = value;
        changed.Add(key);
    }

    /// <summary>Null: another program holds the file at the moment.</summary>
    JsonObject? Read()
    {
        if (!File.Exists(file)) return [];
        try { return JsonNode.Parse(File.ReadAllText(file)) as JsonObject ?? []; }
        catch (System.Text.Json.JsonException)
        {
            File.Move(file, file + ".broken", true);
            return [];
        }
        catch (Exception e) when (e is IOException or UnauthorizedAccessException) { return null; }
    }
}
