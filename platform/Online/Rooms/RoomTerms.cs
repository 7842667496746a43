namespace Velmora.Online;

/// <summary>The room service, and how long it waits for players.</summary>
/// <param name="AppId">The game's name there.</param>
/// <param name="Protocol">How it is called.</param>
/// <param name="AppVersion">The fingerprint of the game's rules: players with different ones never meet.</param>
/// <param name="FixedRegion">Empty: the nearest.</param>
public sealed record RoomSettings(string AppId, string Protocol, string AppVersion = "", string FixedRegion = "")
{
    /// <summary>Players outside China choose among its regions. The game's own server has one for all.</summary>
    public bool HasRegions { get; init; }

    /// <summary>Milliseconds for which a dropped player keeps his place.</summary>
    public int PlayerTtl { get; init; } = 60_000;

    /// <summary>Milliseconds for which a room waits for its last player to come back.</summary>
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

public sealed record RoomOptions([Most(1_000_000)] int MaxPlayers)
{
    public bool IsVisible { get; init; } = true;
    [Most(Properties.Most)] public Properties Properties { get; init; } = [];
    /// <summary>Those that are seen from outside, by which rooms are searched.</summary>
    [Most(50, Each = Most.Id)] public string[] LobbyProperties { get; init; } = [];
    [Most(1_000_000)] public int PlayerTtl { get; init; }
    [Most(1_000_000)] public int EmptyRoomTtl { get; init; }
}

/// <summary>Which rooms one would enter: by what they say of themselves.</summary>
/// <param name="MaxPlayers">0: however many</param>
public sealed record RoomSearch([Most(1_000_000)] int MaxPlayers, [Most(Properties.Most)] Properties Expected);

/// <summary>Somebody looks for a match. Whom he meets, and when it begins, the server says.</summary>
/// <param name="TeamRoom">in which he and his friends have begun that; empty: he is by himself</param>
public sealed record MatchSearch([Most(1_000_000)] int Mode, [Most(Most.Id)] string TeamRoom = "");

/// <summary>A room as the list shows it.</summary>
public sealed record RoomEntry(string Name, int PlayerCount, int MaxPlayers, bool IsRemoved, Properties Properties)
{
    public bool IsSame(RoomEntry other) => this with { Properties = other.Properties } == other && Properties.IsSame(other.Properties);
}

public sealed record LobbyStatistics(string Lobby, int PlayerCount, int RoomCount);

/// <param name="Room">Empty: in none.</param>
public sealed record FoundPlayer(string UserId, bool IsOnline, string Room);
