using System.Text.Json.Serialization;

namespace Velmora.Server;

/// <summary>A player with a seat in a room.</summary>
sealed class RoomOccupant
{
    /// <summary>
    /// Timeouts in milliseconds. Clients poll every five seconds. A client that has lost its connection reconnects at
    /// once, or not at all.
    /// </summary>
    const long ContactTimeout = 15_000, ReconnectTimeout = 3000, ResponseTimeout = 7000;

    public required string User { get; init; }
    public Properties Properties { get; init; } = [];
    public int Number { get; set; }
    public string NickName { get; set; } = "";

    public string IpAddress { get; set; } = "";

    /// <summary>When the player got this seat, in Unix milliseconds.</summary>
    public long SeatedAt { get; set; }

    /// <summary>When the leader has removed the player last, in Unix milliseconds.</summary>
    public long KickedAt { get; set; }

    /// <summary>Null unless the room belongs to a match search.</summary>
    public Searcher? Searcher { get; set; }

    /// <summary>The player's client, and the address of the server to which it is connected.</summary>
    public Guid Program { get; set; }
    public int Run { get; set; }
    public string ServerAddress { get; set; } = "";

    /// <summary>The number of the client's last request that the room has handled.</summary>
    public long LastRequest { get; set; }

    /// <summary>The room's state number when the player joined. They don't receive earlier messages.</summary>
    public long JoinedAtState { get; set; }

    /// <summary>When the player went away, in Unix milliseconds; 0 if they are present.</summary>
    public long AwaySince { get; set; }

    [JsonIgnore] public bool IsAway => AwaySince != 0;

    /// <summary>
    /// Whether the player has left on purpose, or for another room. Requests that the player sent before leaving are
    /// ignored if they arrive late.
    /// </summary>
    public bool HasLeft { get; set; }

    long lastContact, reconnectDeadline;

    /// <summary>Whether the connection was lost. The player may still reconnect.</summary>
    [JsonIgnore] public bool IsDisconnected => reconnectDeadline > 0;

    public bool IsSameClient(RoomClientIdentity client) => Program == client.Program && Run == client.Run;

    public void AssignClient(RoomCaller caller)
    {
        NickName = caller.Nickname;
        IpAddress = caller.IpAddress;
        ServerAddress = caller.ServerAddress;
        Program = caller.Client.Program;
        Run = caller.Client.Run;
    }

    public void RecordContact(long now) => (lastContact, reconnectDeadline) = (now, 0);

    public void MarkDisconnected(long now) => reconnectDeadline = now + ReconnectTimeout;

    /// <summary>Gives the client time to reconnect after its server, or the room's, has failed.</summary>
    public void AwaitReconnect(long now) => (lastContact, reconnectDeadline) = (now, now + ContactTimeout);

    /// <summary>
    /// Returns whether the client has sent a request in the last seconds. Matches wait for clients that haven't.
    /// </summary>
    public bool IsResponsive(long now) => !IsAway && !IsDisconnected && now - lastContact < ResponseTimeout;

    /// <summary>Returns whether the client has sent nothing for this number of milliseconds.</summary>
    public bool IsSilentFor(long duration, long now) => now - lastContact > duration;

    public bool HasTimedOut(long now) =>
        IsSilentFor(ContactTimeout, now) || (IsDisconnected && now > reconnectDeadline);
}
