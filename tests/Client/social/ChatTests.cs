/*
 * Lets a player with the real chat screens talk to other players, who are bare ChatClient
 * connections to the same test server. The tests check what is shown, what counts as read and what
 * reaches the others, even when responses are late or lost, the client ends or the player is
 * muted. Messages arrive asynchronously, so each step waits with device.Until for a visible sign
 * before the next one builds on it. UserManager, TapChatAPI and Outbox are shared instances that
 * both the client and the checks read.
 */
using Velmora.Client.Social;
using Velmora.Client.Tests.Core;

namespace Velmora.Client.Tests.Social;

[Trait("Needs", "server")]
public sealed class ChatTests
{
    static UserManager Player => UserManager.Instance;
    static TapFriendsAPI Friends => TapFriendsAPI.Instance;

    [Fact]
    public void Message_from_a_friend_is_shown_at_home_and_read_when_the_chat_opens() => TestDevice.Play(async device =>
    {
        var test = device.Screen;
        var (other, user) = await device.AddFriend();
        var (stranger, _) = await device.Server.Enter();

        var home = test.Root.Add(test.App.Screens.Build("menu"));
        test.Root.Attach(new GUIFeedbacksManager { Home = home });
        test.Root.Attach(new MenuManager());
        var chat = Panel.GetOrCreate<ChatView>(test.Scene);

        var strangersChat = new ChatClient(stranger);
        var world = await strangersChat.GetOrCreateRoom(ChatRoom.World.Name);
        // Sent before the chat starts, so the client can get it only by loading older messages.
        await strangersChat.Send(world, "old news");
        await Write(other, "hi\nyou");
        chat.Init();
        var line = home.Find<Widget>("menuTxt");
        var dot = home.Find("chatBtn").Find("redDot");
        // Right after Init the line still shows its invitation, although messages are already
        // waiting on the server.
        Assert.Equal("点击聊天", line.Text);

        // A private message from someone who isn't a friend must not show up. The line below still
        // ends with the friend's text, though this one was sent later.
        await Write(stranger, "buy my fish");
        // The one line in this list is the old message to the room, because messages between
        // friends have a list of their own.
        await device.Until(() => dot.Visible && chat.Widgets.Find<ScrollList>("comprehensiveContent").Count == 1);
        // The line break in the friend's message has become a space, since the menu has room for
        // one line only.
        Assert.EndsWith("</color>" + PlayerText.ToSingleLine($"{user.Nickname}:hi you"), line.Text);
        Assert.True(ChatLog.IsUnread(user.Id));

        chat.Show(user.Id);
        await device.Until(() => !ChatLog.IsUnread(user.Id) && !dot.Visible);
        Assert.Equal(1, chat.Widgets.Find<ScrollList>("FriendChatScrollView").Count);

        // Messages that arrive while the chat is closed are unread. They count as read when the chat with this friend
        // opens.
        chat.Close();
        test.Run(.1f);
        await Write(other, "still there?");
        await device.Until(() => dot.Visible);
        chat.Open();
        await device.Until(() => !ChatLog.IsUnread(user.Id));
        Assert.Equal(2, chat.Widgets.Find<ScrollList>("FriendChatScrollView").Count);

        // Messages that are read as they arrive count as read after a restart, too.
        await Write(other, "purr");
        string conversationId = TapChatAPI.Instance.conversations[user.Id].Id;
        await device.Until(async () =>
        {
            var conversations = await Cloud.Connection.Request(new OpenChat());
            // Asks the server, not the client, because a restart would begin with the server's
            // state. Both numbers must reach 3, for the three messages from this friend.
            return conversations.Single(state => state.Conversation.Id == conversationId) is (_, 3, 3);
        }, "all three messages are read");

        await Friends.BlockFriend(user.Id);
        await device.Until(() => chat.Widgets.Find("emptyFriends").Visible);
        // Blocking ends the friendship on both sides: the other player's list is empty, and
        // writing fails.
        Assert.Empty(await other.Request(new ListFriends(0, 9)));
        await Assert.ThrowsAsync<CloudException>(() => Write(other, "hello?"));
        test.Run(.2f);
        Assert.False(dot.Visible);

        // A long name leaves room for the text, and the next message can be typed at once.
        await device.GivePlayer((Account account) => account.userName = "cat75189388Ottothe");
        const string question = "who plays a match?";
        device.Tap("comprehensive");
        device.Type("inputField", question);
        device.Press(Key.Enter);
        // Enter sends the text and leaves the keyboard in the input field.
        Assert.True(test.App.Keys.IsTyping);
        await device.Until(() => line.Text.EndsWith(":" + question));

        // Opens a new client for each message and finds the conversation through the player's id.
        // A refusal by the server reaches the caller as an exception, which the check after the
        // block relies on.
        static async Task Write(Connection connection, string text)
        {
            var sender = new ChatClient(connection);
            await sender.Open();
            var conversation = await sender.GetOrCreateConversation(Player.ObjectId);
            await sender.Send(conversation, text);
        }
    });

