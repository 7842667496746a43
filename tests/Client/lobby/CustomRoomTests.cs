using Velmora.Client.Heroes;
using Velmora.Client.Lobby;
using Velmora.Client.Match;
using Velmora.Client.Tests.Core;
using Velmora.Sim;
using static Velmora.Client.Tests.Lobby.LobbySteps;

namespace Velmora.Client.Tests.Lobby;

/// <summary>Rooms that players open for others: who gets which place, who says how it is played, and what is left when he goes.</summary>
[Trait("Needs", "server")]
public sealed class CustomRoomTests
{
    [Fact]
    public void A_private_room_is_played_again_with_the_same_digits() => TestDevice.Play(async device =>
    {
        await Open(device);
        string? first = null;
        for (int evening = 0; evening < 2; evening++)
        {
            Menu.PlayGame((int)MatchModeType.CreateRoom);
            await device.Until(static () => Menu.IsInLobby);
            Menu.CreateRoom("123456");
            await device.Until(static () => MenuManager.Room != null && Menu.CountTeam(0) + Menu.CountTeam(1) == 1);
            Menu.ChangeFillAiState();
            await device.Until(static () => MenuManager.Room!.Properties.Get(RoomProperties.HasBots));
            Menu.StartGame();
            await device.Press("confirmLabel");
            await device.Until(static () => RunningMatches.Current != null);
            string match = Client.Match.ServerMatch.IdOf(RunningMatches.Current!)!;
            Assert.NotEqual(first, match);
            first = match;
            Game.Leave(null);
            device.Show(new MainMenu());
            await device.Until(static () => Game.Navigator.Here == null);
        }
    });

    [Fact]
    public void Who_still_looks_at_how_his_match_has_ended_keeps_its_key_from_nobody() => TestDevice.Play(async device =>
    {
        const string key = "123456";
        await Open(device);
        Menu.PlayGame((int)MatchModeType.CreateRoom);
        await device.Until(static () => Menu.IsInLobby);
        Menu.CreateRoom(key);
        await device.Until(static () => MenuManager.Room != null && Menu.CountTeam(0) == 1);
        Menu.ChangeFillAiState();
        await device.Until(static () => MenuManager.Room!.Properties.Get(RoomProperties.HasBots));
        Menu.StartGame();
        await device.Press("confirmLabel");
        await device.Until(static () => RunningMatches.Current?.Verified.Global.Status == GamePlayStatus.Game);
        MatchSimulation.Send(new SurrenderCommand { IsSurrender = true, IsAgree = true });
        await device.Until(static () => RunningMatches.Current?.Verified.Global.Status == GamePlayStatus.Finished && Game.Navigator.Here == null);
        Assert.True((await (await TestFriend.SignInFriend(device)).OpenRoom(RoomProperties.NameForKey(key), key)).IsNew);
        Assert.True(Menu.gameHasStarted);
    });

    /// <summary>The server has judged it, and his game has yet to show him the last ticks.</summary>
    [Fact]
    public void Whose_room_ends_before_he_has_seen_the_end_of_his_match_stays_in_it() => TestDevice.Play(async device =>
    {
        await Open(device);
        Menu.PlayGame((int)MatchModeType.CreateRoom);
        await device.Until(static () => Menu.IsInLobby);
        Menu.CreateRoom("123456");
        await device.Until(static () => MenuManager.Room != null && Menu.CountTeam(0) == 1);
        Menu.ChangeFillAiState();
        await device.Until(static () => MenuManager.Room!.Properties.Get(RoomProperties.HasBots));
        Menu.StartGame();
        await device.Press("confirmLabel");
        await device.Until(static () => RunningMatches.Current?.Verified.Global.Status == GamePlayStatus.Game);
        await device.Server.Change<Velmora.Server.RunningMatch>(ServerMatch.IdOf(RunningMatches.Current!)!, static match => match with { IsDecided = true });
        await device.Until(static () => Game.Navigator.Here == null);
        Assert.IsType<LobbyState.Match>(Game.State);
        Assert.True(Menu.gameHasStarted);
    });

