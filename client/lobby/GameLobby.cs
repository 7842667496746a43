using Velmora.Client.Match;
using Velmora.Screen.Text;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Lobby;

/// <summary>
/// The lobby of the signed-in player: where they want to be, their room and their match. It exists until they sign out,
/// in all scenes. Screens read it through <see cref="MenuManager"/>.
/// </summary>
public sealed class GameLobby : IRoomListener
{
    /// <summary>
    /// Seconds after which the facts are saved even if they haven't changed. The room's last report is also applied
    /// again, in case a request was lost.
    /// </summary>
    const float RepeatInterval = 10;

    static readonly PerPlayer<GameLobby> instance = new(static () => new());

    public static GameLobby Instance => instance.Value;

    readonly Action step;                   // the scheduler finds the call by this delegate
    LobbyFacts facts = new(new LobbyState.Home());
    bool hasRoomChanged, hasRestoredState;
    float secondsToRepeat;

    GameLobby()
    {
        Navigator = new(this);
        Team = new(this);
        Rooms = new(this);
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

    /// <summary>
    /// The facts from which <see cref="State"/> follows. If a new value changes the state, this setter runs everything
    /// that belongs to the change.
    /// </summary>
    public LobbyFacts Facts
    {
        get => facts;
        internal set
        {
            var lastState = State;
            string lastPlace = facts.Place.Key;
            facts = value;
            Save();
            if (lastPlace != facts.Place.Key)
            {
                Chat.Clear();
                if (facts.Place is LobbyState.Team) Team.Open();
            }
            var state = State;
            if (state.GetType() != lastState.GetType() || state.Key != lastState.Key) Begin(state, lastState);
        }
    }

    public LobbyState State => facts.GetState(OwnId);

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
    public int Side
    {
        get
        {
            if (State is LobbyState.Match && RunningMatches.Current is { LocalSlots.Count: 0 })
                return MenuManager.ObserverTeamId;
            return Facts.Place is LobbyState.CustomRoom && Navigator.Room != null
                ? UIMain.Client!.LocalPlayer.Properties.Get(PlayerProperties.Side, MenuManager.ObserverTeamId) : 0;
        }
    }

    /// <summary>
    /// Whether the player has been in the current match before. If so, the match fast-forwards to the present.
    /// </summary>
    public bool IsReturning =>
        State is LobbyState.Match { Activity: var match } && Facts.Seat?.LastEntered == match.Number;

    /// <summary>The running search; null if there is none.</summary>
    public SearchProgress? Search { get; private set; }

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
        // If another scene has replaced the match without leaving it, the next step opens it again.
        if (RunningMatches.Current == null && !MatchEntry.IsEntering) Facts = Facts.CloseMatch(OwnId);
    }

    /// <summary>
    /// Returns the player to the room or match in which they were when the client exited. Call this after the account
    /// has been loaded.
    /// </summary>
    public void RestoreState()
    {
        // During practice, the saved facts stay as they are. The next menu restores them.
        if (Facts.Match is { Match: "" }) return;
        hasRestoredState = true;
        if (State is LobbyState.Home && Facts.Seat == null
            && RoomNavigator.ReadSavedState(App!.Preferences) is { } savedFacts) Facts = savedFacts;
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
        facts = facts.CloseMatch(OwnId);
        bool isInMatch = State is LobbyState.Match;
        if (!isInMatch) Navigator.LeaveRoom();
        var closeTask = UIMain.Client?.Close() ?? Task.CompletedTask;
        UIMain.Client = null;
        App?.Scheduler.Cancel(this);
        Outbox.Instance.Completed -= ShowFailure;
        Outbox.Instance.Delayed -= ShowDelay;
        Search = null;
        facts = new(new LobbyState.Home());
        if (!isInMatch) Save();
        hasRestoredState = false;
        return closeTask;
    }

    /// <summary>
    /// Leaves the search and the room before the client exits, so that friends don't wait. The player can return to the
    /// room within a minute. A running match isn't left.
    /// </summary>
    /// <returns>a task that completes when the server has been notified</returns>
    public Task Exit()
    {
        facts = facts.CloseMatch(OwnId);
        if (State is LobbyState.Match) return Task.CompletedTask;
        facts = facts.LeaveActivity(OwnId);
        Save();
        Navigator.LeaveRoom();
        return UIMain.Client?.Close() ?? Task.CompletedTask;
    }

    void Step(float time)
    {
        bool wasOffline = Navigator.IsOffline;
        Navigator.Step(time);
        Team.Step();
        if (hasRoomChanged && Facts.Seat != null && UIMain.Client is { InRoom: true, CurrentRoom: { } room })
            ApplyRoom(room);
        // The server checks the player's seat in the match, so the client needn't be in the room.
        if (Facts.Match == null && State is LobbyState.Match match && UIMain.Client?.Guest != null
            && !Cloud.Connectivity.IsOffline)
            MatchEntry.Enter(match.Activity);
        Search?.AddWaitingTime(time);
        if (wasOffline != Navigator.IsOffline) NotifyChanged();
        // Until the match has opened, the current one is an earlier match or a replay.
        if (Facts.Match is { Players.Length: > 0 } && !MatchEntry.IsEntering
            && RunningMatches.Current?.Verified.Global.Status == GamePlayStatus.Finished)
            Facts = Facts.EndMatch();
        DataRefresher.Instance.Step(time);
        Presence.Update();
        secondsToRepeat -= time;
        if (secondsToRepeat >= 0) return;
        hasRoomChanged = true;
        Save();
    }

