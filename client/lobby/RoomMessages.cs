using Velmora.Client.Lobby;
using Velmora.Screen.Text;
using Velmora.Sim;
using Velmora.Simulation;

namespace Velmora.Client;

/// <summary>Clients of a room talk through what they write of themselves: each change that names a message is one.</summary>
public partial class MenuManager
{
    const string Message = "callbackMethod", None = "-1";

    internal static readonly string[] seats = ["player1", "player2", "player3"];

    /// <summary>The master has agreed to this player's hero, or has chosen for him.</summary>
    public Action<int, bool>? ChoseHeroEvent;

    /// <summary>Somebody says something while heroes are chosen.</summary>
    public Action<RoomPlayer, string>? CharacterSelectionChat;

    public void OnRoomPropertiesUpdate(Properties changed)
    {
        var has = Room!.Properties;
        Changed?.Invoke();
        if (gameHasStarted) return;
        if (IsTeamMode(modeType) && seats.Any(changed.Has))
        {
            if (has.Is("IsStartMatching")) Team.StartMatching(isReconnect: true, has.Text("matchAllPlayerInfo"), has.Text("leaderUserId"));
            if (IsMaster && isRematch && Room.PlayerCount == rematchPlayerCount) Send("StartMatching");
            // Somebody who came in the same moment has taken the same seat: the later one has it.
            if (Array.TrueForAll(seats, seat => has.Text(seat) != Player.ObjectId)) SetPlayerIndex(Player.ObjectId);
        }
        if (changed.Int(STARTED) != 1) return;
        Status((modeType == MatchModeType.Qualifying ? "匹配&" : "排位&") + DateTimeUtil.GetSecondsTimestamp());
        if (modeType == MatchModeType.AIMatching && !Client!.LocalPlayer.Properties.Has("team"))
        {
            Memory.Team = 0;
            Client.LocalPlayer.SetProperties(new() { { "team", 0 }, { Message, "SetLocalTeamId" } });
        }
        StartMatchSimulation(isRejoin: false);
    }

    public void OnPlayerPropertiesUpdate(RoomPlayer player, Properties changed)
    {
        switch (changed.Text(Message, None))
        {
            case "RoomSetTeam": AnswerTeam(player); break;
            case "SetLocalTeamId" when player.IsLocal && player.Properties.Has("team"): Memory.Team = player.Properties.Int("team"); break;
            case "MatchCancel": CancelledBy(player); break;
            case "StartMatching":
                isRematch = false;
                Team.StartMatching(isReconnect: false, "", "");
                break;
            case "ChoseHero" when IsMaster: ConfirmHero(player); break;
            case "ConfirmChosenHero" when player.IsLocal && player.Properties.Int("confirmChose", -1) is >= 0 and var hero:
                ChoseHeroEvent?.Invoke(hero, player.Properties.Is("isLock"));
                break;
            case "SelectionChat": Hear(player, "character_selection_chat_content", text => CharacterSelectionChat?.Invoke(player, text)); break;
            case "RoomChat": Hear(player, "chat_content", text => Chat(player, text)); break;
            case "AddCompetitionRecord": Hear(player, "competition_info_objectid", id => { if (!Memory.IsWatching) _ = Cloud.Alone(() => AddCompetitionRecord(id)); }); break;
        }
        Changed?.Invoke();
    }

    /// <summary>Says something to all in the room, the player himself included.</summary>
    public void Send(string message, string? key = null, string value = "")
    {
        var own = new Properties { { Message, message } };
        if (key != null) own[key] = value;
        Client?.LocalPlayer?.SetProperties(own);
    }

    /// <summary>The sender takes back what he said: who comes later isn't told again.</summary>
    static void Hear(RoomPlayer player, string key, Action<string> then)
    {
        string text = player.Properties.Text(key);
        if (string.IsNullOrWhiteSpace(text)) return;
        then(text);
        if (player.IsLocal) player.SetProperties(new() { { key, "" } });
    }

    void CancelledBy(RoomPlayer player)
    {
        string name = player.Properties.Text("cancel_name");
        if (!Ids(player.Properties.Text("cancel_playerInfo")).Contains(Player.ObjectId)) return;
        if (name != nickname) MessagesUI?.AddMessageRaw($"[{RichText.Plain(name)}] " + Localization("取消匹配"), "", MessageLevel.None);
        (isMatching, connectType, returnTeamRoomName) = (false, ConnectType.ReturnTeamRoom, Team.roomName);
        PopUp.Hide();
        Client!.LeaveRoom();
    }

    /// <summary>In a team each hero is there once, unless all play the same.</summary>
    void ConfirmHero(RoomPlayer player)
    {
        if (!player.Properties.Has("chose") || Match.MatchSimulation.Verified is not { } frame || frame.Global.Status != GamePlayStatus.Lobby) return;
        int hero = player.Properties.Int("chose"), team = player.Properties.Int("team");
        if (!frame.Config.IsClone && hero != -1 && (LobbySystem.IsTaken(frame, SlotOf(frame, player.UserId, player.NickName), team, hero)
            || Room!.Players.Any(p => p != player && p.Properties.Int("team") == team && p.Properties.Int("confirmChose", -1) == hero))) return;
        player.SetProperties(new() { { "confirmChose", hero }, { Message, "ConfirmChosenHero" } });
        player.Properties["confirmChose"] = hero;             // the next one who asks may come before the echo
    }

    /// <summary>Where somebody of the room sits in its match; -1: the match doesn't know him yet.</summary>
    /// <param name="id">"" in a room that players have opened: it doesn't tell their accounts, and there they go by their names</param>
    internal static int SlotOf(Frame frame, string id, string name)
    {
        for (int slot = 0; slot < frame.PlayerCount; slot++)
            if (frame.GetPlayerData(slot) is { } player && (id != "" ? player.UserId == id : player.Nickname == name)) return slot;
        return -1;
    }

    public void OnMasterClientSwitched(RoomPlayer master)
    {
        Changed?.Invoke();
        if (!IsMaster) return;
        var (room, has) = (Room!, Room!.Properties);
        (isFillAi, isClone) = (has.Int("fillai") == 1, has.Int("isClone") == 1);          // what the last one has chosen
        if (!IsTeamMode(modeType)) return;
        var changes = new Properties();
        foreach (string seat in seats)
            if (has.Text(seat) is { Length: > 0 } id && room.Player(id) == null) changes[seat] = "";
        if (changes.Count > 0) room.SetProperties(changes);
    }

    /// <summary>Who was sent out of the team room for not confirming doesn't come back unasked.</summary>
    bool HandleKickPlayers()
    {
        var listed = Ids(Room!.Properties.Text("kickPlayers"));
        if (!listed.Contains(Player.ObjectId)) return false;
        Room.SetProperties(new() { { "kickPlayers", string.Join('&', listed.Where(id => id != Player.ObjectId)) } });
        isReconnectWithRejoinerNotFound = false;
        LeaveWith("由于您游戏未准备，已被踢出该房间");
        return true;
    }

    /// <summary>An invitation into a room that nobody is in any more.</summary>
    bool HandleInvitationPlayer()
    {
        bool isAlone = isInvitation && Room!.PlayerCount == 1;
        isInvitation = false;
        if (isAlone) LeaveWith("好友已解散该房间");
        return isAlone;
    }
}
