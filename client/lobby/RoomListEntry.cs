namespace Velmora.Client.Lobby;

/// <summary>A custom room, as the list shows it.</summary>
/// <param name="Name">the name that the host has given to the room; null for none</param>
/// <param name="IsLocked">whether players need a key to enter the room</param>
/// <param name="StartTime">when the match began, in Unix milliseconds; 0 while the room waits for players</param>
public readonly record struct RoomListEntry(string Room, int Number, string? Name, bool IsLocked, long StartTime,
    int PlayerCount, int MaxPlayers)
{
    public const int MaxShown = 31;

    public bool IsRunning => StartTime > 0;

    /// <summary>
    /// Returns the rows of the list: first the rooms that players can enter, the newest at the top, then the rooms with
    /// a running match.
    /// </summary>
    public static List<RoomListEntry> Of(IEnumerable<RoomEntry> rooms)
    {
        var entries = new List<RoomListEntry>();
        int number = 0;
        foreach (var room in rooms.Take(MaxShown))
        {
            var properties = room.Properties;
            number++;
            var entry = new RoomListEntry(room.Name, number,
                properties.Has(RoomProperties.Title) ? properties.Get(RoomProperties.Title) : null,
                RoomProperties.IsLocked(properties), properties.Get(RoomProperties.StartTime), room.PlayerCount,
                room.MaxPlayers);
            if (entry.IsRunning) entries.Add(entry);
            else entries.Insert(0, entry);
        }
        return entries;
    }

    /// <summary>Returns whether the text has the form of a key, which is six digits.</summary>
    public static bool IsKey(string text) =>
        text.Length == RoomProperties.AccessCodeLength && text.All(char.IsAsciiDigit);
}
