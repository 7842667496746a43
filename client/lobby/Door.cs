namespace Velmora.Client.Lobby;

/// <summary>A custom room, as the list shows it.</summary>
/// <param name="Name">null if the host gave it none</param>
/// <param name="IsLocked">whether players need its key to enter</param>
/// <param name="Since">when its match began, in Unix milliseconds; 0 while it waits for players</param>
public readonly record struct Door(string Room, int Number, string? Name, bool IsLocked, long Since, int Players, int MaxPlayers)
{
    public const int Most = 31;

    public bool IsRunning => Since > 0;

    /// <summary>Rooms that players can enter come first, the newest at the top. Rooms with a running match follow.</summary>
    public static List<Door> Of(IEnumerable<RoomEntry> rooms)
    {
        var doors = new List<Door>();
        int number = 0;
        foreach (var room in rooms.Take(Most))
        {
            var has = room.Properties;
            var door = new Door(room.Name, ++number, has.Has(InRoom.Title) ? has.Get(InRoom.Title) : null,
                InRoom.IsLocked(has), has.Get(InRoom.Begun), room.PlayerCount, room.MaxPlayers);
            if (door.IsRunning) doors.Add(door);
            else doors.Insert(0, door);
        }
        return doors;
    }

    /// <summary>Returns whether the text has the form of a key, which is six digits.</summary>
    public static bool IsKey(string text) => text.Length == InRoom.KeyLength && text.All(char.IsAsciiDigit);
}
