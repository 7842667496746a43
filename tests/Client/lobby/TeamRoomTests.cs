/*
 * Runs a simulated client against the server and checks what its team room does while other
 * players, played by TestFriend objects or raw connections, invite, enter, search, decline and
 * leave. A typical test opens a room or a search through the shared steps, changes something from
 * one side, and then polls with Until until the client's state or the server's answer shows the
 * result. Names such as Menu, CurrentLobby and Player refer to the client whose code is running,
 * which matters where a second client runs beside the first. Two tests need no device: they pass
 * records to LobbyFacts.Report and check the state or place that follows.
 */
using Velmora.Client.Heroes;
using Velmora.Client.Lobby;
using Velmora.Client.Match;
using Velmora.Client.Settings;
using Velmora.Client.Tests.Core;
using Velmora.Sim;
using static Velmora.Client.Tests.Lobby.LobbySteps;

namespace Velmora.Client.Tests.Lobby;

/// <summary>The team room: invitations, seats, and searches that friends begin and end together.</summary>
[Trait("Needs", "server")]
public sealed class TeamRoomTests
{
    [Fact]
    public void Search_ends_for_both_friends_when_one_cancels_and_they_return_to_their_room() =>
        TestDevice.Play(async device =>
    {
        var (teamRoom, _, friend) = await Search(device);
        await friend.Cancel(teamRoom);
        // All three signs have to hold in the same poll: the client is still in the team's room,
        // it has stopped matching, and the message about the ended search has appeared. Waiting
        // for one of them alone could let the next assertion run too early.
        await device.Until(() => CurrentRoom == teamRoom && !Menu.isMatching && device.HasShown("不再匹配，搜索结束了"));
        Assert.True(Menu.Team.CanStart);
    });

    [Fact]
    public void Invitation_ends_when_the_friend_has_entered_or_hasnt_responded_for_half_a_minute() =>
        TestDevice.Play(async device =>
    {
        var (connection, user) = await device.AddFriend();
        // The friend has to publish a presence first, because Invite below does nothing until the
        // friend's RichPresence has reached the player's client.
        await connection.Request(new SetPresence(true, new() { ["appVersion"] = MenuManager.matchVersion }));
        var friend = new TestFriend(connection, user);
        string room = await OpenTeamRoom(device);
        await Invite();
        // Lets 31 seconds pass in steps of one second, just over the half minute for which an
        // invitation lasts. The friend doesn't respond in this time.
        device.Screen.Run(31, 1);
        await device.Until(async () => !await IsInvited());
        await Invite();
        // The second invitation ends for the other reason, which is that the friend gets into the
        // room. No time is skipped here, unlike above.
        await device.Until(() => friend.CanEnter(room));
        await device.Until(async () => !await IsInvited());
        await friend.Leave(room);
        // Now the roles are reversed: the friend's own presence names this player as invited to
        // the room "theirs". The dialog has to appear from the presence alone, since the test
        // never creates that room.
        await connection.Request(new SetPresence(true, new()
        {
            ["opType"] = Invitation.Key,
            [Invitation.Key] = $"theirs/{Player.ObjectId}/0"
        }));
        await device.Until(() => device.IsShown("invitation"));

        // On a slow server, the invitation may expire before the friend receives it. Then the friend is invited again.
        Task Invite() => device.Until(() =>
        {
            // The friend's info is read again on every poll, because its presence may arrive late.
            // HasInvited prevents a second invitation while one is pending, and once that one has
            // expired, the next poll sends a new one. The wait ends only when the server's answer
            // to the friend contains the invitation.
            var info = TapFriendsAPI.Instance.GetFriendInfo(user.Id);
            if (!Menu.Team.HasInvited(user.Id) && info is { RichPresence: not null }) Menu.Team.Invite(info);
            return IsInvited();
        }, "the friend is invited");

        async Task<bool> IsInvited()
        {
            // The request goes over the friend's connection, so it returns the player as the
            // friend sees them, not what the client believes. A missing presence counts as not
            // invited, while an empty friend list makes Single throw.
            var player = (await connection.Request(new ListFriends(0, 1))).Single();
            return player.RichPresence?.ContainsKey(Invitation.Key) == true;
        }
    });

