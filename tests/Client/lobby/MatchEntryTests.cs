/*
 * Plays searches on a test device against a running server, with the menu as the player's hand and
 * TestFriend for other people. LobbySteps brings the player to the starting point; the tests then
 * tap, cut the connection, restart the server or client, or use a Disruption to delay or refuse a
 * named request. Progress is awaited with device.Until, as the server answers in its own time.
 * Menu, Player and CurrentLobby are looked up at each use, so they follow a change of scene.
 */
using System.Collections.Concurrent;
using System.Text.RegularExpressions;
using Velmora.Client.Lobby;
using Velmora.Client.Match;
using Velmora.Client.Tests.Core;
using Velmora.Sim;
using Velmora.Sim.Tests;
using static Velmora.Client.Tests.Lobby.LobbySteps;

namespace Velmora.Client.Tests.Lobby;

/// <summary>Searches for a match, from the tap on "Match" to the first tick of the match.</summary>
[Trait("Needs", "server")]
public sealed class MatchEntryTests
{
    [Fact]
    public void Search_continues_in_the_same_room_after_reconnecting() => TestDevice.Play(async device =>
    {
        var (teamRoom, searchRoom, _) = await Search(device);
        // The search has to survive two kinds of disconnection in a row, the second one after a
        // successful return.
        foreach (var cause in new[] { DisconnectCause.ClientTimeout, DisconnectCause.ExceptionOnConnect })
        {
            UIMain.Client!.Disconnect(cause);
            // Without this wait, the old room could still be set, and the wait for the team room
            // below would end before the client has even lost it.
            await device.Until(static () => CurrentRoom == null);
            // While the client has no room, the menu must go on showing the search.
            Assert.True(Menu is { isMatching: true, PopUp.IsShown: true });
            await device.Until(() => CurrentRoom == teamRoom);
            Assert.Equal(searchRoom, await FindSearchRoom(device, Player.ObjectId));
        }
    });

    [Fact]
    public void First_match_of_a_new_player_starts_at_once() => TestDevice.Play(async device =>
    {
        // With no matches played, the player is the opposite of the default ManyMatches, whose
        // searches wait longest before bots join.
        await OpenTeamRoom(device, matchCount: 0);
        Menu.Team.OnStartMatching();
        await device.Until(static () => CurrentLobby.State is LobbyState.Match);
    });

    [Fact]
    public void Beginners_and_their_friends_arent_matched_with_experienced_strangers() =>
        TestDevice.Play(async device =>
    {
        var stranger = await TestFriend.SignInFriend(device);
        await stranger.Search();
        // Waits until the stranger has a search room, so that the newcomer could be put into it.
        string strangersRoom = await FindSearchRoom(device, stranger.Id);
        var newcomer = await TestFriend.SignInFriend(device, matchCount: 2);
        await newcomer.Search();
        Assert.NotEqual(strangersRoom, await FindSearchRoom(device, newcomer.Id));
        // The player is as experienced as the stranger; only the friend is a beginner. That must
        // be enough to keep the whole team out of the stranger's room, and both friends must end
        // up in the same one.
        await OpenTeamRoom(device);
        var friend = await InviteFriend(device, matchCount: 2);
        await device.Until(() => Menu.Team.Seats.Any(seat => seat?.UserId == friend.Id));
        Menu.Team.OnStartMatching();
        string searchRoom = await FindSearchRoom(device, Player.ObjectId);
        Assert.NotEqual(strangersRoom, searchRoom);
        Assert.Equal(searchRoom, await FindSearchRoom(device, friend.Id));
    });

