/*
 * Cuts and restores the connection of a test device while its player uses the lobby, then checks
 * what he sees meanwhile and what the server and his friends see afterwards. A test first brings
 * the client to a known place with the steps of LobbySteps, such as OpenHome, OpenTeamRoom or
 * Search, then breaks the line and acts. Two switches work together: device.IsOffline keeps
 * requests from getting through, and UIMain.Client.Disconnect makes the client notice the loss at
 * once. Effects that need time are awaited with device.Until, while a plain Assert right after an
 * action demands that the effect is immediate.
 */
using Velmora.Client.Lobby;
using Velmora.Client.Match;
using Velmora.Client.Tests.Core;
using Velmora.Sim;
using static Velmora.Client.Tests.Lobby.LobbySteps;

namespace Velmora.Client.Tests.Lobby;

/// <summary>Taps, chat messages and cancelled searches while the client is offline.</summary>
[Trait("Needs", "server")]
public sealed class OfflineLobbyTests
{
    /// <summary>
    /// The four messages meet three states of the line: "one" and "two" are sent online, "three"
    /// when the line is cut but the client doesn't know it yet, and "four" after the banner has
    /// appeared. They must all reach the room once and in this order.
    /// </summary>
    [Fact]
    public void Chat_sent_offline_arrives_once_and_starting_a_search_offline_shows_an_error() =>
        TestDevice.Play(async device =>
    {
        string room = await OpenTeamRoom(device);
        var friend = await InviteFriend(device);
        await device.Until(() => Menu.Team.Seats.Any(seat => seat?.UserId == friend.Id));
        Menu.SendChat("one");
        Menu.SendChat("two");
        device.IsOffline = true;
        Menu.SendChat("three");
        UIMain.Client!.Disconnect(DisconnectCause.ClientTimeout);
        await device.Until(() => device.IsShown("lineBand"));
        Menu.SendChat("four");
        // There is no wait here: a message written offline has to stand in the player's own list
        // at once, long before it can reach the room.
        Assert.Contains("four", Menu.RoomTalk[^1]);
        // The friend writes over his own connection while the player is away, so the player can
        // learn of this message only by catching up after he reconnects.
        await friend.Update(room, new() { { PlayerProperties.ChatText, "miau" } }, isAboutPlayer: true);
        Menu.Team.OnStartMatching();
        await device.Until(() => device.HasShown(ErrorTexts.NoConnection));
        device.IsOffline = false;
        // A line that still ends with the closing tag would give an empty text in the split below,
        // so the test waits until none is left. After that, a line like "x</color>one" yields
        // "one".
        await device.Until(() => CurrentRoom == room
            && !Menu.RoomTalk.Any(static line => line.EndsWith("</color>", StringComparison.Ordinal)));
        string[] messages = [.. Menu.RoomTalk.Select(static line => line.Split("</color>")[^1])];
        // Where "miau" lands among the player's messages isn't fixed, so it is taken out before
        // the order is compared and looked for separately. The last check then demands that the
        // friend has the same list in the same order.
        Assert.Equal(["one", "two", "three", "four"], messages.Where(static line => line != "miau"));
        Assert.Contains("miau", messages);
        Assert.Equal(messages, await friend.GetMessages(room));
    });

