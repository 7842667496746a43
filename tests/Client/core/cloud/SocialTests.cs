namespace Velmora.Client.Tests.Core;

[Trait("Needs", "server")]
public sealed class SocialTests
{
    static UserManager Player => UserManager.Instance;
    static TapFriendsAPI Friends => TapFriendsAPI.Instance;
    static TapChatAPI Chat => TapChatAPI.Instance;

    static Task Say(string to, string text)
    {
        Chat.SendChat(to, text);
        return Outbox.Instance.Deliver();
    }

    [Fact]
    public void Friends_find_invite_and_leave_each_other() => Device.Run(async device =>
    {
        using var scene = new TestScene();
        scene.Root.Attach(new MenuManager());
        await device.SignIn.Anew();
        await Friends.Online();
        var (other, user) = await device.Server.Enter();
        var heard = new List<string>();
        Friends.AddFriendStatusChangedDelegate((friend, keys) => heard.Add($"{friend.User.Id == user.Id} {keys["opType"]} {keys[keys["opType"]]}"));

        await other.Ask(new AskFriendship(ShortId: Player.ShortId));
        await other.Ask(new AskFriendship(Id: Player.ObjectId));
        await device.Until(() => Player.friendRequests.Count > 0);
        var request = Assert.Single((await Friends.QueryFriendRequestList())!);
        Assert.Equal([request], Player.friendRequests);
        Friends.ReplyFriendshipRequest(request, TapFriendsAPI.ReplyType.Accept);
        await device.Until(() => Player.friendInfos.Count > 0);
        Assert.Equal(user, Player.friendInfos.Single().User);

        await other.Ask(new SetPresence(true, new() { ["opType"] = "inviteable", ["inviteable"] = $"room/{Player.ObjectId}/4" }));
        await device.Until(() => heard.Count > 0);
        Assert.Equal([$"True inviteable room/{Player.ObjectId}/4"], heard);
        await Friends.SetRichPresence("status", "房间中");
        Assert.Equal("房间中", (await other.Ask(new ListFriends(0, 100))).Single().RichPresence!["status"]);

        await Friends.BlockFriend(user.Id);
        await Friends.BlockFriend(user.Id);
        Assert.Equal(user.Id, Assert.Single(Player.friendBlockList));
        await Friends.DeleteFriend(user.Id);
        Assert.Empty(await other.Ask(new ListFriends(0, 100)));
        Assert.False(await other.Ask(new AskFriendship(Id: Player.ObjectId)));
        Assert.Equal(user, (await Friends.SearchUserByName(user.Nickname))!.Single().User);
    });

    [Fact]
    public void Presence_is_written_one_key_after_the_other() => Device.Run(async device =>
    {
        await Friends.SetRichPresence("status", "nobody hears this");
        await device.SignIn.Anew();
        var (other, _) = await device.Server.Enter();
        await other.Ask(new SetPresence(true));
        var heard = new List<string>();
        other.Hear<FriendNotice>(told =>
        {
            if (told.Who.RichPresence is { } keys && keys.TryGetValue("opType", out string? latest)) heard.Add(latest + keys[latest]);
        });
        await other.Ask(new AskFriendship(Id: Player.ObjectId));
        Friends.ReplyFriendshipRequest((await Friends.QueryFriendRequestList())![0], TapFriendsAPI.ReplyType.Accept);
        await Outbox.Instance.Deliver();
        _ = Friends.SetRichPresence("a", "1");
        foreach (var (key, value) in (ReadOnlySpan<(string, string)>)[("taken back", ""), ("b", "2"), ("c", "3"), ("b", "4")])
            _ = Friends.SetRichPresence(key, value);
        await Task.WhenAll(Friends.ClearRichPresence("taken back"), Friends.SetRichPresenceAwait("d", "5"));
        await device.Until(() => heard.Contains("c3"));
        Assert.Equal(["a1", "d5", "b4", "c3"], heard.Distinct());
    });

