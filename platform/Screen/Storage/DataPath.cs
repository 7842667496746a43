namespace Velmora.Screen.Storage;

/// <summary>
/// The folder of pictures, sounds, texts and tables. The environment variable VELMORA_DATA can name it. Otherwise it is
/// the folder "data" beside the program, or in one of the folders above.
/// </summary>
public static class DataPath
{
    public static string Root { get; } = FindRoot();

    public static string Combine(params ReadOnlySpan<string> parts) => Path.Combine([Root, .. parts]);

    static string FindRoot()
    {
        if (Environment.GetEnvironmentVariable("VELMORA_DATA") is { Length: > 0 } root) return Path.GetFullPath(root);
        foreach (var start in (string[])[AppContext.BaseDirectory, Environment.CurrentDirectory])
            for (var parent = new DirectoryInfo(start); parent != null; parent = parent.Parent)
                if (Directory.Exists(Path.Combine(parent.FullName, "data", "screens")))
                    return Path.Combine(parent.FullName, "data");
        throw new DirectoryNotFoundException(
            "The folder \"data\" is missing. Unpack the whole download, and open the program in the unpacked folder.");
    }
}
