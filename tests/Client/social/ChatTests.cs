using Velmora.Client.Social;
using Velmora.Client.Tests.Core;

namespace Velmora.Client.Tests.Social;

[Trait("Needs", "server")]
public sealed class ChatTests
{
    static UserManager Player => UserManager.Instance;
    static TapFriendsAPI Friends => TapFriendsAPI.Instance;

    [Fact]
    public void A_friend_is_heard_at_home_and_read_when_his_talk_is_opened() => Device.Play(async device =>
    {
        var test = device.Screen;
        var (other, user) = await device.Befriend();
        var (stranger, _) = await device.Server.Enter();

        var home = test.Root.Add(test.App.Screens.Build("menu"));
        test.Root.Attach(new GUIFeedbacksManager { Home = home });
        test.Root.Attach(new MenuManager());
        var chat = Panel.Of<ChatView>(test.Scene);
        async Task Write(Connection from, string text)
        {
            var talk = new ChatClient(from);
            await talk.Open();
            await talk.Send(await talk.MakeConversation(Player.ObjectId), text);
        }

        var crowd = new ChatClient(stranger);
        await crowd.Send(await crowd.MakeRoom(ChatRoom.World.Name), "old news");
        await Write(other, "hi\nyou");
        chat.Init();
        var (line, dot) = (home.Find<Widget>("menuTxt"), home.Find("chatBtn").Find("redDot"));
        Assert.Equal("点击聊天", line.Text);

        await Write(stranger, "buy my fish");
        await device.Until(() => dot.Visible && chat.Widgets.Find<ScrollList>("comprehensiveContent").Count == 1);
        Assert.EndsWith("</color>" + Typed.Line($"{user.Nickname}:hi you"), line.Text);
        Assert.True(ChatLog.IsUnread(user.Id));

        chat.Show(user.Id);
        await device.Until(() => !ChatLog.IsUnread(user.Id) && !dot.Visible);
        Assert.Equal(1, chat.Widgets.Find<ScrollList>("FriendChatScrollView").Count);

        // What comes while the drawer is closed is unread again, and read when it opens at the same talk.
        chat.Close();
        test.Run(.1f);
        await Write(other, "still there?");
        await device.Until(() => dot.Visible);
        chat.Open();
        await device.Until(() => !ChatLog.IsUnread(user.Id));
        Assert.Equal(2, chat.Widgets.Find<ScrollList>("FriendChatScrollView").Count);

        // What he reads as it comes is read for the next start, too.
        await Write(other, "purr");
        await device.Until(async () =>
            (await Cloud.Connection.Ask(new OpenChat())).Single(state => state.Conversation.Id == TapChatAPI.Instance.conversations[user.Id].Id) is (_, 3, 3));

        await Friends.BlockFriend(user.Id);
        await device.Until(() => chat.Widgets.Find("emptyFriends").Visible);
        Assert.Empty(await other.Ask(new ListFriends(0, 9)));
        await Assert.ThrowsAsync<CloudException>(() => Write(other, "hello?"));
        test.Run(.2f);
        Assert.False(dot.Visible);

        // A long name leaves room for what he says, and the next line can be typed at once.
        (Player.UserName, string question) = ("cat75189388Ottothe", "who plays a match?");
        device.Tap("comprehensive");
        device.Type("inputField", question);
        device.Press(Key.Enter);
        Assert.True(test.App.Keys.IsTyping);
        await device.Until(() => line.Text.EndsWith(":" + question));
    });

    [Fact]
    public void What_is_said_while_the_last_lines_are_read_is_heard_once_on_both_sides() => Device.Play(async device =>
    {
        var (other, _) = await device.Server.Enter();
        var heard = new TaskCompletionSource<string>();
        var mouth = new ChatClient(other)
        {
            OnMessage = message =>
            {
                heard.SetResult(message.Text);
                return Task.CompletedTask;
            }
        };
        await mouth.Open();
        var world = await mouth.MakeRoom(ChatRoom.World.Name);
        var reading = new TaskCompletionSource();
        device.Delay = asked => asked.Name == nameof(ListMessages) ? reading.Task : Task.CompletedTask;
        var log = new ChatLog();
        var opening = log.Open();
        log.Say(ChatRoom.World.Key, "purr");
        await device.Until(static () => TapChatAPI.Instance.conversations.ContainsKey(ChatRoom.World.Key));
        await mouth.Send(world, "meow");
        await device.Until(() => log.Of(ChatRoom.World.Key).Count == 2);
        reading.SetResult();
        await opening;
        Assert.Equal(["purr", "meow"], log.Of(ChatRoom.World.Key).Select(static line => line.Text));
        Assert.Equal("purr", await heard.Task);
    });

    [Fact]
    public void One_lost_answer_doesnt_silence_the_world() => Device.Play(async device =>
    {
        var (other, _) = await device.Server.Enter();
        var mouth = new ChatClient(other);
        await mouth.Send(await mouth.MakeRoom(ChatRoom.World.Name), "purr");
        foreach (string lost in (string[])[nameof(OpenChat), nameof(FindRooms), nameof(JoinRoom), nameof(ListMessages)])
        {
            device.Loses = lost;
            var log = new ChatLog();
            await log.Open();
            await device.Until(() => log.Of(ChatRoom.World.Key).Count == 1);
            Assert.Null(device.Loses);
            log.Close();
        }
    });

