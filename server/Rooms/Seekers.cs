namespace Velmora.Server;

/// <summary>What a player wishes of a room, as far as it has a meaning here.</summary>
static class Seekers
{
    public static bool Fits(this RoomSearch search, Properties listed) => search.Expected.All(e => Equals(listed[e.Key], e.Value));

    static readonly string hidden = new('*', InRoom.KeyLength);

    /// <summary>What others see of a room before they enter: that it has a key, but not which.</summary>
    public static Properties Listed(this RoomOptions options, Properties properties) =>
        [.. properties.Where(p => options.LobbyProperties.Contains(p.Key))
            .Select(p => p.Key == InRoom.Lock.Name && InRoom.IsLocked(properties) ? new(p.Key, hidden) : p)];
}
