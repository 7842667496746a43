/*
 * Connects the menu to the room service, and decides where the player goes next. Connect opens a
 * new client, which reports back through OnConnectedToMaster and OnDisconnected. connectType
 * carries the purpose across a change of connection: code that needs another room sets it,
 * OnDisconnected connects anew if it isn't Normal, and OnConnectedToMaster consumes it. After a
 * broken line, OnDisconnected schedules Recover instead, unless GameManager.isManualDisconnect
 * says that the player left by his own wish. Memory holds the room to which a reconnect returns.
 */
using Velmora.Client.Lobby;
using Velmora.Client.Match;
using Velmora.Client.Ranks;
using Velmora.Client.Records;
using Velmora.Sim;
using Velmora.Simulation;

namespace Velmora.Client;

/// <summary>The way to the room service: there, away, and back after a break.</summary>
public partial class MenuManager
{
    const int MostTries = 10;
    const float MaskTime = .5f, RetryTime = 1;

    /// <summary>
    /// Built anew on each read, so a changed region counts from the next Connect, or from the last
    /// step of Recover.
    /// </summary>
    static RoomSettings RoomSettings => Cloud.Edition.Rooms with { AppVersion = matchVersion, FixedRegion = Player.FixedRegion };

    /// <param name="reconnect">back into the room that the device remembers; otherwise that one is forgotten</param>
    public void Connect(bool reconnect)
    {
        // Reads as: no nickname, or a reconnect without a remembered room. Either way it returns
        // before any state has changed.
        if (nickname.Length == 0 || reconnect && Memory.Room.Length == 0) return;
        Log.Message("Connecting..." + Player.FixedRegion);
        reconnecting = reconnect;
        Block(connecting: true, rejoining: reconnect);
        if (reconnect) _rejoinIterations = 0;
        else Memory.Forget();
        // Drop has set this flag, and while it is true, Recover does nothing.
        GameManager.isManualDisconnect = false;
        var settings = RoomSettings;
        if (settings.AppId.Length == 0)
        {
            Block(false, false);
            popUp?.ShowPopUp("提示", "服务器繁忙，请稍后再试", "确定", "");
            return;
        }
        Client?.Close();
        UIMain.Client = new(Cloud.Connection, this);
        if (!Client!.Connect(settings, nickname))
        {
            Log.Error($"Failed to connect with app settings: '{settings.Protocol} {settings.AppVersion} {settings.FixedRegion}'");
            Block(false, false);
            return;
        }
        Client.UserId = Player.ObjectId.Length > 0 ? Player.ObjectId : "-1";
    }

    /// <summary>The player's own wish: nothing brings him back by itself.</summary>
    public void Disconnect(bool playSound = false)
    {
        if (playSound) GUISoundManager.Instance?.PlayCommonButtonClick();
        if (RunningMatches.Current is { } match) ReplayDataManager.ExportDialogReplayAndDB(match);
        (matchTime, connectType, isMatching) = (0, ConnectType.Normal, false);
        // connectType must be Normal before the line is dropped, because OnDisconnected takes
        // another value as an order to connect again.
        Drop();
        Team.IsShown = false;
        PopUp.Hide();
        chat.Clear();
        ResetRoomState();
        if (!gameHasStarted) Show(MenuPage.Home);              // also while the line is broken, and there is nothing to end
    }

    /// <summary>
    /// Unlike Disconnect alone, this also forgets the room, so that Connect with reconnect doesn't
    /// lead back into a finished match.
    /// </summary>
    public void GameEndDisconnect()
    {
        Disconnect();
        Memory.Forget();
    }

    /// <summary>
    /// Recover reads the flag only when its delay has passed, so this also stops a recovery that is
    /// already scheduled.
    /// </summary>
    void Drop()
    {
        Client?.Disconnect();
        GameManager.isManualDisconnect = true;
    }

    public void OnConnected() => Log.Message("Connected: " + Client!.CurrentRegion);

    public void OnConnectedToMaster()
    {
        Log.Message("ConnectedToMaster:" + connectType);
        // Ends only the connecting state. IsRejoining is passed on as it is, so ConnectMask keeps
        // blocking input during a rejoin.
        App.Calls.After(Node, MaskTime, () =>
        {
            if (Client is { IsConnected: true }) Block(false, IsRejoining);            // otherwise he is on the next way already
        });
        // The purpose counts once: it is reset before it is carried out, so that a later
        // connection doesn't repeat it.
        var purpose = connectType;
        connectType = ConnectType.Normal;
        switch (purpose)
        {
            case ConnectType.ChangeRoom:
                JoinRandomOrCreateRoom(RoomFilters.OfChange(Searcher), Team.expectedUsers);
                break;
            case ConnectType.Matching:
                EnterTeamRoom();
                break;
            case ConnectType.TeamMatching:
                Memory.TeamRoom = Team.roomName;        // the leader's was forgotten when he connected
                Matching();
                Status("匹配中");
                if (Team.leaderUserId.Length == 0) JoinRandomOrCreateRoom(null, Team.expectedUsers);
                else Client!.FindFriends(Team.leaderUserId);
                break;
            case ConnectType.ReturnTeamRoom:
                ReturnToTeamRoom();
                break;
            // The order of the Normal cases matters. A remembered room comes first: with one, a
            // player in a team mode rejoins it instead of entering a new team room.
            case ConnectType.Normal when Memory.Room.Length > 0:
                JoinOrRejoin(Memory.Room, rejoin: true);
                break;
            case ConnectType.Normal when IsTeamMode(modeType):
                EnterTeamRoom();
                break;
            case ConnectType.Normal when modeType == MatchModeType.CreateRoom:
                if (!Client!.InLobby) Client.JoinLobby();
                break;
            default:
                JoinRandomOrCreateRoom(null, null);
                break;
        }
    }

