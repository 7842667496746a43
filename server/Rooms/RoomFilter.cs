namespace Velmora.Server;

/// <summary>Compares rooms with searches, and selects what players see of a room before they enter.</summary>
static class RoomFilter
{
    /// <summary>Returns whether the room meets the conditions of the search.</summary>
    public static bool Matches(this RoomSearch search, RoomSummary room) =>
        (search.MaxPlayers == 0 || room.MaxPlayers == search.MaxPlayers) && search.Matches(room.Listed);

    public static bool Matches(this RoomSearch search, Properties listed) =>
        search.Expected.All(e => Equals(listed[e.Key], e.Value));

    static readonly string hiddenKey = new('*', RoomProperties.AccessCodeLength);

    /// <summary>Returns the properties that players see before they enter. The access code is masked.</summary>
    public static Properties GetListedProperties(this RoomOptions options, Properties properties) =>
        [.. properties.Where(p => options.LobbyProperties.Contains(p.Key))
            .Select(p => p.Key == RoomProperties.AccessCode.Name && RoomProperties.IsLocked(properties)
                ? new(p.Key, hiddenKey) : p)];
}