    [Fact]
    public void The_key_of_another_room_doesnt_open_the_one_that_was_tapped() => TestDevice.Play(async device =>
    {
        string[] keys = ["111111", "222222"];
        await Open(device);
        foreach (string key in keys) await (await TestFriend.SignInFriend(device)).OpenRoom(RoomProperties.NameForKey(key), key);
        Menu.PlayGame((int)MatchModeType.CreateRoom);
        await device.Until(static () => Menu.IsInLobby && Menu.OpenRooms.Count == 2);
        await device.Press("joinRoom");                                                 // the lowest one, which was there first
        await device.Until(() => device.IsShown("joinPrivateRoomView"));
        device.Type("joinPrivateRoomInputField", keys[1]);
        await device.Press("joinPrivateRoomBtn");
        await device.Until(() => Menu.IsInLobby && device.HasRead("密钥错误，请重试"));
        device.Type("joinPrivateRoomInputField", keys[0]);
        await device.Press("joinPrivateRoomBtn");
        await device.Until(() => Here == RoomProperties.NameForKey(keys[0]));
    });

    [Fact]
    public void Somebody_new_in_the_room_of_a_duel_gets_the_free_side_and_the_third_one_watches() => TestDevice.Play(async device =>
    {
        await Open(device);
        Menu.PlayGame((int)MatchModeType.Solo);
        await device.Until(static () => Here != null);
        TestFriend[] both = [await TestFriend.SignInFriend(device), await TestFriend.SignInFriend(device)];
        await Task.WhenAll(both.Select(mate => mate.Enter(JoinMethod.Join, Here)));
        var wish = new Properties { { PlayerProperties.WantedSide, 2 }, { PlayerProperties.Entrance, TeamSelectEntrance.OnJoin } };
        await Task.WhenAll(both.Select(mate => mate.Write(Here!, wish, ofHimself: true)));
        await device.Until(static () => Game.Navigator.Room!.Players.Select(static player => player.Properties.Get(PlayerProperties.Side, -1)).Order()
            .SequenceEqual([0, 1, 2]));
    });

    [Fact]
    public void Whom_the_leader_of_a_room_has_blocked_reads_his_own_words_and_nobody_else_does() => TestDevice.Play(async device =>
    {
        var host = await JoinSomebody(device);
        await device.Until(static () => Here == "open");
        await host.Block(Own.ObjectId);
        Menu.Say("miau");
        await device.Until(static () => Menu.RoomTalk is [var line] && line.EndsWith("miau", StringComparison.Ordinal));
        Assert.Empty(await host.GetChanges("open"));
    });

    [Fact]
    public void Whom_the_player_has_blocked_he_does_not_hear_in_somebody_elses_room() => TestDevice.Play(async device =>
    {
        var (host, other) = (await JoinSomebody(device), await TestFriend.SignInFriend(device));
        await device.Until(static () => Here == "open");
        UserManager.Instance.friendBlockList.Add(host.Id);
        await other.Enter(JoinMethod.Join, "open");
        foreach (var (mate, words) in new[] { (host, "grr"), (other, "miau") })
            await mate.Write("open", new() { { PlayerProperties.ChatText, words } }, ofHimself: true);
        await device.Until(static () => Menu.RoomTalk.Any(static line => line.EndsWith("miau", StringComparison.Ordinal)));
        Assert.Single(Menu.RoomTalk);
    });

    [Fact]
    public void The_choices_of_a_room_hold_when_the_one_who_made_them_leaves() => TestDevice.Play(async device =>
    {
        var host = await JoinSomebody(device);
        await device.Until(static () => Here == "open");
        await host.Leave("open");
        await device.Until(static () => MenuManager.IsMaster);
        Menu.ChangeFillAiState();
        await device.Until(static () => !MenuManager.Room!.Properties.Get(RoomProperties.HasBots, true));
        Menu.Leave();
        await device.Until(() => Menu is { IsInLobby: true, Page: MenuPage.RoomList } && device.IsShown("emptyRooms"));
    });

