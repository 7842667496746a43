using Velmora.Screen.Text;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Lobby;

/// <summary>
/// The lobby of the signed-in player: their state, room and match. It exists until they sign out, in all scenes.
/// Screens read it through <see cref="MenuManager"/>.
/// </summary>
public sealed class GameLobby : IRoomListener
{
    /// <summary>Seconds between two times when the state is saved, even if it hasn't changed.</summary>
    const float SaveInterval = 10;

    static readonly PerPlayer<GameLobby> instance = new(static () => new());

    public static GameLobby Instance => instance.Value;

    readonly Action step;
    bool hasRoomChanged, hasRestoredState, wasResultShown;
    float secondsToSave;

    GameLobby()
    {
        Navigator = new(() => State, this, client => State.FindRoom(this, client), LeaveWithError);
        (Team, Rooms) = (new(this), new(this));
        Chat = new(this);
        MatchEntry = new(this);
        ModeAccess = new(this);
        Presence = new(this);
        step = () => Step(App!.FrameTime);
        Outbox.Instance.Completed += ShowFailure;
        Outbox.Instance.Delayed += ShowDelay;
    }

    void ShowFailure(QueuedChange change, Response response) =>
        ShowToastAnywhere(Outbox.GetErrorMessage(change, response));
    void ShowDelay() => ShowToastAnywhere(ErrorTexts.TooManyRequests);

    void ShowToastAnywhere(string term)
    {
        if (App != null) MessagesUI.ShowToast(App, term);
        else ShowToast(term);
    }

    static UserManager Player => UserManager.Instance;
    static string OwnId => Player.ObjectId;

    public LobbyState State { get; private set; } = new LobbyState.Home();

    public App? App { get; private set; }
    public RoomNavigator Navigator { get; }
    public TeamRoom Team { get; }
    public CustomRooms Rooms { get; }
    public RoomMessages Chat { get; }
    public MatchEntry MatchEntry { get; }
    public ModeAccess ModeAccess { get; }
    public PresenceReporter Presence { get; }

    /// <summary>The mode of the current state. If it has none, the mode of the last state with a mode.</summary>
    public MatchModeType Mode { get; private set; }

    /// <summary>0 or 1 for a team, 2 for spectators.</summary>
    public int Side => State switch
    {
        LobbyState.Match match => match.Side,
        LobbyState.CustomRoom when Navigator.Room != null =>
            UIMain.Client!.LocalPlayer.Properties.Get(PlayerProperties.Side, MenuManager.ObserverTeamId),
        _ => 0
    };

    /// <summary>The running search; null if there is none.</summary>
    public SearchProgress? Search { get; internal set; }

    /// <summary>The number of players in rooms.</summary>
    public int OnlinePlayerCount { get; private set; }

    /// <summary>Raised when screens must refresh.</summary>
    public event Action? Changed;

    /// <summary>Messages that wait until a menu can show them.</summary>
    readonly Queue<string> pendingToasts = [];

    /// <summary>
    /// Starts the lobby in this app. If the player still belongs to a match that isn't shown, they return to it.
    /// </summary>
    public void Open(App app)
    {
        if (App != app) App?.Scheduler.Cancel(this);
        App = app;
        if (!app.Scheduler.IsScheduled(this, step)) app.Scheduler.Every(this, 0, step);
        Cloud.Connectivity.Watch(app);
        if (State is not LobbyState.Match || RunningMatches.Current != null || MatchEntry.IsEntering) return;
        MatchEntry.ReturnToMatch();
        hasRoomChanged = true;
    }

    /// <summary>
    /// Returns the player to the room or match in which they were when the client exited. Call this after the account
    /// has been loaded.
    /// </summary>
    public void RestoreState()
    {
        if (State is LobbyState.Match { Where: "" }) return;
        hasRestoredState = true;
        if (State is not LobbyState.Home || Navigator.Membership != null
            || RoomNavigator.ReadSavedState(App!.Preferences) is not var (state, membership)) return;
        Navigator.Membership = membership;
        if (state is LobbyState.Match) MatchEntry.ReturnToMatch();
        Enter(state);
    }