    [Fact]
    public void Team_search_doesnt_start_while_a_member_is_suspended_and_shows_the_remaining_time() =>
        TestDevice.Play(async device =>
    {
        await OpenTeamRoom(device);
        var friend = await InviteFriend(device);
        await device.Until(() => Menu.Team.Seats.Any(seat => seat?.UserId == friend.Id));
        // Suspends the friend, not the player who taps. The end is stored as text, in seconds, 239
        // from now.
        await device.Server.ChangeRow(friend.Id, Suspension.Class,
            new() { ["endSuspensionTime"] = $"{DateTimeUtil.GetBeiJingSecondsTimestamp() + 239}",
                ["suspensionCount"] = 3 });
        await device.Until(() =>
        {
            // On a busy machine, the client may have been offline for a moment, so the player taps again.
            if (!Menu.isMatching) Menu.Team.OnStartMatching();
            // Looks for the start of the message, "you still have to wait 0", so the check doesn't
            // depend on how many of the 239 seconds have passed.
            return device.HasShown("还要等0");
        });
        await device.Until(static () => !Menu.isMatching);
    });

    [Fact]
    public void Search_survives_a_restart_of_the_server() => TestDevice.Play(async device =>
    {
        await OpenTeamRoom(device);
        Menu.Team.OnStartMatching();
        // The seat in the search room must exist before the restart. Its name is compared
        // afterwards, because a search that began anew could also show a room and a pop-up.
        string searchRoom = await FindSearchRoom(device, Player.ObjectId);
        await device.Server.Restart();
        await device.Until(static () => UIMain.Client!.State == RoomClientState.Disconnected || CurrentRoom != null);
        await device.Until(static () => CurrentRoom != null);
        Assert.True(Menu is { isMatching: true, PopUp.IsShown: true });
        Assert.Equal(searchRoom, await FindSearchRoom(device, Player.ObjectId));
    });

    /// <param name="isLadder">whether the player searches from the home screen</param>
    [Theory, InlineData(false), InlineData(true)]
    public void Search_ends_with_a_request_to_update_if_the_server_was_updated_meanwhile(bool isLadder) =>
        TestDevice.Play(async device =>
    {
        if (isLadder)
        {
            // The ladder gets a player with cash and six unlocked heroes, named a to f.
            await device.GivePlayer((Account account) =>
            {
                account.cash = 100;
                account.unlockHero = "abcdef".ToDictionary(static hero => $"{hero}", static _ => true);
            });
            await OpenHome(device);
            Menu.LadderMatching();
            // The ladder asks for a confirmation before it searches, as the test of its warning
            // shows.
            await device.Press("confirmLabel");
        }
        else
        {
            await OpenTeamRoom(device);
            Menu.Team.OnStartMatching();
        }
        // The server may restart only when the search is under way; otherwise the client would
        // meet the new rules on its first request.
        await device.Until(static () => Menu.isMatching && CurrentRoom != null);
        using var data = new DataCopy(DataFolder.Find());
        const string health = "\"Health\": { \"Value\": ";
        // Puts a 1 in front of the hero's health, so 500 would become 1500. The server then runs
        // with data that differs from the client's.
        data.Replace("heroes/dianmao/hero.json", health, health + "1");
        await device.Server.Restart(data: data.Root);
        await WaitForUpdateDialog(device);
    });

    [Fact]
    public void Search_with_outdated_rules_asks_the_player_to_update() => TestDevice.Play(async device =>
    {
        await OpenHome(device);
        // Here the server stays the same and only the answer to JoinRoom is replaced, so the
        // refusal comes at the very start of the search.
        device.Disruption = Disruption.Refuse(nameof(JoinRoom), CloudError.Outdated);
        Menu.AIMatchPlay();
        await device.Until(() => Menu.IsAtHome && device.HasShown(ErrorTexts.Outdated));
    });

    /// <summary>Waits until a dialog at home asks the player to update. A short message would repeat it.</summary>
    static async Task WaitForUpdateDialog(TestDevice device)
    {
        // The dialog may go on after the text, so only its beginning is compared.
        await device.Until(() => Menu.IsAtHome && Menu.popUp is { IsShown: true } dialog
            && dialog.Node.Find<Widget>("message").Text.StartsWith(ErrorTexts.Outdated));
        Assert.False(device.HasShown(ErrorTexts.Outdated));
    }