    [Fact]
    public void Who_stops_watching_is_in_the_room_again_as_long_as_its_players_are() => TestDevice.Play(async device =>
    {
        await Open(device);
        var host = await TestFriend.SignInFriend(device);
        await host.OpenRoom("open");
        await host.Write("open",
            new() { { PlayerProperties.WantedSide, 0 }, { PlayerProperties.Entrance, TeamSelectEntrance.OnJoin } }, ofHimself: true);
        Menu.PlayGame((int)MatchModeType.CreateRoom);
        await device.Until(static () => Menu.IsInLobby);
        Menu.OnQuicklyJoinRoomClick();
        await device.Until(static () => Menu.CountTeam(0) + Menu.CountTeam(1) == 2);
        Menu.SwitchObserver();
        await device.Until(static () => Menu.TeamID == MenuManager.ObserverTeamId);
        await host.Write("open", new() { { RoomProperties.HasStarted, true } });
        await device.Until(static () => RunningMatches.Current != null);
        GameManager.StopWatching(device.Screen.App);
        await device.Until(static () => Menu.Page == MenuPage.Room && Here == "open" && RunningMatches.Current == null);
        Assert.True(device.IsShown("observers"));
        await host.Leave("open");
        await device.Until(static () => Menu.Page == MenuPage.RoomList);
    });

    [Fact]
    public void Who_types_the_key_of_a_room_whose_match_runs_reads_so_and_is_out_again() => TestDevice.Play(async device =>
    {
        const string key = "123456";
        await Open(device);
        var host = await TestFriend.SignInFriend(device);
        await host.OpenRoom(RoomProperties.NameForKey(key), key);
        await host.Write(RoomProperties.NameForKey(key), new() { { RoomProperties.HasStarted, true } });
        Menu.PlayGame((int)MatchModeType.CreateRoom);
        await device.Until(static () => Menu.IsInLobby);
        Menu.JoinByKey(key, "");
        await device.Until(() => device.HasRead("该房间已开始游戏") && Menu.IsInLobby);
        Assert.Null(RunningMatches.Current);
    });

    [Fact]
    public void A_hero_is_chosen_without_the_master_of_the_room_and_is_there_again_after_a_restart() => TestDevice.Play(async device =>
    {
        var host = await JoinSomebody(device);
        await device.Until(static () => Menu.CountTeam(0) == 1);
        await host.Write("open", new() { { RoomProperties.HasStarted, true } });
        await device.Until(static () => RunningMatches.Current?.Verified.GetPlayerData(0) != null);
        var choice = device.Screen.App.Scenes.All[^1].Root.GetComponentInChildren<CharacterSelectionManager>()!;
        int wanted = Array.FindIndex(GameData.Heroes, static hero => HeroCollection.Owns(hero));
        choice.OnHeroSelection(wanted, isLock: false, playSound: false);
        await device.Until(() => RunningMatches.Current!.Verified.GetPlayerData(0)!.HeroIndex == wanted);
        device.Show(new MainMenu());                                                    // as when his game begins anew
        await device.Until(() => device.Screen.App.Scenes.All[^1].Root.GetComponentInChildren<CharacterSelectionManager>()?.CurrentHeroIndex == wanted);
    });

    [Theory]
    [InlineData(MatchModeType.CreateRoom)]
    [InlineData(MatchModeType.Solo)]
    public void A_newcomer_can_be_found_where_he_waits_for_people(MatchModeType mode) => TestDevice.Play(async device =>
    {
        Own.matchData.totalField = 0;
        device.Show(new MainMenu());
        Menu.PlayGame((int)mode);
        if (mode == MatchModeType.CreateRoom)
        {
            await device.Until(static () => Menu.IsInLobby);
            Menu.OnQuicklyJoinRoomClick();
        }
        await device.Until(static () => MenuManager.Room != null);
        Assert.True(MenuManager.Room!.IsVisible);
    });

    [Fact]
    public void A_duel_to_which_nobody_comes_is_played_against_a_bot() => TestDevice.Play(async device =>
    {
        device.Show(new MainMenu());
        Menu.PlayGame((int)MatchModeType.Solo);
        await device.Until(static () => Menu.CountTeam(0) + Menu.CountTeam(1) == 1);
        Menu.StartGame();
        await device.Until(static () => Game.State is LobbyState.Match);
    });
}