    [Fact]
    public void Room_buttons_pressed_as_the_connection_breaks_show_an_error_or_take_effect_after_reconnecting() =>
        TestDevice.Play(async device =>
    {
        // Press adds "table/button" here, and the end of the test compares the set with
        // RoomButtons. A button that is listed there but not pressed here fails the test, and so
        // does the reverse.
        var pressedButtons = new SortedSet<string>(StringComparer.Ordinal);
        var (connection, friend) = await device.AddFriend();
        await connection.Request(new SetPresence(true, new() { ["appVersion"] = MenuManager.matchVersion }));
        var invitedFriend = await TestFriend.SignInFriend(device);
        string room = await OpenTeamRoom(device);
        Player.recentlyInfos.Add(new(new(invitedFriend.Id, "met", "", "", "", false), true, null));
        await Press("team", "inviteBtn", () => CurrentLobby.Team.HasInvited(friend.Id));
        device.Tap("recentlyToggle");
        // Offline, the friend request has to wait in the outbox as one pending change. Press
        // restores the line when it returns, and the next wait sees the outbox emptied.
        await Press("team", "addFriendBtn", static () => Outbox.Instance.PendingChanges.Count == 1);
        await device.Until(static () => Outbox.Instance.PendingChanges.Count == 0);
        await Press("team", "startMatchingBnt", static () => !Menu.isMatching);
        // Until evaluates this condition again and again, so it may also act. The check of
        // isMatching keeps it from starting a second search while one is running.
        await device.Until(static () =>
        {
            // The request may have been lost on its way, so the player taps again.
            if (!Menu.isMatching) Menu.Team.OnStartMatching();
            return Menu.isMatching && CurrentRoom != null;
        });
        await Press("team", "lobbyReturnBtn", () => !device.IsShown("friendsView"));
        await device.Press("roomReturnBtn");
        await device.Until(static () => Menu.PopUp.CanCancel);
        await Press("team", "matchCancelBtn", static () => !Menu.isMatching);
        await device.Until(() => CurrentRoom == room);

        CurrentLobby.GoHome();
        // Membership has to be gone as well as the page: only then has the player left the team
        // room, and the next part can begin from home.
        await device.Until(static () => Menu.IsAtHome && CurrentLobby.Navigator.Membership == null);
        // The room's name is derived from the digits, so typing the same digits further down leads
        // the player into this room. The count of 2 awaited there is its owner and the player.
        await invitedFriend.OpenRoom(RoomProperties.GetNameForCode("123456"), key: "123456");
        Menu.PlayGame((int)MatchModeType.CreateRoom);
        await Press("rooms", "joinRoom", () => device.IsShown("joinPrivateRoomView"));
        device.Type("joinPrivateRoomInputField", "123456");
        pressedButtons.Add("rooms/joinPrivateRoomInputField");
        await Press("rooms", "joinPrivateRoomBtn", () => device.IsShown("goHomeBtn"));
        await device.Until(static () => Menu.Page == MenuPage.Room && CurrentLobby.Navigator.Room?.PlayerCount == 2);
        Assert.Equal(Gallery.ButtonFailureTests.RoomButtons, pressedButtons);

        // Presses a button with the line cut, and restores the line only after the condition has
        // come true. The condition must therefore be one that the client can fulfil without the
        // server.
        async Task Press(string table, string button, Func<bool> condition)
        {
            // Looks in the topmost scene for any shown node of that name, as there may be several
            // and some may be hidden. This happens while still online, because the button may
            // depend on an answer.
            await device.Until(() => device.Screen.App.Scenes.All[^1].Root.FindAll<Node>(button)
                .Exists(static node => node.IsShown));
            device.IsOffline = true;
            await device.Press(button);
            await device.Until(condition);
            device.IsOffline = false;
            pressedButtons.Add($"{table}/{button}");
        }
    });

    [Fact]
    public void Friends_invited_as_the_connection_breaks_can_enter_after_reconnecting() =>
        TestDevice.Play(async device =>
    {
        string room = await OpenTeamRoom(device);
        TestFriend[] friends = [await TestFriend.SignInFriend(device), await TestFriend.SignInFriend(device)];
        device.IsOffline = true;
        foreach (var friend in friends)        // the client notices the lost connection only after the first invitation
        {
            var user = new User(friend.Id, "friend", "", "", "", false);
            // The first invitation is made while the client still believes in its connection, the
            // second when its state is Disconnected. Both have to be accepted, and both friends
            // must get in later.
            bool isInvited = Menu.Team.Invite(new(user, true, new() { ["appVersion"] = MenuManager.matchVersion }));
            Assert.True(isInvited);
            await device.Until(static () => UIMain.Client!.State == RoomClientState.Disconnected);
        }
        device.IsOffline = false;
        foreach (var friend in friends) await device.Until(() => friend.CanEnter(room));
    });

