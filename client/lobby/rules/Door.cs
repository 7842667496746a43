using Velmora.Client.Core;

namespace Velmora.Client.Lobby;

/// <summary>A custom room as the list shows it.</summary>
/// <param name="Name">null: its master gave it none</param>
/// <param name="Key">six digits; empty: anybody may enter</param>
/// <param name="Since">when its match began, in Unix milliseconds; 0: it waits for players</param>
public readonly record struct Door(string Room, int Number, string? Name, string Key, long Since, int Players, int MaxPlayers)
{
    public const int KeyLength = 6, Most = 31;

    public bool IsRunning => Since > 0;

    /// <summary>Rooms that can be entered come first, the newest on top; those that play follow.</summary>
    public static List<Door> Of(IEnumerable<RoomEntry> rooms)
    {
        var doors = new List<Door>();
        int number = 0;
        foreach (var room in rooms.Take(Most))
        {
            var has = room.Properties;
            var door = new Door(room.Name, ++number, has.Has(InRoom.Title) ? has.Get(InRoom.Title) : null, KeyOf(room), has.Get(InRoom.Begun), room.PlayerCount, room.MaxPlayers);
            if (door.IsRunning) doors.Add(door);
            else doors.Insert(0, door);
        }
        return doors;
    }

    /// <summary>The room with this key; empty when there is none.</summary>
    public static string GetRoomName(IEnumerable<RoomEntry> rooms, string key) => rooms.FirstOrDefault(room => KeyOf(room) == key)?.Name ?? "";

    static string KeyOf(RoomEntry room) => room.Properties.Get(InRoom.Lock) is { Length: KeyLength } key ? key : "";

    /// <summary>Keys are six digits, nothing else.</summary>
    public static bool IsKey(string text) => text.Length == KeyLength && text.All(char.IsAsciiDigit);
}