    /// <summary>
    /// Sends changes that were pending when the client exited. If that fails, the lobby shows a message.
    /// </summary>
    public Task SendPendingChanges() => Outbox.Instance.Deliver();

    /// <summary>
    /// Ends the lobby when the player signs out. The player leaves their room, so that friends don't wait for them.
    /// After the next sign-in, they can return to a running match.
    /// </summary>
    /// <returns>a task that completes when the server has been notified</returns>
    public Task Close()
    {
        bool isInMatch = State is LobbyState.Match;
        if (!isInMatch) UIMain.Client?.LeaveRoom();
        var closeTask = UIMain.Client?.Close() ?? Task.CompletedTask;
        UIMain.Client = null;
        App?.Scheduler.Cancel(this);
        Outbox.Instance.Completed -= ShowFailure;
        Outbox.Instance.Delayed -= ShowDelay;
        State = new LobbyState.Home();
        Search = null;
        Navigator.Membership = null;
        if (!isInMatch) SaveState();
        hasRestoredState = false;
        return closeTask;
    }

    void Step(float time)
    {
        bool wasOffline = Navigator.IsOffline;
        Navigator.Step(time);
        Team.Step();
        if (hasRoomChanged && Navigator.Room is { } room) ApplyRoom(room);
        Search?.AddWaitingTime(time);
        if (wasOffline != Navigator.IsOffline) NotifyChanged();
        if (ShowsResult && State is LobbyState.Match { Opened: not null }) ContinueWithoutRoom();
        DataRefresher.Instance.Step(time);
        Presence.Update();
        secondsToSave -= time;
        if (secondsToSave < 0 || wasResultShown != ShowsResult) SaveState();
    }

    /// <summary>
    /// Applies the room's current state, which includes everything that has happened while the client was offline.
    /// </summary>
    void ApplyRoom(Online.Room room)
    {
        hasRoomChanged = false;
        Chat.Read(room);
        State.OnRoomChanged(this, room);
        NotifyChanged();
    }

    public void Handle(LobbyEvent lobbyEvent)
    {
        var nextState = State.GetNext(lobbyEvent, OwnId);
        if (ReferenceEquals(nextState, State)) return;
        if (lobbyEvent is MatchStarted) MatchEntry.IsReturning = false;
        if (nextState is not (LobbyState.Search or LobbyState.Match)) Navigator.Leave(GetActivityNumber(State));
        if (lobbyEvent is Rejected { Message: var message }) ShowToast(message);
        else if (nextState is LobbyState.Home { Why: var reason }) ShowToast(reason);
        Enter(nextState);
    }

    /// <summary>Returns the number of the player's search or match; 0 for none.</summary>
    static long GetActivityNumber(LobbyState state) => state switch
    {
        LobbyState.Search search => search.Activity.Number,
        LobbyState.Match { Opened: not null } => 1,
        LobbyState.Match match => match.Activity?.Number ?? 0,
        _ => 0
    };

    /// <summary>
    /// Handles that the player can't enter a room or a match: shows the reason and leaves the lobby state that belongs
    /// to it. If the client is outdated, also shows where to get the new version.
    /// </summary>
    public void LeaveWithError(string reason)
    {
        if (ContinueWithoutRoom()) return;
        Handle(new Rejected(reason));
        if (reason == ErrorTexts.Outdated && App?.Scenes.Find<MainMenu>() is { } home)
            _ = Cloud.RunAndLogErrors(() => VersionCheck.ShowUpdateRequired(home));
    }

    void Enter(LobbyState nextState)
    {
        var previous = State;
        State = nextState;
        Mode = nextState.GetNextMode(Mode);
        hasRoomChanged = true;
        Log.Message($"Lobby: {previous.GetType().Name} -> {nextState}");
        previous.End(this, nextState);
        nextState.Begin(this, previous);
        SaveState();
        NotifyChanged();
    }

