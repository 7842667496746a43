namespace Velmora.Client.Core;

/// <summary>
/// A list that the server keeps for the player, such as the friends. The client loads it once, then the server sends
/// the changes. If the client reloaded the list at each change, other players could use up this player's rate limit.
/// Changes that arrive during a load replace the loaded entries, which may be older.
/// </summary>
/// <param name="all">returns the list to update</param>
/// <param name="changed">runs after each change</param>
sealed class SyncedList<T>(Func<T, string> id, Func<List<T>> all, Action? changed = null) where T : class
{
    readonly List<(string Id, T? Now)> recentChanges = [];
    int requestCount, answered, reading;

    /// <returns>false if there was no response, or if the response to a later request has arrived first</returns>
    public async Task<bool> Read(Func<Task<T[]?>> question)
    {
        requestCount++;
        int number = requestCount;
        reading++;
        try
        {
            var entries = await question();
            if (entries == null || number < answered) return false;
            answered = number;
            all().Clear();
            all().AddRange(entries);
            foreach (var (key, value) in recentChanges) Replace(key, value);
            changed?.Invoke();
            return true;
        }
        finally
        {
            reading--;
            if (reading == 0) recentChanges.Clear();
        }
    }

    /// <param name="entry">the new state; null if the entry no longer exists</param>
    public void OnEntryChanged(string key, T? entry)
    {
        if (reading > 0) recentChanges.Add((key, entry));
        Replace(key, entry);
        changed?.Invoke();
    }

    void Replace(string key, T? entry)
    {
        int index = all().FindIndex(known => id(known) == key);
        if (index >= 0 && entry != null) all()[index] = entry;
        else if (index >= 0) all().RemoveAt(index);
        else if (entry != null) all().Add(entry);
    }
}