    void EnterTeamRoom()
    {
        // Whoever comes by invitation may never have seen his rank: it has to be there when the match is settled.
        if (modeType == MatchModeType.Qualifying) _ = Cloud.Alone(Qualifying.Load);
        if (isInvitation) JoinRoom(invitationRoomName);
        else JoinOrCreatePrivateRoom((Player.ShortId.Length > 0 ? Player.ShortId : Player.UserName) + DateTimeUtil.GetSecondsTimestamp());
    }

    void ReturnToTeamRoom()
    {
        // A credit score equal to the mode's minimum is enough. Below it, the player doesn't
        // return to the team room.
        if (Player.CreditScore < MatchMode.Of(modeType).Credit)
        {
            if (Team.IsShown) Team.Close();
            else Disconnect();
            return;
        }
        isReturnTeamRoom = true;
        Status("房间中");
        JoinOrCreatePrivateRoom(returnTeamRoomName);
    }

    /// <summary>
    /// A running match only schedules a recovery and keeps its room state. Otherwise a recoverable
    /// cause leads to Recover, a pending purpose to a new connection, and the rest to the home
    /// screen.
    /// </summary>
    public void OnDisconnected(DisconnectCause cause)
    {
        isLadderMatching = false;
        Log.Message("Disconnected:" + cause);
        Block(false, IsRejoining);
        bool canRecover = CanRecoverFromDisconnect(cause);
        if (gameHasStarted)
        {
            // A match goes on without rooms: it has its own way to the server.
            if (canRecover) App.Calls.After(Node, RetryTime, Recover);
            return;
        }
        if (canRecover)
        {
            reconnecting = true;
            // Only ExceptionOnConnect is counted. Starting from 0, ten such failures log 1/10 to
            // 10/10 and leave the flag false; the eleventh sets it to true. Recover is scheduled
            // in either case.
            isReconnectAndRejoin = cause != DisconnectCause.ExceptionOnConnect || _recoverIterations >= MostTries;
            if (!isReconnectAndRejoin) Log.Message($"Disconnect ExceptionOnConnect. Trying again ({++_recoverIterations}/{MostTries})");
            App.Calls.After(Node, RetryTime, Recover);
        }
        else if (connectType != ConnectType.Normal) Connect(reconnect: false);
        else
        {
            isMatching = false;
            // During a reconnect, the pop-up and the rejoining state stay as they are.
            if (!reconnecting)
            {
                PopUp.Hide();
                Block(false, false);
            }
            cachedRoomList.Clear();
            ResetRoomState();
            ClearStatus();
            Show(MenuPage.Home);
        }
    }

    /// <summary>
    /// Causes that aren't listed return false, so OnDisconnected doesn't schedule Recover for them.
    /// </summary>
    public static bool CanRecoverFromDisconnect(DisconnectCause cause) => cause is DisconnectCause.ExceptionOnConnect or DisconnectCause.DnsExceptionOnConnect
        or DisconnectCause.Exception or DisconnectCause.ServerTimeout or DisconnectCause.ClientTimeout or DisconnectCause.DisconnectByServerLogic
        or DisconnectCause.DisconnectByServerReasonUnknown;

    public void Recover()
    {
        // Checked after the delay, because meanwhile the player may have left or another
        // connection may have begun.
        if (GameManager.isManualDisconnect || Client is not { State: RoomClientState.Disconnected } client) return;
        // Goes from the least loss to the greatest: back into the room, then only to the master
        // server, then a wholly new connection. Each step runs only if the one before returned
        // false.
        if (client.ReconnectAndRejoin()) return;
        Log.Error("Failed to reconnect and rejoin");
        isReconnectAndRejoin = false;
        // His team was between two rooms: its search begins anew.
        if (isMatching && IsTeamMode(modeType) && Memory.Room.Length == 0) connectType = ConnectType.TeamMatching;
        if (client.ReconnectToMaster()) return;
        Log.Error("Failed to reconnect to the master server");
        if (!client.Connect(RoomSettings, nickname)) Log.Error("Failed to connect anew");
    }

    public void OnRegionListReceived(IReadOnlyList<Region> regions) => Log.Message("Received regions list");

}
