namespace Velmora.Online;

/// <summary>The player's current room, as the client knows it.</summary>
public sealed class Room
{
    readonly RoomClient client;

    internal Room(RoomClient client, string name) => (this.client, Name) = (client, name);

    public string Name { get; }
    public int MaxPlayers { get; internal set; }
    public bool IsVisible { get; internal set; }
    public Properties Properties { get; } = [];

    /// <summary>
    /// The players in the order in which they entered. Players who lose the connection for a moment stay in the list.
    /// </summary>
    public IReadOnlyList<RoomPlayer> Players => Members;
    internal List<RoomPlayer> Members { get; } = [];

    public int PlayerCount => Members.Count;
    public RoomPlayer? Master => Members.Find(p => p.Number == MasterNumber);
    internal int MasterNumber { get; set; }

    /// <summary>The number of the last state that the client has received.</summary>
    public long StateNumber { get => Volatile.Read(ref stateNumber); internal set =>
        Volatile.Write(ref stateNumber, value); }
    long stateNumber;

    /// <summary>The latest messages since the player entered, the newest last.</summary>
    public IReadOnlyList<RoomMessage> RecentMessages { get; internal set; } = [];

    public RoomPlayer? FindPlayer(string userId) => userId.Length == 0 ? null : Members.Find(p => p.UserId == userId);

    /// <summary>
    /// Sends changed properties to the server. This object changes when the server has confirmed them.
    /// </summary>
    public bool SetProperties(Properties changes) => client.SendProperties(this, null, changes);

    /// <summary>Shows the room in lists and searches, or hides it.</summary>
    public bool SetVisible(bool visible) => client.SendVisibility(this, visible);
}

/// <summary>A player in a room.</summary>
public sealed class RoomPlayer
{
    readonly RoomClient client;

    internal RoomPlayer(RoomClient client, int number) => (this.client, Number) = (client, number);

    /// <summary>The number that the room gave the player when they entered. It isn't reused.</summary>
    public int Number { get; internal set; }
    public string UserId { get; internal set; } = "";
    public string NickName { get; internal set; } = "";
    public bool IsInactive { get; internal set; }
    public bool IsLocal => this == client.LocalPlayer;
    public bool IsMasterClient => client.CurrentRoom is { } room && room.MasterNumber == Number;
    public Properties Properties { get; } = [];

    /// <summary>
    /// Sends changed properties to the server. This object changes at once. Only the local player can be changed.
    /// </summary>
    public bool SetProperties(Properties changes) => client.SendProperties(client.CurrentRoom, this, changes);
}