    /// <summary>Two seats are free, and the player doesn't know which friends have time.</summary>
    [Fact]
    public void Four_friends_can_be_invited_at_once() => TestDevice.Play(async device =>
    {
        (Connection Connection, User User)[] friends =
            [await device.AddFriend(), await device.AddFriend(), await device.AddFriend(), await device.AddFriend()];
        string room = await OpenTeamRoom(device);
        InviteAll();
        // This holds right after the calls, before anything is awaited, so the client has to note
        // all four invitations itself without waiting for the server.
        Assert.All(friends, static friend => Assert.True(Menu.Team.HasInvited(friend.User.Id)));
        await device.Until(async () =>
        {
            InviteAll();                                    // on a slow server, the invitations may have expired by now
            var presence = (await friends[0].Connection.Request(new ListFriends(0, 1))).Single().RichPresence;
            // All four invitations have to be in the one presence that the first friend receives.
            // If a later invitation replaced an earlier one, some friend would have no matching
            // pair of room and player, and the wait would go on.
            return Array.TrueForAll(friends,
                friend => Invitation.Read(presence)
                    .Any(invitation => (invitation.Room, invitation.Player) == (room, friend.User.Id)));
        });

        void InviteAll()
        {
            // The friends' info is built by hand with the presence of a matching version, so this
            // doesn't depend on the client having loaded the friend list. Skipping those with a
            // pending invitation makes the method repeatable.
            foreach (var (_, user) in friends)
                if (!Menu.Team.HasInvited(user.Id))
                    Menu.Team.Invite(new(user, true, new() { ["appVersion"] = MenuManager.matchVersion }));
        }
    });

    [Fact]
    public void Search_ends_at_once_if_a_friend_goes_home_as_it_begins() => TestDevice.Play(async device =>
    {
        string teamRoom = await OpenTeamRoom(device);
        var friend = await InviteFriend(device);
        // The friend has to be seated before the start. Otherwise the search could begin without
        // them, and their leaving wouldn't have to end it.
        await device.Until(() => Menu.Team.Seats.Any(seat => seat?.UserId == friend.Id));
        Menu.Team.OnStartMatching();
        await device.Until(static () => Menu.isMatching);
        // The friend leaves the room itself instead of cancelling the search, as soon as the
        // client reports that it is matching.
        await friend.Leave(teamRoom);
        await device.Until(() => device.HasShown("不再匹配，搜索结束了"));
        await device.Until(() => CurrentRoom == teamRoom && Menu.Team.CanStart);
    });

    [Fact]
    public void Signing_out_during_a_search_tells_the_friends_who_continue_without_the_player() =>
        TestDevice.Play(async device =>
    {
        var (teamRoom, _, friend) = await Search(device);
        // Holds back the LeaveRoom request, so that the test can look at the moment between
        // sending it and receiving the response.
        var delay = device.Disruption = Disruption.Delay(nameof(LeaveRoom));
        var signingOut = LoginManager.Instance!.SignOut();
        await delay.WaitForRequest();
        Assert.False(signingOut.IsCompleted, "the player was signed out before the friends were told");
        // The delay has to end before signingOut is awaited: signing out waits for the held
        // request, so the opposite order would never finish.
        await delay.End();
        await signingOut;
        await device.Until(() => friend.HasReceived(teamRoom,
            static properties => !properties.Get(RoomProperties.IsSearching)));
        // After signing in again, the lobby starts at home. The team that was left by signing out
        // isn't restored.
        Assert.True(await device.Enter());
        device.Show(new MainMenu());
        Assert.IsType<LobbyState.Home>(CurrentLobby.State);
    });

