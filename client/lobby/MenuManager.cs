using Velmora.Client.Lobby;
using Velmora.Sim;

namespace Velmora.Client;

/// <summary>The channel of a build. Builds of different channels share no rooms.</summary>
public enum Channel { Online, Debug, QQGroup }

/// <summary>The page of the lobby that is shown.</summary>
public enum MenuPage { Home, TeamRoom, RoomList, Room }

/// <summary>
/// The members through which screens use the lobby. The <see cref="GameLobby"/> itself continues when the menu closes.
/// </summary>
public partial class MenuManager
{
    /// <summary>The version of the client. Players of different versions can't play together.</summary>
    public static string matchVersion { get; } = typeof(MenuManager).Assembly.GetName().Version!.ToString(3);

    /// <summary>The team number of a spectator.</summary>
    public const int ObserverTeamId = PlayerProperties.SpectatorSide;

    readonly GameLobby lobby = GameLobby.Instance;
    Task restoreTask = Task.CompletedTask;
    int startRequestCount;

    static UserManager Player => UserManager.Instance;
    static TapDataStorage Store => TapDataStorage.Instance;

    /// <summary>The player's room; null outside a room and while the client is offline.</summary>
    public static Online.Room? Room => UIMain.Client is { InRoom: true } client ? client.CurrentRoom : null;

    /// <summary>Whether the player is the host of their room.</summary>
    public static bool IsMaster => UIMain.Client is { InRoom: true, LocalPlayer.IsMasterClient: true };

    /// <summary>Tells guests who starts the match in their room; empty for the host.</summary>
    public static string HostHint => IsMaster || Room?.Master is not { } host ? ""
        : string.Format(Localization("等{0}开始"), Screen.Text.RichText.Escape(host.NickName));

    /// <summary>The mode of the player's room, search or match.</summary>
    public MatchModeType modeType => lobby.Mode;
    public int TeamSize => MatchMode.Of(modeType).TeamSize;

    /// <summary>0 or 1 for a team, 2 for spectators.</summary>
    public int TeamID => lobby.Side;

    /// <summary>The number of players in all rooms.</summary>
    public int lobbyPlayerCount => lobby.OnlinePlayerCount;

    /// <summary>Whether the player is searching for a match.</summary>
    public bool isMatching => lobby.State is LobbyState.Search;
    [PartnerApi] public bool isLadderMatching =>
        lobby.State is LobbyState.Search { Mode: MatchModeType.LadderMatching };

    /// <summary>Whether the player is in a match.</summary>
    public bool gameHasStarted => lobby.State is LobbyState.Match;

    /// <summary>Whether the player is in no room, search or match.</summary>
    public bool IsAtHome => lobby.State is LobbyState.Home;

    public TeamRoom Team => lobby.Team;

    /// <summary>The pop-up that is shown during a search.</summary>
    public MatchingPopUp PopUp { get; } = new(GameLobby.Instance);
    public PlayerRecords? Records => lobby.MatchEntry.Records;

    /// <summary>
    /// Whether the player was in this match before. If so, the match first fast-forwards to the present.
    /// </summary>
    public bool IsReturning => lobby.IsReturning;

    /// <summary>Raised when screens must refresh.</summary>
    public event Action? Changed;

    /// <summary>The page that belongs to the player's state. It stays open while the client is offline.</summary>
    public MenuPage Page => lobby.State switch
    {
        LobbyState.Search { HasTeamRoom: true } => MenuPage.TeamRoom,
        // The list of rooms stays open until the player has entered a custom room.
        LobbyState.List or LobbyState.CustomRoom { Mode: MatchModeType.CreateRoom } when !lobby.Navigator.HasArrived =>
            MenuPage.RoomList,
        _ when !lobby.Navigator.HasArrived => MenuPage.Home,
        LobbyState.Team => MenuPage.TeamRoom,
        LobbyState.CustomRoom => MenuPage.Room,
        LobbyState.List => MenuPage.RoomList,
        _ => MenuPage.Home
    };

