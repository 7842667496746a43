using Velmora.Client.Lobby;
using Velmora.Client.Tests.Core;
using Velmora.Sim;

namespace Velmora.Client.Tests.Lobby;

/// <summary>The lobby at a server, from room to room.</summary>
[Trait("Needs", "server")]
public sealed class RoomRoadTests
{
    const int PlayedBefore = 10;

    static UserManager Own => UserManager.Instance;
    static MenuManager Lobby => MenuManager.Instance!;

    /// <summary>Home, for somebody who may meet others. However long he searches, no bots come.</summary>
    static async Task Open(Device device, int level = MatchLevel.Highest)
    {
        (Own.isCompletedNoviceGuidance, Own.quickMatchConfig) = (true, null);
        await TapDataStorage.Instance.SetBattleData(PlayedBefore, Own.matchData = new() { ["totalField"] = PlayedBefore, ["level"] = level });
        Own.totalField = PlayedBefore;
        device.Show(new MainMenu());
    }

    /// <summary>Somebody else, without a lobby of his own.</summary>
    static RoomGuest Guest(Connection road, string name, int run) => new(Own.FixedRegion, $"{Cloud.Edition.Rooms.AppId} {MenuManager.matchVersion}", name, road.Id, run);

    [Fact]
    public void A_search_goes_on_in_a_fuller_room_and_called_off_by_a_friend_leads_back_to_their_room() => Device.Play(async device =>
    {
        await Open(device);
        Lobby.PlayGame((int)MatchModeType.Matching);
        await device.Until(() => Lobby.Team.CanStart);
        string home = MenuManager.Room!.Name;
        Lobby.Say("ready?");
        await device.Until(() => Lobby.RoomTalk.Count == 1);
        Lobby.Team.OnStartMatching();
        await device.Until(() => Lobby.isMatching && MenuManager.Room != null && MenuManager.Room.Name != home);
        string first = MenuManager.Room!.Name;
        Lobby.connectType = ConnectType.ChangeRoom;
        UIMain.Client!.LeaveRoom();
        await device.Until(() => MenuManager.Room != null && MenuManager.Room.Name != first);
        Assert.True(Lobby.isMatching);
        Assert.Single(Lobby.RoomTalk);
        var (mate, _) = await device.Server.Enter();
        string room = MenuManager.Room!.Name;
        var place = await mate.Ask(new SeekRoom(Guest(mate, "mate", 1), 1, Seeking.Join, room));
        var no = new Properties { { "cancel_name", "mate" }, { "cancel_playerInfo", Own.ObjectId }, { "callbackMethod", "MatchCancel" } };
        await mate.Ask(new WriteRoom(Guest(mate, "mate", 1), room, [new(2, place.You, no)]));
        await device.Until(() => MenuManager.Room?.Name == home && Lobby.Team.CanStart && !Lobby.isMatching);
        Assert.Empty(Lobby.RoomTalk);
    });

    /// <summary>He has opened a room that a newcomer's search finds, and does nothing more.</summary>
    [Fact]
    public void An_idle_master_keeps_nobody_from_his_match() => Device.Play(async device =>
    {
        await Open(device, level: 1);
        var (idler, _) = await device.Server.Enter();
        var search = new RoomSearch(6, RoomFilters.Of(new(MatchModeType.Matching, 1, IsTeam: false, IsTrio: false, 1)));
        var has = new Properties { { InRoom.Mode, MatchModeType.Matching }, { InRoom.Version, MenuManager.matchVersion }, { InRoom.HasBegun, false }, { InRoom.Level, 1 }, { InRoom.Openness, 0 }, { InRoom.Teams, 0 }, { InRoom.IsForTrios, "false" } };
        string trap = (await idler.Ask(new SeekRoom(Guest(idler, "idler", 1), 1, Seeking.JoinRandomOrCreate, null, search, new(6) { Properties = has, LobbyProperties = InRoom.SearchedBy }))).Name;
        Lobby.PlayGame((int)MatchModeType.Matching);
        await device.Until(static () => Lobby.Team.CanStart);
        Lobby.Team.OnStartMatching();
        await device.Until(() => MenuManager.Room?.Name == trap);
        await device.Until(static () => MenuManager.Room!.Properties.Get(InRoom.HasBegun));
    });

    [Theory]
    [InlineData(MatchModeType.CreateRoom)]
    [InlineData(MatchModeType.Solo)]
    public void A_newcomer_can_be_found_where_he_waits_for_people(MatchModeType mode) => Device.Play(async device =>
    {
        Own.totalField = 0;
        device.Show(new MainMenu());
        Lobby.PlayGame((int)mode);
        if (mode == MatchModeType.CreateRoom)
        {
            await device.Until(() => Lobby.IsInLobby);
            Lobby.OnQuicklyJoinRoomClick();
        }
        await device.Until(() => MenuManager.Room != null);
        Assert.True(MenuManager.Room!.IsVisible);
    });

