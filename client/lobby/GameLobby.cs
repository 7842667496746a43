using Velmora.Screen.Text;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Lobby;

/// <summary>
/// A player's lobby: what they are doing, and how their rooms are. It lives until the player signs out, whichever scene is shown. Screens read it through
/// <see cref="MenuManager"/>.
/// </summary>
public sealed class GameLobby : IRoomListener
{
    const float KeptEvery = 10;

    static readonly PerPlayer<GameLobby> own = new(static () => new());

    public static GameLobby Instance => own.Value;

    readonly Action step;
    bool isNews, hasRecalled, sawEnd;
    float kept;

    /// <summary>The search that the player has just left. Its match may have begun before the client knew.</summary>
    internal LobbyState.Search? CancelledSearch { get; set; }

    GameLobby()
    {
        Navigator = new(() => State, this, client => State.FindRoom(this, client), LeaveWithError);
        (Team, Rooms) = (new(this), new(this));
        (Chat, MatchEntry, ModeAccess, Presence) = (new(this), new(this), new(this), new(this));
        step = () => Step(App!.FrameTime);
        Outbox.Instance.Completed += TellFailure;
        Outbox.Instance.Delayed += TellDelay;
    }

    void TellFailure(PostedChange letter, Response response) => SayAnywhere(Outbox.GetErrorMessage(letter, response));
    void TellDelay() => SayAnywhere(ErrorTexts.TooMuch);

    void SayAnywhere(string term)
    {
        if (App != null) MessagesUI.ShowToast(App, term);
        else ShowToast(term);
    }

    static UserManager Player => UserManager.Instance;
    static string Me => Player.ObjectId;

    public LobbyState State { get; private set; } = new LobbyState.Home();

    public App? App { get; private set; }
    public RoomNavigator Navigator { get; }
    public TeamRoom Team { get; }
    public CustomRooms Rooms { get; }
    public RoomMessages Chat { get; }
    public MatchEntry MatchEntry { get; }
    public ModeAccess ModeAccess { get; }
    public PresenceReporter Presence { get; }

    /// <summary>The current mode, or the last one.</summary>
    public MatchModeType Mode { get; private set; }

    /// <summary>0 and 1 play against each other; 2 watches.</summary>
    public int Side => State switch
    {
        LobbyState.Match match => match.Side,
        LobbyState.CustomRoom when Navigator.Room != null => UIMain.Client!.LocalPlayer.Properties.Get(PlayerProperties.Side, MenuManager.ObserverTeamId),
        _ => 0
    };

    /// <summary>Null while no match is searched.</summary>
    public SearchProgress? Search { get; internal set; }

    /// <summary>How many players are in rooms.</summary>
    public int OnlinePlayerCount { get; private set; }

    /// <summary>Raised when something changes that screens show.</summary>
    public event Action? Changed;

    /// <summary>Messages that wait for the next menu.</summary>
    readonly Queue<string> unread = [];

    /// <summary>Starts the lobby. A player whose client was closed in a match goes on there.</summary>
    public void Open(App app)
    {
        if (App != app) App?.Scheduler.Cancel(this);
        App = app;
        if (!app.Scheduler.IsScheduled(this, step)) app.Scheduler.Every(this, 0, step);
        Cloud.Connectivity.Watch(app);
        if (State is not LobbyState.Match || RunningMatches.Current != null) return;
        MatchEntry.ReturnToMatch();
        isNews = true;
    }

    /// <summary>Takes the player back to where they were when the client was closed. The account must be known.</summary>
    public void Recall()
    {
        if (State is LobbyState.Match { Where: "" }) return;
        hasRecalled = true;
        if (State is not LobbyState.Home || Navigator.Here != null || RoomNavigator.Recall(App!.Preferences) is not var (state, here)) return;
        Navigator.Here = here;
        if (state is LobbyState.Match) MatchEntry.ReturnToMatch();
        Enter(state);
    }

    /// <summary>Sends what was pressed before the client was closed. The player reads here if that fails.</summary>
    public Task SendPendingChanges() => Outbox.Instance.Deliver();

    /// <summary>Ends the lobby of a player who signs out. Their friends stop waiting. The device still remembers a running match.</summary>
    /// <returns>a task that ends when the server knows</returns>
    public Task Close()
    {
        if (State is not LobbyState.Match) UIMain.Client?.LeaveRoom(goesHome: true);
        var farewell = UIMain.Client?.Close() ?? Task.CompletedTask;
        UIMain.Client = null;
        App?.Scheduler.Cancel(this);
        Outbox.Instance.Completed -= TellFailure;
        Outbox.Instance.Delayed -= TellDelay;
        (State, Search, Navigator.Here, hasRecalled) = (new LobbyState.Home(), null, null, false);
        return farewell;
    }

