/*
 * Plays social scenes on a simulated client that talks to a test server, while friends and
 * strangers are separate connections to the same server. A test changes rows or presence on the
 * server side, then checks what the client's panels show, or what the other connection receives.
 * Server answers arrive asynchronously, so the tests wait with Until for a visible result, and use
 * Screen.Run to let the screen move on between taps. Where the timing of an answer matters, a
 * Disruption holds a request back or the device is set offline. The player's own state is read
 * from UserManager.Instance, whose ObjectId is the address for requests and invitations.
 */
using Velmora.Client.Lobby;
using Velmora.Client.Social;
using Velmora.Client.Tests.Core;

namespace Velmora.Client.Tests.Social;

[Trait("Needs", "server")]
public sealed class FriendsTests
{
    /// <summary>
    /// Guards against a row that remembers its position in the friend list instead of the friend.
    /// The row is built first, then the list is reversed, so with two friends index 0 belongs to
    /// the other one when the chat button is tapped.
    /// </summary>
    [Fact]
    public void Tap_on_a_friend_opens_the_right_chat_even_if_the_order_has_changed() => TestDevice.Play(async device =>
    {
        for (int i = 0; i < 2; i++)
        {
            var (_, friend) = await device.AddFriend();
            // Distinct names make the two friends distinguishable in the final check. They are set
            // before InitFriendInfos so that the client starts with them.
            await device.Server.ChangeRow(friend.Id, (PlayerProfile profile) => profile.nickname = "friend " + i);
        }
        await TapFriendsAPI.Instance.InitFriendInfos();
        device.Show(new MainMenu());
        var home = device.Screen.App.Scenes.All[^1];
        var room = Panel.GetOrCreate<RoomView>(home);
        room.Open();
        device.Screen.Run(.5f, .05f);
        var row = room.Widgets.Find<ScrollList>("friendsParent").Children[0];
        // Reverses the shared list in place without rebuilding the rows, so the row and the list
        // now disagree.
        UserManager.Instance.friendInfos.Reverse();
        device.Screen.App.Stage.Tap(row.Find("chatBtn"));
        string chatPartner = Panel.GetOrCreate<ChatView>(home).Widgets.Find<Widget>("friendNameTxt").Text;
        Assert.Contains(chatPartner, row.Find<Widget>("nameTxt").Text);
    });

    /// <summary>The player gets a new friend after the home screen has loaded the ranks.</summary>
    [Fact]
    public void Friends_list_shows_the_current_rank_of_a_friend() => TestDevice.Play(async device =>
    {
        device.Show(new MainMenu());
        // The friend must be added after this point, otherwise the rank could come from the first
        // load and the test would prove nothing about later changes.
        await device.Until(static () => UserManager.Instance.areFriendsKnown);
        var (_, friend) = await device.AddFriend();
        var page = Panel.GetOrCreate(device.Screen.App.Scenes.All[^1], "friends")!;
        // Two levels are needed: the first shows that a rank missing at the start is fetched, the
        // second that an earlier rank isn't kept when the page opens again.
        foreach (int level in (int[])[3, 20])
        {
            await device.Server.ChangeRow(friend.Id,
                (PlayerRank rank) => (rank.userId, rank.level) = (friend.Id, level));
            page.Open();
            // Levels count from 1 and the icons from 0, so level 3 uses icon 2 and level 20 uses
            // icon 19.
            string badge = UserManager.Instance.rankingSmallIcons[level - 1];
            var friends = page.Widgets.Find<ScrollList>("itemParent");
            // The list can still be empty or show the former icon while the rank is loading, so
            // the row is looked up again on each check.
            await device.Until(() => friends.Children is [var row, ..]
                && row.Find<Widget>("rankIcon") is { Visible: true } icon && icon.Look == badge);
            page.Close();
            device.Screen.Run(.5f, .05f);
        }
    });

