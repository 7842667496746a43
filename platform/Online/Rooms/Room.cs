namespace Velmora.Online;

/// <summary>The room that the player is in, as far as he has heard of it.</summary>
public sealed class Room
{
    readonly RoomClient client;

    internal Room(RoomClient client, string name) => (this.client, Name) = (client, name);

    public string Name { get; }
    public int MaxPlayers { get; internal set; }
    public bool IsVisible { get; internal set; }
    public Properties Properties { get; } = [];

    /// <summary>In the order in which they came; whoever is away for a moment stays listed.</summary>
    public IReadOnlyList<RoomPlayer> Players => Members;
    internal List<RoomPlayer> Members { get; } = [];

    public int PlayerCount => Members.Count;
    public RoomPlayer? Master => Members.Find(p => p.Number == MasterNumber);
    internal int MasterNumber { get; set; }

    /// <summary>The number of the last change that is known here.</summary>
    public long Known => Volatile.Read(ref Heard);
    internal long Heard;

    public RoomPlayer? Player(string userId) => userId.Length == 0 ? null : Members.Find(p => p.UserId == userId);

    /// <summary>Only what changes. All members hear it, the writer too.</summary>
    public bool SetProperties(Properties changed) => client.Write(this, null, changed);

    /// <summary>Takes it out of lists and searches, or puts it back.</summary>
    public bool Show(bool visible) => client.Show(this, visible);
}

/// <summary>Somebody in a room.</summary>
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

    /// <summary>Only what changes. One's own can be read at once; all members hear it, the writer too.</summary>
    public bool SetProperties(Properties changed) => client.Write(client.CurrentRoom, this, changed);
}
