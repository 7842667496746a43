using System.Collections.Concurrent;

namespace Velmora.Server.Tests.Friends;

public sealed class FriendshipTests
{
    [Fact]
    public async Task Messages_of_a_blocked_player_dont_reach_the_blocker()
    {
        await using var server = await TestServer.Start();
        var ((mimi, her), (tom, him), (anna, _)) = (await server.Enter(), await server.Enter(), await server.Enter());
        var pair = await tom.Request(new CreateConversation(her.Id));
        var garden = await tom.Request(new CreateChatRoom(ChatRoom.World.Name));
        var heard = new ConcurrentQueue<string>();
        mimi.Subscribe<MessageNotification>(notification => heard.Enqueue(notification.Message.Text));
        await mimi.Request(new OpenChat());
        var said = new TaskCompletionSource();
        anna.Subscribe<MessageNotification>(_ => said.TrySetResult());
        await anna.Request(new OpenChat());
        foreach (var listener in (Connection[])[mimi, anna]) await listener.Request(new JoinChatRoom(garden.Id));
        await mimi.Request(new BlockPlayer(him.Id, true));
        Assert.Equal(CloudError.Forbidden,
            (await Assert.ThrowsAsync<CloudException>(() => tom.Request(new SendMessage(pair.Id, "hey")))).Code);
        await tom.Request(new SendMessage(garden.Id, "hey"));
        await Wait.For(said.Task);
        await mimi.Request(new BlockPlayer(him.Id, false));
        await tom.Request(new SendMessage(garden.Id, "miau"));
        await Wait.Until(() => !heard.IsEmpty);
        Assert.Equal(["miau"], heard);
    }

    [Fact]
    public async Task Blocking_a_player_withdraws_the_friend_request()
    {
        await using var server = await TestServer.Start();
        var ((mimi, _), (tom, him)) = (await server.Enter(), await server.Enter());
        await mimi.Request(new AskFriendship(him.Id));
        await mimi.Request(new BlockPlayer(him.Id, true));
        Assert.Empty(await tom.Request(new ListFriendRequests(0, 9)));
        // Repeated requests must not reach a player who has blocked the sender, even if the sender has blocked them
        // before.
        Assert.False(await mimi.Request(new AskFriendship(him.Id)));
        Assert.Empty(await tom.Request(new ListFriendRequests(0, 9)));
        await server.Sql<int>($"update record set updated = 0 where class = '{DeclinedFriendRequest.Class}' returning 1");
        Assert.True(await mimi.Request(new AskFriendship(him.Id)));
        await mimi.Request(new BlockPlayer(him.Id, true));
        Assert.False(await mimi.Request(new AskFriendship(him.Id)));
    }

    [Fact]
    public async Task Block_list_refuses_entries_beyond_its_limit()
    {
        await using var server = await TestServer.Start();
        var (mimi, her) = await server.Enter();
        await server.InsertRow(Enumerable.Range(1, 999)
            .Select(i => (Block.Class, her.Id, (object)new { other = "cat" + i }, (string?)null)));
        await mimi.Request(new BlockPlayer("tom", true));
        var refusal = await Assert.ThrowsAsync<CloudException>(() => mimi.Request(new BlockPlayer("kim", true)));
        Assert.Equal(CloudError.TooLarge, refusal.Code);
    }

    [Fact]
    public async Task Friend_requests_list_active_players_before_strangers()
    {
        await using var server = await TestServer.Start();
        var (mimi, her) = await server.Enter();
        string last = "";
        for (int i = 0; i < 5; i++)
        {
            var (other, user) = await server.Enter();
            await other.Request(new AskFriendship(her.Id));
            last = user.Id;
        }
        await server.InsertSeat("garden", last);
        Assert.Equal(last, (await mimi.Request(new ListFriendRequests(0, 1))).Single().From.Id);

        // A crowd that only sends requests displaces nobody else's.
        var crowd = Enumerable.Range(1, 1000).Select(static i => $"crowd{i}").ToArray();
        await server.InsertRow(crowd.Select(static one => (PlayerProfile.Class, one, (object)new { nickname = one,
            shortId = one }, (string?)one)));
        await server.InsertRow(crowd.Select(one => (StoredFriendRequest.Class, her.Id, (object)new { other = one },
            (string?)$"{her.Id}:{one}")));
        for (int i = 0; i < 10; i++) await (await server.Enter()).Item1.Request(new AskFriendship(her.Id));
        Assert.Equal(last, (await mimi.Request(new ListFriendRequests(0, 1))).Single().From.Id);
        Assert.InRange((await server.Sql<int>("select count(*) from record where class = '_FriendRequest'"))[0], 1000,
            1010);
    }

