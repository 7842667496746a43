using Velmora.Client.Lobby;
using Velmora.Sim;

namespace Velmora.Client;

/// <summary>The channel of a build. Builds of different channels share no rooms.</summary>
public enum Channel { Online, Debug, QQGroup }

/// <summary>The page of the lobby that is shown.</summary>
public enum MenuPage { Home, TeamRoom, RoomList, Room }

/// <summary>The lobby as screens see it. The <see cref="GameLobby"/> behind it outlives the menu.</summary>
public partial class MenuManager
{
    /// <summary>Players of different versions never share a match.</summary>
    public static string matchVersion { get; } = typeof(MenuManager).Assembly.GetName().Version!.ToString(3);

    /// <summary>The team number of a spectator.</summary>
    public const int ObserverTeamId = PlayerProperties.SpectatorSide;

    readonly GameLobby lobby = GameLobby.Instance;
    Task goesOn = Task.CompletedTask;
    int wanted;

    static UserManager Player => UserManager.Instance;
    static TapDataStorage Store => TapDataStorage.Instance;

    /// <summary>Null outside a room, and without a connection.</summary>
    public static Online.Room? Room => UIMain.Client is { InRoom: true } client ? client.CurrentRoom : null;

    public static bool IsMaster => UIMain.Client is { InRoom: true, LocalPlayer.IsMasterClient: true };

    public MatchModeType modeType => lobby.Mode;
    public int TeamSize => MatchMode.Of(modeType).TeamSize;
    public int TeamID => lobby.Side;
    public int lobbyPlayerCount => lobby.OnlinePlayerCount;

    public bool isMatching => lobby.State is LobbyState.Search;
    [PartnerApi] public bool isLadderMatching => lobby.State is LobbyState.Search { Mode: MatchModeType.LadderMatching };
    public bool gameHasStarted => lobby.State is LobbyState.Match;

    /// <summary>The player is in no room, search or match.</summary>
    public bool IsAtHome => lobby.State is LobbyState.Home;

    public TeamRoom Team => lobby.Team;
    public MatchingPopUp PopUp { get; } = new(GameLobby.Instance);
    public PlayerRecords? Records => lobby.MatchEntry.Records;

    /// <summary>The player was in this match before. At first it hurries through what they have seen.</summary>
    public bool IsReturning => lobby.MatchEntry.IsReturning;

    /// <summary>Raised when something changes that screens show.</summary>
    public event Action? Changed;

    /// <summary>The page of the player's place. It stays while the connection is broken.</summary>
    public MenuPage Page => lobby.State switch
    {
        LobbyState.Search { Party: not null } => MenuPage.TeamRoom,
        // the way there and back leads over the list
        LobbyState.List or LobbyState.CustomRoom { Mode: MatchModeType.CreateRoom } when !lobby.Navigator.HasArrived => MenuPage.RoomList,
        _ when !lobby.Navigator.HasArrived => MenuPage.Home,
        LobbyState.Team => MenuPage.TeamRoom,
        LobbyState.CustomRoom => MenuPage.Room,
        LobbyState.List => MenuPage.RoomList,
        _ => MenuPage.Home
    };

    /// <summary>The player is on the way to a room, and nothing else can be pressed.</summary>
    public bool IsConnecting => lobby is { State: LobbyState.Team or LobbyState.CustomRoom or LobbyState.List, Navigator.HasArrived: false };

    /// <summary>The player is on the way back into a match.</summary>
    public bool IsRejoining => lobby.State is LobbyState.Match && IsReturning && Records == null;

    /// <summary>The connection has been broken for some time.</summary>
    public bool IsOffline => lobby.Navigator.IsOffline;

    /// <summary>Called when the main menu is there.</summary>
    public void Open()
    {
        lobby.Open(App);
        lobby.Changed += NotifyChanged;
        lobby.ModeAccess.Suspended += ShowSuspension;
        lobby.Rooms.IncompleteStartRequested += AskToBegin;
        goesOn = Cloud.RunAndLogErrors(GoOn);
        lobby.ShowPendingToasts(MessagesUI);
    }

    /// <summary>Reads where the player was, and whether they have to wait for their next match. Nothing begins before that is known.</summary>
    async Task GoOn()
    {
        if (!await LoginManager.WaitForPlayer(this)) return;
        lobby.Recall();
        if (HasMissedMatch) lobby.ModeAccess.IsSuspended();
        HasMissedMatch = false;
        if (Player.SuspensionTime <= 0) await Store.GetSuspensionForm();
    }