    /// <summary>Nobody with the new rules would meet this player.</summary>
    [Fact]
    public void Player_in_a_team_room_is_asked_to_update_after_the_server_was_updated() =>
        TestDevice.Play(async device =>
    {
        // No search is started: the room alone must be enough to bring up the dialog.
        await OpenTeamRoom(device);
        using var data = new DataCopy(DataFolder.Find());
        const string Health = "\"Health\": { \"Value\": ";
        data.Replace("heroes/dianmao/hero.json", Health, Health + "1");
        await device.Server.Restart(data: data.Root);
        await WaitForUpdateDialog(device);
    });

    [Fact]
    public void Search_continues_while_another_scene_is_shown() => TestDevice.Play(async device =>
    {
        var (teamRoom, _, _) = await Search(device);
        // Each of these scenes replaces the menu, so the lobby has to keep the search without it.
        foreach (var openOtherScene in (Action<App>[])[LayoutEditorSession.Begin, OpenLogin, OpenReplay])
        {
            openOtherScene(device.Screen.App);
            // Lets the new scene take over before the menu is checked.
            device.Screen.Run(.2f, .05f);
            Assert.Null(MenuManager.Instance);
            // The connection is lost while no menu exists. The return to the team room can't
            // depend on one.
            UIMain.Client!.Disconnect(DisconnectCause.ClientTimeout);
            await device.Until(() => CurrentRoom == teamRoom);
            device.Show(new MainMenu());
            // The new menu has to pick up the running search and open the page of the team room by
            // itself.
            await device.Until(() => CurrentRoom == teamRoom
                && Menu is { isMatching: true, PopUp.IsShown: true, Page: MenuPage.TeamRoom });
        }
    });

    [Fact]
    public void Match_opens_when_it_is_found_whichever_scene_is_shown() => TestDevice.Play(async device =>
    {
        await OpenHome(device);
        foreach (var openOtherScene in (Action<App>[])[OpenLogin, OpenReplay, OpenFinishedReplay])
        {
            Menu.AIMatchPlay();
            await device.Until(static () => Menu.isMatching);
            openOtherScene(device.Screen.App);
            // Waits for a match with an id from the server. A practice match has an empty one.
            await device.Until(static () => ServerMatch.IdOf(RunningMatches.Current) != "");
            GameManager.Leave(device.Screen.App);
            // The next round starts a new search, so the seat of this one must be gone first.
            await device.Until(static () => Menu.IsAtHome && CurrentLobby.Navigator.Membership == null);
        }
    });

    /// <summary>The menu opens when the player closes the other scene.</summary>
    [Fact]
    public void Match_opens_once_if_the_menu_opens_meanwhile() => TestDevice.Play(async device =>
    {
        await OpenHome(device);
        Menu.AIMatchPlay();
        await device.Until(static () => Menu.isMatching);
        // Holds back the answer to EnterMatch, which leaves time to change the scene while the
        // match is being entered.
        var delay = device.Disruption = Disruption.DelayResponse(nameof(EnterMatch));
        LayoutEditorSession.Begin(device.Screen.App);
        // The request must leave while the editor is open. Only then does the menu open, with the
        // answer still pending.
        await delay.WaitForRequest();
        device.Show(new MainMenu());
        await delay.End();
        await device.Until(static () => ServerMatch.IdOf(RunningMatches.Current) != "");
        // Gives a second opening time to happen before the scenes and the requests are counted.
        device.Screen.Run(2, .05f);
        Assert.Single(device.Screen.App.Scenes.All.OfType<GameScene>());
        Assert.Single(device.RequestNames, nameof(EnterMatch));
    });

