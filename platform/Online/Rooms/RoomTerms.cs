namespace Velmora.Online;

/// <summary>The client's settings for the room service.</summary>
/// <param name="AppId">the ID of this game at the service</param>
/// <param name="Protocol">the name of the protocol</param>
/// <param name="AppVersion">the fingerprint of the client's rules; players with different rules never meet</param>
/// <param name="FixedRegion">empty for the nearest region</param>
public sealed record RoomSettings(string AppId, string Protocol, string AppVersion = "", string FixedRegion = "")
{
    /// <summary>Whether players outside China can choose a region. Our own server has only one.</summary>
    public bool HasRegions { get; init; }

    /// <summary>Milliseconds for which disconnected players keep their seat.</summary>
    public int PlayerTtl { get; init; } = 60_000;

    /// <summary>Milliseconds for which an empty room stays open, so that players can return.</summary>
    public int EmptyRoomTtl { get; init; } = 60_000;
}

/// <param name="Ping">the round-trip time in milliseconds</param>
public sealed record Region(string Code, int Ping);

/// <summary>
/// The reason why the connection to the room service has ended. MaxCcuReached: too many players are online.
/// </summary>
public enum DisconnectCause
{
    None, ExceptionOnConnect, DnsExceptionOnConnect, Exception, ServerTimeout, ClientTimeout, DisconnectByServerLogic,
    DisconnectByServerReasonUnknown, DisconnectByClientLogic, InvalidAuthentication, InvalidRegion, MaxCcuReached,
    ApplicationQuit,
}

/// <summary>
/// The reason why a player can't enter a room. In these names, "Game" is the room and "Joiner" is the player.
/// </summary>
public enum JoinFailure
{
    InvalidOperation = -2,
    GameIdAlreadyExists = 32766,
    GameFull = 32765,
    GameClosed = 32764,
    GameDoesNotExist = 32758,
    PluginReportedError = 32752,

    /// <summary>The player is still in the room, for example on another device.</summary>
    JoinFailedFoundActiveJoiner = 32746,

    /// <summary>The player has left, but still has a seat, and must use <see cref="JoinMethod.Rejoin"/>.</summary>
    JoinFailedFoundInactiveJoiner = 32749,

    /// <summary>The player wants to rejoin, but has no seat in the room.</summary>
    JoinFailedWithRejoinerNotFound = 32748,
    AlreadyJoined = 32750,
}

public sealed record RoomOptions([MaxSize(1_000_000)] int MaxPlayers)
{
    public bool IsVisible { get; init; } = true;
    [MaxSize(Properties.MaxCharacters)] public Properties Properties { get; init; } = [];
    /// <summary>The names of the properties that lists show and searches can use.</summary>
    [MaxSize(50, Each = MaxSize.Id)] public string[] LobbyProperties { get; init; } = [];
    [MaxSize(1_000_000)] public int PlayerTtl { get; init; }
    [MaxSize(1_000_000)] public int EmptyRoomTtl { get; init; }
}

/// <summary>Conditions for the rooms that a player wants to enter.</summary>
/// <param name="MaxPlayers">0 for any number</param>
public sealed record RoomSearch([MaxSize(1_000_000)] int MaxPlayers,
    [MaxSize(Properties.MaxCharacters)] Properties Expected);

/// <summary>A room in the list of open rooms.</summary>
public sealed record RoomEntry(string Name, int PlayerCount, int MaxPlayers, bool IsRemoved, Properties Properties)
{
    public bool IsSame(RoomEntry other) =>
        this with { Properties = other.Properties } == other && Properties.ContentEquals(other.Properties);
}

public sealed record LobbyStatistics(string Lobby, int PlayerCount, int RoomCount);