    /// <summary>Without his version nobody could invite him.</summary>
    [Fact]
    public void Friends_see_the_same_after_the_server_has_started_anew() => Device.Run(async device =>
    {
        using var scene = new TestScene();
        scene.Root.Attach(new MenuManager());
        await device.SignIn.Anew();
        var (friend, _) = await device.Befriend();
        await Chat.AddListener(static (_, _, _, _) => { });
        Friends.AddFriendStatusChangedDelegate(static (_, _) => { });
        await Friends.SetRichPresence("appVersion", "1.3");
        await Friends.SetRichPresenceAwait("inviteable", "room/tom/4");
        await device.Server.Restart();
        await friend.Ask(new SetPresence(true));
        await device.Until(() => Player.friendInfos.Single().Online);
        Dictionary<string, string>? seen = null;
        await Wait.Until(async () => (seen = (await Friends.SearchUserById(Player.ObjectId))!.RichPresence) is { Count: > 0 });
        Assert.Equal(("1.3", false), (seen!["appVersion"], seen.ContainsKey("opType")));           // nobody is invited again

        device.IsCutOff = true;
        await Friends.ClearRichPresence("inviteable");
        device.IsCutOff = false;
        await Friends.Online();
        Assert.Equal(["appVersion"], (await Friends.SearchUserById(Player.ObjectId))!.RichPresence!.Keys);
    });

    /// <summary>The server answers many questions at once, so the first answer may be the last to come.</summary>
    [Fact]
    public void The_newest_list_of_friends_counts_whichever_comes_last() => Device.Run(async device =>
    {
        await device.SignIn.Anew();
        await device.Befriend();
        var (isAnswered, late) = (false, new TaskCompletionSource());
        device.Late = answered =>
        {
            if (answered.Name != nameof(ListFriends)) return Task.CompletedTask;
            isAnswered = true;
            return late.Task;
        };
        var first = Friends.InitFriendInfos();
        await device.Until(() => isAnswered);
        device.Late = static _ => Task.CompletedTask;
        await device.Befriend();
        Assert.Equal(2, Player.friendInfos.Count);
        late.SetResult();
        await first;
        Assert.Equal(2, Player.friendInfos.Count);
    });

    /// <summary>Otherwise friends who tell much use up what his game may ask.</summary>
    [Fact]
    public void What_friends_do_is_told_and_not_asked_for_and_holds_whatever_list_is_on_its_way() => Device.Run(async device =>
    {
        using var scene = new TestScene();
        scene.Root.Attach(new MenuManager());
        await device.SignIn.Anew();
        await Friends.Online();
        Friends.AddFriendStatusChangedDelegate(static (_, _) => { });
        var (friend, user) = await device.Befriend();
        int lists = 0;
        device.Answered = asked => lists += asked.Name == nameof(ListFriends) ? 1 : 0;
        foreach (string status in (string[])["a", "b"]) await Tell(status);
        Assert.Equal(0, lists);

        var late = new TaskCompletionSource();
        bool isAnswered = false;
        device.Late = answered =>
        {
            isAnswered |= answered.Name == nameof(ListFriends);
            return answered.Name == nameof(ListFriends) ? late.Task : Task.CompletedTask;
        };
        var reading = Friends.InitFriendInfos();
        await device.Until(() => isAnswered);
        await Tell("c");
        late.SetResult();
        await reading;
        Assert.Equal("c", Status());

        string? Status() => Friends.GetFriendInfo(user.Id) is { Online: true } seen ? seen.RichPresence!.GetValueOrDefault("status") : null;

        async Task Tell(string status)
        {
            await friend.Ask(new SetPresence(true, new() { ["status"] = status }));
            await device.Until(() => Status() == status);
        }
    });

    [Fact]
    public void A_player_has_all_his_friends_however_many() => Device.Run(async device =>
    {
        await device.SignIn.Anew();
        await device.Server.Grant(Enumerable.Range(0, 100).SelectMany(static i => ((string, string, object, string?)[])
        [
            (Person.Class, "", new { nickname = "cat", avatar = "", shortId = "cat" + i, username = "cat", isAnonymous = true }, "cat" + i),
            (Server.Friendship.Class, Player.ObjectId, new { other = "cat" + i }, null)
        ]));
        var (_, last) = await device.Befriend();
        Assert.Equal((101, last), (Player.friendInfos.Count, Friends.GetFriendInfo(last.Id)?.User));
    });

    [Fact]
    public void Who_was_blocked_and_becomes_a_friend_is_heard_again() => Device.Run(async device =>
    {
        await device.SignIn.Anew();
        var (other, user) = await device.Befriend();
        await Friends.BlockFriend(user.Id);
        Friends.AddFriend(user.Id);
        await Outbox.Instance.Deliver();
        await other.Ask(new AnswerFriendRequest((await other.Ask(new ListFriendRequests(0, 9))).Single().Id, FriendAnswer.Accept));
        var heard = new List<string>();
        await Chat.AddListener((_, _, text, _) => heard.Add(text));
        await Player.Chat!.Open();
        var mouth = new ChatClient(other);
        await mouth.Send(await mouth.MakeConversation(Player.ObjectId), "friends?");
        await device.Until(() => heard.Count > 0);
        Assert.Empty(Player.friendBlockList);
    });

