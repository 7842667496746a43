/*
 * Plays custom rooms and duels through the menu's own methods against a test server, where
 * TestFriend accounts act as the other players. A typical test opens the home screen, picks a mode
 * with PlayGame, waits for the lobby or the room, acts, and waits for the result. Steps such as
 * OpenHome and JoinOtherPlayer come from LobbySteps. Changes to a room travel through the server,
 * so a test waits for the effect of one step before it takes the next; without these waits the
 * steps would race. Friends skip the menu and write room or player properties directly.
 */
using Velmora.Client.Heroes;
using Velmora.Client.Lobby;
using Velmora.Client.Match;
using Velmora.Client.Tests.Core;
using Velmora.Sim;
using static Velmora.Client.Tests.Lobby.LobbySteps;

namespace Velmora.Client.Tests.Lobby;

/// <summary>Custom rooms and duels: their keys, seats, settings, chat and spectators.</summary>
[Trait("Needs", "server")]
public sealed class CustomRoomTests
{
    [Fact]
    public void Private_room_can_be_created_again_with_the_same_key_after_its_match() => TestDevice.Play(async device =>
    {
        await OpenHome(device);
        string? lastMatch = null;
        // The second round can only succeed if the first one has released the key.
        for (int round = 0; round < 2; round++)
        {
            Menu.PlayGame((int)MatchModeType.CreateRoom);
            await device.Until(static () => Menu.IsInLobby);
            Menu.CreateRoom("123456");
            // The sum of both teams is used because the test doesn't care on which side the player
            // was seated.
            await device.Until(static () => MenuManager.Room != null && Menu.CountTeam(0) + Menu.CountTeam(1) == 1);
            Menu.ChangeFillAiState();
            // The setting counts once it is back in the room's properties. Starting earlier would
            // race with the change.
            await device.Until(static () => MenuManager.Room!.Properties.Get(RoomProperties.HasBots));
            Menu.StartGame();
            await device.Press("confirmLabel");
            await device.Until(static () => RunningMatches.Current != null);
            string match = Client.Match.ServerMatch.IdOf(RunningMatches.Current!)!;
            // The id of the second match must differ from the first, otherwise the client would
            // have returned to the old match. In the first round it is compared with null.
            Assert.NotEqual(lastMatch, match);
            lastMatch = match;
            CurrentLobby.Leave(null);
            device.Show(new MainMenu());
            // The next round must not begin while the client is still a member of the old room.
            await device.Until(static () => CurrentLobby.Navigator.Membership == null);
        }
    });

    [Fact]
    public void Private_room_key_can_be_reused_while_a_player_looks_at_the_result() =>
        TestDevice.Play(async device =>
    {
        const string key = "123456";
        await OpenHome(device);
        Menu.PlayGame((int)MatchModeType.CreateRoom);
        await device.Until(static () => Menu.IsInLobby);
        Menu.CreateRoom(key);
        await device.Until(static () => MenuManager.Room != null && Menu.CountTeam(0) == 1);
        Menu.ChangeFillAiState();
        await device.Until(static () => MenuManager.Room!.Properties.Get(RoomProperties.HasBots));
        Menu.StartGame();
        await device.Press("confirmLabel");
        await device.Until(static () => RunningMatches.Current?.Verified.Global.Status == GamePlayStatus.Game);
        // The player is the only human in the match, so this one agreement is enough to end it.
        MatchSimulation.Send(new SurrenderCommand { IsSurrender = true, IsAgree = true });
        // Both must hold: the match has ended on the client, and the client has left the room on
        // the server. The result is still on the screen then.
        await device.Until(static () => RunningMatches.Current?.Verified.Global.Status == GamePlayStatus.Finished
            && CurrentLobby.Navigator.Membership == null);
        var friend = await TestFriend.SignInFriend(device);
        var room = await friend.OpenRoom(RoomProperties.GetNameForCode(key), key);
        // IsNew tells that the friend has founded a room and not entered the old one under the
        // same name.
        Assert.True(room.IsNew);
        // The player is still in the finished match, although the room is gone.
        Assert.True(Menu.gameHasStarted);
    });