    /// <summary>Called when the menu ends. The lobby lives on.</summary>
    void Close()
    {
        lobby.Changed -= NotifyChanged;
        lobby.ModeAccess.Suspended -= ShowSuspension;
        lobby.Rooms.IncompleteStartRequested -= AskToBegin;
    }

    void ShowSuspension(float seconds) => Suspended?.Invoke(seconds);
    void AskToBegin(Action begin) => IncompleteStartRequested?.Invoke(begin);

    /// <summary>Tells the screens to refresh.</summary>
    internal void NotifyChanged() => Changed?.Invoke();

    /// <summary>
    /// Hides the menu under a match. Nothing below opens, starts, or takes keys and touches. What must go on there is called by <see cref="App.Scheduler"/>.
    /// </summary>
    internal void HideBehindMatch()
    {
        Panel.CloseAll(Scene);                                  // no field takes the keys of the match, and no dialog waits for its end
        Scene.Root.Visible = false;
        MessagesUI = null;                                      // messages wait for the next menu
        NotifyChanged();
    }

    // ---- ways in

    /// <summary>Raised when the player is suspended, with the seconds that are left.</summary>
    public event Action<float>? Suspended;

    public void PlayGame(int mode) => Go((MatchModeType)mode);

    public void PlayQualifying() => PlayGame((int)MatchModeType.Qualifying);
    public void LadderMatching() => Go(MatchModeType.LadderMatching);
    [PartnerApi] public void AIMatchPlay() => Go(MatchModeType.AIMatching);
    public void NoviceGuidance() => Go(MatchModeType.NoviceGuidance);

    /// <summary>
    /// Begins a mode. The server answers first whether the player may search; a practice match needs no answer. The press counts only while the page
    /// is in front on which it was made. In a gallery nothing begins.
    /// </summary>
    void Go(MatchModeType mode) => _ = PressHandler.Run(App, async () =>
    {
        int mine = ++wanted;
        var page = Panel.PageOf(Scene);
        bool isKnown = ModeAccess.IsLocalOnly(mode) || await LoadingOverlay.ForNonBlocking(Node, IsKnown()) && IsWanted()
            && await lobby.MatchEntry.CanSearch(Node);
        if (isKnown && IsWanted() && lobby.ModeAccess.CheckAccess(mode) && await MayWait(mode) && IsWanted()) Begin(mode);
        else if (mine == wanted && IsAtHome) Team.PendingInvitee = null;

        bool IsWanted() => mine == wanted && !IsDestroyed && lobby.App != null && IsAtHome && Panel.PageOf(Scene) == page;
    });

    void Begin(MatchModeType mode)
    {
        if (mode == MatchModeType.NoviceGuidance) Match.LocalMatch.StartTutorial(App);
        else lobby.Handle(new PlaceChosen(ModeAccess.GetInitialState(mode)));
    }

    /// <summary>The ladder has no bots, so a search may find nobody. The player reads that before it begins.</summary>
    /// <returns>false: nobody can ever come, or the player doesn't want to wait</returns>
    async Task<bool> MayWait(MatchModeType mode)
    {
        if (mode != MatchModeType.LadderMatching) return true;
        if (Cloud.HasOwnServer)
        {
            lobby.ShowToast("天梯赛要凑齐六位玩家，而你现在是一个人玩，没有人能加入");
            return false;
        }
        int online = await LoadingOverlay.ForNonBlocking(Node, Cloud.OrDefault(static () => Cloud.Connection.Request(new CountPlayers())));
        if (online > 0 && online < MatchMode.Of(mode).Seats && popUp != null)
            return await popUp.Ask("提示", new("天梯赛要凑齐六位玩家。现在在线能同场的只有{0}位，包括你。要等更多玩家上线吗", online), "继续等待", "取消");
        ExcellentPerformance();
        return true;
    }

    /// <summary>Tells the player before the first ladder search on a device that it takes longer than others.</summary>
    void ExcellentPerformance()
    {
        const string told = "excellentPerformance";
        if (App.Preferences.Has(told)) return;
        App.Preferences.SetInt(told, 1);
        popUp?.ShowPopUp("提示", "鉴于您在对局中表现优异，接下来的对局将不再填充机器人，匹配等待时长约1-2分钟。如果挑战难度过大，可在人机匹配中先练习", "确定", "");
    }

    async Task<bool> IsKnown()
    {
        await goesOn;
        return await LoginManager.PlayerLoaded;
    }

