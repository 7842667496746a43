using System.Text.Json.Nodes;
using Velmora.Running;

namespace Velmora.Screen.Storage;

/// <summary>
/// The settings of this device: numbers and texts by name, in one file in the user's settings folder. The
/// file is replaced as a whole, so that a crash leaves the old one or the new one. A file that can't be
/// read is set aside. Several windows share it, so each writes only what it has changed.
/// </summary>
public sealed class Preferences
{
    readonly string file;
    readonly JsonObject values;
    readonly HashSet<string> changed = [];
    bool hasFailed;

    public Preferences(string? file = null)
    {
        this.file = file ?? UserFolder.Combine("preferences.json");
        values = Read() ?? [];
    }

    public bool Has(string key) => values.ContainsKey(key);
    public int GetInt(string key, int other = 0) =>
        Number(key) is { } n && n == Math.Floor(n) && Math.Abs(n) <= int.MaxValue ? (int)n : other;
    public float GetFloat(string key, float other = 0) => Number(key) is { } n ? (float)n : other;
    public string GetText(string key, string other = "") =>
        values[key] is JsonValue value && value.TryGetValue(out string? text) ? text : other;

    public void SetInt(string key, int value) => Set(key, JsonValue.Create(value));
    public void SetFloat(string key, float value) => Set(key, JsonValue.Create(float.IsFinite(value) ? value : 0));
    public void SetText(string key, string value) => Set(key, JsonValue.Create(value));

    public void Delete(string key)
    {
        if (values.Remove(key)) changed.Add(key);
    }

    /// <summary>Writes the changes. The window calls this once a second and when it closes.</summary>
    public void Save()
    {
        // If the file can't be read at the moment, writing it would lose the settings in it.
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
            changed.Clear();                                    // only now, so that a failed attempt is repeated
            hasFailed = false;
        }
        catch (Exception e) when (e is IOException or UnauthorizedAccessException)
        {
            if (!hasFailed) Console.Error.WriteLine($"The settings can't be saved: {e.Message}");
            hasFailed = true;
        }
    }

    double? Number(string key)
    {
        if (values[key] is not JsonValue value) return null;
        if (value.TryGetValue(out double number)) return number;
        if (value.TryGetValue(out int integer)) return integer;
        return value.TryGetValue(out float single) ? single : null;
    }

    void Set(string key, JsonValue value)
    {
        if (values[key] is { } old && JsonNode.DeepEquals(old, value)) return;
        values[key] = value;
        changed.Add(key);
    }

    /// <summary>Returns null if another program is using the file.</summary>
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