    [Fact]
    public void Player_who_returns_to_a_team_that_searches_without_them_goes_home()
    {
        var ownSearch = new RoomActivity(MatchModeType.Matching, "team", ["friend", "player"], "friend", Search: 1);
        var place = new LobbyState.Team(MatchModeType.Matching, "team");
        var facts = new LobbyFacts(place, new(place.Key, "team", Activity: ownSearch));
        var nextSearch = ownSearch with { Players = ["friend", "other"], Search = 2 };
        // The same report is read for two players. Search 1 had "friend" and "player", search 2
        // has "friend" and "other". So "player" is no longer among the searchers and goes home,
        // while "friend" is and continues with the search.
        Assert.IsType<LobbyState.Home>(facts.Report(nextSearch, "player").GetState("player"));
        Assert.IsType<LobbyState.Search>(facts.Report(nextSearch, "friend").GetState("friend"));
    }

    /// <summary>The friend has missed the team's last match, so the leader has removed them.</summary>
    [Fact]
    public void Friend_who_was_removed_and_invited_again_stays_if_another_player_leads_the_room() =>
        TestDevice.Play(async device =>
    {
        await OpenHome(device);
        var leader = await TestFriend.SignInFriend(device);
        var friend = await TestFriend.SignInFriend(device);
        string room = RoomProperties.CreatePrivateName();
        await leader.Enter(JoinMethod.Create, room, TeamRoom.CreateOptions(MatchModeType.Matching));
        // Both the player and the friend are listed as invited before either of them joins the
        // leader's room.
        await leader.Update(room, new() { { RoomProperties.InvitedPlayers, [Player.ObjectId, friend.Id] } });
        await Menu.JoinFriend(room, MatchModeType.Matching);
        await device.Until(() => CurrentRoom == room);
        var place = new LobbyState.Team(MatchModeType.Matching, room, Unready: [friend.Id]);
        // Sets the outcome of a missed match directly instead of playing one: the friend is listed
        // as unready in this client's place. The other facts stay as they are.
        CurrentLobby.Facts = CurrentLobby.Facts with { Place = place };
        device.Screen.Run(11, .1f);                                     // the client reads the room every ten seconds
        await friend.Enter(JoinMethod.Join, room);
        // The friend is already in the room when its leader leaves, so somebody else has to lead
        // while this client still holds the list with the friend as unready.
        await leader.Leave(room);
        await device.Until(static () => Menu.Team.CanStart);
        // A request to remove the friend might still be on its way. Checking the kicked players
        // only after all requests have been answered keeps the test from passing too early.
        await device.Until(static () => Cloud.Connection.PendingRequests == 0);
        Assert.True(await friend.HasReceived(room,
            static properties => properties.Get(RoomProperties.KickedPlayers).Length == 0));
    });

    /// <summary>The leader's client starts this search after a match that strangers didn't confirm.</summary>
    [Fact]
    public void Search_that_a_player_has_missed_isnt_repeated_when_they_lead_the_room()
    {
        var place = new LobbyState.Team(MatchModeType.Matching, "team", Unready: []);
        var match = new RoomActivity(MatchModeType.Matching, "team", [], "friend", Search: 1, "match");
        var facts = new LobbyFacts(place, new(place.Key, "team", Activity: match, LastLeft: match.Number));
        // Reporting the match that the facts already contain changes nothing, so the place keeps
        // its empty Unready list. An empty list and null are different values here.
        Assert.Equal(place, facts.Report(match, "player").Place);
        // The number rises from 1 to 2 and the match is empty, so this is a newer search, and its
        // players don't include "player". The place keeps its mode and room, but Unready goes from
        // an empty list to null.
        var missedSearch = match with { Search = 2, Match = "" };
        Assert.Equal(place with { Unready = null }, facts.Report(missedSearch, "player").Place);
    }