    [Fact]
    public void The_next_player_tells_nothing_of_the_one_before() => Device.Run(async device =>
    {
        await device.SignIn.Anew();
        foreach (var room in (string[])["first", "second", "third"]) _ = Friends.SetRichPresence(room, "room-of-a");
        await device.SignIn.Out();
        await device.SignIn.Anew();
        await Friends.SetRichPresence("status", "here");
        await Task.Delay(700);                  // clock: half a second after the last one the game tells what is new
        var seen = (await Friends.SearchUserById(Player.ObjectId))!.RichPresence!;
        Assert.Equal(["opType", "status"], seen.Keys.Order());
    });

    [Fact]
    public void Friends_who_are_free_come_first()
    {
        static FriendRecord Of(string name, bool isOnline, string? status) =>
            new(new(name, name, "", "", "", false), isOnline, status == "-" ? null : status == null ? [] : new() { ["status"] = status });
        FriendRecord[] friends =
            [Of("off1", false, null), Of("room", true, "房间中"), Of("off2", false, "x"), Of("free", true, null),
                Of("match", true, "匹配中"), Of("off3", false, null)];
        Assert.Equal(["free", "match", "room", "off1", "off2", "off3"], FriendOrder.Sort(friends, Friends.SortLogic).Select(f => f.User.Id));
        Assert.Equal(0, Friends.SortLogic(Of("x", false, "-"), friends[1]));
    }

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
    public void Friends_read_what_one_does_whatever_he_writes(bool isOnline, string? status, string said, bool canBeInvited)
    {
        using var scene = new TestScene();
        DateTimeUtil.Clock = new DateTimeTests.Fixed("1970-01-01T00:17:10Z");
        var friend = new FriendRecord(new("a", "a", "", "", "", false), isOnline, status == null ? [] : new() { ["status"] = status });
        Assert.Equal((said, canBeInvited), (FriendStatus.Of(friend), FriendStatus.CanBeInvited(friend)));
    }

    [Fact]
    public void Everybody_hears_the_world_room_and_pages_back() => Device.Run(async device =>
    {
        var (other, user) = await device.Server.Enter();
        var otherChat = new ChatClient(other);
        await otherChat.Open();
        await Say(ChatRoom.World.Key, "nobody is there");
        await device.SignIn.Anew();
        var history = new List<string>();
        void Show(FriendRecord sender, string text, long time, bool isFirst) => history.Add(text + (isFirst ? "" : "-"));
        await Chat.JoinComprehensiveChatRoom(ChatRoom.World, Show);
        Assert.Empty(history);

        var room = Assert.Single(await otherChat.FindRooms(ChatRoom.World.Name));
        await otherChat.Join(room);
        for (int i = 1; i <= 45; i++) await otherChat.Send(room, $"{i}");
        await Chat.JoinComprehensiveChatRoom(ChatRoom.World, Show);
        await Chat.RefreshComprehensiveChat(ChatRoom.World, Show);
        await Chat.RefreshComprehensiveChat(ChatRoom.World, Show);
        await Chat.RefreshComprehensiveChat(ChatRoom.World, Show);
        Assert.Equal(Enumerable.Range(1, 45).Reverse().Select(i => i > 25 ? $"{i}" : $"{i}-"), history);

        var live = new List<(string, string, string)>();
        await Chat.AddListener((talk, sender, text, _) => live.Add((talk, sender.User.Id, text)));
        var heard = new List<string>();
        otherChat.OnMessage = message => { heard.Add(message.Text); return Task.CompletedTask; };
        await otherChat.Send(room, "hello, shit");                              // his own game has let it pass
        await Say(ChatRoom.World.Key, "hi");
        await device.Until(() => live.Count + heard.Count == 2);
        Assert.Equal((ChatRoom.World.Key, user.Id, "hello, ****"), live.Single());
        Assert.Equal("hi", heard.Single());
        Assert.Empty(Chat.friendChatOrder);
    });