    /// <summary>Enters the room to which a friend has invited the player.</summary>
    public void Follow(string room, MatchModeType mode)
    {
        Team.Forget();                                          // the friends of the last room won't come here
        lobby.Handle(new PlaceChosen(new LobbyState.Team(mode, room, IsGuest: true)));
    }

    /// <summary>Returns whether a friend is free, and there is or will be a seat for them.</summary>
    public bool CanInvite(FriendRecord friend) => FriendStatus.CanBeInvited(friend) && (IsAtHome || Team.HasRoom && Room!.FindPlayer(friend.User.Id) == null);

    /// <summary>Invites a friend, and opens a team room if the player is in none.</summary>
    public void InviteFriend(FriendRecord friend)
    {
        Team.PendingInvitee = friend;
        if (IsAtHome) PlayGame((int)MatchModeType.Matching);
    }

    /// <summary>Goes one step back.</summary>
    public void Leave() => lobby.Handle(new WentBack());

    // ---- rooms that players open themselves

    /// <summary>The player can choose or open a room. Not while they enter one.</summary>
    public bool IsInLobby => lobby is { State: LobbyState.List, Navigator.HasArrived: true };

    public IReadOnlyCollection<RoomEntry> OpenRooms => lobby.Rooms.Open;

    public void JoinRoom(string name) => Enter(new(MatchModeType.CreateRoom, name));

    /// <param name="wrong">what the player reads if no room has this key</param>
    /// <param name="listed">the room that was chosen in the list; null: any with this key</param>
    public void JoinByKey(string key, string wrong, string? listed = null) =>
        Enter(new(MatchModeType.CreateRoom, RoomProperties.NameForKey(key), IfNone: wrong, Listed: listed));

    /// <param name="roomKey">six digits; "0": anybody may enter</param>
    public void CreateRoom(string roomKey) =>
        Enter(new(MatchModeType.CreateRoom, RoomListEntry.IsKey(roomKey) ? RoomProperties.NameForKey(roomKey) : Guid.NewGuid().ToString(), roomKey));

    /// <summary>Enters any open room.</summary>
    public void OnQuicklyJoinRoomClick() => Enter(new(MatchModeType.CreateRoom, Number: DateTimeUtil.GetTimestamp()));
    public void OnCreateRoomClick() => CreateRoom("0");

    void Enter(LobbyState.CustomRoom room) => lobby.Handle(new PlaceChosen(room));

    /// <summary>Returns the key of a private room; empty: anybody may enter.</summary>
    public string GetRoomKey() => Room is { } room && RoomProperties.IsLocked(room.Properties) ? room.Properties.Get(RoomProperties.AccessCode) : "";

    public int CountTeam(int team) => CustomRooms.Count(Room, team);
    public void SwitchTeam() => lobby.Rooms.SwitchTeam();
    public void SwitchObserver() => lobby.Rooms.BecomeSpectator();
    public void ChangeFillAiState() => lobby.Rooms.Flip(RoomProperties.HasBots, RoomProperties.AreClones);
    public void ChangeCloneState() => lobby.Rooms.Flip(RoomProperties.AreClones, RoomProperties.HasBots);

    /// <summary>Raised when a custom room isn't full, with the call that begins its match anyway.</summary>
    public event Action<Action>? IncompleteStartRequested;

    public void StartGame() => lobby.Rooms.Start();

    // ---- words

    /// <summary>What was said in the room, the newest last.</summary>
    public IReadOnlyList<string> RoomTalk => lobby.Chat.Lines;
    public void Say(string text) => lobby.Chat.Say(text);

    /// <summary>Chooses a hero on the selection screen, while it is there, and locks it.</summary>
    [PartnerApi] public Action<int, bool>? ChoseHeroEvent { get; set; }

    public Action<RoomPlayer, string>? CharacterSelectionChat { get => lobby.Chat.HeroSelectionMessageReceived; set =>
        lobby.Chat.HeroSelectionMessageReceived = value; }

    // ---- out of a match

    static readonly PerPlayer<bool> wasLate = new();

    /// <summary>The player wasn't ready for the last match. The next menu tells them what follows.</summary>
    public static bool HasMissedMatch { get => wasLate.Value; set => wasLate.Value = value; }

    /// <summary>Returns where the player goes if the current match is over now. Null: home.</summary>
    public ReturnPlan? GetReturnPlan(string[] late, bool searchesAgain) =>
        lobby.State is LobbyState.Match match && (match.Party != null || searchesAgain)
            ? new(match.Mode, match.Party?.Room ?? "", match.Party?.All ?? [], late, searchesAgain) : null;
}
