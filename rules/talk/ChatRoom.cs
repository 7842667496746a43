namespace Velmora.Rules;

/// <summary>
/// A room of the chat: whoever is signed in reads and writes there. A new one is a line in <see cref="All"/> and a tab; players make none.
/// </summary>
/// <param name="Key">the id of its tab; its talk is kept by it, as a friend's is by his id</param>
/// <param name="Name">by which the server knows it</param>
/// <param name="Tag">said before its lines at home</param>
public sealed record ChatRoom(string Key, string Name, string Tag)
{
    public static readonly ChatRoom World = new("comprehensive", "comprehensiveChatRoom", "综合1");

    /// <summary>In the order of their tabs; friends have theirs after them.</summary>
    public static readonly ChatRoom[] All = [World];

    /// <summary>Null: it is the talk with a friend.</summary>
    public static ChatRoom? Of(string talk) => Array.Find(All, room => room.Key == talk);
}