    /// <summary>
    /// Continues a match whose room has closed. A custom room closes when its match is decided, so that its key can be
    /// used again.
    /// </summary>
    /// <returns>false if the player isn't in such a match</returns>
    public bool ContinueWithoutRoom()
    {
        if (Velmora.Client.Match.ServerMatch.IdOf(RunningMatches.Current) == ""
            || State is not LobbyState.Match { Room: not "" } match) return false;
        if (match.Where != "") Enter(match with { Where = "" });
        return true;
    }

    /// <summary>
    /// Whether the match has finished and its result is shown. Players don't return to such a match after a restart.
    /// </summary>
    bool ShowsResult =>
        State is LobbyState.Match && RunningMatches.Current?.Verified.Global.Status == GamePlayStatus.Finished;

    /// <summary>
    /// Saves the state on the device. Does nothing until <see cref="RestoreState"/> has read the last saved state,
    /// because it may contain a running match.
    /// </summary>
    void SaveState()
    {
        (secondsToSave, wasResultShown) = (SaveInterval, ShowsResult);
        if (hasRestoredState) Navigator.Save(App!.Preferences, wasResultShown ? new LobbyState.Home() : State);
    }

    /// <summary>Makes all screens of the lobby refresh.</summary>
    public void NotifyChanged() => Changed?.Invoke();

    /// <summary>Shows a message. Without a menu, the message appears when the next menu opens.</summary>
    public void ShowToast(string term)
    {
        if (term != "") ShowRawToast(MenuManager.Localization(term));
    }

    public void ShowRawToast(string text)
    {
        pendingToasts.Enqueue(text);
        ShowPendingToasts(MenuManager.Instance?.MessagesUI);
    }

    /// <summary>Returns whether the client is online. If it isn't, shows a message.</summary>
    public bool RequireConnection()
    {
        if (Navigator.IsOffline) ShowNoConnection();
        return !Navigator.IsOffline;
    }

    /// <summary>
    /// Returns the player's room. If the client has no connection to it, shows a message and returns null.
    /// </summary>
    public Online.Room? RequireRoom()
    {
        var room = Navigator.IsOffline ? null : Navigator.Room;
        if (room == null) ShowNoConnection();
        return room;
    }

    void ShowNoConnection()
    {
        if (App != null) MessagesUI.ShowToast(App, ErrorTexts.NoConnection);
    }

    /// <param name="term">with the placeholder {0} for the name</param>
    public void ShowToastWithName(string term, string name) =>
        ShowRawToast(string.Format(MenuManager.Localization(term), $"[{RichText.Escape(name)}]"));

    public void ShowPendingToasts(MessagesUI? messages)
    {
        while (messages != null && pendingToasts.TryDequeue(out var text))
            messages.AddMessageRaw(text, "", MessageLevel.None);
    }

    /// <summary>Makes the player a spectator, because the match has no free seat.</summary>
    public void BecomeSpectator()
    {
        if (State is LobbyState.Match { Side: not MenuManager.ObserverTeamId } match)
            Enter(match with { Side = MenuManager.ObserverTeamId });
    }

    /// <summary>Returns a spectator to the room. The match continues.</summary>
    public void StopWatching()
    {
        if (State is LobbyState.Match { Opened: { } room, Where: not "" })
            Handle(new MatchLeft(room));
    }

    /// <summary>Leaves the match.</summary>
    /// <param name="plan">how to return to friends; null for the home screen</param>
    public void Leave(ReturnPlan? plan)
    {
        if (State is not LobbyState.Match) return;
        foreach (string userId in plan?.UnreadyPlayers ?? []) ShowToastWithName("{0}没来参加对局", Team.NameOf(userId));
        if (plan == null) Handle(new MatchLeft(new LobbyState.Home()));
        else if (!Sim.MatchMode.Of(plan.Mode).HasTeamRoom) Handle(new MatchLeft(ModeAccess.GetInitialState(plan.Mode)));
        else if (plan.TeamRoom == "") Handle(new MatchLeft(new LobbyState.Home("返回房间失败")));
        else
        {
            Team.RemoveLater(plan.UnreadyPlayers);
            Handle(new MatchLeft(new LobbyState.Team(plan.Mode, plan.TeamRoom, SearchesAgain: plan.SearchesAgain)));
        }
    }