    void Step(float time)
    {
        bool wasCutOff = Navigator.IsOffline;
        Navigator.Step(time);
        Team.Step();
        if (isNews && Navigator.Room is { } told) Hear(told);
        Search?.AddWaitingTime(time);
        if (wasCutOff != Navigator.IsOffline) NotifyChanged();
        if (SeesEnd) ContinueWithoutRoom();
        DataRefresher.Instance.Step(time);
        Presence.Update();
        if ((kept -= time) < 0 || sawEnd != SeesEnd) Keep();
    }

    /// <summary>Takes over how the room is now. What happened while the player was away is in it.</summary>
    void Hear(Online.Room room)
    {
        isNews = false;
        Chat.Read(room);
        State.OnRoomChanged(this, room);
        NotifyChanged();
    }

    public void Handle(LobbyEvent happened)
    {
        var next = State.GetNext(happened, Me);
        if (ReferenceEquals(next, State)) return;
        if (happened is MatchStarted) MatchEntry.IsReturning = false;
        if (happened is Rejected { Message: var why }) ShowToast(why);
        else if (next is LobbyState.Home { Why: var reason }) ShowToast(reason);
        Enter(next);
    }

    /// <summary>Leads the player away from a place that they can't enter, and tells them why. An outdated client is told where to update.</summary>
    public void LeaveWithError(string reason)
    {
        Handle(new Rejected(reason));
        if (reason == ErrorTexts.Outdated && App?.Scenes.Find<MainMenu>() is { } home) _ = Cloud.RunAndLogErrors(() => VersionCheck.ShowUpdateRequired(home));
        if (reason == ModeAccess.CannotSearchMessage) _ = Cloud.RunAndLogErrors(ModeAccess.ReloadSuspension);
    }

    void Enter(LobbyState next)
    {
        var before = State;
        (State, Mode, CancelledSearch, isNews) = (next, next.GetNextMode(Mode), null, true);
        Log.Message($"Lobby: {before.GetType().Name} -> {next}");
        before.End(this, next);
        next.Begin(this, before);
        Keep();
        NotifyChanged();
    }

    /// <summary>Leaves the room of a match that goes on: a room that players have opened ends with its match, so that its key opens the next one.</summary>
    /// <returns>whether the player is in such a match</returns>
    public bool ContinueWithoutRoom()
    {
        if (RunningMatches.Current == null || State is not LobbyState.Match { Opened: not null } seen) return false;
        if (seen.Where != "") Enter(seen with { Where = "" });
        return true;
    }

    /// <summary>The match is over, and the player sees how. There is nothing to come back for.</summary>
    bool SeesEnd => State is LobbyState.Match && RunningMatches.Current?.Verified.Global.Status == GamePlayStatus.Finished;

    /// <summary>Saves the player's place on the device, as soon as the last one has been read: a match may still expect them there.</summary>
    void Keep()
    {
        (kept, sawEnd) = (KeptEvery, SeesEnd);
        if (hasRecalled) Navigator.Save(App!.Preferences, sawEnd ? new LobbyState.Home() : State);
    }

    /// <summary>Tells the screens to refresh.</summary>
    public void NotifyChanged() => Changed?.Invoke();

    /// <summary>Shows a message as soon as there is a menu.</summary>
    public void ShowToast(string term)
    {
        if (term != "") ShowRawToast(MenuManager.Localization(term));
    }

    public void ShowRawToast(string text)
    {
        unread.Enqueue(text);
        ShowPendingToasts(MenuManager.Instance?.MessagesUI);
    }

    /// <summary>Returns whether the player has a connection, and tells them if not.</summary>
    public bool RequireConnection()
    {
        if (Navigator.IsOffline) TellNoLine();
        return !Navigator.IsOffline;
    }

    /// <summary>Returns the player's room. Null: there is no connection to it, and the player is told so.</summary>
    public Online.Room? RequireRoom()
    {
        var room = Navigator.IsOffline ? null : Navigator.Room;
        if (room == null) TellNoLine();
        return room;
    }

    void TellNoLine()
    {
        if (App != null) MessagesUI.ShowToast(App, ErrorTexts.NoConnection);
    }

    /// <param name="term">with a place for the name</param>
    public void ShowToastWithName(string term, string name) => ShowRawToast(string.Format(MenuManager.Localization(term), $"[{RichText.Escape(name)}]"));

    public void ShowPendingToasts(MessagesUI? messages)
    {
        while (messages != null && unread.TryDequeue(out var text)) messages.AddMessageRaw(text, "", MessageLevel.None);
    }

    /// <summary>Notes that the player watches, because there was no seat in the match.</summary>
    public void BecomeSpectator()
    {
        if (State is LobbyState.Match { Side: not MenuManager.ObserverTeamId } match) Enter(match with { Side = MenuManager.ObserverTeamId });
    }