    /// <summary>The server has decided the match, but the client hasn't shown its last ticks yet.</summary>
    [Fact]
    public void Match_stays_open_if_its_custom_room_closes_before_the_player_has_seen_the_end() =>
        TestDevice.Play(async device =>
    {
        await OpenHome(device);
        Menu.PlayGame((int)MatchModeType.CreateRoom);
        await device.Until(static () => Menu.IsInLobby);
        Menu.CreateRoom("123456");
        await device.Until(static () => MenuManager.Room != null && Menu.CountTeam(0) == 1);
        Menu.ChangeFillAiState();
        await device.Until(static () => MenuManager.Room!.Properties.Get(RoomProperties.HasBots));
        Menu.StartGame();
        await device.Press("confirmLabel");
        await device.Until(static () => RunningMatches.Current?.Verified.Global.Status == GamePlayStatus.Game);
        // Decides the match on the server only. The simulation on the client still has the status
        // Game, so the room closes before the player has seen an end.
        await device.Server.Change<Velmora.Server.RunningMatch>(ServerMatch.IdOf(RunningMatches.Current!)!,
            static match => match with { IsDecided = true });
        await device.Until(static () => CurrentLobby.Navigator.Membership == null);
        // Leaving the room must not pull the lobby out of its match state.
        Assert.IsType<LobbyState.Match>(CurrentLobby.State);
        Assert.True(Menu.gameHasStarted);
    });

    [Fact]
    public void Private_room_cant_be_entered_with_the_key_of_another_room() => TestDevice.Play(async device =>
    {
        string[] keys = ["111111", "222222"];
        await OpenHome(device);
        foreach (string key in keys)
        {
            var host = await TestFriend.SignInFriend(device);
            // The room's name is derived from its key, so the test can work out later which room
            // the player has entered.
            await host.OpenRoom(RoomProperties.GetNameForCode(key), key);
        }
        Menu.PlayGame((int)MatchModeType.CreateRoom);
        // Waits for both rooms, as the position of a room in the list matters for the next tap.
        await device.Until(static () => Menu.IsInLobby && Menu.OpenRooms.Count == 2);
        await device.Press("joinRoom");                                 // the lowest room in the list was created first
        await device.Until(() => device.IsShown("joinPrivateRoomView"));
        device.Screen.App.Stage.Focus!.OnTextTyped(keys[1]);            // the dialog waits for the key
        device.Press(Key.Enter);
        // The key 222222 was typed for the room 111111. It belongs to an existing room, yet it
        // must be refused, and the player must stay in the lobby.
        await device.Until(() => Menu.IsInLobby && device.HasShown("密钥错误，请重试"));
        device.Type("joinPrivateRoomInputField", keys[0]);
        await device.Press("joinPrivateRoomBtn");
        await device.Until(() => CurrentRoom == RoomProperties.GetNameForCode(keys[0]));
    });

    [Fact]
    public void Duel_gives_the_second_player_the_free_side_and_makes_the_third_a_spectator() =>
        TestDevice.Play(async device =>
    {
        await OpenHome(device);
        Menu.PlayGame((int)MatchModeType.Solo);
        await device.Until(static () => CurrentRoom != null);
        TestFriend[] friends = [await TestFriend.SignInFriend(device), await TestFriend.SignInFriend(device)];
        // Both friends join at the same time, so it is open which of them comes second.
        await Task.WhenAll(friends.Select(friend => friend.Enter(JoinMethod.Join, CurrentRoom)));
        // Both ask for side 2. One of them must get the free side 1 nevertheless, and only the
        // other may watch.
        var changes = new Properties
        {
            { PlayerProperties.RequestedSide, 2 }, { PlayerProperties.Entrance, TeamSelectEntrance.OnJoin }
        };
        await Task.WhenAll(friends.Select(friend => friend.Update(CurrentRoom!, changes, isAboutPlayer: true)));
        // The sides are sorted because the order of arrival is open. A player without a side
        // counts as -1, so the wait can't end before all three have been placed.
        await device.Until(static () => CurrentLobby.Navigator.Room!.Players
            .Select(static player => player.Properties.Get(PlayerProperties.Side, -1)).Order()
            .SequenceEqual([0, 1, 2]));
    });