    /// <summary>
    /// Returns the player to the home screen from any state. This also works while the client is offline.
    /// </summary>
    public void GoHome()
    {
        if (State is LobbyState.Match) Leave(null);
        while (State is not (LobbyState.Home or LobbyState.Match)) Handle(new WentBack());
    }

    string RequestedRoom => Navigator.Membership?.Room ?? State.RoomByName();

    // ---- notifications from the server

    void IRoomListener.OnConnectedToMaster() => Navigator.OnConnected();

    void IRoomListener.OnJoinedRoom()
    {
        Navigator.OnEntered(UIMain.Client!.CurrentRoom!.Name);
        hasRoomChanged = true;
        SaveState();
        if (Navigator.Room is not { } room) return;
        State.OnJoined(this, room);
        Chat.ResendMessages(room);
    }

    void IRoomListener.OnLeftRoom() => Navigator.OnLeft();
    void IRoomListener.OnKeptInRoom(string match)
    {
        var room = UIMain.Client!.CurrentRoom!;
        if (RoomActivity.Of(room, room.Properties.Get(RoomProperties.Mode)) is { } activity)
            Handle(new MatchStarted(LobbyState.Match.Of(activity with { Match = match })));
    }

    void IRoomListener.OnDisconnected(DisconnectCause cause) => Navigator.OnDisconnected(cause);

    /// <summary>
    /// Returns whether the server refuses players normally with this code, for example because a room has closed. All
    /// other codes are reported to analytics.
    /// </summary>
    static bool IsExpected(JoinFailure code) =>
        code is JoinFailure.GameDoesNotExist or JoinFailure.GameClosed or JoinFailure.InvalidOperation
        or JoinFailure.JoinFailedFoundActiveJoiner or JoinFailure.JoinFailedFoundInactiveJoiner
        or JoinFailure.JoinFailedWithRejoinerNotFound
        or JoinFailure.AlreadyJoined;

    void IRoomListener.OnJoinRoomFailed(JoinFailure code, string message)
    {
        if (!IsExpected(code))
            Analytics.Track("#OnJoinRoomFailed",
                new() { ["#lastRoomName"] = RequestedRoom, ["#errorCode"] = Numbers.Format((int)code),
                    ["#message"] = message });
        Navigator.OnRefused(code, RequestedRoom);
    }
    void IRoomListener.OnJoinRandomFailed(int code, string message) => Navigator.OnRefused((JoinFailure)code, "");
    void IRoomListener.OnCreateRoomFailed(int code, string message) =>
        Navigator.OnRefused((JoinFailure)code, RequestedRoom);

    void IRoomListener.OnLobbyStatisticsUpdate(IReadOnlyList<LobbyStatistics> lobbies) =>
        OnlinePlayerCount = lobbies.Sum(static lobby => lobby.PlayerCount);
    void IRoomListener.OnJoinedLobby() => Rooms.ClearList();
    void IRoomListener.OnLeftLobby() => Rooms.ClearList();
    void IRoomListener.OnRoomListUpdate(IReadOnlyList<RoomEntry> rooms) => Rooms.SetListedRooms(rooms);

    void IRoomListener.OnPlayerEnteredRoom(RoomPlayer player) => hasRoomChanged = true;
    void IRoomListener.OnMasterClientSwitched(RoomPlayer master) => hasRoomChanged = true;
    void IRoomListener.OnRoomPropertiesUpdate(Properties changed) => hasRoomChanged = true;

    void IRoomListener.OnPlayerLeftRoom(RoomPlayer player) => hasRoomChanged = true;
    void IRoomListener.OnPlayerPropertiesUpdate(RoomPlayer player, Properties changed) => hasRoomChanged = true;
    void IRoomListener.OnMessagesChanged() => hasRoomChanged = true;
}