    /// <summary>Leads a spectator back to the room. The match goes on.</summary>
    public void StopWatching()
    {
        if (State is LobbyState.Match { Opened: { } room, Where: not "" }) Handle(new MatchLeft(room with { HasSeen = true }));
    }

    /// <summary>Leads the player out of a match.</summary>
    /// <param name="back">null: home</param>
    public void Leave(ReturnPlan? back)
    {
        if (State is not LobbyState.Match match) return;
        foreach (string late in back?.Late ?? []) ShowToastWithName("{0}没来参加对局", Team.NameOf(late));
        string room = Navigator.Here?.Room ?? "";
        if (back == null) Handle(new MatchLeft(new LobbyState.Home()));
        else if (back.SearchesAgain) Handle(new MatchLeft(new LobbyState.Search(match.Mode, match.Party, match.Number + 1)));
        else if (back.TeamRoom == "") Handle(new MatchLeft(new LobbyState.Home("返回房间失败")));
        else
        {
            Handle(new MatchLeft(new LobbyState.Team(back.Mode, back.TeamRoom, Ended: match.Number)));
            Team.SetPreviousRoom(room, back.LineUp, back.Late);
        }
    }

    /// <summary>Leads the player home, from wherever they are. Their friends hear of it as soon as there is a connection.</summary>
    public void GoHome()
    {
        if (State is LobbyState.Match) Leave(null);
        while (State is not (LobbyState.Home or LobbyState.Match)) Handle(new WentBack());
    }

    string Asked => Navigator.Here?.Room ?? State.RoomByName();

    // ---- what comes from the server

    void IRoomListener.OnConnectedToMaster() => Navigator.OnConnected();

    void IRoomListener.OnJoinedRoom()
    {
        Navigator.OnEntered(UIMain.Client!.CurrentRoom!.Name);
        isNews = true;
        Keep();
        if (Navigator.Room is not { } room) return;
        State.OnJoined(this, room);
        Chat.Resume(room);
    }

    void IRoomListener.OnLeftRoom()
    {
        var left = Navigator.Here;
        Navigator.OnLeft();
        if (!UIMain.Client!.IsAwaitedInMatch || CancelledSearch is not { } search || left?.For != search.DestinationKey) return;
        Navigator.Here = left with { IsKept = false };
        Handle(new CancelledTooLate(search));
    }

    void IRoomListener.OnDisconnected(DisconnectCause cause) => Navigator.OnDisconnected(cause);

    /// <summary>Returns whether the refusal is normal: rooms end, and connections break.</summary>
    static bool IsExpected(JoinFailure code) => code is JoinFailure.GameDoesNotExist or JoinFailure.GameClosed or JoinFailure.InvalidOperation
        or JoinFailure.JoinFailedFoundActiveJoiner or JoinFailure.JoinFailedFoundInactiveJoiner or JoinFailure.JoinFailedWithRejoinerNotFound
        or JoinFailure.AlreadyJoined;

    void IRoomListener.OnJoinRoomFailed(JoinFailure code, string message)
    {
        if (!IsExpected(code))
            Analytics.Track("#OnJoinRoomFailed", new() { ["#lastRoomName"] = Asked, ["#errorCode"] = Numbers.Format((int)code), ["#message"] = message });
        Navigator.OnRefused(code, Asked);
    }
    void IRoomListener.OnJoinRandomFailed(int code, string message) => Navigator.OnRefused((JoinFailure)code, "");
    void IRoomListener.OnCreateRoomFailed(int code, string message) => Navigator.OnRefused((JoinFailure)code, Asked);

    void IRoomListener.OnLobbyStatisticsUpdate(IReadOnlyList<LobbyStatistics> lobbies) => OnlinePlayerCount = lobbies.Sum(static lobby => lobby.PlayerCount);
    void IRoomListener.OnFriendListUpdate(IReadOnlyList<FoundPlayer> players) => Team.OnPlayersFound(players);
    void IRoomListener.OnJoinedLobby() => Rooms.Forget();
    void IRoomListener.OnLeftLobby() => Rooms.Forget();
    void IRoomListener.OnRoomListUpdate(IReadOnlyList<RoomEntry> rooms) => Rooms.SetListedRooms(rooms);

    void IRoomListener.OnPlayerEnteredRoom(RoomPlayer player) => isNews = true;
    void IRoomListener.OnMasterClientSwitched(RoomPlayer master) => isNews = true;
    void IRoomListener.OnRoomPropertiesUpdate(Properties changed) => isNews = true;

    void IRoomListener.OnPlayerLeftRoom(RoomPlayer player) => isNews = true;
    void IRoomListener.OnPlayerPropertiesUpdate(RoomPlayer player, Properties changed) => isNews = true;
    void IRoomListener.OnMessagesChanged() => isNews = true;
}
