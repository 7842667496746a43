using Velmora.Client.Lobby;
using Velmora.Screen.Text;
using Velmora.Sim;
using Velmora.Simulation;

namespace Velmora.Client;

/// <summary>Clients of a room talk through what they write of themselves: each change that names a message is one.</summary>
public partial class MenuManager
{
    const string None = "-1";

    /// <summary>The master has agreed to this player's hero, or has chosen for him.</summary>
    public Action<int, bool>? ChoseHeroEvent;

    /// <summary>Somebody says something while heroes are chosen.</summary>
    public Action<RoomPlayer, string>? CharacterSelectionChat;

    public void OnRoomPropertiesUpdate(Properties changed)
    {
        var has = Room!.Properties;
        Changed?.Invoke();
        if (gameHasStarted) return;
        if (IsTeamMode(modeType) && InRoom.Seats.Any(changed.Has))
        {
            if (has.Get(InRoom.IsSearching)) Team.StartMatching(isReconnect: true, has.Get(InRoom.LineUp), has.Get(InRoom.Leader));
            if (IsMaster && isRematch && Room.PlayerCount == rematchPlayerCount) Send("StartMatching");
            // Somebody who came in the same moment has taken the same seat: the later one has it.
            if (Array.TrueForAll(InRoom.Seats, seat => has.Get(seat) != Player.ObjectId)) SetPlayerIndex(Player.ObjectId);
        }
        if (!changed.Get(InRoom.HasBegun)) return;
        Status((modeType == MatchModeType.Qualifying ? "匹配&" : "排位&") + DateTimeUtil.GetSecondsTimestamp());
        if (modeType == MatchModeType.AIMatching && !Client!.LocalPlayer.Properties.Has(InPlayer.Side))
        {
            Memory.Team = 0;
            Client.LocalPlayer.SetProperties(new() { { InPlayer.Side, 0 }, { InPlayer.Message, "SetLocalTeamId" } });
        }
        StartMatchSimulation(isRejoin: false);
    }

    public void OnPlayerPropertiesUpdate(RoomPlayer player, Properties changed)
    {
        switch (changed.Get(InPlayer.Message))
        {
            case "RoomSetTeam": TakeSide(player); break;
            case "SetLocalTeamId" when player.IsLocal && player.Properties.Has(InPlayer.Side): Memory.Team = player.Properties.Get(InPlayer.Side); break;
            case "MatchCancel": CancelledBy(player); break;
            case "StartMatching":
                isRematch = false;
                Team.StartMatching(isReconnect: false, [], "");
                break;
            case "ChoseHero" when IsMaster: ConfirmHero(player); break;
            case "ConfirmChosenHero" when player.IsLocal && player.Properties.Get(InPlayer.Hero) is >= 0 and var hero:
                ChoseHeroEvent?.Invoke(hero, player.Properties.Get(InPlayer.IsSure));
                break;
            case "SelectionChat": Hear(player, InPlayer.SaysChoosing, text => CharacterSelectionChat?.Invoke(player, text)); break;
            case "RoomChat": Hear(player, InPlayer.Says, text => Chat(player, text)); break;
        }
        Changed?.Invoke();
    }

    /// <summary>Says something to all in the room, the player himself included.</summary>
    public void Send(string message, Key<string>? key = null, string value = "")
    {
        var own = new Properties { { InPlayer.Message, message } };
        if (key != null) own.Add(key, value);
        Client?.LocalPlayer?.SetProperties(own);
    }

    /// <summary>The sender takes back what he said: who comes later isn't told again.</summary>
    static void Hear(RoomPlayer player, Key<string> key, Action<string> then)
    {
        string text = player.Properties.Get(key);
        if (string.IsNullOrWhiteSpace(text)) return;
        then(text);
        if (player.IsLocal) player.SetProperties(new() { { key, "" } });
    }

    void CancelledBy(RoomPlayer player)
    {
        string name = player.Properties.Get(InPlayer.CallsOff);
        if (!player.Properties.Get(InPlayer.CallsOffFor).Contains(Player.ObjectId)) return;
        if (name != nickname) MessagesUI?.AddMessageRaw($"[{RichText.Plain(name)}] " + Localization("取消匹配"), "", MessageLevel.None);
        (isMatching, connectType, returnTeamRoomName) = (false, ConnectType.ReturnTeamRoom, Team.roomName);
        PopUp.Hide();
        Client!.LeaveRoom();
    }

    /// <summary>In a team each hero is there once, unless all play the same.</summary>
    void ConfirmHero(RoomPlayer player)
    {
        if (!player.Properties.Has(InPlayer.WantedHero) || Match.MatchSimulation.Verified is not { } frame || frame.Global.Status != GamePlayStatus.Lobby) return;
        int hero = player.Properties.Get(InPlayer.WantedHero), team = player.Properties.Get(InPlayer.Side);
        if (!frame.Config.IsClone && hero != -1 && (LobbySystem.IsTaken(frame, SlotOf(frame, player.UserId, player.NickName), team, hero)
            || Room!.Players.Any(p => p != player && p.Properties.Get(InPlayer.Side) == team && p.Properties.Get(InPlayer.Hero) == hero))) return;
        player.SetProperties(new() { { InPlayer.Hero, hero }, { InPlayer.Message, "ConfirmChosenHero" } });
        player.Properties.Add(InPlayer.Hero, hero);             // the next one who asks may come before the echo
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
        calm = Calm;
        var (room, has) = (Room!, Room!.Properties);
        (isFillAi, isClone) = (has.Get(InRoom.HasBots), has.Get(InRoom.AreClones));          // what the last one has chosen
        if (!IsTeamMode(modeType)) return;
        var changes = new Properties();
        foreach (var seat in InRoom.Seats)
            if (has.Get(seat) is { Length: > 0 } id && room.Player(id) == null) changes.Add(seat, "");
        if (changes.Count > 0) room.SetProperties(changes);
    }

    /// <summary>Who was sent out of the team room for not confirming doesn't come back unasked.</summary>
    bool HandleKickPlayers()
    {
        var listed = Room!.Properties.Get(InRoom.SentOut);
        if (!listed.Contains(Player.ObjectId)) return false;
        Room.SetProperties(new() { { InRoom.SentOut, [.. listed.Where(id => id != Player.ObjectId)] } });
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
