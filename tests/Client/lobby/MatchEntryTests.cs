using Velmora.Client.Lobby;
using Velmora.Client.Match;
using Velmora.Client.Tests.Core;
using Velmora.Sim;
using static Velmora.Client.Tests.Lobby.LobbySteps;

namespace Velmora.Client.Tests.Lobby;

/// <summary>From the press on "Match" to the first tick: who is led to whom, and what ends a search.</summary>
[Trait("Needs", "server")]
public sealed class MatchEntryTests
{
    [Fact]
    public void Who_searches_goes_on_in_the_same_room_when_his_line_is_back() => TestDevice.Play(async device =>
    {
        var (_, room, _) = await Search(device);
        foreach (var cause in new[] { DisconnectCause.ClientTimeout, DisconnectCause.ExceptionOnConnect })
        {
            UIMain.Client!.Disconnect(cause);
            await device.Until(static () => Here == null);
            Assert.True(Menu is { isMatching: true, PopUp.IsShown: true });
            await device.Until(() => Here == room);
        }
    });

    [Fact]
    public void The_first_match_of_a_newcomer_begins_at_once_in_the_room_of_its_search() => TestDevice.Play(async device =>
    {
        string home = await Gather(device, played: 0);
        Menu.Team.OnStartMatching();
        await device.Until(static () => Game.State is LobbyState.Match);
        Assert.NotEqual(home, Here);
    });

    [Fact]
    public void A_newcomer_is_led_to_no_strangers_whoever_was_there_first_nor_are_his_friends() => TestDevice.Play(async device =>
    {
        var stranger = await TestFriend.SignInFriend(device);
        string first = (await stranger.Search()).Name;
        var newcomer = await TestFriend.SignInFriend(device, played: 2);
        Assert.NotEqual(first, (await newcomer.Search()).Name);
        await Gather(device);
        var friend = await InviteFriend(device, played: 2);
        await device.Until(() => Menu.Team.Seats.Any(seat => seat?.UserId == friend.Id));
        string home = Here!;
        Menu.Team.OnStartMatching();
        await device.Until(() => Menu.isMatching && Here != null && Here != home);
        Assert.NotEqual(first, Here);
        Assert.Equal(Here, (await friend.Search(home)).Name);
    });

    [Fact]
    public void Friends_read_who_may_not_search_and_for_how_long_before_a_search_begins() => TestDevice.Play(async device =>
    {
        await Gather(device);
        var friend = await InviteFriend(device);
        await device.Until(() => Menu.Team.Seats.Any(seat => seat?.UserId == friend.Id));
        await friend.Write(Here!, new() { { PlayerProperties.SuspendedUntil, DateTimeUtil.GetSecondsTimestamp() + 239 } }, ofHimself: true);
        await device.Until(() => Game.Navigator.Room!.FindPlayer(friend.Id)!.Properties.Get(PlayerProperties.SuspendedUntil) > 0);
        Menu.Team.OnStartMatching();
        await device.Until(() => device.HasRead("03:"));
        Assert.False(Menu.isMatching);
    });

    [Fact]
    public void A_server_that_starts_anew_ends_no_search() => TestDevice.Play(async device =>
    {
        string home = await Gather(device);
        Menu.Team.OnStartMatching();
        await device.Until(() => Menu.isMatching && Here != null && Here != home);
        await device.Server.Restart();
        await device.Until(static () => UIMain.Client!.State == RoomClientState.Disconnected || Here != null);
        await device.Until(static () => Here != null);
        Assert.True(Menu is { isMatching: true, PopUp.IsShown: true });
    });

    [Fact]
    public void Who_plays_by_other_rules_than_the_server_reads_that_he_has_to_update() => TestDevice.Play(async device =>
    {
        await Open(device);
        device.Delay = asked => asked.Name == nameof(SeekRoom) ? throw new CloudException(CloudError.Outdated, "here other rules hold") : Task.CompletedTask;
        Menu.AIMatchPlay();
        await device.Until(() => Menu.IsAtHome && device.HasRead(ErrorTexts.Outdated));
    });

    [Fact]
    public void Another_scene_ends_no_search() => TestDevice.Play(async device =>
    {
        var (home, _, _) = await Search(device);
        bool IsSearching() => Here != null && Here != home;
        foreach (var elsewhere in (Action<App>[])[LayoutEditorSession.Begin, ChooseLanguage, OpenReplay])
        {
            elsewhere(device.Screen.App);
            device.Screen.Run(.2f, .05f);
            Assert.Null(MenuManager.Instance);
            UIMain.Client!.Disconnect(DisconnectCause.ClientTimeout);
            await device.Until(IsSearching);
            device.Show(new MainMenu());
            await device.Until(() => IsSearching() && Menu is { isMatching: true, PopUp.IsShown: true, Page: MenuPage.TeamRoom });
        }
    });

    [Fact]
    public void A_match_that_was_found_fetches_its_player_from_wherever_he_is() => TestDevice.Play(async device =>
    {
        await Open(device);
        foreach (var elsewhere in (Action<App>[])[ChooseLanguage, OpenReplay])
        {
            Menu.AIMatchPlay();
            await device.Until(static () => Menu.isMatching);
            elsewhere(device.Screen.App);
            await device.Until(static () => ServerMatch.IdOf(RunningMatches.Current) != "");
            GameManager.Leave(device.Screen.App);
            await device.Until(static () => Menu.IsAtHome && Game.Navigator.Here == null);
        }
    });

    [Fact]
    public void Who_has_begun_too_many_matches_is_let_into_his_next_one_a_moment_later() => TestDevice.Play(async device =>
    {
        int asked = 0;
        device.Delay = question => question.Name == nameof(EnterMatch) && asked++ < 2
            ? throw new CloudException(CloudError.RateLimited, "a moment") : Task.CompletedTask;
        await Gather(device, played: 0);
        Menu.Team.OnStartMatching();
        await device.Until(static () => RunningMatches.Current != null);
    });

