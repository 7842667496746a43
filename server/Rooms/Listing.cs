namespace Velmora.Server;

/// <summary>Rooms as they appear to players who look for one.</summary>
static class Listing
{
    /// <summary>Returns whether the room is what the player looks for.</summary>
    public static bool Fits(this RoomSearch search, Sight room) =>
        (search.MaxPlayers == 0 || room.MaxPlayers == search.MaxPlayers) && search.Fits(room.Listed);

    public static bool Fits(this RoomSearch search, Properties listed) => search.Expected.All(e => Equals(listed[e.Key], e.Value));

    static readonly string hiddenKey = new('*', InRoom.KeyLength);

    /// <summary>Returns the properties that players see before they enter. They learn that the room has a key, but not which.</summary>
    public static Properties Listed(this RoomOptions options, Properties properties) =>
        [.. properties.Where(p => options.LobbyProperties.Contains(p.Key))
            .Select(p => p.Key == InRoom.Lock.Name && InRoom.IsLocked(properties) ? new(p.Key, hiddenKey) : p)];
}