    [Fact]
    public void A_search_outlives_a_broken_connection_and_ends_when_its_room_has_gone() => Device.Play(async device =>
    {
        await Open(device);
        Lobby.AIMatchPlay();
        await device.Until(static () => Lobby.PopUp.IsShown);
        UIMain.Client!.Disconnect(DisconnectCause.ExceptionOnConnect);                 // the server wasn't there yet
        await device.Until(static () => Lobby.isMatching && MenuManager.Room != null);
        Lobby.Memory.Room = "gone";
        Lobby.Connect(reconnect: true);
        await device.Until(static () => !Lobby.isMatching && !Lobby.PopUp.IsShown);

        Lobby.PlayGame((int)MatchModeType.Matching);
        await device.Until(static () => Lobby.Team.CanStart);
        Lobby.Team.OnStartMatching();
        await device.Until(static () => Lobby.isMatching && MenuManager.Room == null);
        Lobby.Team.OnMatchCancel();                                                    // nobody is there to hear it
        UIMain.Client!.Disconnect(DisconnectCause.ClientTimeout);
        await device.Until(static () => MenuManager.Room != null);
        Assert.Equal((true, true, false), (Lobby.isMatching, Lobby.PopUp.IsShown, MenuManager.Room!.Properties.Has("ROOM-TYPE")));
    });

    [Fact]
    public void A_quick_press_leads_into_a_room_that_somebody_has_opened_and_his_choice_holds_when_he_leaves() => Device.Play(async device =>
    {
        await Open(device);
        var (host, _) = await device.Server.Enter();
        var guest = Guest(host, "host", 1);
        var room = new Properties { { "C0", (int)MatchModeType.CreateRoom }, { "C1", 0 }, { "C2", "0" }, { "C3", MenuManager.matchVersion }, { "C4", 0 }, { "fillai", 1 } };
        await host.Ask(new SeekRoom(guest, 1, Seeking.Create, "open", null, new(10) { Properties = room, LobbyProperties = ["C0", "C1", "C2", "C3", "C4"] }));
        Lobby.PlayGame((int)MatchModeType.CreateRoom);
        await device.Until(static () => Lobby.IsInLobby);
        Lobby.OnQuicklyJoinRoomClick();
        await device.Until(static () => MenuManager.Room?.Name == "open");
        await host.Ask(new LeaveRoom(guest, "open", ComesBack: false));
        await device.Until(static () => MenuManager.IsMaster);
        Lobby.ChangeFillAiState();
        await device.Until(static () => MenuManager.Room!.Properties.Int("fillai") == 0);
    });

    [Theory]
    [InlineData(MatchModeType.Matching, MenuPage.TeamRoom, "team")]
    [InlineData(MatchModeType.CreateRoom, MenuPage.RoomList, "rooms")]
    [InlineData(MatchModeType.Solo, MenuPage.Room, "room")]
    public void Who_goes_home_while_the_line_is_broken_stays_there(MatchModeType mode, MenuPage page, string table) => Device.Play(async device =>
    {
        await Open(device);
        Lobby.PlayGame((int)mode);
        await device.Until(() => Lobby.Page == page && Panel.In(device.Screen.App.Scenes.All[0], table) is { IsOpen: true });
        UIMain.Client!.Disconnect(DisconnectCause.ClientTimeout);
        await device.Until(static () => UIMain.Client!.State == RoomClientState.Disconnected);
        Panel.In(device.Screen.App.Scenes.All[0], table)!.Close();
        Lobby.Recover();                                                               // as it does by itself after a second
        Assert.Equal((MenuPage.Home, RoomClientState.Disconnected, ""), (Lobby.Page, UIMain.Client!.State, Lobby.Memory.Room));
    });

    [Fact]
    public void A_search_can_be_called_off_before_there_is_a_room() => Device.Play(async device =>
    {
        await Open(device);
        Lobby.AIMatchPlay();
        await device.Until(static () => Lobby.PopUp.IsShown);
        Lobby.PopUp.Cancel!();
        Assert.False(Lobby.PopUp.IsShown);
        await device.Until(static () => UIMain.Client!.State == RoomClientState.Disconnected);
        Assert.Equal((false, MenuPage.Home), (Lobby.isMatching, Lobby.Page));
    });

    [Fact]
    public void Who_has_to_wait_cannot_search_before_his_record_says_so() => Device.Play(async device =>
    {
        await TapDataStorage.Instance.SetSuspensionForm(DateTimeUtil.GetBeiJingSecondsTimestamp() + 3600, 1);
        TapDataStorage.Instance.ClearMemoryData();
        var late = new TaskCompletionSource();
        device.Delay = asked => asked.Body.GetRawText().Contains("SuspensionForm") ? late.Task : Task.CompletedTask;
        await Open(device);
        Lobby.PlayGame((int)MatchModeType.Matching);
        late.SetResult();
        await device.Until(() => device.IsShown("suspension"));
        Assert.Null(UIMain.Client);
    });