    [Fact]
    public void Duel_doesnt_start_while_all_players_watch() => TestDevice.Play(async device =>
    {
        await OpenHome(device);
        Menu.PlayGame((int)MatchModeType.Solo);
        await device.Until(static () => MenuManager.Room != null && Menu.CountTeam(0) + Menu.CountTeam(1) == 1);
        Menu.SwitchObserver();
        // The only player must have left both teams before the start is tried, otherwise the duel
        // would still have somebody to play.
        await device.Until(static () => Menu.CountTeam(0) + Menu.CountTeam(1) == 0);
        Menu.StartGame();
        await device.Until(() => device.HasShown("至少要有一位玩家上场"));
    });

    [Fact]
    public void Room_chat_of_a_player_blocked_by_the_host_is_visible_only_to_that_player() =>
        TestDevice.Play(async device =>
    {
        var host = await JoinOtherPlayer(device);
        await device.Until(static () => CurrentRoom == "open");
        // The block is stored before the player writes, so the message already falls under it.
        await host.Block(Player.ObjectId);
        Menu.SendChat("miau");
        // The list pattern demands exactly one line, so the writer sees the message once and gets
        // no extra notice in the chat.
        await device.Until(static () => Menu.RoomTalk is [var line] && line.EndsWith("miau", StringComparison.Ordinal));
        Assert.Empty(await host.GetMessages("open"));
    });

    [Fact]
    public void Room_chat_hides_messages_from_players_whom_the_reader_has_blocked() => TestDevice.Play(async device =>
    {
        var host = await JoinOtherPlayer(device);
        var other = await TestFriend.SignInFriend(device);
        await device.Until(static () => CurrentRoom == "open");
        // Blocks the host in the reader's own list, unlike the test above, where the host does the
        // blocking.
        UserManager.Instance.friendBlockList.Add(host.Id);
        await other.Enter(JoinMethod.Join, "open");
        await host.Update("open", new() { { PlayerProperties.ChatText, "grr" } }, isAboutPlayer: true);
        await other.Update("open", new() { { PlayerProperties.ChatText, "miau" } }, isAboutPlayer: true);
        // The blocked host writes first and the other player second. Once the second message is
        // here, the first has had its time to arrive, so a single line proves that it was hidden.
        await device.Until(static () =>
            Menu.RoomTalk.Any(static line => line.EndsWith("miau", StringComparison.Ordinal)));
        Assert.Single(Menu.RoomTalk);
    });

    [Fact]
    public void Custom_room_keeps_its_settings_when_the_host_leaves() => TestDevice.Play(async device =>
    {
        var host = await JoinOtherPlayer(device);
        await device.Until(static () => CurrentRoom == "open");
        await host.Leave("open");
        // The change of a setting below is meant to come from the new host, so the role must have
        // passed on first.
        await device.Until(static () => MenuManager.IsMaster);
        Menu.ChangeFillAiState();
        // A missing property would count as true here, so the wait ends only when bots are
        // explicitly off. The call switches the setting over, so off means that it was on when the
        // host left.
        await device.Until(static () => !MenuManager.Room!.Properties.Get(RoomProperties.HasBots, true));
        Menu.Leave();
        // Nobody is left in the room, so it must vanish from the list as well.
        await device.Until(() => Menu is { IsInLobby: true, Page: MenuPage.RoomList } && device.IsShown("emptyRooms"));
    });

    [Fact]
    public void Spectator_who_stops_watching_returns_to_the_room_until_its_players_have_left() =>
        TestDevice.Play(async device =>
    {
        await OpenHome(device);
        var host = await TestFriend.SignInFriend(device);
        await host.OpenRoom("open");
        // Gives the host a seat. Together with the player, who joins next, that makes the two
        // seats that are awaited below.
        await host.Update("open",
            new() { { PlayerProperties.RequestedSide, 0 }, { PlayerProperties.Entrance, TeamSelectEntrance.OnJoin } },
            isAboutPlayer: true);
        Menu.PlayGame((int)MatchModeType.CreateRoom);
        await device.Until(static () => Menu.IsInLobby);
        Menu.OnQuicklyJoinRoomClick();
        await device.Until(static () => Menu.CountTeam(0) + Menu.CountTeam(1) == 2);
        Menu.SwitchObserver();
        // The player must be a spectator before the match starts, or would take part in it.
        await device.Until(static () => Menu.TeamID == MenuManager.ObserverTeamId);
        // Starts the match by the room property alone, without a confirmation in a menu.
        await host.Update("open", new() { { RoomProperties.HasStarted, true } });
        await device.Until(static () => RunningMatches.Current != null);
        GameManager.StopWatching(device.Screen.App);
        // The spectator has left the match but not the room, whose name must be unchanged.
        await device.Until(static () => Menu.Page == MenuPage.Room && CurrentRoom == "open"
            && RunningMatches.Current == null);
        Assert.True(device.IsShown("observers"));
        await host.Leave("open");
        // Without players the room has nothing left to watch, so the spectator is sent back to the
        // list.
        await device.Until(static () => Menu.Page == MenuPage.RoomList);
    });

