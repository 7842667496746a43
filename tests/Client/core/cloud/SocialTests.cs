/*
 * Tests, mostly against a running server, friends, their presence, and world and private chat. The
 * device plays the client under test, whose state is in the singletons Player, Friends and Chat; a
 * second player from Server.Enter or AddFriend sends raw requests, or uses a ChatClient of his
 * own. What he does reaches the client by push, so the tests wait with device.Until before they
 * compare. Disruption delays or loses chosen requests and responses, or acts between them, to
 * force orders of events that are rare otherwise. Two tests, for the order of friends and for
 * their status text, need no connection.
 */
namespace Velmora.Client.Tests.Core;

[Trait("Needs", "server")]
public sealed class SocialTests
{
    static UserManager Player => UserManager.Instance;
    static TapFriendsAPI Friends => TapFriendsAPI.Instance;
    static TapChatAPI Chat => TapChatAPI.Instance;

    /// <summary>
    /// Returns the delivery by the outbox instead of the task of Chat.SendChat, so a test that
    /// awaits it goes on once the outbox has been worked off.
    /// </summary>
    static Task SendChat(string conversationKey, string text)
    {
        Chat.SendChat(conversationKey, text);
        return Outbox.Instance.Deliver();
    }

    [Fact]
    public void Friends_can_find_invite_block_and_remove_each_other() => TestDevice.Run(async device =>
    {
        using var scene = new TestScene();
        scene.Root.Attach(new MenuManager());
        await device.SignIn.SignInWithNewAccount();
        await Friends.Online();
        var (other, user) = await device.Server.Enter();
        var receivedChanges = new List<string>();
        // A presence names the key that changed last under "opType", and has the new value under
        // that key. An entry reads, for example, "True inviteable room/…/4".
        Friends.AddFriendStatusChangedDelegate((friend, presence) =>
            receivedChanges.Add($"{friend.User.Id == user.Id} {presence["opType"]} {presence[presence["opType"]]}"));

        // The other player asks twice, once by short ID and once by ID. Both must end up as a
        // single request.
        await other.Request(new AskFriendship(ShortId: Player.ShortId));
        await other.Request(new AskFriendship(Id: Player.ObjectId));
        await device.Until(() => Player.friendRequests.Count > 0);
        var request = Assert.Single((await Friends.QueryFriendRequestList())!);
        Assert.Equal([request], Player.friendRequests);
        // The reply isn't awaited, so the test waits for its effect on the friend list instead.
        Friends.ReplyFriendshipRequest(request, TapFriendsAPI.ReplyType.Accept);
        await device.Until(() => Player.friendInfos.Count > 0);
        Assert.Equal(user, Player.friendInfos.Single().User);

        await other.Request(new SetPresence(true, new()
        {
            ["opType"] = "inviteable",
            ["inviteable"] = $"room/{Player.ObjectId}/4"
        }));
        await device.Until(() => receivedChanges.Count > 0);
        Assert.Equal([$"True inviteable room/{Player.ObjectId}/4"], receivedChanges);
        await Friends.SetRichPresence("status", "房间中");
        // Looks from the other player's side, which shows that the status went through the server.
        var friendRecord = Assert.Single(await other.Request(new ListFriends(0, 100)));
        Assert.Equal("房间中", friendRecord.RichPresence!["status"]);

        await Friends.BlockFriend(user.Id);
        // Blocking twice must leave a single entry in the block list.
        await Friends.BlockFriend(user.Id);
        Assert.Equal(user.Id, Assert.Single(Player.friendBlockList));
        await Friends.DeleteFriend(user.Id);
        // Removing a friend works in both directions: the other player's list is empty, too. As he
        // is still blocked, his new request is refused with false.
        Assert.Empty(await other.Request(new ListFriends(0, 100)));
        Assert.False(await other.Request(new AskFriendship(Id: Player.ObjectId)));
        // A blocked player can still be found by name.
        Assert.Equal(user, (await Friends.SearchUserByName(user.Nickname))!.Single().User);
    });