    [Fact]
    public void Match_that_a_friend_declines_is_called_off_at_once_without_a_penalty_for_others() =>
        TestDevice.Play(async device =>
    {
        string teamRoom = await OpenTeamRoom(device, matchCount: 0);
        var friend = await InviteFriend(device, matchCount: 0);
        await device.Until(() => Menu.Team.Seats.Any(seat => seat?.UserId == friend.Id));
        Menu.Team.OnStartMatching();
        await device.Until(() => device.IsShown("refuseBtn"));
        // The friend reads the match from the room's properties, since declining needs the match
        // that the server has assigned to the team.
        var room = await friend.GetState(teamRoom);
        var keepConnection = await friend.Decline(room.Properties.Get(RoomProperties.Match));
        // The function returned by Decline is called on every poll, until the client shows that
        // somebody didn't come to the match.
        await device.Until(() =>
        {
            keepConnection();
            return device.HasShown("没来参加对局");
        });
        Assert.Equal(0, Player.SuspensionTime);
        // The client also has to send LeaveMatch itself; the message alone doesn't prove that it
        // has left on the server.
        await device.Until(() => device.RequestNames.Contains(nameof(LeaveMatch)));
    });

    /// <summary>Enters a match with friends who play it on devices that the test doesn't simulate.</summary>
    static async Task<(string TeamRoom, TestFriend[] Friends)> EnterMatchWithFriends(TestDevice device, int friendCount)
    {
        string teamRoom = await OpenTeamRoom(device, matchCount: 0);
        var friends = new TestFriend[friendCount];
        for (int i = 0; i < friendCount; i++) friends[i] = await InviteFriend(device, matchCount: 0);
        // Counts the player's own seat too: with two friends, three seats have to be taken before
        // the search starts. Starting earlier could leave a friend out of the match.
        await device.Until(() => Menu.Team.Seats.Count(static seat => seat != null) == friendCount + 1);
        Menu.Team.OnStartMatching();
        await device.Until(static () => RunningMatches.Current != null);
        return (teamRoom, friends);
    }

    [Fact]
    public void Leader_can_go_on_without_a_friend_who_stays_in_the_last_match() => TestDevice.Play(async device =>
    {
        var (_, friends) = await EnterMatchWithFriends(device, friendCount: 1);
        // Only the player goes back to the team room. The friend does nothing, and therefore shows
        // up among the missing friends.
        GameManager.Leave(device.Screen.App, CurrentLobby.FindTeamRoom());
        await device.Until(() => Menu.Team.MissingFriends.Contains(friends[0].Id));
        await device.Press("startMatchingBnt");
        // With a friend missing, the start button leads to a question first, so no search may be
        // running yet. Confirming it removes the friend, which leaves one player in the room.
        Assert.False(Menu.isMatching);
        await device.Press("confirmLabel");
        await device.Until(static () => Menu.Team.CanStart && CurrentLobby.Navigator.Room!.PlayerCount == 1);
    });

    [Fact]
    public void Player_who_looks_at_the_results_is_told_of_each_friend_who_waits_for_them() =>
        TestDevice.Play(async device =>
    {
        var (teamRoom, friends) = await EnterMatchWithFriends(device, friendCount: 2);
        CurrentLobby.Facts = CurrentLobby.Facts.EndMatch();
        // Read after EndMatch, which keeps the activity in the seat. The friends need the
        // identifier of this match to report that they have returned from it.
        string match = CurrentLobby.Facts.Seat!.Activity!.Match;
        string message = MenuManager.Localization("好友回到房间了，在等你");
        for (int i = 0; i < friends.Length; i++)
        {
            await friends[i].Update(teamRoom, new() { { RoomProperties.Match, match } });
            // The text is the same for each friend, so the messages are counted: one after the
            // first friend's update, two after the second's. Merging equal messages would fail in
            // the second round.
            await device.Until(() => device.Screen.ShownMessages.Count(text => text == message) == i + 1);
        }
    });

