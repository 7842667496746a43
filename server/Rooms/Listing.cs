namespace Velmora.Server;

/// <summary>A room as those see it who look for one.</summary>
static class Listing
{
    /// <summary>It is as he would like it.</summary>
    public static bool Fits(this RoomSearch search, Sight room) =>
        (search.MaxPlayers == 0 || room.MaxPlayers == search.MaxPlayers) && search.Fits(room.Listed);

    public static bool Fits(this RoomSearch search, Properties listed) => search.Expected.All(e => Equals(listed[e.Key], e.Value));

    static readonly string hidden = new('*', InRoom.KeyLength);

    /// <summary>What others see of a room before they enter: that it has a key, but not which.</summary>
    public static Properties Listed(this RoomOptions options, Properties properties) =>
        [.. properties.Where(p => options.LobbyProperties.Contains(p.Key))
            .Select(p => p.Key == InRoom.Lock.Name && InRoom.IsLocked(properties) ? new(p.Key, hidden) : p)];
}
