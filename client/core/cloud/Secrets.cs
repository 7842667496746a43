using System.Text.Json;

namespace Velmora.Client.Core;

/// <summary>
/// The secrets of this device, such as account keys and platform tokens. On Unix, only the current user can read the
/// file.
/// </summary>
public sealed class Secrets(string? file = null)
{
    readonly string file = file ?? UserFolder.Combine("secrets.json");
    Dictionary<string, string>? values;

    Dictionary<string, string> Values => values ??= Read();

    /// <summary>The secret with this name; null if there is none.</summary>
    public string? this[string name]
    {
        get => Values.GetValueOrDefault(name);
        set
        {
            if (Values.GetValueOrDefault(name) == value) return;
            if (value == null) Values.Remove(name);
            else Values[name] = value;
            Write();
        }
    }

    public IEnumerable<string> Names => Values.Keys;

    Dictionary<string, string> Read()
    {
        try
        {
            if (!File.Exists(file)) return [];
            return JsonSerializer.Deserialize<Dictionary<string, string>>(File.ReadAllText(file)) ?? [];
        }
        catch (JsonException)
        {
            File.Move(file, file + ".broken", true);
            return [];
        }
    }

    void Write()
    {
        Directory.CreateDirectory(Path.GetDirectoryName(Path.GetFullPath(file))!);
        var options = new FileStreamOptions { Mode = FileMode.Create, Access = FileAccess.Write };
        if (!OperatingSystem.IsWindows()) options.UnixCreateMode = UnixFileMode.UserRead | UnixFileMode.UserWrite;
        using (var stream = new FileStream(file + ".new", options)) JsonSerializer.Serialize(stream, Values);
        File.Move(file + ".new", file, true);
    }
}
