namespace Velmora.Online;

/// <summary>The room that the player is in, as the client knows it.</summary>
public sealed class Room
{
    readonly RoomClient client;

    internal Room(RoomClient client, string name) => (this.client, Name) = (client, name);

    public string Name { get; }
    public int MaxPlayers { get; internal set; }
    public bool IsVisible { get; internal set; }
    public Properties Properties { get; } = [];

    /// <summary>In the order in which they came. A player who is away for a moment stays listed.</summary>
    public IReadOnlyList<RoomPlayer> Players => Members;
    internal List<RoomPlayer> Members { get; } = [];

    public int PlayerCount => Members.Count;
    public RoomPlayer? Master => Members.Find(p => p.Number == MasterNumber);
    internal int MasterNumber { get; set; }

    /// <summary>The number of the state that the client has.</summary>
    public long StateNumber { get => Volatile.Read(ref number); internal set => Volatile.Write(ref number, value); }
    long number;

    /// <summary>The last words that were said while the player was here, the newest last.</summary>
    public IReadOnlyList<RoomMessage> RecentMessages { get; internal set; } = [];

    public RoomPlayer? FindPlayer(string userId) => userId.Length == 0 ? null : Members.Find(p => p.UserId == userId);

    /// <summary>Writes only what changes. The player sees it when the room does.</summary>
    public bool SetProperties(Properties changed) => client.Write(this, null, changed);

    /// <summary>Takes it out of lists and searches, or puts it back.</summary>
    public bool SetVisible(bool visible) => client.Show(this, visible);
}

/// <summary>A player in a room.</summary>
public sealed class RoomPlayer
{
    readonly RoomClient client;

    internal RoomPlayer(RoomClient client, int number) => (this.client, Number) = (client, number);

    /// <summary>Counts those who ever entered the room.</summary>
    public int Number { get; internal set; }
    public string UserId { get; internal set; } = "";
    public string NickName { get; internal set; } = "";
    public bool IsInactive { get; internal set; }
    public bool IsLocal => this == client.LocalPlayer;
    public bool IsMasterClient => client.CurrentRoom is { } room && room.MasterNumber == Number;
    public Properties Properties { get; } = [];

    /// <summary>Writes only what changes. Players write of themselves alone, and see it at once.</summary>
    public bool SetProperties(Properties changed) => client.Write(client.CurrentRoom, this, changed);
}