    [Fact]
    public void What_is_said_while_the_world_room_opens_is_read_once_and_in_its_order() => Device.Run(async device =>
    {
        await device.SignIn.Anew();
        var (other, _) = await device.Server.Enter();
        var chat = new ChatClient(other);
        var room = await chat.MakeRoom(ChatRoom.World.Name);
        var lines = new List<string>();
        device.Late = answered => answered.Name is nameof(OpenChat) or nameof(JoinRoom) or nameof(ListMessages)
            ? chat.Send(room, "after " + answered.Name) : Task.CompletedTask;
        await Chat.AddListener((_, _, text, _) => lines.Add(text));
        for (int i = 0; i < 2; i++)
        {
            lines.Clear();
            await Chat.JoinComprehensiveChatRoom(ChatRoom.World, (_, text, _, _) => lines.Insert(0, text));
            await chat.Send(room, "last " + i);
            await device.Until(() => lines.Contains("last " + i));
            Assert.Equal((await chat.Messages(room, 100, long.MaxValue)).Select(static message => message.Text), lines);
        }
    });

    [Fact]
    public void Private_messages_come_once_also_those_written_meanwhile() => Device.Run(async device =>
    {
        await device.SignIn.Anew();
        var (other, user) = await device.Server.Enter();
        var otherChat = new ChatClient(other);
        await otherChat.Open();
        var talk = await otherChat.MakeConversation(Player.ObjectId);
        for (int i = 1; i <= 3; i++) await otherChat.Send(talk, $"{i}");

        var live = new List<string>();
        await Chat.AddListener((_, _, text, _) => live.Add(text));
        await Player.Chat!.Open();
        await otherChat.Send(talk, "4");
        await device.Until(() => live.Count == 4);
        await Player.Chat.Open();
        Assert.Equal(["1", "2", "3", "4"], live);
        Assert.True(Chat.isUnreadMessages[user.Id]);

        await Chat.OnRead(user.Id);
        await Say(user.Id, "5");
        var kept = new List<(string, string, bool)>();
        await Chat.AddListener((_, _, text, _) => live.Add(text), (key, _, message, isUnread) => kept.Add((key, message.Text, isUnread)));
        Assert.Equal(Enumerable.Range(1, 5).Select(i => (user.Id, $"{i}", false)), kept);

        // The server goes and comes; what was said while the way was broken still arrives, in order.
        await device.Server.Restart();
        for (int i = 6; i <= 8; i++) await otherChat.Send(talk, $"{i}");
        await device.Until(() => live.Count == 7);
        Assert.Equal(["1", "2", "3", "4", "6", "7", "8"], live);
        Chat.RemoveListener();
        Assert.Empty(Chat.messageRecordings);

        // Who writes before he has heard the other still hears him: what he hasn't read comes again.
        await otherChat.Send(talk, "9");
        await Say(user.Id, "10");
        live.Clear();
        await Chat.AddListener((_, _, text, _) => live.Add(text));
        await Player.Chat.Open();
        await device.Until(() => live.Count == 4);
        Assert.Equal(["6", "7", "8", "9"], live);
    });

    [Fact]
    public void A_message_in_the_wrong_moment_isnt_lost() => Device.Run(async device =>
    {
        await device.SignIn.Anew();
        var (other, _) = await device.Server.Enter();
        var (otherChat, chat) = (new ChatClient(other), Player.Chat!);
        await otherChat.Open();
        var talk = await otherChat.MakeConversation(Player.ObjectId);
        await otherChat.Send(talk, "1");

        // One comes while the player asks for what was written before.
        var heard = new List<string>();
        chat.OnMessage = message => { heard.Add(message.Text); return Task.CompletedTask; };
        chat.OnUnread = async unread =>
        {
            await otherChat.Send(talk, "2");
            foreach (var (conversation, count) in unread) heard.AddRange((await chat.Unread(conversation, count)).Select(static message => message.Text));
        };
        await chat.Open();
        await device.Until(() => heard.Count == 2);
        Assert.Equal(["1", "2"], heard);

        // One has come, but isn't on the screen yet when he has read the others and leaves.
        bool hasCome = false;
        chat.OnMessage = _ =>
        {
            hasCome = true;
            return new TaskCompletionSource().Task;
        };
        await otherChat.Send(talk, "3");
        await device.Until(() => hasCome);
        await chat.MarkRead(talk);
        chat.Close();
        chat.OnUnread = async unread => heard.AddRange((await chat.Unread(talk, unread.Single().Count)).Select(static message => message.Text));
        await chat.Open();
        Assert.Equal(["1", "2", "3"], heard);
    });
}
