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
        this.folder = Path.GetFullPath(folder);
        for (int number = 1; number <= MaxWindows; number++)
        {
            suffix = number == 1 ? "" : $"-{number}";
            string path = Path.Combine(folder, $"window-{number}.lock");
            try
            {
                Directory.CreateDirectory(folder);
                lockFile = File.Open(path, FileMode.OpenOrCreate, FileAccess.Read, FileShare.None);
                return;
            }
            catch (IOException) when (File.Exists(path)) { }                    // another window uses this number
            // The disk is full or read-only, so there is no lock. The window uses the files of this number.
            catch (Exception error) when (error is IOException or UnauthorizedAccessException) { return; }
        }
    }

    /// <summary>
    /// Whether another window was open before this one. That window has the account that this device usually uses.
    /// </summary>
    public bool HasOtherWindow => suffix != "";

    public void Dispose() => lockFile?.Dispose();

    string FileOf(string name) => Path.Combine(folder, $"{name}{suffix}.json");

    public Secrets Secrets() => new(FileOf("secrets"));

    /// <summary>
    /// Returns the settings of this window. A new player starts with a copy of the first window's settings.
    /// </summary>
    public Preferences Preferences()
    {
        string firstWindowFile = Path.Combine(folder, "preferences.json");
        string file = FileOf("preferences");
        try
        {
            if (!File.Exists(file) && File.Exists(firstWindowFile)) File.Copy(firstWindowFile, file);
        }
        catch (Exception error) when (error is IOException or UnauthorizedAccessException) { }  // use the defaults
        return new(file);
    }
}