    [Fact]
    public void Presence_changes_are_sent_one_key_after_the_other() => TestDevice.Run(async device =>
    {
        // Without a signed-in player, this must neither throw nor show up among the changes below.
        await Friends.SetRichPresence("status", "nobody is signed in");
        await device.SignIn.SignInWithNewAccount();
        var (other, _) = await device.Server.Enter();
        await other.Request(new SetPresence(true));
        var receivedChanges = new List<string>();
        other.Subscribe<FriendNotification>(notification =>
        {
            if (notification.Friend.RichPresence is { } presence
                && presence.TryGetValue("opType", out string? changedKey))
                receivedChanges.Add(changedKey + presence[changedKey]);
        });
        await other.Request(new AskFriendship(Id: Player.ObjectId));
        Friends.ReplyFriendshipRequest((await Friends.QueryFriendRequestList())![0], TapFriendsAPI.ReplyType.Accept);
        await Outbox.Instance.Deliver();
        // None of these calls is awaited, so the changes pile up while the first one is on its
        // way. The next lines then decide what is left: "taken back" is cleared before its turn,
        // and the second value of "b" replaces the first but keeps its place before "c".
        _ = Friends.SetRichPresence("a", "1");
        _ = Friends.SetRichPresence("taken back", "");
        _ = Friends.SetRichPresence("b", "2");
        _ = Friends.SetRichPresence("c", "3");
        _ = Friends.SetRichPresence("b", "4");
        // The awaited variant goes ahead of the waiting changes, so "d5" comes directly after
        // "a1".
        await Task.WhenAll(Friends.ClearRichPresence("taken back"), Friends.SetRichPresenceAwait("d", "5"));
        await device.Until(() => receivedChanges.Contains("c3"));
        // Distinct tolerates a notification that arrives repeatedly. The order and the missing
        // entries "b2" and "taken back" are what counts.
        Assert.Equal(["a1", "d5", "b4", "c3"], receivedChanges.Distinct());
    });

    /// <summary>Friends need the player's version to send an invitation.</summary>
    [Fact]
    public void Presence_survives_a_restart_of_the_server() => TestDevice.Run(async device =>
    {
        using var scene = new TestScene();
        scene.Root.Attach(new MenuManager());
        await device.SignIn.SignInWithNewAccount();
        var (friend, _) = await device.AddFriend();
        await Chat.AddListener(static (_, _, _, _) => { });
        Friends.AddFriendStatusChangedDelegate(static (_, _) => { });
        await Friends.SetRichPresence("appVersion", "1.3");
        await Friends.SetRichPresenceAwait("inviteable", "room/tom/4");
        await device.Server.Restart();
        // The restarted server has to hear from the friend again before it shows him as online.
        await friend.Request(new SetPresence(true));
        await device.Until(() => Player.friendInfos.Single().Online);
        Dictionary<string, string>? presence = null;
        // The client sends its presence again by itself after it has reconnected, at a time that
        // the test doesn't know, so it asks until there is something.
        await Wait.Until(async () =>
        {
            presence = (await Friends.SearchUserById(Player.ObjectId))!.RichPresence;
            return presence is { Count: > 0 };
        });
        // The old invitation isn't repeated.
        Assert.Equal(("1.3", false), (presence!["appVersion"], presence.ContainsKey("opType")));

        device.IsOffline = true;
        // The key is removed while the server can't be told. Once the client is online again, the
        // server must have dropped it as well and keep only the version.
        await Friends.ClearRichPresence("inviteable");
        device.IsOffline = false;
        await Friends.Online();
        Assert.Equal(["appVersion"], (await Friends.SearchUserById(Player.ObjectId))!.RichPresence!.Keys);
    });

    /// <summary>The server handles requests in parallel, so the first response may be the last to arrive.</summary>
    [Fact]
    public void Friend_list_ignores_an_older_response_that_arrives_later() => TestDevice.Run(async device =>
    {
        await device.SignIn.SignInWithNewAccount();
        await device.AddFriend();
        // Holds back one response only, so the list request that follows the second friendship
        // gets through.
        var delay = device.Disruption = Disruption.DelayResponse(nameof(ListFriends), times: 1);
        var firstRequest = Friends.InitFriendInfos();
        // The first request must have reached the server before the second friend exists.
        // Otherwise its response would contain both friends and prove nothing.
        await delay.WaitForRequest();
        await device.AddFriend();
        Assert.Equal(2, Player.friendInfos.Count);
        // Now the old response with one friend arrives, and must not replace the list of two.
        await delay.End();
        await firstRequest;
        Assert.Equal(2, Player.friendInfos.Count);
    });