    /// <summary>
    /// The card is opened once and stays open, so each new text has to come from a presence change
    /// that reaches it while it is visible.
    /// </summary>
    [Fact]
    public void Friends_card_follows_changes_of_the_status() => TestDevice.Play(async device =>
    {
        var (connection, friend) = await device.AddFriend();
        device.Show(new MainMenu());
        var playerCard = Panel.GetOrCreate<PlayerDetails>(device.Screen.App.Scenes.All[^1]);
        playerCard.ShowCard(friend.Id, "", "Mimi", new(900, 500));
        (string?, string)[] cases =
            [("匹配&" + DateTimeUtil.GetSecondsTimestamp(), "1分钟"), ("匹配中", "匹配中"), (null, "在线")];
        foreach (var (status, text) in cases)
        {
            await connection.Request(new SetPresence(Online: true, Keys: new() { ["status"] = status }));
            await device.Until(() => playerCard.Widgets.Find<Widget>("cardStateTxt").Text.Contains(text));
        }
    });

    /// <summary>
    /// Both buttons are pressed in each pass, first offline and then online. The offline pass has
    /// to come first because it compares the complete list of shown messages, which would otherwise
    /// contain the two confirmations.
    /// </summary>
    [Fact]
    public void Friend_request_and_block_are_confirmed_only_after_a_response_from_the_server() =>
        TestDevice.Play(async device =>
    {
        const string sentText = "已发送好友申请", blockedText = "拉黑成功，不会收到该玩家聊天信息", errorText = "没连上服务器，请再试一次";
        var (_, user) = await device.Server.Enter();
        var card = Panel.GetOrCreate<PlayerDetails>(device.Screen.Scene);
        foreach (bool isOffline in (bool[])[true, false])
        {
            device.IsOffline = isOffline;
            foreach (string button in (string[])["addFriendBtn", "blockBtn"])
            {
                // The card is shown anew for each button, so the second tap doesn't depend on what
                // the first one did to the card.
                card.Show(user.Id, "", "Mimi", level: 0);
                device.Screen.Run(.5f, .05f);
                device.Tap(button);
            }
            device.Screen.Run(.5f, .05f);
            // The block button was the last one tapped, so this confirms the block.
            device.Tap("confirmLabel");
            if (isOffline)
            {
                await device.Until(() => device.HasShown(errorText));
                Assert.Equal([errorText], device.Screen.ShownMessages);   // the friend request waits for the connection
            }
            else await device.Until(() => device.HasShown(sentText) && device.HasShown(blockedText));
        }
    });

    /// <summary>
    /// Both searches lead to the same user, and a request is sent after each. The first query
    /// differs from the nickname only in case, so it also shows that case is ignored.
    /// </summary>
    [Fact]
    public void Players_are_found_by_name_and_by_the_id_in_their_settings() => TestDevice.Play(async device =>
    {
        var (connection, user) = await device.Server.Enter();
        await device.Server.ChangeRow(user.Id, (PlayerProfile profile) => profile.nickname = "Mimi");
        device.Show(new MainMenu());
        var page = Panel.GetOrCreate<FriendsView>(device.Screen.App.Scenes.All[^1]);
        page.Open();
        device.Screen.Run(.5f, .05f);
        foreach (string query in (string[])["mIMI", user.ShortId])
        {
            device.Type("input", query);
            device.Tap("search");
            await device.Until(() => device.IsShown("addBtn"));
            device.Tap("addBtn");
            // The next search has to wait until the result has closed, or its addBtn could be
            // mistaken for the new result.
            await device.Until(() => !device.IsShown("popUpView"));
            device.Screen.Run(.5f, .05f);
        }
        device.Tap("input");
        var field = (TextField)device.Screen.App.Stage.Focus!;
        field.OnTextTyped("T");
        Assert.Equal("T", field.Text);                         // the next name replaces the last one
        FriendRequest[] requests = [];
        // The other player's connection asks repeatedly, because the request sent by the client
        // may not have reached the server yet.
        await Wait.Until(async () =>
        {
            requests = await connection.Request(new ListFriendRequests(0, 9));
            return requests.Length > 0;
        });
        // Single also proves that asking the same user twice leaves one request, not two.
        Assert.Equal(UserManager.Instance.ObjectId, Assert.Single(requests).From.Id);
    });

