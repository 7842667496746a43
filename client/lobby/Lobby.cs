using Velmora.Client.Lobby;
using Velmora.Client.Match;
using Velmora.Sim;

namespace Velmora.Client;

/// <summary>What the lobby does when it has reached the room service the next time.</summary>
public enum ConnectType { Normal, ChangeRoom, Matching, TeamMatching, ReturnTeamRoom }

/// <summary>What a player's build may share rooms with.</summary>
public enum Channel { Online, Debug, QQGroup }

/// <summary>What of the menu is in front.</summary>
public enum MenuPage { Home, TeamRoom, RoomList, Room }

/// <summary>
/// The lobby: one way to the room service, and what follows from all that happens there. It needs no window. Screens show
/// what stands here, and call what players press.
/// </summary>
public partial class MenuManager : IRoomListener
{
    /// <summary>Players of different versions never share a match.</summary>
    public static string matchVersion { get; } = typeof(MenuManager).Assembly.GetName().Version!.ToString(3);

    /// <summary>Watches a custom room's match.</summary>
    public const int ObserverTeamId = 2;

    const float RejoinEvery = 7;

    static readonly Random chance = Random.Shared;

    static UserManager Player => UserManager.Instance;
    static TapDataStorage Store => TapDataStorage.Instance;
    static RoomClient? Client => UIMain.Client;

    /// <summary>Null outside a room.</summary>
    public static Online.Room? Room => Client is { InRoom: true } client ? client.CurrentRoom : null;

    public static bool IsMaster => Client is { InRoom: true, LocalPlayer.IsMasterClient: true };

    public string nickname = "Player";
    public MatchModeType modeType;
    public int TeamSize = 3;
    public Channel channel;

    /// <summary>From 1 to 4, see <see cref="MatchLevel"/>.</summary>
    public int matchLevel = 2;
    public int lobbyPlayerCount;

    public ConnectType connectType;
    public bool reconnecting, gameHasStarted, isMatching, isLadderMatching;
    public bool isInvitation;
    public string invitationRoomName = "", returnTeamRoomName = "", matchingRoomName = "";

    /// <summary>Who didn't confirm the last match: the team room is told when the player is back there.</summary>
    public List<string> kickPlayers = [];
    public bool isRematch;
    public int rematchPlayerCount;
    public long rematchTime;

    bool isReturnTeamRoom, isReturnRoomList, isFindFriendsJoinRoom, isReconnectAndRejoin, isReconnectWithRejoinerNotFound;
    float reconnectionInterval = RejoinEvery;
    int _rejoinIterations, _recoverIterations, findFriendCount = MostSearches;

    public LobbyMemory Memory { get; private set; } = null!;
    public TeamRoom Team { get; internal set; } = null!;
    public MatchingPopUp PopUp { get; } = new();

    /// <summary>Something of the lobby has changed that screens show.</summary>
    public event Action? Changed;

    public MenuPage Page { get; private set; }

    /// <summary>On the way to the room service: nothing else can be pressed.</summary>
    public bool IsConnecting { get; private set; }

    /// <summary>On the way back into a room.</summary>
    public bool IsRejoining { get; private set; }

    public int TeamID => Memory.Team;

    /// <summary>The main menu is there. Reads what the lobby needs, and goes back to where the player was.</summary>
    public void Open()
    {
        (Memory, Team) = (new(App.Preferences), new(this));
        Changed += Team.SetPlayerInfos;                // before all who show it
        if (Player.UserName.Length > 0) nickname = Player.UserName;
        _ = Cloud.Alone(Init);
        suspension = Cloud.Alone(InitSuspensionInfo);
        if (Memory.Room.Length > 0 && GameManager.isManualDisconnect) Memory.Forget();
        _ = Cloud.Alone(GoOn);
    }

    /// <summary>Back to where he was. Rooms know their players by their accounts, so that has to be there first.</summary>
    async Task GoOn()
    {
        await LoginManager.Record;
        if (IsDestroyed) return;
        if (Memory.Room.Length > 0) Connect(reconnect: true);
        else GoBack();
    }

    protected override void OnUpdate(float time)
    {
        if (Memory == null) return;
        Client?.Service();
        if (Client is { LocalPlayer: not null } && !gameHasStarted) Wait(time);
        if (Player.SuspensionTime > 0) Player.SuspensionTime -= time;
        if (isRematch && DateTimeUtil.GetSecondsTimestamp() - rematchTime >= RematchTime)
        {
            isRematch = false;
            Tell();
        }
        if ((reconnectionInterval -= time) > 0) return;
        reconnectionInterval = RejoinEvery;
        if (Memory.Room.Length > 0 && Client is { InRoom: false, State: RoomClientState.Disconnected or RoomClientState.Master } && !gameHasStarted && !GameManager.isManualDisconnect)
            Connect(reconnect: true);
    }

    void Show(MenuPage page)
    {
        Page = page;
        if (page == MenuPage.Home) Team.Wanted = null;          // the way to him has failed, and the next room isn't for him
        Changed?.Invoke();
    }

    void Block(bool connecting, bool rejoining)
    {
        (IsConnecting, IsRejoining) = (connecting, rejoining);
        Changed?.Invoke();
    }

    /// <summary>All who show something of the lobby look again.</summary>
    internal void Tell() => Changed?.Invoke();

    void Toast(string text) => MessagesUI?.AddMessage(text, "", MessageLevel.None);

    static void Status(string text) => _ = TapFriendsAPI.Instance.SetRichPresence("status", text);
    static void ClearStatus() => _ = TapFriendsAPI.Instance.ClearRichPresence("status");
}

/// <summary>The one connection to the room service. It outlives the menu: a match needs it, too.</summary>
public static class UIMain
{
    static readonly Own<RoomClient?> own = new();
    public static RoomClient? Client { get => own.Value; set => own.Value = value; }
}