    [Fact]
    public void Player_who_leaves_a_match_before_it_opens_can_start_the_next_one_without_a_question() =>
        TestDevice.Play(async device =>
    {
        await OpenHome(device);
        // Only the first EnterMatch is held back; the one for the next match gets through.
        var delay = device.Disruption = Disruption.DelayResponse(nameof(EnterMatch), times: 1);
        Menu.AIMatchPlay();
        await delay.WaitForRequest();
        // The player may leave only when the server counts the match as their current one.
        // Otherwise there would be no match for the question below to be about.
        await device.Until(async () => await Cloud.Connection.Request(new GetCurrentMatch()) != "");
        GameManager.Leave(device.Screen.App);
        await device.Until(static () => Menu.IsAtHome);
        Menu.AIMatchPlay();
        device.Screen.Run(.2f, .05f);
        await Cloud.Connection.Request(new GetCurrentMatch());
        // The late answer for the match that was left arrives when the next search has already
        // been started, and it mustn't get in its way.
        await delay.End();
        await device.Until(static () => ServerMatch.IdOf(RunningMatches.Current) != "");
        // The question says that a match is unfinished and that starting a new one counts as
        // leaving it.
        Assert.False(device.HasShown("你还有一场对局没打完。开始新的，就算中途离开那一场"));
    });

    [Fact]
    public void Player_who_cant_enter_a_match_in_another_scene_can_search_for_the_next_one() =>
        TestDevice.Play(async device =>
    {
        await OpenHome(device);
        Menu.AIMatchPlay();
        await device.Until(static () => Menu.isMatching);
        // Set while the search is running, so the search itself succeeds and only the way into its
        // match is refused.
        device.Disruption = Disruption.Refuse(nameof(EnterMatch), CloudError.NotFound);
        LayoutEditorSession.Begin(device.Screen.App);
        // Seeing Match first proves that the match was found, and that Home follows from the
        // refusal.
        await device.Until(static () => CurrentLobby.State is LobbyState.Match);
        await device.Until(static () => CurrentLobby.State is LobbyState.Home);
        // Without this, the next match would be refused as well.
        device.Disruption = null;
        device.Show(new MainMenu());
        Menu.AIMatchPlay();
        await device.Until(static () => ServerMatch.IdOf(RunningMatches.Current) != "");
    });

    /// <param name="isSaved">
    /// whether the client finds its saved state after the restart; otherwise, the player accepts an invitation
    /// </param>
    [Theory, InlineData(true), InlineData(false)]
    public void Player_whose_match_ends_while_the_client_restarts_returns_to_their_friends(bool isSaved) =>
        TestDevice.Play(async device =>
    {
        // Neither player has played a match before, so the team doesn't wait long for its match.
        string teamRoom = await OpenTeamRoom(device, matchCount: 0);
        var friend = await InviteFriend(device, matchCount: 0);
        await device.Until(() => Menu.Team.Seats.Any(seat => seat?.UserId == friend.Id));
        Menu.Team.OnStartMatching();
        await device.Until(static () => RunningMatches.Current != null);
        // Marks the match as decided on the server, with no need to play it to the end.
        await device.Server.Change<Velmora.Server.RunningMatch>(ServerMatch.IdOf(RunningMatches.Current),
            static match => match with { IsDecided = true });
        // The restarted client reads the preferences, so they must be saved before the restart.
        device.Screen.App.Preferences.Save();
        string accountId = Player.ObjectId;
        await device.Restart(async next =>
        {
            // Overwrites the saved lobby state before the home screen opens. The client then knows
            // nothing of the team room until the player joins it by invitation.
            if (!isSaved) next.Screen.App.Preferences.SetText("lobby/" + accountId, "null");
            await OpenHome(next, matchCount: 0);
            if (!isSaved) await Menu.JoinFriend(teamRoom, MatchModeType.Matching);
            // The message says that this match is already over. It is expected on both ways back.
            await next.Until(() => next.HasShown("这场对局已经结束了"));
            await next.Until(() => CurrentRoom == teamRoom && Menu.Page == MenuPage.TeamRoom);
            // Asks through the friend, so the room on the server has to list the player, not just
            // their own screen.
            Assert.Contains(accountId, await friend.GetPlayers(teamRoom));
        });
    });

