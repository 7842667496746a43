namespace Velmora.Online;

/// <summary>A player as the signed-in one sees him.</summary>
/// <param name="RichPresence">What he tells his friends, by key; null when he has told nothing.</param>
public sealed record FriendRecord(User User, bool Online, Dictionary<string, string>? RichPresence);

/// <summary>Somebody wants to be a friend.</summary>
public sealed record FriendRequest(string Id, User From)
{
    public static string IdOf(string asked, string from) => asked + ":" + from;

    public static FriendRequest To(string asked, User from) => new(IdOf(asked, from.Id), from);
}

/// <summary>What somebody does with a request that he got.</summary>
public enum FriendAnswer { Accept, Decline, Delete }

/// <summary>Like all lists of players it comes in pages.</summary>
public sealed record ListFriends([Most(1_000_000)] int From, [Most(1_000_000)] int Limit) : IRequest<FriendRecord[]>
{
    /// <summary>So many an answer has at most; a page with fewer is the last.</summary>
    public const int Page = 100;
}

public sealed record ListBlocked([Most(1_000_000)] int From, [Most(1_000_000)] int Limit) : IRequest<FriendRecord[]>;

/// <summary>Requests that wait for an answer.</summary>
public sealed record ListFriendRequests([Most(1_000_000)] int From, [Most(1_000_000)] int Limit) : IRequest<FriendRequest[]>;

/// <summary>Any players, friends or not: by nickname, short code or id.</summary>
public sealed record FindPlayers([Most(100)] string? Name = null, [Most(Most.Id)] string? ShortId = null, [Most(Most.Id)] string? Id = null)
    : IRequest<FriendRecord[]>;

/// <summary>People whom the player knows at the platform.</summary>
public sealed record ListPlatformFriends([Most(4000)] string AccessToken, [Most(4000)] string MacKey,
    [Most(1000)] string Cursor, [Most(1_000_000)] int Size) : IRequest<PlatformFriend[]>;
public sealed record PlatformFriend(string Name, string Avatar, string OpenId);

public sealed record AskFriendship([Most(Most.Id)] string? Id = null, [Most(Most.Id)] string? ShortId = null) : IPosted<bool>;
public sealed record AnswerFriendRequest([Most(Most.Id)] string Request, FriendAnswer Answer) : IPosted<bool>;
public sealed record EndFriendship([Most(Most.Id)] string Friend) : IChange<bool>;
public sealed record BlockPlayer([Most(Most.Id)] string Player, bool IsBlocked) : IChange<bool>;

/// <summary>Online, or not; and what the friends get to know. Null as a value takes a key away.</summary>
public sealed record SetPresence(bool? Online = null, [Most(10, Each = 200)] Dictionary<string, string?>? Keys = null) : IRequest<bool>;

public enum FriendEvent { Added, RequestCame, RequestAccepted, RequestDeclined, Online, Offline, Presence, Ended }

/// <summary>Something about a friend, or somebody who would like to be one.</summary>
/// <param name="Who">as he is now: whoever hears it needn't ask</param>
public sealed record FriendNotice(FriendEvent Event, FriendRecord Who);
