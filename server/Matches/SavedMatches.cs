using System.Collections.Concurrent;

namespace Velmora.Server;

/// <summary>A folder with the ticks of all matches that run here: they outlive this server, and wait for the next one.</summary>
sealed class SavedMatches(string folder, ILogger log) : IAsyncDisposable
{
    const string Ending = ".ticks";

    readonly ConcurrentDictionary<string, SavedTicks> matches = [];
    readonly Need disk = new("The folder " + Path.GetFullPath(folder), log);

    /// <summary>Those that lie here, and how long ago each was played last: by this machine's clock, which dates its files.</summary>
    public (string Match, TimeSpan Since)[] Find()
    {
        if (!Directory.Exists(folder)) return [];
        try
        {
            return [.. new DirectoryInfo(folder).GetFiles("*" + Ending)
                .Select(static file => (Path.GetFileNameWithoutExtension(file.Name), DateTime.UtcNow - file.LastWriteTimeUtc))];
        }
        catch (Exception fault) when (fault is IOException or UnauthorizedAccessException)
        {
            log.LogError(fault, "The matches before this start can't be read");
            return [];
        }
    }

    public SavedTicks Of(string match) => matches.GetOrAdd(match, id => new(Path.Combine(folder, id + Ending), gone: () => matches.TryRemove(id, out _), disk));

    public async ValueTask DisposeAsync()
    {
        foreach (var (_, match) in matches) await match.Close();
    }
}
