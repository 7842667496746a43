using System.Collections.Concurrent;

namespace Velmora.Server;

/// <summary>
/// The rules of matches: all game data that affect matches, and the fingerprint of the program. The row's ID is the
/// fingerprint of both.
/// </summary>
/// <param name="program">The fingerprint of the program.</param>
/// <param name="pack">The texts of the data files by path.</param>
sealed record StoredMatchRules(string program, Dictionary<string, string> pack) : IRow
{
    public static string Class => "_Rules";
}

/// <summary>
/// The rules with which matches have begun, by fingerprint. If an update changes the game data, running matches
/// continue with the old data. If it changes the program, the new program can't continue them.
/// </summary>
/// <param name="program">The fingerprint of this program.</param>
sealed class MatchRulesStore(RowStore store, Lazy<Task<Sim.Content>> content, string program)
{
    readonly ConcurrentDictionary<string, Lazy<Sim.Content>> loadedRules = [];

    /// <summary>Stores the current rules for a match that begins with them.</summary>
    public async Task SaveCurrent(Transaction transaction)
    {
        var current = await content.Value;
        if (!await RowStore.Has<StoredMatchRules>(transaction, current.Fingerprint))
            await store.Add(transaction, "", new StoredMatchRules(program, current.GetSharedFiles()),
                current.Fingerprint);
    }

    /// <summary>Loads the rules of a match that has begun on another server or before an update.</summary>
    /// <returns>Whether this server can continue the match.</returns>
    public async Task<bool> TryLoad(Transaction transaction, string fingerprint)
    {
        if (loadedRules.ContainsKey(fingerprint)) return true;
        var row = await RowStore.Find<StoredMatchRules>(transaction, fingerprint);
        if (row == null) return false;
        var storedRules = row.Read<StoredMatchRules>();
        if (storedRules.program != program) return false;
        loadedRules[fingerprint] = new(() => Sim.Content.Load(storedRules.pack));
        return true;
    }

    /// <summary>
    /// Returns the rules of a match. Blocks while they load, so call it only on threads that may wait.
    /// </summary>
    /// <exception cref="InvalidDataException">The match has begun with another program.</exception>
    public Sim.Content Get(string fingerprint)
    {
        var current = content.Value.Result;
        if (current.Fingerprint == fingerprint) return current;
        return loadedRules.GetValueOrDefault(fingerprint)?.Value
            ?? throw new InvalidDataException("the match has begun with other rules");
    }
}