    [Fact]
    public void Private_room_cant_be_entered_while_its_match_runs() => TestDevice.Play(async device =>
    {
        const string key = "123456";
        await OpenHome(device);
        var host = await TestFriend.SignInFriend(device);
        await host.OpenRoom(RoomProperties.GetNameForCode(key), key);
        await host.Update(RoomProperties.GetNameForCode(key), new() { { RoomProperties.HasStarted, true } });
        Menu.PlayGame((int)MatchModeType.CreateRoom);
        await device.Until(static () => Menu.IsInLobby);
        Menu.JoinByKey(key, "");
        // The key is right, so only the running match can be the reason for the refusal.
        await device.Until(() => device.HasShown("该房间已开始游戏") && Menu.IsInLobby);
        Assert.Null(RunningMatches.Current);
    });

    [Fact]
    public void Hero_choice_doesnt_need_the_host_and_survives_a_restart_of_the_client() =>
        TestDevice.Play(async device =>
    {
        var host = await JoinOtherPlayer(device);
        await device.Until(static () => Menu.CountTeam(0) == 1);
        await host.Update("open", new() { { RoomProperties.HasStarted, true } });
        await device.Until(static () => RunningMatches.Current?.Verified.GetPlayerData(0) != null);
        // The last scene in the list is the one on top, here the choice of heroes.
        var choice = device.Screen.App.Scenes.All[^1].Root.GetComponentInChildren<CharacterSelectionManager>()!;
        // Takes the first hero that the player owns, since the index refers to the complete list
        // of heroes.
        int heroIndex = Array.FindIndex(GameData.Heroes, static hero => HeroCollection.Owns(hero));
        // The hero is chosen but not locked, so the test covers a choice that could still change.
        choice.OnHeroSelection(heroIndex, isLock: false, playSound: false);
        // The choice must be in the verified state before the restart, because the new scene can
        // only restore what has been confirmed there.
        await device.Until(() => RunningMatches.Current!.Verified.GetPlayerData(0)!.HeroIndex == heroIndex);
        device.Show(new MainMenu());                                                 // as after a restart of the client
        await device.Until(() =>
        {
            // Looks for the scene and its manager anew at each attempt, as the old ones are gone.
            // While there is no manager the comparison with null is false and the wait goes on.
            var scene = device.Screen.App.Scenes.All[^1];
            return scene.Root.GetComponentInChildren<CharacterSelectionManager>()?.CurrentHeroIndex == heroIndex;
        }, "the hero is still chosen");
    });

    [Theory]
    [InlineData(MatchModeType.CreateRoom)]
    [InlineData(MatchModeType.Solo)]
    public void Custom_rooms_and_duels_of_new_players_are_visible_to_others(MatchModeType mode) =>
        TestDevice.Play(async device =>
    {
        // Zero matches played make the account count as new.
        Player.matchData.totalField = 0;
        device.Show(new MainMenu());
        Menu.PlayGame((int)mode);
        // A custom room needs the lobby and a quick join first, while a duel leads straight into a
        // room.
        if (mode == MatchModeType.CreateRoom)
        {
            await device.Until(static () => Menu.IsInLobby);
            Menu.OnQuicklyJoinRoomClick();
        }
        await device.Until(static () => MenuManager.Room != null);
        Assert.True(MenuManager.Room!.IsVisible);
    });

    [Fact]
    public void Duel_without_an_opponent_is_played_against_a_bot() => TestDevice.Play(async device =>
    {
        device.Show(new MainMenu());
        Menu.PlayGame((int)MatchModeType.Solo);
        await device.Until(static () => Menu.CountTeam(0) + Menu.CountTeam(1) == 1);
        // Only one seat is taken and bots haven't been switched on, unlike in the custom rooms
        // above. The duel must start all the same.
        Menu.StartGame();
        await device.Until(static () => CurrentLobby.State is LobbyState.Match);
    });
}
