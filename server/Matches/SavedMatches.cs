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

    /// <summary>
    /// Returns the saved matches, and how long ago each was last played. This uses the clock of this machine, because
    /// the same clock has dated the files.
    /// </summary>
    public (string Match, TimeSpan Age)[] Find()
    {
        if (!Directory.Exists(folder)) return [];
        try
        {
            return [.. new DirectoryInfo(folder).GetFiles("*" + FileExtension)
                .Select(static file => (Path.GetFileNameWithoutExtension(file.Name),
                    DateTime.UtcNow - file.LastWriteTimeUtc))];
        }
        catch (Exception exception) when (exception is IOException or UnauthorizedAccessException)
        {
            log.LogError(exception, "Saved matches can't be read, so they won't be continued");
            return [];
        }
    }

    public SavedTicks Get(string match) =>
        matches.GetOrAdd(match,
            id => new(Path.Combine(folder, id + FileExtension), onReleased: () => matches.TryRemove(id, out _), disk));

    public async ValueTask DisposeAsync()
    {
        foreach (var (_, match) in matches) await match.Close();
    }
}
