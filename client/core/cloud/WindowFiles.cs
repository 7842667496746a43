using Velmora.Screen.Storage;

namespace Velmora.Client.Core;

/// <summary>
/// Windows that are open at the same time are different players, with accounts and settings of their own. Opened again, each
/// is the same one.
/// </summary>
public sealed class WindowFiles : IDisposable
{
    const int MostWindows = 100;

    static readonly PerGame<WindowFiles> own = new(static () => new(HomePath.Of()));

    public static WindowFiles OfThisWindow => own.Value;

    readonly string folder, end = "";
    readonly FileStream? held;

    public WindowFiles(string folder)
    {
        this.folder = Directory.CreateDirectory(folder).FullName;
        for (int number = 1; held == null && number <= MostWindows; number++)
            try
            {
                held = File.Open(Path.Combine(folder, $"window-{number}.lock"), FileMode.OpenOrCreate, FileAccess.ReadWrite, FileShare.None);
                end = number == 1 ? "" : $"-{number}";
            }
            catch (IOException) { }     // another window has it
    }

    /// <summary>Another window is open: the player of this device plays there.</summary>
    public bool IsBesideAnother => end != "";

    public void Dispose() => held?.Dispose();

    string FileOf(string name) => Path.Combine(folder, $"{name}{end}.json");

    public Secrets Secrets() => new(FileOf("secrets"));

    /// <summary>A new player begins with those of the first.</summary>
    public Preferences Preferences()
    {
        string first = Path.Combine(folder, "preferences.json"), file = FileOf("preferences");
        if (!File.Exists(file) && File.Exists(first)) File.Copy(first, file);
        return new(file);
    }
}