    /// <summary>Both friends confirm the match, but four strangers don't.</summary>
    [Fact]
    public void Friends_search_again_together_if_strangers_dont_confirm_the_match() => TestDevice.Play(async device =>
    {
        string room = await OpenTeamRoom(device);
        // These two sources order the steps of both clients. The other client hands out its
        // player's ID through the first, then waits on the second until the room lists that player
        // as invited.
        var friendId = new TaskCompletionSource<string>();
        var invitation = new TaskCompletionSource();
        var friendTask = device.RunOtherClient(async other =>
        {
            GameScene.CreateNextScene = static () => new MainMenu();
            await OpenHome(other);
            friendId.SetResult(Player.ObjectId);
            await invitation.Task;
            await Menu.JoinFriend(room, MatchModeType.Matching);
            await ConfirmAndSearchAgain(other);
        });
        string friend = await friendId.Task;
        CurrentLobby.Navigator.Room!.SetProperties(new() { { RoomProperties.InvitedPlayers, [friend] } });
        // The invited player has to be stored on the server before the other client may join,
        // hence the wait before the invitation is released.
        await device.Until(static () => Cloud.Connection.PendingRequests == 0);
        invitation.SetResult();
        await device.Until(static () => Menu.Team.Seats.Count(static seat => seat != null) == 2);
        // Two friends and four strangers make six players. The strangers search but never confirm,
        // which makes the match fail for the friends.
        var strangers = await Task.WhenAll(Enumerable.Range(0, 4).Select(_ => TestFriend.SignInFriend(device)));
        await Task.WhenAll(strangers.Select(static stranger => stranger.Search()));
        Menu.Team.OnStartMatching();
        await ConfirmAndSearchAgain(device);
        // Polling through the device lets this client go on while the other one finishes. The
        // await that follows rethrows whatever failed in the other client.
        await device.Until(() => friendTask.IsCompleted);
        await friendTask;

        static async Task ConfirmAndSearchAgain(TestDevice player)
        {
            // The button may exist before it can be used, so it has to be enabled as well. It is
            // looked up in the newest scene, since older ones may still be in the list.
            await player.Until(() => player.Screen.App.Scenes.All[^1].Root.FindAll<Widget>("confirmBtn")
                .Exists(static button => button.Enabled));
            await player.Press("confirmBtn");
            await player.Until(static () => CurrentLobby.State is not LobbyState.Match);
            // IsTeam separates the repeated search of both friends from one that a player would do
            // alone. Both clients run these steps, so each has to get there without a suspension.
            await player.Until(static () => CurrentLobby.State is LobbyState.Search { Activity.IsTeam: true });
            Assert.Equal(0, Player.SuspensionTime);
        }
    });

    [Fact]
    public void Closing_the_window_ends_the_search_and_the_player_can_return_to_the_room() =>
        TestDevice.Play(async device =>
    {
        var (teamRoom, _, friend) = await Search(device);
        await CurrentLobby.Exit();
        // Asked through the friend, so it shows that the server has removed the player from the
        // room and not just that the client has closed it.
        Assert.Equal([friend.Id], await friend.GetPlayers(teamRoom));
        Assert.True(await friend.HasReceived(teamRoom,
            static properties => !properties.Get(RoomProperties.IsSearching)));
        // The next client finds the room through the preferences, so they are written before the
        // restart.
        device.Screen.App.Preferences.Save();
        await device.Restart(async next =>
        {
            await OpenHome(next);
            await next.Until(() => CurrentRoom == teamRoom && Menu.Page == MenuPage.TeamRoom);
        });
    });