    /// <summary>
    /// If the client had to request each change, friends who change their status often would use up its rate limit.
    /// </summary>
    [Fact]
    public void Presence_of_friends_is_pushed_and_isnt_replaced_by_an_older_friend_list() =>
        TestDevice.Run(async device =>
    {
        using var scene = new TestScene();
        scene.Root.Attach(new MenuManager());
        await device.SignIn.SignInWithNewAccount();
        await Friends.Online();
        Friends.AddFriendStatusChangedDelegate(static (_, _) => { });
        var (friend, user) = await device.AddFriend();
        int listRequestCount = 0;
        // Set after the friend was added, so list requests caused by the new friendship aren't
        // counted.
        device.ResponseArrived = request => listRequestCount += request.Name == nameof(ListFriends) ? 1 : 0;
        await SetStatus("a");
        await SetStatus("b");
        Assert.Equal(0, listRequestCount);

        var delay = device.Disruption = Disruption.DelayResponse(nameof(ListFriends));
        var listRequest = Friends.InitFriendInfos();
        await delay.WaitForRequest();
        // The delayed list was requested when the status was "b". The push with "c" overtakes it,
        // and must still hold after the list has arrived.
        await SetStatus("c");
        await delay.End();
        await listRequest;
        Assert.Equal("c", GetStatus());

        // Gives null for a friend who is unknown or offline, or has no status, so SetStatus goes
        // on only when the client itself shows the new status.
        string? GetStatus() => Friends.GetFriendInfo(user.Id) is { Online: true } friendInfo
            ? friendInfo.RichPresence!.GetValueOrDefault("status") : null;

        async Task SetStatus(string status)
        {
            await friend.Request(new SetPresence(true, new() { ["status"] = status }));
            await device.Until(() => GetStatus() == status);
        }
    });

    [Fact]
    public void Friend_list_can_hold_more_than_a_hundred_friends() => TestDevice.Run(async device =>
    {
        await device.SignIn.SignInWithNewAccount();
        var rows = new List<(string, string, object, string?)>();
        // Puts a hundred profiles and friendships directly into the database, which is quicker
        // than a hundred sign-ins. The friend added afterwards is number 101.
        for (int i = 0; i < 100; i++)
        {
            string id = "cat" + i;
            var profile = new { nickname = "cat", avatar = "", shortId = id, username = "cat", isAnonymous = true };
            rows.Add((PlayerProfile.Class, "", profile, id));
            rows.Add((Server.Friendship.Class, Player.ObjectId, new { other = id }, null));
        }
        await device.Server.InsertRow(rows);
        var (_, lastFriend) = await device.AddFriend();
        // The last friend is looked up by ID as well, because a correct count alone wouldn't show
        // that he is the one in the list.
        Assert.Equal((101, lastFriend), (Player.friendInfos.Count, Friends.GetFriendInfo(lastFriend.Id)?.User));
    });

    [Fact]
    public void Blocked_player_can_chat_again_after_becoming_a_friend() => TestDevice.Run(async device =>
    {
        await device.SignIn.SignInWithNewAccount();
        var (other, user) = await device.AddFriend();
        await Friends.BlockFriend(user.Id);
        // Asking a blocked player to be a friend is what lifts the block. The request goes through
        // the outbox, so it must be delivered before the other player looks for it.
        Friends.AddFriend(user.Id);
        await Outbox.Instance.Deliver();
        var request = Assert.Single(await other.Request(new ListFriendRequests(0, 9)));
        await other.Request(new AnswerFriendRequest(request.Id, FriendAnswer.Accept));
        var receivedTexts = new List<string>();
        await Chat.AddListener((_, _, text, _) => receivedTexts.Add(text));
        await Player.Chat!.Open();
        var otherChat = new ChatClient(other);
        var conversation = await otherChat.GetOrCreateConversation(Player.ObjectId);
        await otherChat.Send(conversation, "friends?");
        await device.Until(() => receivedTexts.Count > 0);
        Assert.Empty(Player.friendBlockList);
    });

    [Fact]
    public void Presence_of_a_player_isnt_sent_after_another_player_has_signed_in() => TestDevice.Run(async device =>
    {
        await device.SignIn.SignInWithNewAccount();
        // These changes wait to be sent one after the other, so some are still waiting when the
        // player signs out. They must be dropped, not sent for the next account.
        _ = Friends.SetRichPresence("first", "room-of-a");
        _ = Friends.SetRichPresence("second", "room-of-a");
        _ = Friends.SetRichPresence("third", "room-of-a");
        await device.SignIn.SignOut();
        await device.SignIn.SignInWithNewAccount();
        await Friends.SetRichPresence("status", "here");
        await Task.Delay(700);                  // real time: changes are sent half a second after the last one
        var presence = (await Friends.SearchUserById(Player.ObjectId))!.RichPresence!;
        // The wait above is longer than the pause between changes, so a leftover would have
        // arrived by now. "opType" accompanies the new player's own change.
        Assert.Equal(["opType", "status"], presence.Keys.Order());
    });

