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
    internal LobbyState.Search? CalledOff { get; set; }

    GameLobby()
    {
        Guide = new(() => State, this, client => State.Seek(this, client), TurnAway);
        (Team, Rooms) = (new(this), new(this));
        (Talk, Into, Gates, Doing) = (new(this), new(this), new(this), new(this));
        step = () => Step(App!.FrameTime);
        Outbox.Instance.Ended += TellFailure;
        Outbox.Instance.Delayed += TellDelay;
    }

    void TellFailure(PostedChange letter, Answer answer) => SayAnywhere(Outbox.Failure(letter, answer));
    void TellDelay() => SayAnywhere(Reason.TooMuch);

    void SayAnywhere(string term)
    {
        if (App != null) MessagesUI.Tell(App, term);
        else Say(term);
    }

    static UserManager Player => UserManager.Instance;
    static string Me => Player.ObjectId;

    public LobbyState State { get; private set; } = new LobbyState.Home();

    public App? App { get; private set; }
    public Guide Guide { get; }
    public TeamRoom Team { get; }
    public OwnRooms Rooms { get; }
    public RoomMessages Talk { get; }
    public IntoMatch Into { get; }
    public Gates Gates { get; }
    public Doing Doing { get; }

    /// <summary>The current mode, or the last one.</summary>
    public MatchModeType Mode { get; private set; }

    /// <summary>0 and 1 play against each other; 2 watches.</summary>
    public int Side => State switch
    {
        LobbyState.Match match => match.Side,
        LobbyState.OwnRoom when Guide.Room != null => UIMain.Client!.LocalPlayer.Properties.Get(InPlayer.Side, MenuManager.ObserverTeamId),
        _ => 0
    };

    /// <summary>Null while no match is searched.</summary>
    public SearchRoom? Search { get; internal set; }

    /// <summary>How many players are in rooms.</summary>
    public int Crowd { get; private set; }

    /// <summary>Raised when something changes that screens show.</summary>
    public event Action? Changed;

    /// <summary>Messages that wait for the next menu.</summary>
    readonly Queue<string> unread = [];

    /// <summary>Starts the lobby. A player whose client was closed in a match goes on there.</summary>
    public void Open(App app)
    {
        if (App != app) App?.Calls.Cancel(this);
        App = app;
        if (!app.Calls.IsWaiting(this, step)) app.Calls.Every(this, 0, step);
        Cloud.Line.Watch(app);
        if (State is not LobbyState.Match || RunningMatches.Current != null) return;
        Into.Again();
        isNews = true;
    }

    /// <summary>Takes the player back to where they were when the client was closed. The account must be known.</summary>
    public void Recall()
    {
        if (State is LobbyState.Match { Where: "" }) return;
        hasRecalled = true;
        if (State is not LobbyState.Home || Guide.Here != null || Guide.Recall(App!.Preferences) is not var (state, here)) return;
        Guide.Here = here;
        if (state is LobbyState.Match) Into.Again();
        Enter(state);
    }

    /// <summary>Sends what was pressed before the client was closed. The player reads here if that fails.</summary>
    public Task Deliver() => Outbox.Instance.Deliver();

    /// <summary>Ends the lobby of a player who signs out. Their friends stop waiting. The device still remembers a running match.</summary>
    /// <returns>a task that ends when the server knows</returns>
    public Task Close()
    {
        if (State is not LobbyState.Match) UIMain.Client?.LeaveRoom(goesHome: true);
        var farewell = UIMain.Client?.Close() ?? Task.CompletedTask;
        UIMain.Client = null;
        App?.Calls.Cancel(this);
        Outbox.Instance.Ended -= TellFailure;
        Outbox.Instance.Delayed -= TellDelay;
        (State, Search, Guide.Here, hasRecalled) = (new LobbyState.Home(), null, null, false);
        return farewell;
    }

    void Step(float time)
    {
        bool wasCutOff = Guide.IsCutOff;
        Guide.Step(time);
        Team.Step();
        if (isNews && Guide.Room is { } told) Hear(told);
        Search?.Pass(time);
        if (wasCutOff != Guide.IsCutOff) Tell();
        if (SeesEnd) GoesOnWithoutRoom();
        Almanac.Instance.Step(time);
        Doing.Tell();
        if ((kept -= time) < 0 || sawEnd != SeesEnd) Keep();
    }

    /// <summary>Takes over how the room is now. What happened while the player was away is in it.</summary>
    void Hear(Online.Room room)
    {
        isNews = false;
        Talk.Read(room);
        State.Hear(this, room);
        Tell();
    }

    public void Take(LobbyEvent happened)
    {
        var next = State.After(happened, Me);
        if (ReferenceEquals(next, State)) return;
        if (happened is Begins) Into.ComesBack = false;
        if (happened is IsOff { Why: var why }) Say(why);
        else if (next is LobbyState.Home { Why: var reason }) Say(reason);
        Enter(next);
    }

    /// <summary>Leads the player away from a place that they can't enter, and tells them why. An outdated client is told where to update.</summary>
    public void TurnAway(string why)
    {
        Take(new IsOff(why));
        if (why == Reason.Outdated && App?.Scenes.Find<MainMenu>() is { } home) _ = Cloud.Alone(() => AccessGate.TellToUpdate(home));
        if (why == Gates.NotYet) _ = Cloud.Alone(Gates.LookAgain);
    }

    void Enter(LobbyState next)
    {
        var before = State;
        (State, Mode, CalledOff, isNews) = (next, next.ModeAfter(Mode), null, true);
        Log.Message($"Lobby: {before.GetType().Name} -> {next}");
        before.End(this, next);
        next.Begin(this, before);
        Keep();
        Tell();
    }

    /// <summary>Leaves the room of a match that goes on: a room that players have opened ends with its match, so that its key opens the next one.</summary>
    /// <returns>whether the player is in such a match</returns>
    public bool GoesOnWithoutRoom()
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
        if (hasRecalled) Guide.Keep(App!.Preferences, sawEnd ? new LobbyState.Home() : State);
    }

    /// <summary>Tells the screens to refresh.</summary>
    public void Tell() => Changed?.Invoke();

    /// <summary>Shows a message as soon as there is a menu.</summary>
    public void Say(string term)
    {
        if (term != "") SayRaw(MenuManager.Localization(term));
    }

    public void SayRaw(string text)
    {
        unread.Enqueue(text);
        ReadTo(MenuManager.Instance?.MessagesUI);
    }

    /// <summary>Returns whether the player has a connection, and tells them if not.</summary>
    public bool HasLine()
    {
        if (Guide.IsCutOff) TellNoLine();
        return !Guide.IsCutOff;
    }

    /// <summary>Returns the player's room. Null: there is no connection to it, and the player is told so.</summary>
    public Online.Room? Hearing()
    {
        var room = Guide.IsCutOff ? null : Guide.Room;
        if (room == null) TellNoLine();
        return room;
    }

    void TellNoLine()
    {
        if (App != null) MessagesUI.Tell(App, Reason.NoLine);
    }

    /// <param name="term">with a place for the name</param>
    public void SayOf(string term, string name) => SayRaw(string.Format(MenuManager.Localization(term), $"[{RichText.Plain(name)}]"));

    public void ReadTo(MessagesUI? messages)
    {
        while (messages != null && unread.TryDequeue(out var text)) messages.AddMessageRaw(text, "", MessageLevel.None);
    }

    /// <summary>Notes that the player watches, because there was no seat in the match.</summary>
    public void Watch()
    {
        if (State is LobbyState.Match { Side: not MenuManager.ObserverTeamId } match) Enter(match with { Side = MenuManager.ObserverTeamId });
    }

    /// <summary>Leads a spectator back to the room. The match goes on.</summary>
    public void StopWatching()
    {
        if (State is LobbyState.Match { Opened: { } room, Where: not "" }) Take(new IsOver(room with { HasSeen = true }));
    }

    /// <summary>Leads the player out of a match.</summary>
    /// <param name="back">null: home</param>
    public void Leave(WayBack? back)
    {
        if (State is not LobbyState.Match match) return;
        foreach (string late in back?.Late ?? []) SayOf("{0}没来参加对局", Team.NameOf(late));
        string room = Guide.Here?.Room ?? "";
        if (back == null) Take(new IsOver(new LobbyState.Home()));
        else if (back.SearchesAgain) Take(new IsOver(new LobbyState.Search(match.Mode, match.Party, match.Number + 1)));
        else if (back.TeamRoom == "") Take(new IsOver(new LobbyState.Home("返回房间失败")));
        else
        {
            Take(new IsOver(new LobbyState.Team(back.Mode, back.TeamRoom, Ended: match.Number)));
            Team.ComeFrom(room, back.LineUp, back.Late);
        }
    }

    /// <summary>Leads the player home, from wherever they are. Their friends hear of it as soon as there is a connection.</summary>
    public void GoHome()
    {
        if (State is LobbyState.Match) Leave(null);
        while (State is not (LobbyState.Home or LobbyState.Match)) Take(new Leaves());
    }

    string Asked => Guide.Here?.Room ?? State.RoomByName();

    // ---- what comes from the server

    void IRoomListener.OnConnectedToMaster() => Guide.Connected();

    void IRoomListener.OnJoinedRoom()
    {
        Guide.Entered(UIMain.Client!.CurrentRoom!.Name);
        isNews = true;
        Keep();
        if (Guide.Room is not { } room) return;
        State.Greet(this, room);
        Talk.Resume(room);
    }

    void IRoomListener.OnLeftRoom()
    {
        var left = Guide.Here;
        Guide.Left();
        if (!UIMain.Client!.IsExpected || CalledOff is not { } search || left?.For != search.Place) return;
        Guide.Here = left with { IsKept = false };
        Take(new CantStop(search));
    }

    void IRoomListener.OnDisconnected(DisconnectCause cause) => Guide.Lost(cause);

    /// <summary>Returns whether the refusal is normal: rooms end, and connections break.</summary>
    static bool IsExpected(JoinFailure code) => code is JoinFailure.GameDoesNotExist or JoinFailure.GameClosed or JoinFailure.InvalidOperation
        or JoinFailure.JoinFailedFoundActiveJoiner or JoinFailure.JoinFailedFoundInactiveJoiner or JoinFailure.JoinFailedWithRejoinerNotFound
        or JoinFailure.AlreadyJoined;

    void IRoomListener.OnJoinRoomFailed(JoinFailure code, string message)
    {
        if (!IsExpected(code))
            Analytics.Track("#OnJoinRoomFailed", new() { ["#lastRoomName"] = Asked, ["#errorCode"] = Numbers.Of((int)code), ["#message"] = message });
        Guide.Refused(code, Asked);
    }
    void IRoomListener.OnJoinRandomFailed(int code, string message) => Guide.Refused((JoinFailure)code, "");
    void IRoomListener.OnCreateRoomFailed(int code, string message) => Guide.Refused((JoinFailure)code, Asked);

    void IRoomListener.OnLobbyStatisticsUpdate(IReadOnlyList<LobbyStatistics> lobbies) => Crowd = lobbies.Sum(static lobby => lobby.PlayerCount);
    void IRoomListener.OnFriendListUpdate(IReadOnlyList<FoundPlayer> players) => Team.Found(players);
    void IRoomListener.OnJoinedLobby() => Rooms.Forget();
    void IRoomListener.OnLeftLobby() => Rooms.Forget();
    void IRoomListener.OnRoomListUpdate(IReadOnlyList<RoomEntry> rooms) => Rooms.See(rooms);

    void IRoomListener.OnPlayerEnteredRoom(RoomPlayer player) => isNews = true;
    void IRoomListener.OnMasterClientSwitched(RoomPlayer master) => isNews = true;
    void IRoomListener.OnRoomPropertiesUpdate(Properties changed) => isNews = true;

    void IRoomListener.OnPlayerLeftRoom(RoomPlayer player) => isNews = true;
    void IRoomListener.OnPlayerPropertiesUpdate(RoomPlayer player, Properties changed) => isNews = true;
    void IRoomListener.OnSaid() => isNews = true;
}