    /// <summary>
    /// Follows the red dot, the open list and a pending answer through one session. The first
    /// request arrives before the page opens and the second while the list is open, so the list
    /// must grow without being reopened.
    /// </summary>
    [Fact]
    public void Open_list_of_friend_requests_adds_new_ones_and_drops_answered_ones() => TestDevice.Play(async device =>
    {
        var home = new MainMenu();
        device.Show(home);
        var page = Panel.GetOrCreate<FriendsView>(home);
        var dot = home.Root.Find("friendsBtn").Find("redDot");
        var list = page.Widgets.Find<ScrollList>("popUpItemParent");
        string firstName = await SendRequest();
        await device.Until(() => dot.Visible);
        page.Open();
        await device.Press("requests");
        await device.Until(() => device.IsShown("popUpView"));
        string secondName = await SendRequest();
        await device.Until(() => list.Count == 2);
        // The older request keeps its place at the top, so the new one was added below it and a
        // tap aimed at the first row still hits the same player.
        Assert.Contains(firstName, list.Children[0].Find<Widget>("nameTxt").Text);

        // The answer is held back and not released in this test, so the list opens again while the
        // decline is still on its way and must rely on what the client remembers.
        device.Disruption = Disruption.Delay(nameof(AnswerFriendRequest));
        device.Screen.App.Stage.Tap(list.Children[0].Find("declineBtn"));
        device.Screen.Run(.5f, .05f);
        page.Close();
        device.Screen.Run(.5f, .05f);
        page.Open();
        await device.Press("requests");
        await device.Until(() => device.IsShown("popUpView"));
        Assert.Equal(2, list.Count);                              // the declined request is last, and can be accepted
        Assert.Contains(secondName, list.Children[0].Find<Widget>("nameTxt").Text);
        Assert.True(list.Children[1].Find("acceptBtn").Visible);
        Assert.False(list.Children[1].Find("declineBtn").Visible);
        device.Screen.Run(.1f, .05f);
        // The second request is still unanswered, yet the dot is off once the list has been
        // opened.
        Assert.False(dot.Visible);

        // Enters the server as a new user each time, so that two calls give two separate requests,
        // and returns the nickname by which the row can be recognised.
        async Task<string> SendRequest()
        {
            var (connection, user) = await device.Server.Enter();
            await connection.Request(new AskFriendship(Id: UserManager.Instance.ObjectId));
            return user.Nickname;
        }
    });

    /// <summary>
    /// The player accepts the invitation, but a credit score of 50 is too low to join. The friend
    /// learns this through the player's presence, whose "declined" key holds the ID of the friend
    /// who was turned down, and the player stays at home.
    /// </summary>
    [Fact]
    public void Friend_learns_that_an_invited_player_has_too_low_a_credit_score() => TestDevice.Play(async device =>
    {
        await device.GivePlayer(static (Credit credit) => credit.creditScore = 50);
        var (friend, user) = await device.AddFriend();
        device.Show(new MainMenu());
        // An invitation is sent only once the player and the friend list are loaded, so that the
        // client can match it to a known friend.
        await device.Until(static () => LoginManager.PlayerLoaded.IsCompleted
            && UserManager.Instance.friendInfos.Count == 1);
        bool isDeclined = false;
        // Subscribes before the invitation goes out, so the answer can't be missed. The |= keeps
        // the result even if a later notice lacks the key.
        friend.Subscribe<FriendNotification>(notice =>
            isDeclined |= notice.Friend.RichPresence?.GetValueOrDefault("declined") == user.Id);
        await friend.Request(new SetPresence(true,
            new() { ["inviteable"] = $"room/{UserManager.Instance.ObjectId}/0" }));
        await device.Until(() => device.IsShown("invitation"));
        device.Screen.Run(1, .05f);
        device.Screen.App.Stage.Tap(device.Screen.App.Stage.Root.Find("invitation").Find("confirmLabel"));
        await device.Until(() => isDeclined);
        Assert.True(MenuManager.Instance!.IsAtHome);
    });