    /// <summary>
    /// Applies the room's current state, which includes everything that has happened while the client was offline.
    /// </summary>
    void ApplyRoom(Online.Room room)
    {
        hasRoomChanged = false;
        ReadRoom(room);
        if (Navigator.Room == null) return;                                  // the player is leaving the room
        if (Facts.GetFarewell(OwnId) is { } farewell) room.SetProperties(farewell);
        switch (State)
        {
            case LobbyState.Team team: Team.OnRoomChanged(room, team); break;
            case LobbyState.Search: Search!.OnRoomChanged(room); break;
            case LobbyState.CustomRoom: Rooms.OnRoomChanged(room); break;
        }
        NotifyChanged();
    }

    /// <summary>Reads the room's messages and what its players do.</summary>
    void ReadRoom(Online.Room room)
    {
        // The messages explain why a search has ended, so they come first.
        if (Navigator.Room != null) Chat.Read(room);
        if (Facts.Seat is not { } lastSeat) return;
        bool isTeamRoom = LobbyState.Team.IsKey(lastSeat.For);
        Facts = Facts.Report(isTeamRoom ? RoomActivity.OfTeamRoom(room.Name, room.Properties)
            : RoomActivity.OfCustomRoom(room.Name, room.Properties, OwnId), OwnId);
        // The results page hides the room, so a message says that friends have returned to it. In the room's last
        // report, they were still in the match.
        if (!Facts.IsShowingResult || Facts.Seat?.FindActivity(OwnId) is not { } match) return;
        var returnedFriends = lastSeat.Activity?.Players.Except(match.Players) ?? [];
        if (returnedFriends.Any(friend => room.FindPlayer(friend) is { IsInactive: false }))
            ShowToastAnywhere("好友回到房间了，在等你");
    }

    /// <summary>Called when the player begins to do something else.</summary>
    void Begin(LobbyState state, LobbyState last)
    {
        Log.Message($"Lobby: {last.GetType().Name} -> {state}");
        Mode = state.GetMode(Mode);
        hasRoomChanged = true;
        if (last is LobbyState.Team) Team.CancelAllInvitations();
        if (state is not LobbyState.Team) Team.PendingInvitee = null;
        if (state is LobbyPlace place)
        {
            if (last is LobbyState.Search endedSearch) Search!.ExplainEnd(endedSearch, place);
            Search = null;
        }
        else if (state is LobbyState.Search search && last is not LobbyState.Search)
        {
            Search = new(this);
            Search.Begin(search, isFromTeamRoom: last is LobbyState.Team);
        }
        if (state is LobbyState.Home { Why: var reason }) ShowReason(reason);
        NotifyChanged();
    }

    /// <summary>Goes to a room, a list or a search that the player has chosen, unless they are busy.</summary>
    public void GoTo(LobbyPlace place)
    {
        bool isPossible = (State, place) switch
        {
            (LobbyState.Home, _) => true,
            (LobbyState.List, LobbyState.CustomRoom) => true,
            (LobbyState.List or LobbyState.CustomRoom or LobbyState.Team, LobbyState.Team { IsGuest: true }) => true,
            _ => false
        };
        if (isPossible) Facts = Facts.GoTo(place);
    }

    /// <summary>Leaves the current page, room or search. Matches have their own ways out.</summary>
    public void GoBack() => Facts = Facts.GoBack(OwnId);

    /// <summary>Begins a match on this device, for which the player needs no server.</summary>
    public void StartPractice(MatchModeType mode)
    {
        if (State is not LobbyState.Home) return;
        Facts = Facts with { Match = new(mode, "", []) };
        MatchEntry.StartPractice(mode);
    }

    /// <summary>
    /// Handles that the player can't enter a room, or can't stay there. A running match continues without its room.
    /// </summary>
    public void OnRefused(string reason)
    {
        if (State is LobbyState.Match) return;
        if (State is LobbyState.Home or LobbyState.List) ShowReason(reason);
        else if (Facts.Place.GetPrevious() is LobbyState.List list)
        {
            ShowReason(reason);
            Facts = Facts.GoTo(list);
        }
        else Facts = Facts.GoTo(new LobbyState.Home(reason));                           // shows the reason
    }

    /// <summary>
    /// Shows why the player can't go on. If the versions of client and server differ, a dialog says which one is older,
    /// and where to get the new version.
    /// </summary>
    void ShowReason(LocalizedText reason)
    {
        if (reason.Term == ErrorTexts.Outdated && App?.Scenes.Find<MainMenu>() is { } home)
            _ = Cloud.RunAndLogErrors(ShowVersionRefusal);
        else ShowToast(reason);

        async Task ShowVersionRefusal()
        {
            bool isExplained = await VersionCheck.ShowUpdateRequired(home);
            if (!isExplained) ShowToast(reason);
        }
    }