    /// <summary>Whether the player is entering a room. In that case, all input is blocked.</summary>
    public bool IsConnecting =>
        lobby is { State: LobbyState.Team or LobbyState.CustomRoom or LobbyState.List, Navigator.HasArrived: false };

    /// <summary>Whether the player is returning to a match.</summary>
    public bool IsRejoining => lobby.State is LobbyState.Match && IsReturning && Records == null;

    /// <summary>Whether the client has been offline for some time.</summary>
    public bool IsOffline => lobby.Navigator.IsOffline;

    /// <summary>Connects the menu to the lobby. Called when the main menu has been created.</summary>
    public void Open()
    {
        lobby.Open(App);
        lobby.Changed += NotifyChanged;
        lobby.ModeAccess.Suspended += ShowSuspension;
        lobby.Rooms.IncompleteStartRequested += ConfirmIncompleteStart;
        restoreTask = Cloud.RunAndLogErrors(Restore);
        lobby.ShowPendingToasts(MessagesUI);
    }

    /// <summary>
    /// Restores the player's last state and their suspension. No mode starts before this has finished.
    /// </summary>
    async Task Restore()
    {
        if (!await LoginManager.WaitForPlayer(this)) return;
        lobby.RestoreState();
        if (HasMissedMatch) lobby.ModeAccess.ShowIfSuspended();
        HasMissedMatch = false;
        if (Player.SuspensionTime <= 0) await Store.GetSuspensionForm();
    }

    /// <summary>Disconnects the menu from the lobby, which continues without it.</summary>
    void Close()
    {
        lobby.Changed -= NotifyChanged;
        lobby.ModeAccess.Suspended -= ShowSuspension;
        lobby.Rooms.IncompleteStartRequested -= ConfirmIncompleteStart;
    }

    void ShowSuspension(float seconds) => Suspended?.Invoke(seconds);
    void ConfirmIncompleteStart(Action startMatch) => IncompleteStartRequested?.Invoke(startMatch);

    /// <summary>Makes all screens of the lobby refresh.</summary>
    internal void NotifyChanged() => Changed?.Invoke();

    /// <summary>
    /// Hides the menu below a match. Until the match ends, the menu opens no panels and takes no input. Code that must
    /// run during the match uses <see cref="App.Scheduler"/>.
    /// </summary>
    internal void HideBehindMatch()
    {
        Panel.CloseAll(Scene);  // otherwise, text fields would take keys during the match
        Scene.Root.Visible = false;
        MessagesUI = null;                                      // messages wait until a menu opens
        NotifyChanged();
    }

    // ---- starting a mode

    /// <summary>Raised when a suspended player tries to play, with the remaining seconds.</summary>
    public event Action<float>? Suspended;

    public void PlayGame(int mode) => StartMode((MatchModeType)mode);

    /// <summary>Starts the mode for ranked matches.</summary>
    public void PlayQualifying() => PlayGame((int)MatchModeType.Qualifying);
    public void LadderMatching() => StartMode(MatchModeType.LadderMatching);
    [PartnerApi] public void AIMatchPlay() => StartMode(MatchModeType.AIMatching);

    /// <summary>Starts the tutorial match.</summary>
    public void NoviceGuidance() => StartMode(MatchModeType.NoviceGuidance);

    /// <summary>
    /// Starts a mode when the server has confirmed that the player can search. Practice needs no confirmation. The mode
    /// doesn't start if the player opens another page before that.
    /// </summary>
    void StartMode(MatchModeType mode) => _ = PressHandler.Run(App, async () =>
    {
        startRequestCount++;
        int number = startRequestCount;
        var page = Panel.FindFrontPage(Scene);
        bool canStart = await CanStart();
        if (canStart && IsWanted()) Begin(mode);
        // No room opens, so there is nothing to which the friend could be invited.
        else if (number == startRequestCount && IsAtHome) Team.PendingInvitee = null;

        async Task<bool> CanStart()
        {
            if (!ModeAccess.IsLocalOnly(mode))
            {
                bool isKnown = await LoadingOverlay.ShowWithoutBlocking(Node, WaitUntilLoaded());
                if (!isKnown || !IsWanted()) return false;
                bool canSearch = await lobby.MatchEntry.CanSearch(Node, IsWanted);
                if (!canSearch) return false;
            }
            if (!IsWanted() || !lobby.ModeAccess.CheckAccess(mode)) return false;
            return await ConfirmWait(mode, IsWanted);
        }

        bool IsWanted() =>
            number == startRequestCount && !IsDestroyed && lobby.App != null && IsAtHome
                && Panel.FindFrontPage(Scene) == page;
    });

