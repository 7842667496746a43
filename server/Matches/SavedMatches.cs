using System.Collections.Concurrent;

namespace Velmora.Server;

/// <summary>
/// A folder with the ticks of all matches on this server. The files remain when the server stops, so that it can
/// continue the matches after a restart.
/// </summary>
sealed class SavedMatches(string folder, ILogger log) : IAsyncDisposable
{
    const string FileExtension = ".ticks";

    readonly ConcurrentDictionary<string, SavedTicks> matches = [];
    readonly DependencyMonitor disk = new("Saving matches to " + Path.GetFullPath(folder), log);

    /// <summary>Returns the IDs of the saved matches.</summary>
    public string[] Find()
    {
        if (!Directory.Exists(folder)) return [];
        try
        {
            return [.. Directory.GetFiles(folder, "*" + FileExtension).Select(Path.GetFileNameWithoutExtension)!];
        }
        catch (Exception exception) when (exception is IOException or UnauthorizedAccessException)
        {
            log.LogError(exception, "Saved matches can't be read, so they won't be continued");
            return [];
        }
    }

    /// <summary>
    /// Returns how long ago a match was last played here; 0 if it isn't saved. Negative if the clock was set back. This
    /// uses the clock of this machine, because the same clock has dated the files.
    /// </summary>
    public TimeSpan GetAge(string match)
    {
        string file = GetPath(match);
        return File.Exists(file) ? DateTime.UtcNow - File.GetLastWriteTimeUtc(file) : TimeSpan.Zero;
    }

    string GetPath(string match) => Path.Combine(folder, match + FileExtension);

    public SavedTicks Get(string match) =>
        matches.GetOrAdd(match, id => new(GetPath(id), onReleased: () => matches.TryRemove(id, out _), disk));

    public async ValueTask DisposeAsync()
    {
        foreach (var (_, match) in matches) await match.Close();
    }
}