    /// <summary>Somebody else has opened a room. This player is called there, or remembers that he was in it.</summary>
    [Fact]
    public void A_room_that_has_gone_on_without_a_player_tells_him_so() => Device.Play(async device =>
    {
        await Open(device);
        var (host, other) = await device.Server.Enter();
        string me = Own.ObjectId;
        var cases = new (Properties Room, bool IsBack, string? Toast, Func<bool> Then)[]
        {
            (new(), false, null, () => Lobby.Page == MenuPage.TeamRoom && MenuManager.Room!.PlayerCount == 2 && Array.TrueForAll(Lobby.Team.Seats, static seat => seat?.IsBack != false)),
            (new() { { "IsStartMatching", true }, { "matchAllPlayerInfo", other.Id } }, false, "该房间已开始匹配", IsHome),
            (new() { { "kickPlayers", $"{other.Id}&{me}" } }, false, "由于您游戏未准备，已被踢出该房间", IsHome),
            (new() { { "C4", 1 } }, false, "该房间已开始游戏", IsHome),
            (new() { { "C4", 1 }, { "GAME_START_TIME", 1L } }, true, "你回来时，这场对局已经结束了", IsHome),
            (new() { { "matchAllPlayerInfo", other.Id } }, true, null, IsHome),
            (new() { { "matchAllPlayerInfo", $"{other.Id}&{me}" }, { "C0", 6 } }, true, null, () => Lobby is { isMatching: true, modeType: MatchModeType.LadderMatching, PopUp.IsShown: true }),
            (new() { { "matchAllPlayerInfo", $"{other.Id}&{me}" }, { "ROOM-TYPE", "TeamRoom" } }, true, null, () => Lobby.Page == MenuPage.TeamRoom && !Lobby.isMatching),
            (new() { { "matchAllPlayerInfo", $"{other.Id}&{me}" }, { "ROOM-TYPE", "TeamRoom" }, { "IsStartMatching", true } }, true, null, () => Lobby.isMatching && Lobby.Team.IsTeamMatching)
        };
        Lobby.Team.previousMatchAllPlayerInfos.Add("he comes to another room");
        for (int i = 0; i < cases.Length; i++)
        {
            var (room, isBack, toast, then) = cases[i];
            var guest = Guest(host, "host", i + 1);
            if (!room.Has("C0")) room["C0"] = 0;
            await host.Ask(new SeekRoom(guest, 1, Seeking.Create, "room" + i, null, new(3) { Properties = room }));
            if (room.Has("GAME_START_TIME")) await PlayOut(host, new(guest, "room" + i));
            if (isBack)
            {
                Lobby.Memory.Room = "room" + i;
                Lobby.Connect(reconnect: true);
            }
            else Lobby.Follow("room" + i, MatchModeType.Matching);
            bool isTold = toast == null;
            await device.Until(() => (isTold |= Lobby.MessagesUI!.Rows.Any(row => ((Widget)row).Text == MenuManager.Localization(toast!))) && then());
            Lobby.PopUp.Hide();
            Lobby.isMatching = false;
            Lobby.GameEndDisconnect();
            await device.Until(IsHome);
        }

        // All have left, and bots play the rest.
        static async Task PlayOut(Connection who, EnterMatch match)
        {
            using (var link = await NetworkLink.Enter(who, match, new MatchRules()))
                for (; link.Log.Count == 0; await Task.Delay(5))
                {
                    link.Update(0);
                    link.Flush();
                }
            while (true)
                try
                {
                    await who.Ask(match);
                    await Task.Delay(100);
                }
                catch (CloudException over) when (over.Code == Refused.NotFound) { return; }
        }

        static bool IsHome() => MenuManager.Room == null && Lobby.Page == MenuPage.Home && UIMain.Client is { State: RoomClientState.Disconnected };
    });

    /// <summary>A server may go down between the room's start and the first player's way into the match.</summary>
    [Fact]
    public void A_match_that_nobody_has_entered_begins_for_who_comes_back_and_keeps_its_room() => Device.Play(async device =>
    {
        await Open(device);
        var (host, _) = await device.Server.Enter();
        await host.Ask(new SeekRoom(Guest(host, "host", 1), 1, Seeking.Create, "begun", null, new(3) { Properties = new() { { "C0", 0 }, { "C4", 1 }, { "GAME_START_TIME", 0L } } }));
        Lobby.Memory.Room = "begun";
        device.Loses = "\"Language\"";                                                   // and he asks again
        _ = device.Enter();                                                            // the game starts anew
        device.Show(new MainMenu());
        Lobby.AIMatchPlay();                                                           // he forgets where he was
        await device.Until(static () => RunningMatches.Current != null);
        Assert.Equal(MatchModeType.Matching, Lobby.modeType);
        UIMain.Client!.Disconnect(DisconnectCause.ClientTimeout);
        await device.Until(static () => MenuManager.Room != null);
        Assert.Equal("begun", Lobby.Memory.Room);
    });
}
