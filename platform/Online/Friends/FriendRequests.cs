namespace Velmora.Online;

/// <summary>A player's data, as far as the signed-in player may see it.</summary>
/// <param name="RichPresence">What the player shows to friends, by key; null if they show nothing.</param>
public sealed record FriendRecord(User User, bool Online, Dictionary<string, string>? RichPresence);

/// <summary>A pending request for friendship.</summary>
public sealed record FriendRequest(string Id, User From)
{
    public static string GetId(string receiver, string sender) => receiver + ":" + sender;

    public static FriendRequest Create(string receiver, User sender) => new(GetId(receiver, sender.Id), sender);
}

/// <summary>How a player answers a friend request.</summary>
public enum FriendAnswer { Accept, Decline, Delete }

/// <summary>A request for the player's friends, page by page like all lists of players.</summary>
public sealed record ListFriends([MaxSize(1_000_000)] int From, [MaxSize(1_000_000)] int Limit)
    : IRequest<FriendRecord[]>
{
    /// <summary>Maximum entries per response. A response with fewer is the last page.</summary>
    public const int MaxEntries = 100;
}

public sealed record ListBlocked([MaxSize(1_000_000)] int From, [MaxSize(1_000_000)] int Limit)
    : IRequest<FriendRecord[]>;

/// <summary>A request for the friend requests that the player hasn't answered.</summary>
public sealed record ListFriendRequests([MaxSize(1_000_000)] int From, [MaxSize(1_000_000)] int Limit)
    : IRequest<FriendRequest[]>;

/// <summary>
/// A request for the friend requests that the player has declined and can still accept, latest first.
/// </summary>
public sealed record ListDeclinedRequests([MaxSize(1_000_000)] int From, [MaxSize(1_000_000)] int Limit)
    : IRequest<FriendRequest[]>;

/// <summary>A search for players by nickname, short ID or account ID. They needn't be friends.</summary>
public sealed record FindPlayers([MaxSize(100)] string? Name = null, [MaxSize(MaxSize.Id)] string? ShortId = null,
    [MaxSize(MaxSize.Id)] string? Id = null) : IRequest<FriendRecord[]>;

/// <summary>A request for the player's friends on the platform.</summary>
public sealed record ListPlatformFriends([MaxSize(4000)] string AccessToken, [MaxSize(4000)] string MacKey,
    [MaxSize(1000)] string Cursor, [MaxSize(1_000_000)] int Size) : IRequest<PlatformFriend[]>;
public sealed record PlatformFriend(string Name, string Avatar, string OpenId);

public sealed record AskFriendship([MaxSize(MaxSize.Id)] string? Id = null,
    [MaxSize(MaxSize.Id)] string? ShortId = null) : IQueuedChange<bool>;
public sealed record AnswerFriendRequest([MaxSize(MaxSize.Id)] string Request,
    FriendAnswer Answer) : IQueuedChange<bool>;
public sealed record EndFriendship([MaxSize(MaxSize.Id)] string Friend) : IChange<bool>;
public sealed record BlockPlayer([MaxSize(MaxSize.Id)] string Player, bool IsBlocked) : IChange<bool>;

/// <summary>
/// A change of the player's online status and of what friends see about them. A null value removes a key.
/// </summary>
public sealed record SetPresence(bool? Online = null,
    [MaxSize(10, Each = 200)] Dictionary<string, string?>? Keys = null) : IRequest<bool>;

public enum FriendEvent
{
    Added, RequestReceived, RequestAccepted, RequestDeclined, Online, Offline, PresenceChanged, FriendshipEnded
}

/// <summary>News about a friend, or about a player who asks for friendship.</summary>
/// <param name="Friend">The other player's current data, so that clients needn't request it.</param>
public sealed record FriendNotification(FriendEvent Event, FriendRecord Friend) : INotification;
