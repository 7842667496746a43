using System.Text.Json.Serialization;

namespace Velmora.Online;

/// <summary>Who asks about rooms, and where.</summary>
/// <param name="Rules">The fingerprint of those that his program has: with others he would see a match that nobody else plays.
/// Empty: he only passes ticks on.</param>
/// <param name="Program">The running game that he sits at.</param>
/// <param name="Run">Counts its room clients: a newer one takes the place of an older one.</param>
public sealed record RoomGuest([Most(20)] string Region, [Most(Most.Id)] string Rules, Guid Program, [Most(1_000_000)] int Run);

public sealed record AskRegions : IRequest<string[]>;

/// <summary>What is new? Whoever doesn't ask for long counts as gone.</summary>
/// <param name="Room">That the player is in, with the number of the last change that he has heard of.</param>
/// <param name="List">Of open rooms: the number of the last one that he has; null: he doesn't look at it.</param>
public sealed record HearRooms(RoomGuest Guest, [Most(Most.Id)] string? Room = null, [Most(Most.Any)] long After = 0, [Most(Most.Any)] long? List = null)
    : IRequest<RoomNews>;

/// <param name="Rooms">null: as before.</param>
/// <param name="Room">Too much has happened in it: so it is now.</param>
public sealed record RoomNews(LobbyStatistics[] Lobbies, RoomChange[] Changes, long List = 0, RoomEntry[]? Rooms = null, RoomState? Room = null);

public enum Seeking { Join, Rejoin, Create, JoinOrCreate, JoinRandom, JoinRandomOrCreate, Match }

/// <summary>A place in a room. Refusals have the numbers of <see cref="JoinFailure"/>.</summary>
/// <param name="Number">Counts what a client asks, so that a repeated request leads into the same room.</param>
/// <param name="Listed">What the list calls the room that he means; null: he hasn't chosen it there.</param>
public sealed record SeekRoom(RoomGuest Guest, [Most(Most.Any)] long Number, Seeking How, [Most(Most.Id)] string? Name = null,
    RoomSearch? Search = null, RoomOptions? Options = null, MatchSearch? Match = null, [Most(Most.Id)] string? Listed = null) : IRequest<RoomState>;

/// <summary>Answers whether a match has begun there in which others wait for him.</summary>
/// <param name="GoesHome">The friends of this room, who may just begin to search, don't wait for him.</param>
public sealed record LeaveRoom(RoomGuest Guest, [Most(Most.Id)] string Room, bool ComesBack, bool GoesHome = false) : IRequest<bool>;

public sealed record WriteRoom(RoomGuest Guest, [Most(Most.Id)] string Room, [Most(50)] RoomWrite[] Writes) : IRequest<bool>;

/// <param name="Player">0: the room's own properties.</param>
public sealed record RoomWrite([Most(Most.Any)] long Number, [Most(1_000_000)] int Player,
    [Most(Properties.Most)] Properties? Set, bool? IsVisible = null);

/// <summary>Asks how many of the players who are online could play one ranked match together, the caller included.</summary>
public sealed record CountPlayers : IRequest<int>;

/// <summary>In which rooms players are.</summary>
public sealed record FindInRooms(RoomGuest Guest, [Most(500, Each = Most.Id)] string[] Players) : IRequest<FoundPlayer[]>;

/// <summary>A room as somebody finds it who comes in.</summary>
/// <param name="Number">Of the last change that is in it already.</param>
public sealed record RoomState(string Name, int MaxPlayers, bool IsVisible, Properties Properties,
    RoomMember[] Players, int Master, int You, long Number, bool IsNew)
{
    /// <summary>What the others have said while he was away.</summary>
    public RoomWord[] Missed { get; init; } = [];
}

/// <param name="Number">of the change by which it was said</param>
/// <param name="Player">who has said it; he may have left since</param>
public sealed record RoomWord(long Number, int Player, string UserId, string NickName, string Text);

public sealed record RoomMember(int Number, string UserId, string NickName, bool IsAway, Properties Properties);

/// <summary>Something has happened in a room. All members hear all of it, in the order of the numbers.</summary>
[JsonDerivedType(typeof(PlayerCame), "came"), JsonDerivedType(typeof(PlayerWent), "went")]
[JsonDerivedType(typeof(PropertiesWritten), "set"), JsonDerivedType(typeof(RoomShown), "shown")]
public abstract record RoomChange
{
    public long Number { get; init; }
}

/// <param name="Master">From now on.</param>
public sealed record PlayerCame(RoomMember Player, int Master) : RoomChange;
public sealed record PlayerWent(int Player, bool ComesBack, int Master) : RoomChange;

/// <param name="By">Who has written it, with his number of it.</param>
public sealed record PropertiesWritten(int Player, Properties Set, int By, long Write) : RoomChange;
public sealed record RoomShown(bool IsVisible) : RoomChange;

/// <param name="Newest">There may be more than the message could take.</param>
public sealed record RoomNotice(string Room, long Newest, RoomChange[] Changes);
