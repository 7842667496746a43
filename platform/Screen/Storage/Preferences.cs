using System.Text;
using System.Text.Json;
using System.Text.Json.Nodes;
using Velmora.Running;

namespace Velmora.Screen.Storage;

/// <summary>
/// The settings of this device: numbers and texts by name, in one file in the user's settings folder. The
/// file is replaced as a whole, so that a crash leaves the old file or the new one. A damaged file is renamed, and its
/// copy takes its place. Several windows share the file, so each window writes only what it has changed.
/// </summary>
public sealed class Preferences
{
    readonly string file;
    readonly bool isPrivate;
    readonly JsonObject values;
    readonly HashSet<string> changedKeys = [];

    /// <summary>The content of the file since the last <see cref="BackUp"/>; null if the copy is up to date.</summary>
    string? newContent;

    string CopyPath => file + ".copy";

    /// <param name="isPrivate">
    /// Whether the file contains secrets. <see cref="Save"/> then waits until they are on the disk, and on Unix only
    /// the current user can read the file.
    /// </param>
    public Preferences(string? file = null, bool isPrivate = false)
    {
        this.file = file ?? UserFolder.Combine("preferences.json");
        this.isPrivate = isPrivate;
        var stored = Read();
        IsRead = stored != null;
        values = stored ?? [];
    }

    /// <summary>
    /// Whether the stored settings could be read. If not, the file isn't changed until it can be read.
    /// </summary>
    public bool IsRead { get; }

    /// <summary>The reason why the last changes couldn't be saved; null if all changes are saved.</summary>
    public string? SaveError { get; private set; }

    public IEnumerable<string> Names => values.Select(static value => value.Key);

    public bool Has(string key) => values.ContainsKey(key);
    public int GetInt(string key, int defaultValue = 0) =>
        GetNumber(key) is { } n && n == Math.Floor(n) && Math.Abs(n) <= int.MaxValue ? (int)n : defaultValue;
    public float GetFloat(string key, float defaultValue = 0) => GetNumber(key) is { } n ? (float)n : defaultValue;
    public string GetText(string key, string defaultValue = "") =>
        values[key] is JsonValue value && value.TryGetValue(out string? text) ? text : defaultValue;

    public void SetInt(string key, int value) => Set(key, JsonValue.Create(value));
    public void SetFloat(string key, float value) => Set(key, JsonValue.Create(float.IsFinite(value) ? value : 0));
    public void SetText(string key, string value) => Set(key, JsonValue.Create(value));

    public void Delete(string key)
    {
        if (values.Remove(key)) changedKeys.Add(key);
    }

    /// <summary>Writes the changes. The window calls this once a second and when it closes.</summary>
    public void Save()
    {
        // If the file can't be read at the moment, writing it would lose the settings in it.
        if (changedKeys.Count == 0 || Read() is not { } stored) return;
        foreach (string key in changedKeys)
            if (values[key] is { } value) stored[key] = value.DeepClone();
            else stored.Remove(key);
        try
        {
            string text = stored.ToJsonString();
            Write(file, text, isFlushed: isPrivate);
            newContent = text;
            changedKeys.Clear();                                    // after an error, the next call tries again
            SaveError = null;
        }
        catch (Exception e) when (e is IOException or UnauthorizedAccessException)
        {
            if (SaveError == null) Console.Error.WriteLine($"{file} can't be saved: {e.Message}");
            SaveError = e.Message;
        }
    }

    /// <summary>
    /// Copies the saved changes to a second file, and waits until the copy is on the disk. After a power cut, the file
    /// itself may be empty, because <see cref="Save"/> doesn't wait. Call this on another thread: it may take long.
    /// </summary>
    public void BackUp()
    {
        if (Interlocked.Exchange(ref newContent, null) is not { } text) return;
        try { Write(CopyPath, text, isFlushed: true); }
        catch (Exception e) when (e is IOException or UnauthorizedAccessException)
        {
            // The next call tries again, unless there is a newer content by then.
            Interlocked.CompareExchange(ref newContent, text, null);
        }
    }

    void Write(string path, string text, bool isFlushed)
    {
        Directory.CreateDirectory(Path.GetDirectoryName(Path.GetFullPath(path))!);
        string newFile = path + ".new";
        var options = new FileStreamOptions { Mode = FileMode.Create, Access = FileAccess.Write };
        if (isPrivate && !OperatingSystem.IsWindows())
            options.UnixCreateMode = UnixFileMode.UserRead | UnixFileMode.UserWrite;
        using (var stream = new FileStream(newFile, options)) stream.Write(Encoding.UTF8.GetBytes(text));
        if (isFlushed) FileReplacement.Commit(newFile, path);
        else File.Move(newFile, path, true);
    }

    double? GetNumber(string key)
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
        changedKeys.Add(key);
    }

    /// <summary>
    /// Returns null if the file can't be read at the moment, or is damaged and can't be renamed. The caller must not
    /// overwrite the file then.
    /// </summary>
    JsonObject? Read()
    {
        try
        {
            if (File.Exists(file))
            {
                if (Parse(File.ReadAllText(file)) is { } stored) return stored;
                File.Move(file, FileReplacement.FindFreeName(file + ".broken"));
            }
            return RestoreCopy() ?? [];
        }
        catch (Exception e) when (e is IOException or UnauthorizedAccessException) { return null; }
    }

    /// <summary>Puts the copy in the place of the file. Returns null if there is no intact copy.</summary>
    JsonObject? RestoreCopy()
    {
        if (!File.Exists(CopyPath) || Parse(File.ReadAllText(CopyPath)) is not { } copy) return null;
        try
        {
            File.Copy(CopyPath, file);
            Console.Error.WriteLine($"{file} was damaged or missing. Its copy has taken its place");
        }
        catch (Exception e) when (e is IOException or UnauthorizedAccessException) { }  // the next start tries again
        return copy;
    }

    /// <summary>Returns null if the text is damaged.</summary>
    static JsonObject? Parse(string text)
    {
        try { return JsonSerializer.Deserialize<Dictionary<string, JsonNode?>>(text) is { } data ? new(data) : null; }
        catch (JsonException) { return null; }
    }
}