    [Fact]
    public void Friend_list_begins_with_friends_who_are_free_to_play()
    {
        FriendRecord[] friends =
        [
            CreateFriend("off1", false, []), CreateFriend("room", true, new() { ["status"] = "房间中" }),
            CreateFriend("off2", false, new() { ["status"] = "x" }), CreateFriend("free", true, []),
            CreateFriend("match", true, new() { ["status"] = "匹配中" }), CreateFriend("off3", false, [])
        ];
        var sortedFriends = FriendOrder.Sort(friends, Friends.SortLogic);
        // Online friends come first: free, then matching, then in a room. Offline friends keep
        // their given order, even if one of them still has a status.
        Assert.Equal(["free", "match", "room", "off1", "off2", "off3"], sortedFriends.Select(friend => friend.User.Id));
        // A missing presence must not cause an exception. The offline friend counts as equal to an
        // online one here, so this comparison alone doesn't put online friends first.
        Assert.Equal(0, Friends.SortLogic(CreateFriend("x", false, null), friends[1]));

        static FriendRecord CreateFriend(string name, bool isOnline, Dictionary<string, string>? presence) =>
            new(new(name, name, "", "", "", false), isOnline, presence);
    }

    /// <summary>
    /// An offline friend's status is ignored. A number after "&amp;" is the start time in seconds,
    /// shown as the minute that is running. A status that doesn't fit this form is shown as it is,
    /// without a colour, and prevents an invitation.
    /// </summary>
    [Theory]
    [InlineData(false, "匹配中", "<color=#C4C4C4>离线</color>", false)]
    [InlineData(true, null, "<color=#0AC600>在线</color>", true)]
    [InlineData(true, "房间中", "<color=#FFFF00>房间中</color>", true)]
    [InlineData(true, "匹配中", "<color=#FFFF00>匹配中</color>", false)]
    [InlineData(true, "匹配&1000", "<color=#FFFF00>1分钟</color>", false)]
    [InlineData(true, "排位&970", "<color=#FFFF00>2分钟</color>", false)]
    [InlineData(true, "排位&2000", "<color=#FFFF00>1分钟</color>", false)]
    [InlineData(true, "匹配&", "匹配&", false)]
    [InlineData(true, "a&b&c", "a&b&c", false)]
    public void Friend_status_is_readable_whatever_the_presence_contains(bool isOnline, string? status, string text,
        bool canBeInvited)
    {
        using var scene = new TestScene();
        // The clock stands at 17 * 60 + 10 = 1030 seconds. A start at 1000 is 30 seconds ago and
        // gives minute 1, a start at 970 is 60 seconds ago and gives minute 2, and a start at 2000
        // lies in the future and gives minute 1 as well.
        DateTimeUtil.Clock = new DateTimeTests.FixedClock("1970-01-01T00:17:10Z");
        var friend = new FriendRecord(new("a", "a", "", "", "", false), isOnline,
            status == null ? [] : new() { ["status"] = status });
        Assert.Equal((text, canBeInvited), (FriendStatus.Format(friend), FriendStatus.CanBeInvited(friend)));
    }

