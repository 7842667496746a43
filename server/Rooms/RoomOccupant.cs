using System.Text.Json.Serialization;

namespace Velmora.Server;

/// <summary>A player with a seat in a room.</summary>
sealed class RoomOccupant
{
    /// <summary>Milliseconds. A client asks every five seconds. One whose connection has broken comes back at once, or not.</summary>
    const long ContactTimeout = 15_000, ReconnectTimeout = 3000, ResponsiveWithin = 7000;

    public required string User { get; init; }
    public Properties Properties { get; init; } = [];
    public int Number { get; set; }
    public string NickName { get; set; } = "";

    /// <summary>The address from which the player comes.</summary>
    public string IpAddress { get; set; } = "";

    /// <summary>When the player got this seat, and as whom they search, if a match is searched here.</summary>
    public long SeatedAt { get; set; }
    public Searcher? Searcher { get; set; }

    /// <summary>The player's client, and the address of the machine to which it is connected.</summary>
    public Guid Program { get; set; }
    public int Run { get; set; }
    public string ServerAddress { get; set; } = "";

    /// <summary>The number of the client's last request that is done.</summary>
    public long LastRequest { get; set; }

    /// <summary>The number of the room when the player came. Earlier words weren't for them.</summary>
    public long JoinedAtState { get; set; }

    /// <summary>When the player's connection was lost; 0: the player is there.</summary>
    public long AwaySince { get; set; }

    /// <summary>The player has left, or gone to another room. Requests from before mean nothing any more, however late they arrive.</summary>
    public bool HasLeft { get; set; }

    long lastContact, reconnectDeadline;

    /// <summary>The connection has broken, and the player may come back with another client.</summary>
    [JsonIgnore] public bool IsDisconnected => reconnectDeadline > 0;

    public bool IsSameClient(RoomClientIdentity client) => Program == client.Program && Run == client.Run;

    public void AssignClient(RoomCaller caller)
    {
        (NickName, IpAddress, ServerAddress) = (caller.Nickname, caller.IpAddress, caller.ServerAddress);
        (Program, Run) = (caller.Client.Program, caller.Client.Run);
    }

    public void RecordContact(long now) => (lastContact, reconnectDeadline) = (now, 0);

    public void MarkDisconnected(long now) => reconnectDeadline = now + ReconnectTimeout;

    /// <summary>The player's machine or the room's is gone. The client has yet to notice, and to find another.</summary>
    public void AwaitReconnect(long now) => (lastContact, reconnectDeadline) = (now, now + ContactTimeout);

    /// <summary>The client was heard just now. No match begins without it.</summary>
    public bool IsResponsive(long now) => AwaySince == 0 && !IsDisconnected && now - lastContact < ResponsiveWithin;

    public bool HasTimedOut(long now) => now - lastContact > ContactTimeout || (IsDisconnected && now > reconnectDeadline);
}
