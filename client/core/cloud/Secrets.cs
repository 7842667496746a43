using System.Text.Json;
using Velmora.Screen.Storage;

namespace Velmora.Client.Core;

/// <summary>What this device must not show to others: the keys of its accounts, platforms' tokens. Only its user reads the file.</summary>
public sealed class Secrets(string? file = null)
{
    const int MostWindows = 100;

    static readonly Own<FileStream?> window = new();

    readonly string file = file ?? HomePath.Of("secrets.json");
    Dictionary<string, string>? values;

    Dictionary<string, string> Values => values ??= Read();

    /// <summary>Windows that are open at the same time are different players. Opened again, each is the same one.</summary>
    public static Secrets OfThisWindow()
    {
        Directory.CreateDirectory(HomePath.Of());
        for (int number = 1; number <= MostWindows; number++)
            try
            {
                window.Value = File.Open(HomePath.Of($"window-{number}.lock"), FileMode.OpenOrCreate, FileAccess.ReadWrite, FileShare.None);
                return new(number == 1 ? null : HomePath.Of($"secrets-{number}.json"));
            }
            catch (IOException) { }     // another window has it
        return new();
    }

    /// <summary>Null: it isn't known.</summary>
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
        try { return File.Exists(file) ? JsonSerializer.Deserialize<Dictionary<string, string>>(File.ReadAllText(file)) ?? [] : []; }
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
