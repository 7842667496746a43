using Velmora.Screen.Text;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Lobby;

/// <summary>
/// A player's lobby: what he is about, and what his rooms say. It lives until he signs out, whichever scene is shown; screens look at it
/// through <see cref="MenuManager"/>.
/// </summary>
public sealed class GameLobby : IRoomListener
{
    const float KeptEvery = 10;

    static readonly PerPlayer<GameLobby> own = new(static () => new());

    public static GameLobby Instance => own.Value;

    readonly Action step;
    bool isNews, hasRecalled, sawEnd;
    float kept;

    /// <summary>The search that he has just left: its match may have begun without his knowing.</summary>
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

    /// <summary>What he plays, or did last.</summary>
    public MatchModeType Mode { get; private set; }

    /// <summary>0 and 1 play against each other, 2 watches.</summary>
    public int Side => State switch
    {
        LobbyState.Match match => match.Side,
        LobbyState.OwnRoom when Guide.Room != null => UIMain.Client!.LocalPlayer.Properties.Get(InPlayer.Side, MenuManager.ObserverTeamId),
        _ => 0
    };

    /// <summary>Null while nothing is searched.</summary>
    public SearchRoom? Search { get; internal set; }

    /// <summary>How many players are about.</summary>
    public int Crowd { get; private set; }

    /// <summary>Something has changed that screens show.</summary>
    public event Action? Changed;

    /// <summary>What nobody could read yet, because no menu was open.</summary>
    readonly Queue<string> unread = [];

    /// <summary>From now on time passes here. Whoever was somewhere when his game ended goes on there.</summary>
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

    /// <summary>The account is known. Who practises meanwhile goes where he was when he comes home.</summary>
    public void Recall()
    {
        if (State is LobbyState.Match { Where: "" }) return;
        hasRecalled = true;
        if (State is not LobbyState.Home || Guide.Here != null || Guide.Recall(App!.Preferences) is not var (state, here)) return;
        Guide.Here = here;
        if (state is LobbyState.Match) Into.Again();
        Enter(state);
    }

    /// <summary>What he has pressed in an earlier game goes on its way, and he reads here if it can't arrive.</summary>
    public Task Deliver() => Outbox.Instance.Deliver();

    /// <summary>
    /// He signs out: his friends hear it, and don't wait for him. What the device remembers of a match does. The next player has a lobby of his
    /// own.
    /// </summary>
    /// <returns>when they can hear it</returns>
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

    /// <summary>He can't go on there. Who has an old game learns where there is a newer one.</summary>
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

    /// <summary>A room that players have opened ends with its match: by its key they play the next one, while he still looks at how this one ends.</summary>
    /// <returns>whether he is in such a match</returns>
    public bool GoesOnWithoutRoom()
    {
        if (RunningMatches.Current == null || State is not LobbyState.Match { Opened: not null } seen) return false;
        if (seen.Where != "") Enter(seen with { Where = "" });
        return true;
    }

    /// <summary>How his match has ended: whoever closes his game then has nothing to come back for.</summary>
    bool SeesEnd => State is LobbyState.Match && RunningMatches.Current?.Verified.Global.Status == GamePlayStatus.Finished;

    /// <summary>Where he was is read before anything is written over it: a match may still expect him.</summary>
    void Keep()
    {
        (kept, sawEnd) = (KeptEvery, SeesEnd);
        if (hasRecalled) Guide.Keep(App!.Preferences, sawEnd ? new LobbyState.Home() : State);
    }

    /// <summary>All who show something of the lobby look again.</summary>
    public void Tell() => Changed?.Invoke();

    /// <summary>He reads it as soon as there is a menu.</summary>
    public void Say(string term)
    {
        if (term != "") SayRaw(MenuManager.Localization(term));
    }

    public void SayRaw(string text)
    {
        unread.Enqueue(text);
        ReadTo(MenuManager.Instance?.MessagesUI);
    }

    /// <summary>Whether what he says now is heard, be it a moment later. If not, he reads so.</summary>
    public bool HasLine()
    {
        if (Guide.IsCutOff) TellNoLine();
        return !Guide.IsCutOff;
    }

    /// <summary>The room that does at once what he presses. Null: there is none at the moment, and he reads so.</summary>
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

    /// <param name="term">with a place for his name</param>
    public void SayOf(string term, string name) => SayRaw(string.Format(MenuManager.Localization(term), $"[{RichText.Plain(name)}]"));

    public void ReadTo(MessagesUI? messages)
    {
        while (messages != null && unread.TryDequeue(out var text)) messages.AddMessageRaw(text, "", MessageLevel.None);
    }

    /// <summary>He sees his match, and has no seat in it.</summary>
    public void Watch()
    {
        if (State is LobbyState.Match { Side: not MenuManager.ObserverTeamId } match) Enter(match with { Side = MenuManager.ObserverTeamId });
    }

    /// <summary>Back to those with whom he came: the match goes on without him.</summary>
    public void StopWatching()
    {
        if (State is LobbyState.Match { Opened: { } room, Where: not "" }) Take(new IsOver(room with { HasSeen = true }));
    }

    /// <summary>Out of a match, by the player's own wish or because it is over.</summary>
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

    /// <summary>From wherever he is on his way to. His friends hear of it as soon as there is a line.</summary>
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

    /// <summary>These come with rooms that end, and with lines that break.</summary>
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