    /// <summary>
    /// Saves the facts on the device. Does nothing until <see cref="RestoreState"/> has read the last saved ones,
    /// because they may lead to a running match.
    /// </summary>
    void Save()
    {
        secondsToRepeat = RepeatInterval;
        if (hasRestoredState) RoomNavigator.Save(App!.Preferences, facts.CloseMatch(OwnId));
    }

    /// <summary>Makes all screens of the lobby refresh.</summary>
    public void NotifyChanged() => Changed?.Invoke();

    /// <summary>Shows a message. Without a menu, the message appears when the next menu opens.</summary>
    public void ShowToast(LocalizedText text)
    {
        if (text.Term != "") ShowRawToast($"{text}");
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

    /// <summary>Returns a spectator to the room. The match continues.</summary>
    public void StopWatching()
    {
        if (State is LobbyState.Match && Facts.Place is LobbyState.CustomRoom && Facts.Seat != null)
            Facts = Facts.LeaveActivity(OwnId);
    }

    /// <summary>
    /// Leaves the match, and tells the server. A busy server may still simulate a match that the client has shown to
    /// its end. If the player seemed to be in it, their friends couldn't search with them.
    /// </summary>
    /// <param name="place">where the player goes; null for the home screen</param>
    public void Leave(LobbyPlace? place)
    {
        if (State is not LobbyState.Match) return;
        Facts = Facts.LeaveActivity(OwnId).GoTo(place ?? new LobbyState.Home());
        string matchId = MatchSimulation.IsWatching ? "" : ServerMatch.IdOf(MatchSimulation.Session);
        if (matchId != "") Outbox.Instance.Post(new LeaveMatch(matchId), "");
    }

    /// <summary>
    /// Returns the team room in which the match was found; null if the player came alone or the mode has no team room.
    /// </summary>
    public LobbyState.Team? FindTeamRoom() =>
        State is LobbyState.Match { Activity: var match } && MatchMode.Of(match.Mode).HasTeamRoom
            ? new(match.Mode, match.Room) : null;

    /// <summary>
    /// Leaves a match that was called off because other players didn't confirm it. If no friend was among them, the
    /// friends search again.
    /// </summary>
    public void LeaveUnconfirmedMatch(string[] unreadyFriends)
    {
        foreach (string friend in unreadyFriends) ShowToastWithName("{0}没来参加对局", Team.NameOf(friend));
        if (unreadyFriends.Length == 0) ShowToast("有玩家没来，正在重新匹配");
        if (FindTeamRoom() is { } teamRoom) Leave(teamRoom with { Unready = unreadyFriends });
        else Leave(unreadyFriends.Length == 0 ? ModeAccess.GetInitialPlace(Mode) : null);
    }

    /// <summary>
    /// Leaves a match that the player can't enter, or can't continue, and shows the reason. If the match is over, the
    /// player returns to their friends.
    /// </summary>
    public void LeaveFailedMatch(LocalizedText reason, bool isOver)
    {
        bool returnsToFriends = isOver && Facts.Place is LobbyState.Team { HasTeamRoom: true };
        Leave(returnsToFriends ? Facts.Place : null);
        ShowReason(reason);
    }

    /// <summary>
    /// Returns the player to the home screen from any state. This also works while the client is offline.
    /// </summary>
    public void GoHome() => Facts = Facts.LeaveActivity(OwnId).GoTo(new LobbyState.Home());

    string RequestedRoom => Facts.Seat?.Room ?? Facts.Place.GetRoomName();

    // ---- notifications from the server

    void IRoomListener.OnConnectedToMaster() => Navigator.OnConnected();

    void IRoomListener.OnJoinedRoom()
    {
        bool isNew = Navigator.OnEntered(UIMain.Client!.CurrentRoom!.Name);
        hasRoomChanged = true;
        if (Navigator.Room is not { } room) return;
        Chat.ResendMessages(room);
        if (Facts.Place is LobbyState.CustomRoom) Rooms.OnJoined(room, isNew);
        ReadRoom(room);
        if (State is LobbyState.Team { IsGuest: var isGuest }) Team.OnJoined(room, isNewGuest: isNew && isGuest);
    }

    void IRoomListener.OnLeftRoom() => Navigator.OnLeft();

    void IRoomListener.OnDisconnected(DisconnectCause cause) => Navigator.OnDisconnected(cause);

    /// <summary>
    /// Returns whether this code is a usual refusal, for example because a room has closed. All others are reported to
    /// analytics.
    /// </summary>
    static bool IsExpected(JoinFailure code) =>
        code is JoinFailure.GameDoesNotExist or JoinFailure.GameClosed or JoinFailure.InvalidOperation
        or JoinFailure.JoinFailedFoundActiveJoiner or JoinFailure.JoinFailedFoundInactiveJoiner
        or JoinFailure.JoinFailedWithRejoinerNotFound or JoinFailure.AlreadyJoined;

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
