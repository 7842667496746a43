using Velmora.Screen.Storage;

namespace Velmora.Client.Core;

/// <summary>
/// The files of this window. Windows that are open at the same time belong to different players, each with their own
/// account and settings. When a window is opened again, it continues as the same player.
/// </summary>
public sealed class WindowFiles : IDisposable
{
    const int MaxWindows = 100;

    static readonly PerGame<WindowFiles> instance = new(static () => new(UserFolder.Combine()));

    public static WindowFiles OfThisWindow => instance.Value;

    readonly string folder, suffix = "";
    readonly FileStream? lockFile;

    public WindowFiles(string folder)
    {
        this.folder = Directory.CreateDirectory(folder).FullName;
        for (int number = 1; lockFile == null && number <= MaxWindows; number++)
            try
            {
                string path = Path.Combine(folder, $"window-{number}.lock");
                lockFile = File.Open(path, FileMode.OpenOrCreate, FileAccess.ReadWrite, FileShare.None);
                suffix = number == 1 ? "" : $"-{number}";
            }
            catch (IOException) { }     // another window uses this number
    }

    /// <summary>
    /// Whether another window was open before this one. This device's usual player is signed in there.
    /// </summary>
    public bool IsBesideAnother => suffix != "";

    public void Dispose() => lockFile?.Dispose();

    string FileOf(string name) => Path.Combine(folder, $"{name}{suffix}.json");

    public Secrets Secrets() => new(FileOf("secrets"));

    /// <summary>
    /// Returns the settings of this window. A new player starts with a copy of the first window's settings.
    /// </summary>
    public Preferences Preferences()
    {
        string first = Path.Combine(folder, "preferences.json");
        string file = FileOf("preferences");
        if (!File.Exists(file) && File.Exists(first)) File.Copy(first, file);
        return new(file);
    }
}