    [Fact]
    public void A_team_whose_friend_is_away_leaves_the_strangers_and_looks_for_another_room() => TestDevice.Play(async device =>
    {
        var (_, room, friend) = await Search(device);
        await friend.Leave(room, comesBack: true);
        TestFriend[] strangers = [await TestFriend.SignInFriend(device), await TestFriend.SignInFriend(device), await TestFriend.SignInFriend(device),
            await TestFriend.SignInFriend(device)];
        foreach (var stranger in strangers) Assert.Equal(room, (await stranger.Search()).Name);
        await device.Until(() => Here != null && Here != room);
        Assert.True(Menu.isMatching);
    });

    [Fact]
    public void A_search_can_be_called_off_before_there_is_a_room() => TestDevice.Play(async device =>
    {
        await Open(device);
        Menu.AIMatchPlay();
        await device.Until(static () => Menu.PopUp.IsShown);
        Menu.PopUp.Cancel();
        Assert.False(Menu.PopUp.IsShown);
        await device.Until(static () => UIMain.Client!.State == RoomClientState.Disconnected);
        Assert.True(Menu.IsAtHome);
    });

    [Fact]
    public void Who_calls_a_search_off_in_the_moment_in_which_its_match_begins_plays_it() => TestDevice.Play(async device =>
    {
        await Open(device);
        var other = await TestFriend.SignInFriend(device);
        Menu.AIMatchPlay();
        await device.Until(static () => Here != null);
        string room = (await other.Enter(JoinMethod.Match, null, match: new((int)MatchModeType.AIMatching))).Name;
        Assert.Equal(Here, room);
        // His game stands still, and hears nothing of it.
        await Wait.Until(() =>
        {
            device.Time.Passing.KeepRunning();
            return other.HasReceived(room, static has => has.Get(RoomProperties.HasStarted));
        });
        Menu.PopUp.Cancel();
        Assert.True(Menu.IsAtHome);
        await device.Until(static () => RunningMatches.Current != null);
    });

    [Fact]
    public void A_mode_that_was_pressed_on_a_slow_connection_does_not_begin_over_another_page() => TestDevice.Play(async device =>
    {
        await Open(device);
        var scene = device.Screen.App.Scenes.All[0];
        var modes = Panel.GetOrCreate(scene, "modes")!;
        modes.Open();
        var answer = new TaskCompletionSource();
        device.Delay = asked => asked.Name == nameof(GetCurrentMatch) ? answer.Task : Task.CompletedTask;
        await device.Press("aiMatchingBtn");
        device.Screen.Run(.2f, .05f);
        modes.Close();
        Panel.GetOrCreate(scene, "shop")!.Open();
        answer.SetResult();
        await device.Until(static () => Cloud.Connection.PendingRequests == 0);
        device.Screen.Run(.5f, .05f);
        Assert.True(Menu.IsAtHome);
    });

    [Fact]
    public void Too_few_players_for_the_ladder_are_told_so_before_they_wait() => TestDevice.Play(async device =>
    {
        await device.GivePlayer((Account account) => (account.cash, account.unlockHero) =
            (100, "abcdef".ToDictionary(static hero => $"{hero}", static _ => true)));
        await Open(device);
        Menu.LadderMatching();
        await device.Until(() => device.IsShown("confirmLabel"));
        Assert.True(Menu.IsAtHome);
        await device.Press("confirmLabel");
        await device.Until(static () => Menu.isMatching);
    });

    [Fact]
    public void Who_has_to_wait_reads_so_however_late_his_record_comes() => TestDevice.Play(async device =>
    {
        await device.Server.Give(Own.ObjectId, Suspension.Class,
            new() { ["endSuspensionTime"] = $"{DateTimeUtil.GetBeiJingSecondsTimestamp() + 3600}", ["suspensionCount"] = 31 });
        var late = new TaskCompletionSource();
        device.Delay = asked => asked.Body.GetRawText().Contains("SuspensionForm") ? late.Task : Task.CompletedTask;
        await Open(device);
        Menu.PlayGame((int)MatchModeType.Matching);
        late.SetResult();
        await device.Until(() => device.IsShown("suspension"));
        Assert.True(Menu.IsAtHome);
    });

    /// <summary>His last match was called off for him when he was at home already.</summary>
    [Fact]
    public void Who_has_to_wait_since_he_came_home_reads_so_and_not_that_the_server_is_busy() => TestDevice.Play(async device =>
    {
        await Gather(device);
        await device.Server.Give(Own.ObjectId, Suspension.Class,
            new() { ["endSuspensionTime"] = $"{DateTimeUtil.GetBeiJingSecondsTimestamp() + 3600}", ["suspensionCount"] = 31 });
        Menu.Team.OnStartMatching();
        await device.Until(() => device.IsShown("suspension"));
        Assert.False(device.HasRead(ErrorTexts.IsBusy));
    });

    /// <summary>He has come first, and does nothing more.</summary>
    [Fact]
    public void An_idler_keeps_nobody_from_his_match() => TestDevice.Play(async device =>
    {
        await Open(device, level: 1);
        var idler = await TestFriend.SignInFriend(device);
        await device.Server.Give(idler.Id, MatchStatistics.Class, Experience(1, Countless));
        string trap = (await idler.Search()).Name;
        Menu.PlayGame((int)MatchModeType.Matching);
        await device.Until(static () => Menu.Team.CanStart);
        Menu.Team.OnStartMatching();
        await device.Until(() => MenuManager.Room is { } room && room.Name == trap && room.Properties.Get(RoomProperties.HasStarted));
    });
}