    void Begin(MatchModeType mode)
    {
        if (mode == MatchModeType.NoviceGuidance) Match.LocalMatch.StartTutorial(App);
        else if (ModeAccess.IsLocalOnly(mode)) lobby.StartPractice(mode);
        else lobby.GoTo(ModeAccess.GetInitialPlace(mode));
    }

    /// <summary>
    /// Warns the player before a ladder search if too few players are online. The ladder has no bots.
    /// </summary>
    /// <returns>false if no other player can join, or if this player doesn't want to wait</returns>
    async Task<bool> ConfirmWait(MatchModeType mode, Func<bool> isWanted)
    {
        if (mode != MatchModeType.LadderMatching) return true;
        if (Cloud.HasOwnServer)
        {
            lobby.ShowToast("天梯赛要凑齐{ladderPlayers}位玩家，而你现在是一个人玩，没有人能加入");
            return false;
        }
        var request = Cloud.TryRequest(static () => Cloud.Connection.Request(new CountPlayers()));
        int onlineCount = await LoadingOverlay.ShowWithoutBlocking(Node, request);
        if (!isWanted()) return false;
        if (onlineCount > 0 && onlineCount < MatchMode.Of(mode).Seats && popUp != null)
            return await popUp.Confirm("提示",
                new("天梯赛要凑齐{ladderPlayers}位玩家。现在在线能同场的只有{0}位，包括你。要等更多玩家上线吗", onlineCount), "继续等待", "取消");
        ExplainLongSearch();
        return true;
    }

    /// <summary>
    /// Before a player's first ladder search on this device, tells them that it takes longer than in other modes.
    /// </summary>
    void ExplainLongSearch()
    {
        const string explainedKey = "excellentPerformance";
        if (App.Preferences.Has(explainedKey)) return;
        App.Preferences.SetInt(explainedKey, 1);
        popUp?.ShowPopUp("提示", "鉴于您在对局中表现优异，接下来的对局将不再填充机器人，匹配等待时长约1-2分钟。如果挑战难度过大，可在人机匹配中先练习", "确定", "");
    }

    async Task<bool> WaitUntilLoaded()
    {
        await restoreTask;
        return await LoginManager.PlayerLoaded;
    }

    /// <summary>
    /// Enters the room to which a friend has invited the player, unless they want to stay in a match on another device,
    /// or have entered another room before the server responds.
    /// </summary>
    public Task JoinFriend(string room, MatchModeType mode) => PressHandler.Run(App, async () =>
    {
        Team.PendingInvitee = null;
        startRequestCount++;
        int number = startRequestCount;
        string place = lobby.Facts.Place.Key;
        bool canSearch = await lobby.MatchEntry.CanSearch(Node, IsWanted);
        if (canSearch) lobby.GoTo(new LobbyState.Team(mode, room, IsGuest: true));

        bool IsWanted() =>
            number == startRequestCount && !IsDestroyed && (IsAtHome || lobby.Facts.Place.Key == place);
    });

    /// <summary>
    /// Returns whether the friend is available, and the player has or can open a room with a free seat.
    /// </summary>
    public bool CanInvite(FriendRecord friend) =>
        FriendStatus.CanBeInvited(friend) && (IsAtHome || Team.HasFreeSeat && Room!.FindPlayer(friend.User.Id) == null);