    [Fact]
    public async Task Friend_requests_list_acquaintances_first_and_work_again_a_week_after_a_refusal()
    {
        var clock = new Clock(runs: true);
        await using var server = await TestServer.Start(clock);
        var ((mimi, her), (stranger, his), (mate, _)) = (await server.Enter(), await server.Enter(),
            await server.Enter());
        var ((played, rival), (near, friend)) = (await server.Enter(), await server.Enter());
        foreach (var (one, other) in ((Connection, Connection)[])[(mate, mimi), (near, mate)])
        {
            await one.Request(new AskFriendship(other.SignedIn!.User.Id));
            await other.Request(new AnswerFriendRequest((await other.Request(new ListFriendRequests(0, 1))).Single().Id,
                FriendAnswer.Accept));
        }
        foreach (string player in (string[])[her.Id, rival.Id])
            await server.InsertRow(MatchOutcome.Class, player, new { Coin = 1 }, StoredSeat.Id("match", player));
        foreach (var one in (Connection[])[stranger, played, near])
            Assert.True(await one.Request(new AskFriendship(her.Id)));
        var asking = await mimi.Request(new ListFriendRequests(0, 9));
        Assert.Equal([rival.Id, friend.Id, his.Id], asking.Select(static request => request.From.Id));

        await mimi.Request(new AnswerFriendRequest(asking[2].Id, FriendAnswer.Decline));
        Assert.False(await stranger.Request(new AskFriendship(her.Id)));
        clock.Passed += TimeSpan.FromDays(8);
        Assert.True(await stranger.Request(new AskFriendship(her.Id)));
    }

    [Theory]
    [InlineData(false), InlineData(true)]
    public async Task A_declined_or_withdrawn_request_comes_again_without_a_notice_and_can_be_accepted(bool isWithdrawn)
    {
        await using var server = await TestServer.Start();
        var ((mimi, her), (tom, him)) = (await server.Enter(), await server.Enter());
        int notices = 0;
        mimi.Subscribe<FriendNotification>(notice => notices += notice.Event == FriendEvent.RequestReceived ? 1 : 0);
        await tom.Request(new AskFriendship(her.Id));
        if (isWithdrawn)
        {
            foreach (bool isBlocked in (bool[])[true, false]) await tom.Request(new BlockPlayer(her.Id, isBlocked));
            Assert.Empty(await mimi.Request(new ListDeclinedRequests(0, 9)));
        }
        else await mimi.Request(new AnswerFriendRequest(FriendRequest.GetId(her.Id, him.Id), FriendAnswer.Decline));
        await tom.Request(new AskFriendship(her.Id));
        Assert.Empty(await mimi.Request(new ListFriendRequests(0, 9)));
        var request = Assert.Single(await mimi.Request(new ListDeclinedRequests(0, 9)));
        Assert.True(await mimi.Request(new AnswerFriendRequest(request.Id, FriendAnswer.Accept)));
        Assert.Equal(him.Id, Assert.Single(await mimi.Request(new ListFriends(0, 9))).User.Id);
        Assert.Empty(await mimi.Request(new ListDeclinedRequests(0, 9)));
        await Wait.Until(() => notices > 0);                           // notifications may arrive after later responses
        Assert.Equal(1, notices);
    }

    [Fact]
    public async Task Answered_friend_request_updates_the_players_other_device()
    {
        await using var server = await TestServer.Start();
        await using Connection desk = server.Connect(), phone = server.Connect();
        using var key = DeviceKey.Create();
        var her = await desk.SignIn(key, isNew: true);
        await phone.SignIn(key);
        var heard = new ConcurrentQueue<(FriendEvent, string)>();
        phone.Subscribe<FriendNotification>(notice => heard.Enqueue((notice.Event, notice.Friend.User.Id)));
        foreach (var (answer, ends) in ((FriendAnswer?, FriendEvent)[])
            [(FriendAnswer.Accept, FriendEvent.Added), (FriendAnswer.Decline, FriendEvent.FriendshipEnded),
                (null, FriendEvent.FriendshipEnded)])
        {
            var (tom, him) = await server.Enter();
            await tom.Request(new AskFriendship(her.Id));
            if (answer is { } how)
                await desk.Request(new AnswerFriendRequest(FriendRequest.GetId(her.Id, him.Id), how));
            else await desk.Request(new BlockPlayer(him.Id, true));
            await Wait.Until(() => heard.Count == 2, () => string.Join(' ', heard));
            Assert.Equal([(FriendEvent.RequestReceived, him.Id), (ends, him.Id)], heard);
            heard.Clear();
        }
    }
}