    [Fact]
    public void Returning_players_see_the_match_only_when_it_has_reached_the_present() =>
        TestDevice.Play(async device =>
    {
        await OpenHome(device);
        Menu.AIMatchPlay();
        // The match must be visible before the restart, so that there is one to return to.
        await device.Until(() => device.IsShown("HeroesContainer"));
        device.Screen.App.Preferences.Save();
        await device.Restart(async next =>
        {
            await OpenHome(next);
            // Until the match has caught up, the state text stands in its place. The two must not
            // be visible together.
            await next.Until(() => next.IsShown("stateTxt"));
            Assert.False(next.IsShown("HeroesContainer"));
            await next.Until(() => next.IsShown("HeroesContainer"));
            Assert.False(next.IsShown("stateTxt"));
        });
    });

    [Fact]
    public void Practice_continues_when_the_room_of_a_cancelled_search_has_found_a_match() =>
        TestDevice.Play(async device =>
    {
        await OpenHome(device);
        string searchRoom = await FindMatchUnnoticed(device);
        Menu.PopUp.Cancel();
        Menu.PlayGame((int)MatchModeType.Practice);
        await device.Until(static () => RunningMatches.Current != null);
        var practice = RunningMatches.Current;
        Assert.Equal("", ServerMatch.IdOf(practice));
        // Waits until the client has learned of the match that its cancelled search found. Only
        // from then on could it disturb the practice.
        await device.Until(() => CurrentLobby.Facts.Seat?.Activity?.Match == searchRoom);
        int requestCount = CountRequests();
        // Runs on, lets open requests finish and runs on again, so that a repeated LeaveRoom would
        // show up in the count.
        device.Screen.Run(5, .05f);
        await device.Until(static () => Cloud.Connection.PendingRequests == 0);
        device.Screen.Run(5, .05f);
        // The practice must be the same object as before, and no further LeaveRoom may have been
        // sent.
        Assert.Equal((practice, requestCount), (RunningMatches.Current, CountRequests()));

        int CountRequests() => device.RequestNames.Count(static name => name == nameof(LeaveRoom));
    });

    [Fact]
    public void Entering_a_match_is_repeated_after_a_rate_limit() => TestDevice.Play(async device =>
    {
        // The first two requests are refused and the third gets through. Nobody taps in between,
        // so the client has to repeat them itself.
        device.Disruption = Disruption.Refuse(nameof(EnterMatch), CloudError.RateLimited, times: 2);
        await OpenTeamRoom(device, matchCount: 0);
        Menu.Team.OnStartMatching();
        await device.Until(static () => RunningMatches.Current != null);
    });

    [Fact]
    public void Match_starts_without_a_team_whose_member_is_offline_and_that_team_continues_to_search() =>
        TestDevice.Play(async device =>
    {
        var (teamRoom, searchRoom, friend) = await Search(device);
        // The friend is only away and keeps their place in the team, which therefore can't start
        // but isn't broken up either.
        await friend.Leave(teamRoom, willReturn: true);
        TestFriend[] strangers =
        [
            await TestFriend.SignInFriend(device), await TestFriend.SignInFriend(device),
            await TestFriend.SignInFriend(device), await TestFriend.SignInFriend(device)
        ];
        string[] strangersRooms = await Task.WhenAll(strangers.Select(static stranger => stranger.Search()));
        // A match bears the name of its search room. The strangers' match has the name of the
        // player's search room, so they shared it, and the match began without the player's team.
        await device.Until(() => strangers[0].HasReceived(strangersRooms[0],
            properties => properties.Get(RoomProperties.Match) == searchRoom));
        Assert.True(Menu.isMatching);
        await friend.Enter(JoinMethod.Rejoin, teamRoom);
        // The old search room has become a match, so the team must now be waiting in another one.
        Assert.NotEqual(searchRoom, await FindSearchRoom(device, friend.Id));
        Assert.True(Menu.isMatching);
    });

    [Fact]
    public void Search_can_be_cancelled_before_it_has_a_room() => TestDevice.Play(async device =>
    {
        await OpenHome(device);
        Menu.AIMatchPlay();
        // The pop-up appears at the tap, before a search room is known, so the cancelling comes as
        // early as it can.
        await device.Until(static () => Menu.PopUp.IsShown);
        Menu.PopUp.Cancel();
        Assert.False(Menu.PopUp.IsShown);
        await device.Until(static () => UIMain.Client!.State == RoomClientState.Disconnected);
        Assert.True(Menu.IsAtHome);
    });