    [Fact]
    public void Chat_messages_that_arrive_while_older_ones_load_appear_once() => TestDevice.Play(async device =>
    {
        var (other, _) = await device.Server.Enter();
        // Completes with the first message that reaches the other player. SetResult would throw at
        // a second one.
        var receivedText = new TaskCompletionSource<string>();
        var sender = new ChatClient(other)
        {
            OnMessage = message =>
            {
                receivedText.SetResult(message.Text);
                return Task.CompletedTask;
            }
        };
        await sender.Open();
        var world = await sender.GetOrCreateRoom(ChatRoom.World.Name);
        await sender.Send(world, "hiss");
        // Holds back the list of older messages, so that new ones arrive in the middle of loading.
        var delay = device.Disruption = Disruption.Delay(nameof(ListMessages));
        var log = new ChatLog();
        // Not awaited yet, because opening can't finish before the delay ends.
        var opening = log.Open();
        log.Send(ChatRoom.World.Key, "purr");
        await device.Until(static () => TapChatAPI.Instance.conversations.ContainsKey(ChatRoom.World.Key));
        await sender.Send(world, "meow");
        // Both new messages are shown while the older one is still missing.
        await device.Until(() => log.GetLines(ChatRoom.World.Key).Count == 2);
        await delay.End();
        await opening;
        // The late list must put the older message in front and must not repeat lines that are
        // already there.
        Assert.Equal(["hiss", "purr", "meow"], log.GetLines(ChatRoom.World.Key).Select(static line => line.Text));
        Assert.Equal("purr", await receivedText.Task);
    });

    [Fact]
    public void Chat_room_works_after_any_single_response_was_lost() => TestDevice.Play(async device =>
    {
        var (other, _) = await device.Server.Enter();
        var sender = new ChatClient(other);
        var world = await sender.GetOrCreateRoom(ChatRoom.World.Name);
        await sender.Send(world, "purr");
        // These requests are disturbed one at a time, each with a new log. Exactly one line must
        // appear, so a repeated request may neither lose the message nor double it.
        string[] requests = [nameof(OpenChat), nameof(FindChatRooms), nameof(JoinChatRoom), nameof(ListMessages)];
        foreach (string lostRequest in requests)
        {
            device.Disruption = Disruption.Lose(lostRequest);
            var log = new ChatLog();
            await log.Open();
            await device.Until(() => log.GetLines(ChatRoom.World.Key).Count == 1);
            log.Close();
        }
    });