    /// <summary>Invites a friend, and opens a team room if the player is in none.</summary>
    public void InviteFriend(FriendRecord friend)
    {
        Team.PendingInvitee = friend;
        if (IsAtHome) PlayGame((int)MatchModeType.Matching);
    }

    /// <summary>Leaves the current page, room or search.</summary>
    public void Leave() => lobby.GoBack();

    // ---- rooms that players open themselves

    /// <summary>Whether the player sees the list of rooms and isn't entering one.</summary>
    public bool IsInLobby => lobby is { State: LobbyState.List, Navigator.HasArrived: true };

    public IReadOnlyCollection<RoomEntry> OpenRooms => lobby.Rooms.SortedRooms;

    public void JoinRoom(string name) => Enter(new(MatchModeType.CreateRoom, name));

    /// <param name="noRoomMessage">the message if no room has this key</param>
    /// <param name="listedRoom">the room that was chosen in the list; null for any room with this key</param>
    public void JoinByKey(string key, string noRoomMessage, string? listedRoom = null) =>
        Enter(new(MatchModeType.CreateRoom, RoomProperties.GetNameForCode(key), IfNone: noRoomMessage,
            Listed: listedRoom));

    /// <param name="roomKey">six digits, or "0" for a public room</param>
    public void CreateRoom(string roomKey) =>
        Enter(new(MatchModeType.CreateRoom,
            RoomListEntry.IsKey(roomKey) ? RoomProperties.GetNameForCode(roomKey) : Guid.NewGuid().ToString(),
            roomKey));

    /// <summary>Enters any open room.</summary>
    public void OnQuicklyJoinRoomClick() => Enter(new(MatchModeType.CreateRoom));
    public void OnCreateRoomClick() => CreateRoom("0");

    void Enter(LobbyState.CustomRoom room) => lobby.GoTo(room);

    /// <summary>Returns the key of a private room; empty for a public one.</summary>
    public string GetRoomKey() =>
        Room is { } room && RoomProperties.IsLocked(room.Properties)
            ? room.Properties.Get(RoomProperties.AccessCode) : "";

    public int CountTeam(int team) => CustomRooms.CountPlayers(Room, team);
    public void SwitchTeam() => lobby.Rooms.SwitchTeam();

    /// <summary>Moves the player to the spectators.</summary>
    public void SwitchObserver() => lobby.Rooms.BecomeSpectator();

    /// <summary>Turns bots for free seats on or off.</summary>
    public void ChangeFillAiState() => lobby.Rooms.Toggle(RoomProperties.HasBots, RoomProperties.AreClones);

    /// <summary>Turns clones on or off: with clones, all players of a team have the same hero.</summary>
    public void ChangeCloneState() => lobby.Rooms.Toggle(RoomProperties.AreClones, RoomProperties.HasBots);

    /// <summary>
    /// Raised when the host wants to start a match in a room that isn't full. The parameter starts the match.
    /// </summary>
    public event Action<Action>? IncompleteStartRequested;

    /// <inheritdoc cref="CustomRooms.CanStart"/>
    public bool CanStartGame => lobby.Rooms.CanStart;

    public void StartGame() => lobby.Rooms.Start();

    // ---- chat

    /// <summary>The chat of the room, the newest line last.</summary>
    public IReadOnlyList<string> RoomTalk => lobby.Chat.Lines;
    public void SendChat(string text) => lobby.Chat.SendChat(text);

    /// <summary>
    /// Selects a hero during the hero selection. If the second parameter is true, the player can't change the hero any
    /// more. Null outside the hero selection.
    /// </summary>
    [PartnerApi] public Action<int, bool>? ChoseHeroEvent { get; set; }

    // ---- leaving a match

    static readonly PerPlayer<bool> hasMissedMatch = new();

    /// <summary>Whether the player hasn't confirmed the last match. The next menu shows their suspension.</summary>
    public static bool HasMissedMatch { get => hasMissedMatch.Value; set => hasMissedMatch.Value = value; }
}
