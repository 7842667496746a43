namespace Velmora.Client;

/// <summary>What rooms and the players in them say of themselves: the names under which all clients know it.</summary>
public partial class MenuManager
{
    /// <summary>Players of different versions never share a match.</summary>
    public static string matchVersion { get; } = typeof(MenuManager).Assembly.GetName().Version!.ToString(3);

    /// <summary>Watches a custom room's match.</summary>
    public const int ObserverTeamId = 2;

    public const string START_TYPE = "C0", CHANNEL = "C1", ROOM_KEY = "C2", VERSION = "C3", STARTED = "C4", MATCH_LEVEL = "C5",
        IS_GAMUT_MATCH = "C6", TEAMS_COUNT = "C7", THREE_ROWS = "C8", ANCHOR_ROOM = "C9";
}

/// <summary>What a player's build may share rooms with.</summary>
public enum Channel { Online, Debug, QQGroup }