    /// <summary>The first message has been delivered, but the client ends before it knows that.</summary>
    [Fact]
    public void Messages_written_offline_arrive_exactly_once_even_if_the_client_ends_first() =>
        TestDevice.Play(async device =>
    {
        const string sendingText = "正在发送";
        var (other, user) = await device.AddFriend();
        var receiver = new ChatClient(other);
        var chat = Open(device);
        // The client goes offline at the first attempt to deliver a message, so both texts stay
        // marked as being sent.
        device.CrashAt(nameof(WriteTo));
        foreach (string text in (string[])["first", "second"])
        {
            device.Type("inputField", text);
            device.Press(Key.Enter);
        }
        await device.Until(() => device.IsOffline);
        Assert.Equal([sendingText, sendingText], ReadTimes(chat));
        device.Tap("comprehensive");
        device.Type("inputField", "who plays now?");
        device.Press(Key.Enter);

        // The restarted client can't deliver anything either, because its WriteTo requests are
        // lost until the disruption is removed. This leaves time to check that the unsent messages
        // are shown again.
        await device.Restart(async device =>
        {
            chat = Open(device);
            await device.Until(() => ReadTimes(chat).Length == 2);
            Assert.Equal([sendingText, sendingText], ReadTimes(chat));
            // The clock has to move before the connection recovers. Otherwise the message to the
            // room would still be recent enough to be sent.
            DateTimeUtil.Clock = new LaterClock();
            device.Disruption = null;
            await device.Until(static () => Outbox.Instance.PendingChanges.Count == 0);
            Assert.DoesNotContain(sendingText, ReadTimes(chat));
            var messages = await receiver.GetMessages(TapChatAPI.Instance.conversations[user.Id], 9, long.MaxValue);
            // The first message had already reached the server before the client ended, so sending
            // it again must not create a copy. The order must be kept, too.
            Assert.Equal(["first", "second"], messages.Select(static message => message.Text));
            // By now, the message to the room is too old to be sent.
            Assert.Empty(await receiver.GetMessages((await receiver.FindRooms(ChatRoom.World.Name)).Single(), 9,
                long.MaxValue));
        }, disruption: Disruption.Lose(nameof(WriteTo), times: int.MaxValue));

        ChatView Open(TestDevice device)
        {
            device.Screen.Root.Attach(new MenuManager());
            var chat = Panel.GetOrCreate<ChatView>(device.Screen.Scene);
            chat.Show(user.Id);
            return chat;
        }

        // Labels that aren't shown are left out, so the length of the result is the number of
        // visible times.
        static string[] ReadTimes(ChatView chat) =>
            [.. chat.Widgets.Find("FriendChatScrollView").FindAll<Widget>("timeTxt").Where(static time => time.IsShown)
                .Select(static time => time.Text)];
    });

    /// <summary>
    /// Runs two minutes ahead of the system clock and keeps ticking.
    /// </summary>
    sealed class LaterClock : TimeProvider
    {
        public override DateTimeOffset GetUtcNow() => System.GetUtcNow().AddMinutes(2);
    }

