namespace Velmora.Screen.Storage;

/// <summary>
/// Where pictures, sounds, texts and tables lie: the folder named by VELMORA_DATA, or else the "data" folder beside the
/// program or above it.
/// </summary>
public static class DataFolder
{
    public static string Path { get; } = Look();

    public static string Of(params ReadOnlySpan<string> parts) => System.IO.Path.Combine([Path, .. parts]);

    static string Look()
    {
        if (Environment.GetEnvironmentVariable("VELMORA_DATA") is { Length: > 0 } set) return System.IO.Path.GetFullPath(set);
        for (var at = new DirectoryInfo(AppContext.BaseDirectory); at != null; at = at.Parent)
        {
            var data = System.IO.Path.Combine(at.FullName, "data");
            if (Directory.Exists(System.IO.Path.Combine(data, "heroes"))) return data;
        }
        throw new DirectoryNotFoundException("The folder \"data\" is missing: set VELMORA_DATA to it.");
    }
}