    /// <summary>The first line has arrived, and his game ends before it hears so.</summary>
    [Fact]
    public void What_he_writes_without_a_line_arrives_once_also_when_his_game_ends_before() => Device.Play(async device =>
    {
        const string sending = "正在发送";
        var (other, user) = await device.Befriend();
        var ears = new ChatClient(other);
        var chat = Open(device);
        device.Ends = static request => request == nameof(WriteTo) ? true : null;
        foreach (string text in (string[])["first", "second"])
        {
            device.Type("inputField", text);
            device.Press(Key.Enter);
        }
        await device.Until(() => device.IsCutOff);
        Assert.Equal([sending, sending], Times(chat));
        device.Tap("comprehensive");
        device.Type("inputField", "who plays now?");
        device.Press(Key.Enter);

        await device.Again(async device =>
        {
            chat = Open(device);
            await device.Until(() => Times(chat).Length == 2);
            Assert.Equal([sending, sending], Times(chat));
            DateTimeUtil.Clock = new Later();
            device.IsDeafTo = null;
            await device.Until(static () => Outbox.Instance.Waiting.Count == 0);
            Assert.DoesNotContain(sending, Times(chat));
            Assert.Equal(["first", "second"],
                (await ears.Messages(TapChatAPI.Instance.conversations[user.Id], 9, long.MaxValue)).Select(static message => message.Text));
            // nobody wants to know that now
            Assert.Empty(await ears.Messages((await ears.FindRooms(ChatRoom.World.Name)).Single(), 9, long.MaxValue));
        }, isDeafTo: nameof(WriteTo));

        ChatView Open(Device device)
        {
            device.Screen.Root.Attach(new MenuManager());
            var chat = Panel.Of<ChatView>(device.Screen.Scene);
            chat.Show(user.Id);
            return chat;
        }

        static string[] Times(ChatView chat) =>
            [.. chat.Widgets.Find("FriendChatScrollView").FindAll<Widget>("timeTxt").Where(static time => time.IsShown).Select(static time => time.Text)];
    });

    sealed class Later : TimeProvider
    {
        public override DateTimeOffset GetUtcNow() => System.GetUtcNow().AddMinutes(2);
    }

    [Fact]
    public void Lines_of_a_muted_player_are_seen_by_him_alone_until_he_may_speak_again() => Device.Play(async device =>
    {
        var test = device.Screen;
        var (other, user) = await device.Befriend();
        var heard = new List<string>();
        var ears = new ChatClient(other)
        {
            OnMessage = message =>
            {
                heard.Add(message.Text);
                return Task.CompletedTask;
            }
        };
        test.Root.Attach(new MenuManager());
        var chat = Panel.Of<ChatView>(test.Scene);
        chat.Open();
        await device.Until(() => TapChatAPI.Instance.conversations.ContainsKey(ChatRoom.World.Key));
        await ears.Open();
        await ears.Join(TapChatAPI.Instance.conversations[ChatRoom.World.Key]);
        void Say(string text)
        {
            device.Type("inputField", text);
            device.Tap("send");
        }

        const string empty = "发送内容为空";
        Say("before");
        device.Tap("send");                                                     // he has clicked twice
        device.Screen.Run(.1f, .05f);
        Assert.False(device.HasRead(empty));
        await device.Until(() => heard.Count == 1);
        device.Screen.Run(1.1f, .05f);
        device.Tap("send");
        device.Screen.Run(.1f, .05f);
        Assert.True(device.HasRead(empty));
        await device.Server.Grant(Mute.Class, Player.ObjectId, new { userId = Player.ObjectId, endTime = DateTime.UtcNow.AddHours(9) });
        await device.Server.Sql<int>("update record set slot = '' where class = 'ChatBannedForm' returning 1");
        bool isRefused = false;
        device.Answered = request => isRefused |= request.Body.GetRawText().Contains("since a moment");
        Say("muted since a moment");
        await device.Until(() => isRefused && Player.endChatBannedTime > DateTimeUtil.GetBeiJingTime());
        Say("still muted");
        chat.Show(user.Id);
        Say("muted for friends");
        Assert.Equal((3, 1), (chat.Widgets.Find<ScrollList>("comprehensiveContent").Count, chat.Widgets.Find<ScrollList>("FriendChatScrollView").Count));

        await device.Server.Sql<int>($$"""
            update record set data = '{"endTime":{{CloudJson.Write(DateTime.UtcNow.AddHours(7)).GetRawText()}}}'
            where class = 'ChatBannedForm' returning 1
            """);
        device.Tap("inputField");
        device.Screen.App.Stage.SetFocus(null);
        await device.Until(() => Player.endChatBannedTime < DateTimeUtil.GetBeiJingTime());
        Say("after");
        await device.Until(() => heard.Count > 1);
        Assert.Equal(["before", "after"], heard);
    });

    /// <summary>Otherwise strangers who talk much use up what his game may ask.</summary>
    [Fact]
    public void Who_speaks_is_told_with_his_line_and_his_rank_is_asked_for_once() => Device.Play(async device =>
    {
        var (road, user) = await device.Server.Enter();
        var stranger = new ChatClient(road);
        var room = await stranger.MakeRoom(ChatRoom.World.Name);
        device.Screen.Root.Attach(new MenuManager());
        var chat = Panel.Of<ChatView>(device.Screen.Scene);
        chat.Open();
        await device.Until(() => TapChatAPI.Instance.conversations.ContainsKey(ChatRoom.World.Key));
        int asked = 0;
        device.Answered = request => asked += request.Body.GetRawText().Contains(user.Id) ? 1 : 0;
        var lines = chat.Widgets.Find<ScrollList>("comprehensiveContent");
        for (int i = 1; i <= 12; i++)
        {
            await stranger.Send(room, $"{i}");
            await device.Until(() => lines.Count == i);
            device.Screen.Run(.1f, .05f);
        }
        Assert.Contains(user.Nickname, lines.Kids[^1].Find("others").Find<Widget>("nameTxt").Text);
        Assert.InRange(asked, 0, 1);
    });
}
