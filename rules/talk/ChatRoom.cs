namespace Velmora.Rules;

/// <summary>
/// A public chat room: all players who are signed in can read and write there. A new room needs an entry in
/// <see cref="All"/> and a tab. Players can't create public rooms.
/// </summary>
/// <param name="Key">
/// ID of the room's tab. The client stores the room's messages under this key, and a friend's messages under their
/// account ID
/// </param>
/// <param name="Name">the name by which the server knows the room</param>
/// <param name="Tag">the text before the room's messages on the home screen</param>
public sealed record ChatRoom(string Key, string Name, string Tag)
{
    public static readonly ChatRoom World = new("comprehensive", "comprehensiveChatRoom", "综合1");

    /// <summary>All rooms, in the order of their tabs. The tabs of friends follow.</summary>
    public static readonly ChatRoom[] All = [World];

    /// <summary>Returns the room with this key; null if it is the account ID of a friend.</summary>
    public static ChatRoom? Of(string key) => Array.Find(All, room => room.Key == key);
}
