namespace Velmora.Client.Core;

/// <summary>
/// A list that the server keeps for the player, such as the friends. The client loads it once, then the server sends
/// the changes. If the client reloaded the list at each change, other players could use up this player's rate limit.
/// Changes that arrive during a load replace the loaded entries, which may be older.
/// </summary>
/// <param name="getList">returns the list to update</param>
/// <param name="onChanged">runs after each change</param>
sealed class SyncedList<T>(Func<T, string> getId, Func<List<T>> getList, Action? onChanged = null) where T : class
{
    /// <summary>Changes that have arrived during a load; the entry is null if it was removed.</summary>
    readonly List<(string Id, T? Entry)> recentChanges = [];
    int requestCount, lastAppliedRequest, openRequests;

    /// <returns>false if there was no response, or if the response to a later request has arrived first</returns>
    public async Task<bool> Read(Func<Task<T[]?>> request)
    {
        requestCount++;
        int number = requestCount;
        openRequests++;
        try
        {
            var entries = await request();
            if (entries == null || number < lastAppliedRequest) return false;
            lastAppliedRequest = number;
            getList().Clear();
            getList().AddRange(entries);
            foreach (var (key, value) in recentChanges) Replace(key, value);
            onChanged?.Invoke();
            return true;
        }
        finally
        {
            openRequests--;
            if (openRequests == 0) recentChanges.Clear();
        }
    }

    /// <param name="entry">the new state; null if the entry no longer exists</param>
    public void OnEntryChanged(string key, T? entry)
    {
        if (openRequests > 0) recentChanges.Add((key, entry));
        Replace(key, entry);
        onChanged?.Invoke();
    }

    void Replace(string key, T? entry)
    {
        int index = getList().FindIndex(existingEntry => getId(existingEntry) == key);
        if (index >= 0 && entry != null) getList()[index] = entry;
        else if (index >= 0) getList().RemoveAt(index);
        else if (entry != null) getList().Add(entry);
    }
}