    /// <summary>The window ends the match's scene before the lobby.</summary>
    [Fact]
    public void Closing_the_window_on_the_result_of_a_match_leaves_its_room() => TestDevice.Play(async device =>
    {
        await OpenHome(device);
        Menu.AIMatchPlay();
        // The match has to be running before the surrender is sent, and finished before the scene
        // is removed.
        await device.Until(static () => RunningMatches.Current?.Verified.Global.Status == GamePlayStatus.Game);
        MatchSimulation.Send(new SurrenderCommand { IsSurrender = true, IsAgree = true });
        await device.Until(static () => RunningMatches.Current?.Verified.Global.Status == GamePlayStatus.Finished);
        device.Screen.Run(.2f, .05f);
        // Removes the scene before the lobby exits, the order in which a closing window does it.
        // The lobby still has to send LeaveRoom without the help of the match's scene.
        device.Screen.App.Scenes.Remove(device.Screen.App.Scenes.Find<GameScene>()!);
        device.Screen.Run(.2f, .05f);
        await CurrentLobby.Exit();
        Assert.Contains(nameof(LeaveRoom), device.RequestNames);
    });

    /// <summary>The client only asks whether the player has a match, and then for the room.</summary>
    [Fact]
    public void Team_room_opens_after_two_responses_if_the_region_is_known() => TestDevice.Play(async device =>
    {
        Player.FixedRegion = "eu";
        // Holds back both kinds of request while the room opens. If opening it depended on either
        // response, OpenTeamRoom wouldn't complete. The requests are released only afterwards.
        device.Disruption = Disruption.Delay($"{nameof(AskRegions)}|{nameof(PollRooms)}");
        await OpenTeamRoom(device);
        await device.Disruption.End();
    });

    [Fact]
    public void Accepting_an_invitation_closes_everything_but_the_friends_room() => TestDevice.Play(async device =>
    {
        await OpenHome(device);
        var (connection, user) = await device.AddFriend();
        // The room has to exist on the server this time, because the player accepts the invitation
        // and enters it.
        await new TestFriend(connection, user).Enter(JoinMethod.Create, "theirs", new(3));
        var scene = device.Screen.App.Scenes.All[0];
        scene.Root.GetComponent<NoticeView>()?.ShowNotice();
        Panel.GetOrCreate(scene, "gear")!.Open();
        SelectionHero.GetOrCreate(scene, static _ => { }).ChangeActive();
        device.Screen.App.Stage.Root.GetComponentInChildren<LanguageView>()!.OnChangeActive();
        PopUpUI.GetOrCreate(scene).ShowPopUp("", "?", "yes", "no");
        NewNameView.GetOrCreate(scene).Show("", "code", static _ => { });
        await connection.Request(new SetPresence(true, new()
        {
            ["opType"] = "inviteable",
            ["inviteable"] = $"theirs/{Player.ObjectId}/0"
        }));
        await device.Until(() => device.IsShown("invitation"));
        // The label is looked up inside the invitation, so that one with the same name in another
        // open dialog can't be tapped instead.
        device.Screen.App.Stage.Tap(scene.Root.Find("invitation").Find("confirmLabel"));
        await device.Until(static () => CurrentRoom == "theirs");
        device.Screen.Run(.5f, .05f);
        Assert.Equal(["data/screens/team.json"], GetVisibleScreens());
        Panel.FindOrNull(scene, "team")!.Close();
        Panel.FindOrNull(scene, "modes")!.Close();                       // closing a page leads to the previous page
        device.Screen.Run(.5f, .05f);
        Assert.Equal(["data/screens/menu.json"], GetVisibleScreens());

        // Lists the visible children of the scene by their source file, or by name if they have
        // none. Unnamed children and the messages are left out, so any other view that stays open
        // makes the comparison fail.
        string[] GetVisibleScreens() =>
            [.. scene.Root.Children.Where(static child => child.Visible && child.Name is not ("" or "messages"))
                .Select(static child => child.SourceFile ?? child.Name)];
    });