    [Fact]
    public void Search_cancelled_just_as_its_match_starts_still_leads_into_the_match() =>
        TestDevice.Play(async device =>
    {
        await OpenHome(device);
        await FindMatchUnnoticed(device);
        // The cancelling comes too late, as the server has already found the match. The menu goes
        // home at once, and the match opens all the same.
        Menu.PopUp.Cancel();
        Assert.True(Menu.IsAtHome);
        await device.Until(static () => RunningMatches.Current != null);
    });

    /// <summary>Searches until the server has found a match. The client is paused, so it doesn't notice it.</summary>
    /// <returns>the name of the match</returns>
    static async Task<string> FindMatchUnnoticed(TestDevice device)
    {
        var other = await TestFriend.SignInFriend(device);
        Menu.AIMatchPlay();
        // The player's search room is known before the other one starts to search, so the other
        // can join it.
        string searchRoom = await FindSearchRoom(device, Player.ObjectId);
        string otherTeamRoom = await other.Search(MatchModeType.AIMatching);
        // Waits without running the device, unlike device.Until. As nothing else drives the time
        // of the matches here, the loop has to keep it running.
        await Wait.Until(() =>
        {
            device.ServerTime.MatchTime.KeepRunning();
            return other.HasReceived(otherTeamRoom, properties => properties.Get(RoomProperties.Match) == searchRoom);
        });
        return searchRoom;
    }

    [Fact]
    public void Mode_tapped_on_a_slow_connection_doesnt_start_after_another_page_was_opened() =>
        TestDevice.Play(async device =>
    {
        await OpenHome(device);
        var scene = device.Screen.App.Scenes.All[0];
        var modes = Panel.GetOrCreate(scene, "modes")!;
        modes.Open();
        // The tap on a mode first asks for the current match. Holding this request back imitates
        // the slow connection.
        var delay = device.Disruption = Disruption.Delay(nameof(GetCurrentMatch));
        await device.Press("aiMatchingBtn");
        // Lets the tap take effect and send its request before the panel closes.
        device.Screen.Run(.2f, .05f);
        modes.Close();
        Panel.GetOrCreate(scene, "shop")!.Open();
        await delay.End();
        // The answer must have arrived and had time to act; otherwise the check below would pass
        // too early.
        await device.Until(static () => Cloud.Connection.PendingRequests == 0);
        device.Screen.Run(.5f, .05f);
        Assert.True(Menu.IsAtHome);
    });

    [Fact]
    public void Ladder_search_warns_the_player_first_if_too_few_players_are_online() => TestDevice.Play(async device =>
    {
        await device.GivePlayer((Account account) =>
        {
            account.cash = 100;
            account.unlockHero = "abcdef".ToDictionary(static hero => $"{hero}", static _ => true);
        });
        await OpenHome(device);
        Menu.LadderMatching();
        await device.Until(() => device.IsShown("confirmLabel"));
        // Until the player confirms, the warning is all that the tap has led to.
        Assert.True(Menu.IsAtHome);
        await device.Press("confirmLabel");
        await device.Until(static () => Menu.isMatching);
    });

    [Fact]
    public void Suspension_is_shown_even_if_it_loads_after_the_player_has_chosen_a_mode() =>
        TestDevice.Play(async device =>
    {
        // Set on the server, because the player is loaded from there again after signing out.
        await device.Server.ChangeRow(Player.ObjectId,
            (Account account) => account.isCompletedNoviceGuidance = true);
        await device.Server.ChangeRow(Player.ObjectId, Suspension.Class,
            new() { ["endSuspensionTime"] = $"{DateTimeUtil.GetBeiJingSecondsTimestamp() + 3600}",
                ["suspensionCount"] = 31 });
        await device.SignIn.SignOut();
        var delay = device.Disruption = Disruption.Delay(nameof(LoadPlayer));
        // Not awaited yet: it can't finish while LoadPlayer is held back, and the mode has to be
        // chosen in the meantime.
        var entering = device.Enter();
        device.Show(new MainMenu());
        Menu.PlayGame((int)MatchModeType.Matching);
        await delay.End();
        Assert.True(await entering);
        await device.Until(() => device.IsShown("suspension"));
        Assert.True(Menu.IsAtHome);
    });

