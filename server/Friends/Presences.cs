using System.Collections.Concurrent;

namespace Velmora.Server;

/// <summary>
/// Who is online, and what he tells his friends. It belongs to the machine that he is connected to and ends with his
/// connection or with that machine, so no row keeps it.
/// </summary>
sealed class Presences
{
    /// <summary>Whoever comes back so soon has only lost his connection, and still says what he said.</summary>
    const long Kept = 600_000;

    sealed class State
    {
        public bool IsOnline;
        public string Machine = "";
        public long Changed;
        public Dictionary<string, string> Keys = [];
    }

    readonly ConcurrentDictionary<string, State> states = [];
    long forgotten = Environment.TickCount64;

    public (bool IsOnline, Dictionary<string, string> Keys) Of(string player)
    {
        if (!states.TryGetValue(player, out var state)) return (false, []);
        lock (state) return (state.IsOnline, state.Keys);
    }

    /// <param name="isKnown">he said it before: an invitation isn't one for a second time</param>
    /// <returns>what his friends have to hear</returns>
    public List<FriendNotice> Set(string machine, string player, SetPresence change, bool isKnown = false)
    {
        Forget();
        var news = new List<FriendNotice>();
        var state = states.GetOrAdd(player, _ => new());
        lock (state)
        {
            if (change.Online == false && state.Machine != machine) return news;        // meanwhile he plays elsewhere
            (state.Machine, state.Changed) = (machine, Environment.TickCount64);
            if (change.Online is { } online && online != state.IsOnline)
            {
                state.IsOnline = online;
                news.Add(new(online ? FriendEvent.Online : FriendEvent.Offline, player));
            }
            if (change.Keys != null)
            {
                var keys = new Dictionary<string, string>(state.Keys);
                foreach (var (key, value) in change.Keys)
                    if (value == null) keys.Remove(key);
                    else if (keys.Count < Limits.PresenceKeys || keys.ContainsKey(key)) keys[key] = value;
                state.Keys = keys;                                  // others may still read the old one
                if (!isKnown) news.Add(new(FriendEvent.Presence, player, keys));
            }
        }
        return news;
    }

    /// <summary>Who was online at a machine.</summary>
    public string[] At(string machine) => [.. states.Where(s => s.Value.IsOnline && s.Value.Machine == machine).Select(s => s.Key)];

    /// <summary>What other machines have said meanwhile is lost. They say it again.</summary>
    public void ForgetOthers(string machine)
    {
        foreach (var (_, state) in states)
            lock (state) state.IsOnline &= state.Machine == machine;
    }

    void Forget()
    {
        long now = Environment.TickCount64;
        if (now - forgotten < Kept) return;
        forgotten = now;
        foreach (var (player, state) in states)
            if (!state.IsOnline && now - state.Changed > Kept) states.TryRemove(player, out _);
    }
}
