namespace Velmora.Screen.Storage;

/// <summary>
/// The folder of pictures, sounds, texts and tables. It is the one named
/// by VELMORA_DATA, or else "data" beside the program or above it.
/// </summary>
public static class DataPath
{
    public static string Root { get; } = FindRoot();

    public static string Combine(params ReadOnlySpan<string> parts) => Path.Combine([Root, .. parts]);

    static string FindRoot()
    {
        if (Environment.GetEnvironmentVariable("VELMORA_DATA") is { Length: > 0 } set) return Path.GetFullPath(set);
        foreach (var start in (string[])[AppContext.BaseDirectory, Environment.CurrentDirectory])
            for (var at = new DirectoryInfo(start); at != null; at = at.Parent)
                if (Directory.Exists(Path.Combine(at.FullName, "data", "screens")))
                    return Path.Combine(at.FullName, "data");
        throw new DirectoryNotFoundException(
            "The folder \"data\" is missing: copy the game's data beside the program, or set VELMORA_DATA to it.");
    }
}