    [Fact]
    public void Messages_of_a_muted_player_are_hidden_from_others_until_the_mute_ends() =>
        TestDevice.Play(async device =>
    {
        var test = device.Screen;
        var (other, user) = await device.AddFriend();
        var receivedTexts = new List<string>();
        var receiver = new ChatClient(other)
        {
            OnMessage = message =>
            {
                receivedTexts.Add(message.Text);
                return Task.CompletedTask;
            }
        };
        test.Root.Attach(new MenuManager());
        var chat = Panel.GetOrCreate<ChatView>(test.Scene);
        chat.Open();
        await device.Until(() => TapChatAPI.Instance.conversations.ContainsKey(ChatRoom.World.Key));
        await receiver.Open();
        await receiver.Join(TapChatAPI.Instance.conversations[ChatRoom.World.Key]);
        const string emptyMessageError = "发送内容为空";
        SendMessage("before");
        device.Tap("send");                                                     // an impatient player taps twice
        device.Screen.Run(.1f, .05f);
        // The first tap has emptied the input field. A second tap straight after it must not
        // complain about an empty message.
        Assert.False(device.HasShown(emptyMessageError));
        await device.Until(() => receivedTexts.Count == 1);
        // After a pause of more than a second, a tap on the empty field counts as intended and
        // brings the error.
        device.Screen.Run(1.1f, .05f);
        device.Tap("send");
        device.Screen.Run(.1f, .05f);
        Assert.True(device.HasShown(emptyMessageError));
        // End times are in Beijing time, which is UTC+8. UTC plus 9 hours is therefore one hour
        // ahead, plus 10 is two hours ahead, and plus 7 is an hour ago, which ends the mute.
        var mute = new { userId = Player.ObjectId, endTime = DateTime.UtcNow.AddHours(9) };
        await device.Server.InsertRow(Mute.Class, Player.ObjectId, mute);
        await device.Server.Sql<int>("update record set slot = '' where class = 'ChatBannedForm' returning 1");
        bool isRefused = false;
        // Notices that the server has answered the request with this text. That the others never
        // got the message is shown by receivedTexts at the end.
        device.ResponseArrived = request => isRefused |= request.Body.GetRawText().Contains("since a moment");
        SendMessage("muted since a moment");
        await device.Until(() => isRefused);
        await device.Server.ChangeRow(Player.ObjectId,
            static (Mute mute) => mute.endTime = DateTime.UtcNow.AddHours(10));
        // Now the client itself knows of the mute, whereas the message before was sent without
        // that knowledge.
        await device.Until(static () => Player.endChatBannedTime > DateTimeUtil.GetBeiJingTime());
        SendMessage("still muted");
        chat.Show(user.Id);
        SendMessage("muted for friends");
        // Muted players still see their own messages: one from before the mute and two from during
        // it. The message to the friend appears in the friend's list alone.
        Assert.Equal(3, chat.Widgets.Find<ScrollList>("comprehensiveContent").Count);
        Assert.Equal(1, chat.Widgets.Find<ScrollList>("FriendChatScrollView").Count);

        await device.Server.ChangeRow(Player.ObjectId,
            static (Mute mute) => mute.endTime = DateTime.UtcNow.AddHours(7));
        await device.Until(() => Player.endChatBannedTime < DateTimeUtil.GetBeiJingTime());
        SendMessage("after");
        await device.Until(() => receivedTexts.Count > 1);
        // Messages from the time of the mute aren't delivered later, either.
        Assert.Equal(["before", "after"], receivedTexts);

        void SendMessage(string text)
        {
            device.Type("inputField", text);
            device.Tap("send");
        }
    });

    /// <summary>
    /// If the client sent a request for each message, strangers who write a lot would use up the player's rate limit.
    /// </summary>
    [Fact]
    public void Chat_requests_the_rank_of_a_stranger_only_once_and_never_the_name() => TestDevice.Play(async device =>
    {
        var (connection, user) = await device.Server.Enter();
        var stranger = new ChatClient(connection);
        var room = await stranger.GetOrCreateRoom(ChatRoom.World.Name);
        device.Screen.Root.Attach(new MenuManager());
        var chat = Panel.GetOrCreate<ChatView>(device.Screen.Scene);
        chat.Open();
        await device.Until(() => TapChatAPI.Instance.conversations.ContainsKey(ChatRoom.World.Key));
        int requestCount = 0;
        // Set after the chat has opened, so that only requests caused by the messages below are
        // counted. A request counts if its body mentions the stranger's id.
        device.ResponseArrived = request =>
        {
            if (request.Body.GetRawText().Contains(user.Id)) requestCount++;
        };
        var lines = chat.Widgets.Find<ScrollList>("comprehensiveContent");
        for (int i = 1; i <= 12; i++)
        {
            await stranger.Send(room, $"{i}");
            // Waits for each line before the next message is sent, so that the client has twelve
            // separate occasions to make a request.
            await device.Until(() => lines.Count == i);
            device.Screen.Run(.1f, .05f);
        }
        // The name is shown although at most one request mentioned the stranger, so it must come
        // with the message.
        Assert.Contains(user.Nickname, lines.Children[^1].Find("others").Find<Widget>("nameTxt").Text);
        Assert.InRange(requestCount, 0, 1);
    });
}
