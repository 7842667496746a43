namespace Velmora.Online;

/// <summary>A player as the signed-in player sees them.</summary>
/// <param name="RichPresence">What the player shows to friends, by key; null: nothing.</param>
public sealed record FriendRecord(User User, bool Online, Dictionary<string, string>? RichPresence);

/// <summary>A pending request for friendship.</summary>
public sealed record FriendRequest(string Id, User From)
{
    public static string IdOf(string asked, string from) => asked + ":" + from;

    public static FriendRequest To(string asked, User from) => new(IdOf(asked, from.Id), from);
}

/// <summary>How a player answers a friend request.</summary>
public enum FriendAnswer { Accept, Decline, Delete }

/// <summary>A request for the player's friends, page by page like all lists of players.</summary>
public sealed record ListFriends([Most(1_000_000)] int From, [Most(1_000_000)] int Limit) : IRequest<FriendRecord[]>
{
    /// <summary>Maximum entries per response. A response with fewer is the last page.</summary>
    public const int Page = 100;
}

public sealed record ListBlocked([Most(1_000_000)] int From, [Most(1_000_000)] int Limit) : IRequest<FriendRecord[]>;

/// <summary>A request for the friend requests that the player hasn't answered.</summary>
public sealed record ListFriendRequests([Most(1_000_000)] int From, [Most(1_000_000)] int Limit) : IRequest<FriendRequest[]>;

/// <summary>Requests that the player has declined and can still accept, the latest first.</summary>
public sealed record ListDeclinedRequests([Most(1_000_000)] int From, [Most(1_000_000)] int Limit) : IRequest<FriendRequest[]>;

/// <summary>Any players, friends or not: by nickname, short code or id.</summary>
public sealed record FindPlayers([Most(100)] string? Name = null, [Most(Most.Id)] string? ShortId = null, [Most(Most.Id)] string? Id = null)
    : IRequest<FriendRecord[]>;

/// <summary>A request for the player's friends on the platform.</summary>
public sealed record ListPlatformFriends([Most(4000)] string AccessToken, [Most(4000)] string MacKey,
    [Most(1000)] string Cursor, [Most(1_000_000)] int Size) : IRequest<PlatformFriend[]>;
public sealed record PlatformFriend(string Name, string Avatar, string OpenId);

public sealed record AskFriendship([Most(Most.Id)] string? Id = null, [Most(Most.Id)] string? ShortId = null) : IPosted<bool>;
public sealed record AnswerFriendRequest([Most(Most.Id)] string Request, FriendAnswer Answer) : IPosted<bool>;
public sealed record EndFriendship([Most(Most.Id)] string Friend) : IChange<bool>;
public sealed record BlockPlayer([Most(Most.Id)] string Player, bool IsBlocked) : IChange<bool>;

/// <summary>A change of the player's online status and of what friends see about them. A null value removes a key.</summary>
public sealed record SetPresence(bool? Online = null, [Most(10, Each = 200)] Dictionary<string, string?>? Keys = null) : IRequest<bool>;

public enum FriendEvent { Added, RequestCame, RequestAccepted, RequestDeclined, Online, Offline, Presence, Ended }

/// <summary>News about a friend, or about a player who asks for friendship.</summary>
/// <param name="Who">The other player's current data, so that clients needn't request it.</param>
public sealed record FriendNotice(FriendEvent Event, FriendRecord Who);