    /// <summary>
    /// Both acceptances are held at GetCurrentMatch, so the second invitation arrives while the
    /// first is still being followed. It must not be answered as if the player were busy elsewhere.
    /// </summary>
    [Fact]
    public void Friend_who_invites_twice_isnt_declined_while_the_player_is_on_the_way() =>
        TestDevice.Play(async device =>
    {
        var (friend, _) = await device.AddFriend();
        device.Show(new MainMenu());
        await device.Until(static () => LoginManager.PlayerLoaded.IsCompleted
            && UserManager.Instance.friendInfos.Count == 1);
        var delays = new Disruption[2];
        for (int i = 0; i < delays.Length; i++)
        {
            // Each pass needs a delay of its own, kept in the array so that both can be released
            // later in the order of the invitations.
            var delay = delays[i] = device.Disruption = Disruption.Delay(nameof(GetCurrentMatch));
            // The last part differs between the passes, which makes the second presence a real
            // change and not a repetition of the first.
            await friend.Request(new SetPresence(true,
                new() { ["inviteable"] = $"room/{UserManager.Instance.ObjectId}/0/{i}" }));
            await device.Press("confirmLabel");
            await device.Until(() => delay.Count > 0);
        }
        foreach (var delay in delays)
        {
            await delay.End();
            device.Screen.Run(.5f, .05f);
        }
        await device.Until(() => device.HasShown("该房间已解散"));       // the player has arrived, but there is no such room
        // A wrong decline would be a request too. Waiting for the pending ones ensures that it
        // would have reached the server before the friend list is read.
        await device.Until(static () => Cloud.Connection.PendingRequests == 0);
        var player = Assert.Single(await friend.Request(new ListFriends(0, 9)));
        Assert.DoesNotContain("declined", player.RichPresence!.Keys);
    });

    /// <summary>
    /// Four friends cover four outcomes: the first is declined by the player, the second withdraws,
    /// the third is joined, and the fourth is declined without a tap because the player has left
    /// with the third.
    /// </summary>
    [Fact]
    public void Invitations_appear_one_after_the_other_and_each_friend_gets_an_answer() =>
        TestDevice.Play(async device =>
    {
        (Connection Connection, User User)[] friends =
            [await device.AddFriend(), await device.AddFriend(), await device.AddFriend(), await device.AddFriend()];
        device.Show(new MainMenu());
        await device.Until(static () => LoginManager.PlayerLoaded.IsCompleted
            && UserManager.Instance.friendInfos.Count == 4);
        foreach (var (connection, _) in friends)
        {
            await connection.Request(new SetPresence(true,
                new() { ["inviteable"] = $"room{connection.Id}/{UserManager.Instance.ObjectId}/0" }));
            await device.Until(() => device.IsShown("invitation"));
        }
        string[] declinedIds = new string[4];
        // The presence has one "declined" value, which a later answer replaces, so each friend's
        // answer is recorded as it arrives.
        for (int i = 0; i < 4; i++) friends[i].Connection.Subscribe<FriendNotification>(RecordAnswer(i));
        // This friend has withdrawn the invitation.
        await friends[1].Connection.Request(new SetPresence(true, new() { ["inviteable"] = null }));
        // Setting a key to null removes it, so an empty presence shows that the client has
        // received the withdrawal. Only then may the first invitation be answered.
        await device.Until(() => TapFriendsAPI.Instance.GetFriendInfo(friends[1].User.Id)!.RichPresence!.Count == 0);
        await Answer(0, "cancelLabel");
        await device.Until(() => declinedIds[0] == friends[0].User.Id);
        await Answer(2, "confirmLabel");                     // the player joins this friend and can't join the last one
        await device.Until(() => declinedIds[3] == friends[3].User.Id);

        // Takes the index as a parameter so that each handler keeps its own value. A lambda that
        // captured the loop variable would see its final value, 4.
        Action<FriendNotification> RecordAnswer(int friend) => notice =>
        {
            if (notice.Friend.RichPresence?.GetValueOrDefault("declined") == friends[friend].User.Id)
                declinedIds[friend] = friends[friend].User.Id;
        };

        // Waits for the nickname and not just for an invitation, which proves the order: after
        // friend 0 the next one shown must be friend 2.
        async Task Answer(int friend, string button)
        {
            await device.Until(() => device.IsShown("invitation")
                && FindInvitation().Find<Widget>("message").Text.Contains(friends[friend].User.Nickname));
            device.Screen.Run(1, .05f);
            device.Screen.App.Stage.Tap(FindInvitation().Find(button));
        }

        Node FindInvitation() => device.Screen.App.Stage.Root.Find("invitation");
    });
}