    /// <summary>The player's last match was called off after they had left it.</summary>
    [Fact]
    public void Suspension_that_the_client_doesnt_know_yet_is_shown_when_the_search_is_refused() =>
        TestDevice.Play(async device =>
    {
        await OpenTeamRoom(device);
        // Changes only the row on the server, after the client has loaded its player. The client
        // learns of the suspension when the server refuses the search.
        await Suspend(device, Player.ObjectId, seconds: 3600, count: 31);
        Menu.Team.OnStartMatching();
        await device.Until(() => device.IsShown("suspension"));
        Assert.False(device.HasShown(ErrorTexts.ServerBusy));
    });

    /// <param name="count">how often the player has been suspended, including this time</param>
    static Task Suspend(TestDevice device, string accountId, int seconds, int count)
    {
        long end = DateTimeUtil.GetBeiJingSecondsTimestamp() + seconds;
        return device.Server.ChangeRow(accountId, Suspension.Class,
            new() { ["endSuspensionTime"] = $"{end}", ["suspensionCount"] = count });
    }

    /// <summary>The idle player entered the search room first and does nothing more.</summary>
    [Fact]
    public void Idle_player_in_a_search_room_doesnt_block_the_match_of_others() => TestDevice.Play(async device =>
    {
        await OpenHome(device, level: 1);
        var idlePlayer = await TestFriend.SignInFriend(device);
        // Gives the idle player the same level and number of matches as the player, so that both
        // can meet in one search room.
        await device.Server.ChangeRow(idlePlayer.Id, MatchStatistics.Class, CreateMatchStatistics(1, ManyMatches));
        await idlePlayer.Search();
        string idleRoom = await FindSearchRoom(device, idlePlayer.Id);
        Menu.PlayGame((int)MatchModeType.Matching);
        await device.Until(static () => Menu.Team.CanStart);
        Menu.Team.OnStartMatching();
        // The match must bear the name of the idle player's room. Any other name would mean that
        // the player had been matched elsewhere.
        await device.Until(() => CurrentLobby.State is LobbyState.Match { Activity.Match: var match }
            && match == idleRoom);
    });

    [Fact]
    public void Friends_learn_when_the_current_match_began() => TestDevice.Play(async device =>
    {
        await OpenHome(device);
        var startTimes = new ConcurrentQueue<long>();
        device.ResponseArrived = request =>
        {
            // Takes the first ten digits in a row as the start time in seconds. A presence without
            // such a number is skipped.
            var presence = Regex.Match(request.Body.GetRawText(), @"\d{10}");
            if (request.Name == nameof(SetPresence) && presence.Success) startTimes.Enqueue(long.Parse(presence.Value));
        };
        // Read once, before the loop, so that the two clocks are exactly ten minutes apart however
        // long the first match takes.
        var now = DateTimeOffset.UtcNow;
        foreach (int minutes in (int[])[0, 10])
        {
            DateTimeUtil.Clock = new DateTimeTests.FixedClock($"{now.AddMinutes(minutes):O}");
            int lastCount = startTimes.Count;
            Menu.AIMatchPlay();
            await device.Until(() => startTimes.Count > lastCount);
            GameManager.Leave(device.Screen.App);
            // Waits until nothing is left to send, so that changes of the first match don't go out
            // under the second clock.
            await device.Until(static () => Menu.IsAtHome && Outbox.Instance.PendingChanges.Count == 0);
        }
        // Ten minutes are 600 seconds. The list must have exactly two entries, so a start time
        // that is sent twice would fail here too.
        Assert.Equal([0, 600], startTimes.Select(time => time - startTimes.First()));
    });
}