    [Fact]
    public void Practice_started_offline_hides_the_player_from_invitations_and_ends_at_home() =>
        TestDevice.Play(async device =>
    {
        await OpenHome(device);
        device.IsOffline = true;
        Menu.PlayGame((int)MatchModeType.Practice);
        await device.Until(static () => RunningMatches.Current != null);
        Assert.False(CurrentLobby.Presence.IsFree);
        // Leaving needs no server here, so the state is checked directly, without a wait.
        CurrentLobby.Leave(null);
        Assert.IsType<LobbyState.Home>(CurrentLobby.State);
    });

    [Fact]
    public void Search_cancelled_offline_ends_at_once_and_friends_are_told_after_reconnecting() =>
        TestDevice.Play(async device =>
    {
        var (teamRoom, _, friend) = await Search(device);
        device.IsOffline = true;
        UIMain.Client!.Disconnect(DisconnectCause.ClientTimeout);
        // Waits for the popup to say that the search is paused, so that the cancelling below meets
        // a client that already knows of the broken line.
        await device.Until(static () => Menu.PopUp is { CanCancel: true } search
            && search.Content.Contains(MenuManager.Localization("匹配暂停中")));
        Menu.PopUp.Cancel();
        // A second cancel, like a double tap, must change nothing.
        Menu.PopUp.Cancel();
        Assert.Equal((false, false), (Menu.isMatching, Menu.PopUp.IsShown));
        device.IsOffline = false;
        await device.Until(() => CurrentRoom == teamRoom);
        // The friend's view proves that the cancellation made offline was delivered: the team room
        // now says that it isn't searching.
        await device.Until(() => friend.HasReceived(teamRoom,
            static properties => !properties.Get(RoomProperties.IsSearching)));
        Assert.False(Menu.isMatching); // the team room hasn't started the search again
    });

    [Fact]
    public void Player_who_goes_home_offline_stays_there_and_leaves_the_room_after_reconnecting() =>
        TestDevice.Play(async device =>
    {
        string room = await OpenTeamRoom(device);
        var friend = await InviteFriend(device);
        device.IsOffline = true;
        UIMain.Client!.Disconnect(DisconnectCause.ClientTimeout);
        await device.Until(() => device.IsShown("lineBand"));
        Panel.FindOrNull(device.Screen.App.Scenes.All[0], "team")!.Close();
        Assert.True(Menu is { IsAtHome: true, Page: MenuPage.Home });
        device.IsOffline = false;
        await device.Until(static () => UIMain.Client!.State == RoomClientState.Disconnected
            && CurrentLobby.Navigator.Membership == null);
        // Asked over the friend's connection, the server names the friend alone, so the player's
        // place has been given up there too and not just on his screen.
        Assert.Equal([friend.Id], await friend.GetPlayers(room));
        Assert.True(Menu.IsAtHome);
    });

    [Fact]
    public void Entering_a_room_offline_can_be_cancelled_and_doesnt_happen_after_reconnecting() =>
        TestDevice.Play(async device =>
    {
        await OpenHome(device);
        device.IsOffline = true;
        Menu.PlayGame((int)MatchModeType.Matching);
        await device.Until(() => device.IsShown("goHomeBtn"));
        device.Tap("goHomeBtn");
        device.IsOffline = false;
        // Five seconds in steps of 0.05 are 100 frames, enough for the client to try again. Then
        // the open requests are awaited and one more second is played, so that a late answer would
        // have its chance to pull the player into a room.
        device.Screen.Run(5, .05f);
        await device.Until(static () => Cloud.Connection.PendingRequests == 0);
        device.Screen.Run(1, .05f);
        Assert.Equal((true, true), (Menu.IsAtHome, CurrentLobby.Navigator.Membership == null));
    });

    [Fact]
    public void Offline_banner_appears_at_home_when_a_request_gets_no_response() => TestDevice.Play(async device =>
    {
        await OpenHome(device);
        var delay = device.Disruption = Disruption.Delay("");
        // Not awaited yet: the answer is held back until delay.End(), so waiting here would never
        // finish. The same request must still succeed after the banner has been shown.
        var mail = TapDataStorage.Instance.GetMail(isNewMail: true);
        await device.Until(() => device.IsShown("lineBand"));
        Assert.True(Menu.IsAtHome);
        await delay.End();
        Assert.NotNull(await mail);
    });

