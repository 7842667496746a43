namespace Velmora.Online;

/// <summary>The room service, and how long it waits for players.</summary>
/// <param name="AppId">the game's name there</param>
/// <param name="Protocol">the name of the protocol</param>
/// <param name="AppVersion">the fingerprint of the client's rules: players with different ones never meet</param>
/// <param name="FixedRegion">empty: the nearest</param>
public sealed record RoomSettings(string AppId, string Protocol, string AppVersion = "", string FixedRegion = "")
{
    /// <summary>Players outside China choose a region. The game's own server has one for all.</summary>
    public bool HasRegions { get; init; }

    /// <summary>Milliseconds for which a player whose connection is broken keeps the seat.</summary>
    public int PlayerTtl { get; init; } = 60_000;

    /// <summary>Milliseconds for which an empty room waits for a player to come back.</summary>
    public int EmptyRoomTtl { get; init; } = 60_000;
}

/// <param name="Ping">Milliseconds there and back.</param>
public sealed record Region(string Code, int Ping);

public enum DisconnectCause
{
    None, ExceptionOnConnect, DnsExceptionOnConnect, Exception, ServerTimeout, ClientTimeout, DisconnectByServerLogic, DisconnectByServerReasonUnknown,
    DisconnectByClientLogic, InvalidAuthentication, InvalidRegion, MaxCcuReached, ApplicationQuit,
}

/// <summary>Why a room doesn't take a player.</summary>
public enum JoinFailure
{
    InvalidOperation = -2, GameIdAlreadyExists = 32766, GameFull = 32765, GameClosed = 32764, GameDoesNotExist = 32758, PluginReportedError = 32752,
    JoinFailedFoundActiveJoiner = 32746, JoinFailedFoundInactiveJoiner = 32749, JoinFailedWithRejoinerNotFound = 32748, AlreadyJoined = 32750,
}

public sealed record RoomOptions([MaxSize(1_000_000)] int MaxPlayers)
{
    public bool IsVisible { get; init; } = true;
    [MaxSize(Properties.MaxCharacters)] public Properties Properties { get; init; } = [];
    /// <summary>The names of the properties that are listed, and by which rooms are searched.</summary>
    [MaxSize(50, Each = MaxSize.Id)] public string[] LobbyProperties { get; init; } = [];
    [MaxSize(1_000_000)] public int PlayerTtl { get; init; }
    [MaxSize(1_000_000)] public int EmptyRoomTtl { get; init; }
}

/// <summary>Which rooms a player would enter.</summary>
/// <param name="MaxPlayers">0: any number</param>
public sealed record RoomSearch([MaxSize(1_000_000)] int MaxPlayers, [MaxSize(Properties.MaxCharacters)] Properties Expected);

/// <summary>A search for a match. The server decides whom the player meets, and when it begins.</summary>
/// <param name="TeamRoom">in which the player and their friends began the search; empty: the player is alone</param>
public sealed record MatchSearch([MaxSize(1_000_000)] int Mode, [MaxSize(MaxSize.Id)] string TeamRoom = "");

/// <summary>A room as the list shows it.</summary>
public sealed record RoomEntry(string Name, int PlayerCount, int MaxPlayers, bool IsRemoved, Properties Properties)
{
    public bool IsSame(RoomEntry other) => this with { Properties = other.Properties } == other && Properties.ContentEquals(other.Properties);
}

public sealed record LobbyStatistics(string Lobby, int PlayerCount, int RoomCount);

/// <param name="Room">empty: in none</param>
public sealed record FoundPlayer(string UserId, bool IsOnline, string Room);