    [Fact]
    public void World_chat_delivers_to_everybody_and_loads_older_messages_by_page() => TestDevice.Run(async device =>
    {
        var (other, user) = await device.Server.Enter();
        var otherChat = new ChatClient(other);
        await otherChat.Open();
        // Nobody is signed in, so this text must not turn up in the history that is checked below.
        await SendChat(ChatRoom.World.Key, "nobody is there");
        await device.SignIn.SignInWithNewAccount();
        var history = new List<string>();
        // Marks messages from later pages with "-", so that the comparison also shows which call
        // brought them.
        void Show(FriendRecord sender, string text, long time, bool isFirst) =>
            history.Add(text + (isFirst ? "" : "-"));
        await Chat.JoinComprehensiveChatRoom(ChatRoom.World, Show);
        Assert.Empty(history);

        var room = Assert.Single(await otherChat.FindRooms(ChatRoom.World.Name));
        await otherChat.Join(room);
        for (int i = 1; i <= 45; i++) await otherChat.Send(room, $"{i}");
        await Chat.JoinComprehensiveChatRoom(ChatRoom.World, Show);
        await Chat.RefreshComprehensiveChat(ChatRoom.World, Show);
        await Chat.RefreshComprehensiveChat(ChatRoom.World, Show);
        await Chat.RefreshComprehensiveChat(ChatRoom.World, Show);
        // Joining brings the newest page, 45 to 26, and the refreshes bring the other 25 messages,
        // newest first. Calling refresh more often than needed must not repeat any.
        Assert.Equal(Enumerable.Range(1, 45).Reverse().Select(i => i > 25 ? $"{i}" : $"{i}-"), history);

        var messages = new List<(string, string, string)>();
        await Chat.AddListener((conversation, sender, text, _) => messages.Add((conversation, sender.User.Id, text)));
        var textsOfOther = new List<string>();
        otherChat.OnMessage = message =>
        {
            textsOfOther.Add(message.Text);
            return Task.CompletedTask;
        };
        await otherChat.Send(room, "hello, shit");                         // a modified client may send forbidden words
        await SendChat(ChatRoom.World.Key, "hi");
        // Waits for one message on each side. The sum would exceed 2 if a sender got his own
        // message back, and Single below checks that each side has exactly one.
        await device.Until(() => messages.Count + textsOfOther.Count == 2);
        Assert.Equal((ChatRoom.World.Key, user.Id, "hello, ****"), messages.Single());
        Assert.Equal("hi", textsOfOther.Single());
        // The order of friend chats is for private conversations, so world messages leave it
        // empty.
        Assert.Empty(Chat.friendChatOrder);
    });

    [Fact]
    public void World_chat_shows_messages_once_and_in_order_while_it_opens() => TestDevice.Run(async device =>
    {
        await device.SignIn.SignInWithNewAccount();
        var (other, _) = await device.Server.Enter();
        var chat = new ChatClient(other);
        var room = await chat.GetOrCreateRoom(ChatRoom.World.Name);
        var lines = new List<string>();
        // Sends another message after the server has handled each of these requests, but before
        // the client sees the response. Such a message may be in the loaded list, be pushed, or
        // both, and must be shown once.
        device.Disruption = new($"{nameof(OpenChat)}|{nameof(JoinChatRoom)}|{nameof(ListMessages)}")
        {
            BeforeResponse = request => chat.Send(room, "after " + request.Name)
        };
        await Chat.AddListener((_, _, text, _) => lines.Add(text));
        // The second round opens the room again, when the client already knows messages from the
        // first one.
        for (int i = 0; i < 2; i++)
        {
            lines.Clear();
            // Older messages come newest first, so each goes to the top, while the listener above
            // appends new ones at the end. Together they give the order on the screen.
            await Chat.JoinComprehensiveChatRoom(ChatRoom.World, (_, text, _, _) => lines.Insert(0, text));
            // This message is sent last, so once it is there, the earlier ones should be as well
            // and the lists can be compared.
            await chat.Send(room, "last " + i);
            await device.Until(() => lines.Contains("last " + i));
            var messages = await chat.GetMessages(room, 100, long.MaxValue);
            Assert.Equal(messages.Select(static message => message.Text), lines);
        }
    });

    [Fact]
    public void Private_messages_arrive_once_even_after_a_broken_connection() => TestDevice.Run(async device =>
    {
        await device.SignIn.SignInWithNewAccount();
        var (other, user) = await device.Server.Enter();
        var otherChat = new ChatClient(other);
        await otherChat.Open();
        var conversation = await otherChat.GetOrCreateConversation(Player.ObjectId);
        // Sent before the client listens, so these three must be loaded, while "4" below arrives
        // as a push.
        for (int i = 1; i <= 3; i++) await otherChat.Send(conversation, $"{i}");

        var newMessages = new List<string>();
        await Chat.AddListener((_, _, text, _) => newMessages.Add(text));
        await Player.Chat!.Open();
        await otherChat.Send(conversation, "4");
        await device.Until(() => newMessages.Count == 4);
        // Opening again loads from the server once more, but must not report messages a second
        // time.
        await Player.Chat.Open();
        Assert.Equal(["1", "2", "3", "4"], newMessages);
        Assert.True(Chat.isUnreadMessages[user.Id]);

        await Chat.OnRead(user.Id);
        await SendChat(user.Id, "5");
        var storedMessages = new List<(string, string, bool)>();
        // The second callback receives the stored conversation. It contains the player's own reply
        // "5", and nothing is unread because OnRead came before the reply.
        await Chat.AddListener((_, _, text, _) => newMessages.Add(text),
            (key, _, message, isUnread) => storedMessages.Add((key, message.Text, isUnread)));
        Assert.Equal(Enumerable.Range(1, 5).Select(i => (user.Id, $"{i}", false)), storedMessages);

        // Messages that were sent while the server restarted still arrive, in order.
        await device.Server.Restart();
        for (int i = 6; i <= 8; i++) await otherChat.Send(conversation, $"{i}");
        await device.Until(() => newMessages.Count == 7);
        Assert.Equal(["1", "2", "3", "4", "6", "7", "8"], newMessages);
        // Removing the listener also clears the recorded messages, so the listener added below
        // starts from what the server knows.
        Chat.RemoveListener();
        Assert.Empty(Chat.messageRecordings);

        // A reply doesn't mark earlier messages as read. Messages that the player hasn't read arrive again.
        await otherChat.Send(conversation, "9");
        await SendChat(user.Id, "10");
        newMessages.Clear();
        await Chat.AddListener((_, _, text, _) => newMessages.Add(text));
        await Player.Chat.Open();
        await device.Until(() => newMessages.Count == 4);
        // OnRead covered messages up to "4". Since then nothing was marked, so "6" to "9" come
        // again, while the player's own "10" isn't reported to him.
        Assert.Equal(["6", "7", "8", "9"], newMessages);
    });

