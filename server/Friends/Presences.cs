using System.Collections.Concurrent;

namespace Velmora.Server;

/// <summary>Who is online, and what he tells his friends. It ends with the connection, so no row keeps it.</summary>
sealed class Presences
{
    sealed class State
    {
        public bool IsOnline;
        public Dictionary<string, string> Keys = [];
    }

    readonly ConcurrentDictionary<string, State> states = [];

    public (bool IsOnline, Dictionary<string, string> Keys) Of(string player)
    {
        if (!states.TryGetValue(player, out var state)) return (false, []);
        lock (state) return (state.IsOnline, state.Keys);
    }

    /// <returns>what his friends have to hear</returns>
    public List<FriendNotice> Set(string player, SetPresence change)
    {
        var news = new List<FriendNotice>();
        var state = states.GetOrAdd(player, _ => new());
        lock (state)
        {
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
                    else keys[key] = value;
                state.Keys = keys;                                  // others may still read the old one
                news.Add(new(FriendEvent.Presence, player, keys));
            }
        }
        return news;
    }
}