    /// <summary>
    /// The server may fail after the room has started and before the first player enters the match. The player may also
    /// close the client.
    /// </summary>
    [Fact]
    public void Match_and_its_room_can_be_entered_again_after_a_lost_connection_or_a_restart() =>
        TestDevice.Play(async device =>
    {
        await OpenHome(device);
        device.Disruption = Disruption.Lose(nameof(EnterMatch));                       // the client repeats the request
        Menu.AIMatchPlay();
        await device.Until(static () => RunningMatches.Current != null);
        string room = CurrentRoom!;
        UIMain.Client!.Disconnect(DisconnectCause.ClientTimeout);
        await device.Until(() => CurrentRoom == room);
        var preferences = device.Screen.App.Preferences;
        device.Show(new MainMenu());                              // another scene replaces the match without leaving it
        _ = CurrentLobby.Close();                                         // as when another player signs in
        // Closing the lobby keeps the saved state, which is what brings the next menu back into
        // the match without a tap. Only leaving the match on purpose clears it, as the last line
        // checks.
        Assert.NotNull(RoomNavigator.ReadSavedState(preferences));
        device.Show(new MainMenu());
        await device.Until(() => RunningMatches.Current != null && CurrentRoom == room);
        GameManager.Leave(device.Screen.App);
        await device.Until(static () => Menu.IsAtHome && CurrentLobby.Navigator.Membership == null);
        Assert.Null(RoomNavigator.ReadSavedState(preferences));
    });

    [Fact]
    public void Home_screen_is_complete_when_the_server_responds_after_an_offline_start() =>
        TestDevice.Play(async device =>
    {
        await device.GivePlayer((Account account) => account.userName = "Mimi");
        var (friend, _) = await device.AddFriend();
        await OpenHome(device);
        Menu.AIMatchPlay();
        await device.Until(static () => RunningMatches.Current != null);
        string room = CurrentRoom!;
        string avatar = Player.Avatar;
        // The restarted client finds its way back to the running match through the preferences, so
        // they have to be written before the restart.
        device.Screen.App.Preferences.Save();
        await device.Restart(isOffline: true, play: async device =>
        {
            GameScene.CreateNextScene = static () => new MainMenu();
            device.Show(new MainMenu());
            Menu.AIMatchPlay();                                                        // before the account has loaded
            await device.Press("confirmLabel");                                        // the button "try again"
            await device.Until(static () => LoginManager.Instance!.HasFailed);
            Menu.PlayGame((int)MatchModeType.Practice);                               // while the server is unreachable
            await device.Until(static () => RunningMatches.Current != null);
            GameManager.Leave(device.Screen.App);
            await device.Until(static () => Menu.IsAtHome && RunningMatches.Current == null);
            device.IsOffline = false;
            await device.Press("confirmLabel");
            // The match from before the restart comes back, although a practice match was played
            // in between.
            await device.Until(() => RunningMatches.Current != null && CurrentRoom == room);
            var home = device.Screen.App.Scenes.Find<MainMenu>()!.Root;
            // The menu lies below the match, and still has to fill in everything that the account
            // brings: name, avatar, the one friend and the rankings.
            await device.Until(() =>
                home.Find<Widget>("NameText").Text == "Mimi" && home.Find<Widget>("Avatar").Look == avatar
                && home.Find<ScrollList>("friendStateContent").Count == 1
                && home.GetComponent<Client.Ranks.Rankings>()!.AreLoaded);
            await friend.Request(new SetPresence(true, new()
            {
                ["opType"] = Invitation.Key,
                [Invitation.Key] = $"theirs/{Player.ObjectId}/0"
            }));
            // The player is in a match, so his client answers the invitation with "declined" in
            // his presence. The friend reads it from his list, where Single() holds because he has
            // one friend.
            await device.Until(async () =>
            {
                var player = (await friend.Request(new ListFriends(0, 1))).Single();
                return player.RichPresence?.ContainsKey("declined") == true;
            });
        });
    });
}