    [Fact]
    public void Chat_loses_no_message_that_arrives_while_it_opens_or_closes() => TestDevice.Run(async device =>
    {
        await device.SignIn.SignInWithNewAccount();
        var (other, _) = await device.Server.Enter();
        var otherChat = new ChatClient(other);
        var chat = Player.Chat!;
        await otherChat.Open();
        var privateConversation = await otherChat.GetOrCreateConversation(Player.ObjectId);
        await otherChat.Send(privateConversation, "1");

        // A message arrives while the client loads older messages.
        var receivedTexts = new List<string>();
        Func<ChatMessage, Task> record = message =>
        {
            receivedTexts.Add(message.Text);
            return Task.CompletedTask;
        };
        // Sets the handler of the chat client directly, without the layer of TapChatAPI, so the
        // test sees exactly what the client hands on.
        chat.OnMessage = record;
        // The message is sent just before the server handles the first list request, when the chat
        // is already open. It can therefore come by push and in the list, but must be recorded
        // once and after "1".
        device.Disruption = new(nameof(ListMessages), 1)
        {
            BeforeRequest = _ => otherChat.Send(privateConversation, "2")
        };
        await chat.Open();
        await device.Until(() => receivedTexts.Count == 2);
        Assert.Equal(["1", "2"], receivedTexts);

        // A message has arrived, but isn't on the screen yet. The player marks the earlier messages as read and leaves.
        bool hasArrived = false;
        chat.OnMessage = _ =>
        {
            hasArrived = true;
            // This task never completes, so message "3" stays in the state of having arrived
            // without having been shown.
            return new TaskCompletionSource().Task;
        };
        await otherChat.Send(privateConversation, "3");
        await device.Until(() => hasArrived);
        // Must mark only what has been handled, up to "2". If it included "3", that message would
        // be lost when the chat opens again.
        await chat.MarkRead(privateConversation);
        chat.Close();
        chat.OnMessage = record;
        await chat.Open();
        // After reopening, "3" is delivered to the new handler, and the messages marked as read
        // aren't repeated.
        Assert.Equal(["1", "2", "3"], receivedTexts);
    });

    [Fact]
    public void Private_messages_arrive_even_if_the_requests_for_them_fail_at_first() => TestDevice.Run(async device =>
    {
        await device.SignIn.SignInWithNewAccount();
        var (other, _) = await device.Server.Enter();
        // Sent before the chat opens, so it isn't pushed and has to come from the list request,
        // which is lost below. The client must repeat that request by itself.
        await other.Request(new WriteTo(Player.ObjectId, IsRoom: false, "sent before the chat opens"));
        var receivedTexts = new List<string>();
        await Chat.AddListener((_, _, text, _) => receivedTexts.Add(text));
        device.Disruption = Disruption.Lose(nameof(ListMessages));
        await Player.Chat!.Open();
        await device.Until(() => receivedTexts.Count == 1);

        // After the restart, the client has to open the chat again, and loses that request as
        // well. The message can arrive only if the client tries once more.
        device.Disruption = Disruption.Lose(nameof(OpenChat));
        await device.Server.Restart();
        await other.Request(new WriteTo(Player.ObjectId, IsRoom: false, "sent after a restart"));
        await device.Until(() => receivedTexts.Count == 2);
    });
}
