namespace Velmora.Online;

/// <summary>Identifies a client to the room service. Requests call it Guest.</summary>
/// <param name="Rules">
/// the fingerprint of the client's rules, because clients with different rules would show different matches; empty for
/// a client that only forwards ticks
/// </param>
/// <param name="Program">the ID of the client's <see cref="Connection"/></param>
/// <param name="Run">the number of the client's connection to the room service; a newer one replaces an older
/// one</param>
public sealed record RoomClientIdentity([MaxSize(20)] string Region, [MaxSize(MaxSize.Id)] string Rules, Guid Program,
    [MaxSize(1_000_000)] int Run);

public sealed record AskRegions : IRequest<string[]>;

/// <summary>Requests everything that has changed. A client that doesn't poll for a while counts as offline.</summary>
/// <param name="Room">the room that the player is in</param>
/// <param name="After">the number of the last state of this room that the client has received</param>
/// <param name="List">
/// the number of the last list of open rooms that the client has received; null if it doesn't show the list
/// </param>
public sealed record PollRooms(RoomClientIdentity Guest, [MaxSize(MaxSize.Id)] string? Room = null,
    [MaxSize(MaxSize.Unlimited)] long After = 0, [MaxSize(MaxSize.Unlimited)] long? List = null)
    : IRequest<RoomPollResult>;

/// <param name="Room">null if the room hasn't changed</param>
/// <param name="Rooms">null if the list hasn't changed</param>
public sealed record RoomPollResult(LobbyStatistics[] Lobbies, RoomState? Room = null, long List = 0,
    RoomEntry[]? Rooms = null);

public enum JoinMethod { Join, Rejoin, Create, JoinOrCreate, JoinRandomOrCreate }

/// <summary>Requests a seat in a room. Refusals have the codes of <see cref="JoinFailure"/>.</summary>
/// <param name="Number">the number of the request, so that a repeated request leads to the same room</param>
/// <param name="Listed">the room that the player has chosen in the list; null if they haven't used the list</param>
public sealed record JoinRoom(RoomClientIdentity Guest, [MaxSize(MaxSize.Unlimited)] long Number, JoinMethod How,
    [MaxSize(MaxSize.Id)] string? Name = null, RoomSearch? Search = null, RoomOptions? Options = null,
    [MaxSize(MaxSize.Id)] string? Listed = null) : IRequest<RoomState>;

/// <summary>
/// Leaves a room, and ends its search for a match. If the search has just found a match, the player stays, because the
/// other players wait for them. The response is the ID of this match, or empty if the player has left.
/// </summary>
/// <param name="KnownMatch">the last match of the room that the client knows; the player can leave it</param>
public sealed record LeaveRoom(RoomClientIdentity Guest, [MaxSize(MaxSize.Id)] string Room, bool KeepsSeat,
    [MaxSize(MaxSize.Id)] string KnownMatch = "") : IRequest<string>;

public sealed record UpdateRoom(RoomClientIdentity Guest, [MaxSize(MaxSize.Id)] string Room,
    [MaxSize(50)] RoomUpdate[] Updates) : IRequest<bool>;

/// <param name="IsAboutPlayer">whether the properties belong to the player instead of the room</param>
public sealed record RoomUpdate([MaxSize(MaxSize.Unlimited)] long Number,
    [MaxSize(Properties.MaxCharacters)] Properties? Properties, bool? IsVisible = null, bool IsAboutPlayer = false);

/// <summary>Requests how many online players, including the caller, could play one ladder match together.</summary>
public sealed record CountPlayers : IRequest<int>;

/// <summary>The state of a room for one of its members. A state with a higher number replaces it.</summary>
/// <param name="RecentMessages">the latest messages since the member entered, the newest last</param>
/// <param name="IsNew">whether the member has just created the room</param>
public sealed record RoomState(string Name, int MaxPlayers, bool IsVisible, Properties Properties, RoomMember[] Players,
    int Master, long StateNumber, RoomMessage[] RecentMessages, bool IsNew = false)
{
    public RoomMember? FindMember(string userId) => Array.Find(Players, player => player.UserId == userId);
}

/// <param name="LastUpdate">the number of the player's last update that the state includes</param>
public sealed record RoomMember(int Number, string UserId, string NickName, bool IsAway, Properties Properties,
    long LastUpdate);

/// <param name="Number">the number of the room's state in which the message appeared</param>
/// <param name="Player">the sender's number in the room; they may have left since</param>
/// <param name="Key">the name of the property that was used to send it</param>
public sealed record RoomMessage(long Number, int Player, string UserId, string NickName, string Key, string Text);

/// <summary>Sends the new state of a room to its members.</summary>
public sealed record RoomNotification(RoomState Room) : INotification;
