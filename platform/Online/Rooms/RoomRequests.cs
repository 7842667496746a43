namespace Velmora.Online;

/// <summary>A client that asks about rooms.</summary>
/// <param name="Rules">the fingerprint of the client's rules: players with different ones would see different matches. Empty: the client only passes
/// ticks on</param>
/// <param name="Program">the running client</param>
/// <param name="Run">counts its connections to rooms: a newer one replaces an older one</param>
public sealed record RoomClientIdentity([MaxSize(20)] string Region, [MaxSize(MaxSize.Id)] string Rules, Guid Program, [MaxSize(1_000_000)] int Run);

public sealed record AskRegions : IRequest<string[]>;

/// <summary>Asks what is new. A client that doesn't ask for long counts as gone.</summary>
/// <param name="Room">the one that the player is in</param>
/// <param name="After">the number of the state that the client has of it</param>
/// <param name="List">the number of the list of open rooms that the client has; null: it doesn't show the list</param>
public sealed record HearRooms(RoomClientIdentity Guest, [MaxSize(MaxSize.Id)] string? Room = null, [MaxSize(MaxSize.Unlimited)] long After = 0,
    [MaxSize(MaxSize.Unlimited)] long? List = null)
    : IRequest<RoomPollResult>;

/// <param name="Room">null: as before</param>
/// <param name="Rooms">null: as before</param>
public sealed record RoomPollResult(LobbyStatistics[] Lobbies, RoomState? Room = null, long List = 0, RoomEntry[]? Rooms = null);

public enum JoinMethod { Join, Rejoin, Create, JoinOrCreate, JoinRandomOrCreate, Match }

/// <summary>Asks for a seat in a room. Refusals have the numbers of <see cref="JoinFailure"/>.</summary>
/// <param name="Number">counts the requests of a client, so that a repeated one leads into the same room</param>
/// <param name="Listed">what the list calls the room; null: the player hasn't chosen it there</param>
public sealed record SeekRoom(RoomClientIdentity Guest, [MaxSize(MaxSize.Unlimited)] long Number, JoinMethod How, [MaxSize(MaxSize.Id)] string? Name = null,
    RoomSearch? Search = null, RoomOptions? Options = null, MatchSearch? Match = null, [MaxSize(MaxSize.Id)] string? Listed = null) : IRequest<RoomState>;

/// <summary>Leaves a room. The answer tells whether a match has begun there, in which others wait for the player.</summary>
/// <param name="EndsFriendsSearch">ends a search that the friends of this room may just begin</param>
public sealed record LeaveRoom(RoomClientIdentity Guest, [MaxSize(MaxSize.Id)] string Room, bool KeepsSeat, bool EndsFriendsSearch = false) : IRequest<bool>;

public sealed record UpdateRoom(RoomClientIdentity Guest, [MaxSize(MaxSize.Id)] string Room, [MaxSize(50)] RoomUpdate[] Updates) : IRequest<bool>;

/// <param name="IsAboutPlayer">the properties are the player's, and not the room's</param>
public sealed record RoomUpdate([MaxSize(MaxSize.Unlimited)] long Number, [MaxSize(Properties.MaxCharacters)] Properties? Properties, bool? IsVisible = null,
    bool IsAboutPlayer = false);

/// <summary>Asks how many of the players who are online could play one ranked match together, the caller included.</summary>
public sealed record CountPlayers : IRequest<int>;

/// <summary>Asks in which rooms players are.</summary>
public sealed record FindInRooms(RoomClientIdentity Guest, [MaxSize(500, Each = MaxSize.Id)] string[] Players) : IRequest<FoundPlayer[]>;

/// <summary>A room as one of its members sees it. A state with a higher number replaces it.</summary>
/// <param name="RecentMessages">the last words that were said while the member was there, the newest last</param>
/// <param name="IsNew">the member has just opened it</param>
public sealed record RoomState(string Name, int MaxPlayers, bool IsVisible, Properties Properties, RoomMember[] Players, int Master, long StateNumber,
    RoomMessage[] RecentMessages, bool IsNew = false)
{
    public RoomMember? Player(string userId) => Array.Find(Players, player => player.UserId == userId);
}

/// <param name="LastUpdate">the number of the player's last write that the state contains</param>
public sealed record RoomMember(int Number, string UserId, string NickName, bool IsAway, Properties Properties, long LastUpdate);

/// <param name="Number">the room's own, from the moment in which it was said</param>
/// <param name="Player">who said it, by their number; they may have left since</param>
/// <param name="Key">the property into which it was written</param>
public sealed record RoomMessage(long Number, int Player, string UserId, string NickName, string Key, string Text);

/// <summary>Tells the members of a room how it is now.</summary>
public sealed record RoomNotification(RoomState Room);