    /// <summary>A friend's invitation arrives while the player is opening a room.</summary>
    [Fact]
    public void Team_room_opens_below_the_invitation_of_a_friend() => TestDevice.Play(async device =>
    {
        await OpenHome(device);
        var (connection, _) = await device.AddFriend();
        await connection.Request(new SetPresence(true,
            new() { [Invitation.Key] = $"theirs/{Player.ObjectId}/0" }));
        await device.Until(() => device.IsShown("invitation"));
        Menu.PlayGame((int)MatchModeType.Matching);
        await device.Until(static () => Menu.Team.CanStart && Menu.Team.Seats[0] != null);
        // This tap fails if the room covers the dialog.
        device.Screen.App.Stage.Tap(device.Screen.App.Stage.Root.Find("invitation").Find("cancelLabel"));
        // The answer is checked from the friend's side: the player's presence has to contain
        // "declined", so the tap has reached the dialog and its result has reached the server.
        await device.Until(async () =>
        {
            var player = (await connection.Request(new ListFriends(0, 1))).Single();
            return player.RichPresence?.ContainsKey("declined") == true;
        });
    });

    [Fact]
    public void Team_room_has_seats_for_two_friends_who_enter_at_the_same_moment() => TestDevice.Play(async device =>
    {
        await OpenTeamRoom(device);
        await Task.WhenAll(InviteFriend(device), InviteFriend(device));
        // Counts different users, not occupied seats. If both friends were given the same seat, or
        // one friend took two, there would be fewer than three distinct IDs.
        await device.Until(static () => Menu.Team.Seats.Select(static seat => seat?.UserId).Distinct()
            .Count(static id => id != null) == 3);
    });

    /// <summary>Another player has opened a room and invites the player of this client.</summary>
    [Fact]
    public void Invitation_to_a_started_or_closed_room_shows_what_has_happened() => TestDevice.Play(async device =>
    {
        await OpenHome(device);
        var host = await TestFriend.SignInFriend(device);
        string accountId = Player.ObjectId;
        // Each case has the room's properties, the expected message and the expected end. Null
        // properties mean that the room is never created. The two searching rooms differ in their
        // players: with only the host listed, the player is told that the search has begun and
        // stays at home; with both listed, the player joins the search.
        var cases = new (Properties? Room, string? Message, Func<bool> Condition)[]
        {
            (new(), null, static () => Menu.Page == MenuPage.TeamRoom && MenuManager.Room!.PlayerCount == 2),
            (new() { { RoomProperties.IsSearching, true }, { RoomProperties.SearchNumber, 1L },
                { RoomProperties.SearchingPlayers, [host.Id] } }, "该房间已开始匹配", IsHome),
            (new() { { RoomProperties.IsSearching, true }, { RoomProperties.SearchNumber, 1L },
                { RoomProperties.SearchingPlayers, [host.Id, accountId] }, { RoomProperties.SearchLeader, host.Id } },
                "开始匹配了", static () => Menu.isMatching),
            (new() { { RoomProperties.KickedPlayers, [host.Id, accountId] } }, "由于您游戏未准备，已被踢出该房间", IsHome),
            (new() { { RoomProperties.Match, "match" }, { RoomProperties.SearchingPlayers, [host.Id] } },
                "该房间已开始游戏", IsHome),
            (null, "该房间已解散", IsHome)
        };
        for (int i = 0; i < cases.Length; i++)
        {
            var (room, message, condition) = cases[i];
            // Every case has a room name of its own, so nothing left over from an earlier case can
            // affect the next one.
            if (room != null) await host.Enter(JoinMethod.Create, "room" + i, new(3) { Properties = room });
            await Menu.JoinFriend("room" + i, MatchModeType.Matching);
            await device.Until(() => (message == null || device.HasShown(message)) && condition());
            // The player has to be home and out of the room before the next case, since a case
            // that ends at home would otherwise be judged by the state of the one before.
            CurrentLobby.GoHome();
            await device.Until(IsHome);
            if (room != null) await host.Leave("room" + i);
        }

        // The page alone isn't enough: the client may show the menu while it is still a member of
        // a room.
        static bool IsHome() => Menu.IsAtHome && CurrentLobby.Navigator.Membership == null;
    });
}
