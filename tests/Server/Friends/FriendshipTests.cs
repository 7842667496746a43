/*
 * Plays friend requests, blocks and chat between several players who are connected to a test
 * server. State mostly comes from real requests. Rows are written directly where requests would be
 * too many, or where a seat, a match or an old date is needed. Notifications arrive independently
 * of responses, so tests wait for them before they compare what was received.
 */
using System.Collections.Concurrent;

namespace Velmora.Server.Tests.Friends;

public sealed class FriendshipTests
{
    [Fact]
    public async Task Messages_of_a_blocked_player_dont_reach_the_blocker()
    {
        await using var server = await TestServer.Start();
        var (mimi, mimiUser) = await server.Enter();
        var (tom, tomUser) = await server.Enter();
        var (anna, _) = await server.Enter();
        // Created before the block, so that the refusal below concerns the message and not the
        // conversation.
        var conversation = await tom.Request(new CreateConversation(mimiUser.Id));
        var publicRoom = await tom.Request(new CreateChatRoom(ChatRoom.World.Name));
        var receivedTexts = new ConcurrentQueue<string>();
        mimi.Subscribe<MessageNotification>(notification => receivedTexts.Enqueue(notification.Message.Text));
        await mimi.Request(new OpenChat());
        var annaSignal = new TaskCompletionSource();
        // Anna also receives the second message, and SetResult would throw on that second call.
        anna.Subscribe<MessageNotification>(_ => annaSignal.TrySetResult());
        await anna.Request(new OpenChat());
        foreach (var listener in (Connection[])[mimi, anna]) await listener.Request(new JoinChatRoom(publicRoom.Id));
        await mimi.Request(new BlockPlayer(tomUser.Id, true));
        // The sender learns of the block in a private conversation. In the public room his message
        // is accepted, and only the blocker doesn't get it.
        await tom.AssertRefused(CloudError.Forbidden, new SendMessage(conversation.Id, "hey"));
        await tom.Request(new SendMessage(publicRoom.Id, "hey"));
        // Anna's copy shows that the message was delivered while the block was in force.
        // Unblocking earlier could let it through to Mimi.
        await Wait.For(annaSignal.Task);
        await mimi.Request(new BlockPlayer(tomUser.Id, false));
        await tom.Request(new SendMessage(publicRoom.Id, "miau"));
        // The second message marks the end: once it is here, the queue shows whether the first one
        // slipped through before it.
        await Wait.Until(() => !receivedTexts.IsEmpty);
        Assert.Equal(["miau"], receivedTexts);
    }

    [Fact]
    public async Task Blocking_a_player_withdraws_the_friend_request()
    {
        await using var server = await TestServer.Start();
        var (mimi, _) = await server.Enter();
        var (tom, tomUser) = await server.Enter();
        await mimi.Request(new AskFriendship(tomUser.Id));
        await mimi.Request(new BlockPlayer(tomUser.Id, true));
        Assert.Empty(await tom.Request(new ListFriendRequests(0, 9)));
        // Nobody can bother a player with the same request again and again by blocking the player in between.
        bool isSent = await mimi.Request(new AskFriendship(tomUser.Id));
        Assert.False(isSent);
        Assert.Empty(await tom.Request(new ListFriendRequests(0, 9)));
        // Blocking has left a declined request behind, which refuses new ones for a while. An
        // update time of 0 makes it decades old, so asking works again.
        await server.Sql<int>(
            $"update record set updated = 0 where class = '{DeclinedFriendRequest.Class}' returning 1");
        isSent = await mimi.Request(new AskFriendship(tomUser.Id));
        Assert.True(isSent);
        await mimi.Request(new BlockPlayer(tomUser.Id, true));
        isSent = await mimi.Request(new AskFriendship(tomUser.Id));
        Assert.False(isSent);
    }

    [Fact]
    public async Task Block_list_refuses_entries_beyond_its_limit()
    {
        await using var server = await TestServer.Start();
        var (mimi, mimiUser) = await server.Enter();
        // With these 999 rows, tom is entry 1,000 and still fits, while kim would be entry 1,001.
        await server.InsertRow(Enumerable.Range(1, 999)
            .Select(i => (Block.Class, mimiUser.Id, (object)new { other = "cat" + i }, (string?)null)));
        await mimi.Request(new BlockPlayer("tom", true));
        var exception = await Assert.ThrowsAsync<CloudException>(() => mimi.Request(new BlockPlayer("kim", true)));
        Assert.Equal(CloudError.TooLarge, exception.Code);
    }

    [Fact]
    public async Task Friend_requests_list_active_players_before_strangers()
    {
        await using var server = await TestServer.Start();
        var (mimi, mimiUser) = await server.Enter();
        string activePlayerId = "";
        for (int i = 0; i < 5; i++)
        {
            var (other, user) = await server.Enter();
            await other.Request(new AskFriendship(mimiUser.Id));
            // Overwritten in each round, so the player who asked last remains.
            activePlayerId = user.Id;
        }
        // The seat is all that sets this player apart from the other four.
        await server.InsertSeat("garden", activePlayerId);
        // A page of one entry shows just who comes first.
        Assert.Equal(activePlayerId, (await mimi.Request(new ListFriendRequests(0, 1))).Single().From.Id);

        // Accounts that only send requests don't displace the request of an active player.
        var crowd = Enumerable.Range(1, 1000).Select(static i => $"crowd{i}").ToArray();
        await server.InsertRow(crowd.Select(static id =>
            (PlayerProfile.Class, id, (object)new { nickname = id, shortId = id }, (string?)id)));
        // Written directly, these requests skip whatever AskFriendship does to make room. The real
        // requests that follow trigger it.
        await server.InsertRow(crowd.Select(id =>
            (StoredFriendRequest.Class, mimiUser.Id, (object)new { other = id }, (string?)$"{mimiUser.Id}:{id}")));
        for (int i = 0; i < 10; i++)
        {
            var (stranger, _) = await server.Enter();
            await stranger.Request(new AskFriendship(mimiUser.Id));
        }
        Assert.Equal(activePlayerId, (await mimi.Request(new ListFriendRequests(0, 1))).Single().From.Id);
        int[] requests = await server.Sql<int>("select count(*) from record where class = '_FriendRequest'");
        // There were 5 + 1000 + 10 = 1015 requests. At most 1010 may be left, so older ones must
        // have been dropped, but not the active player's.
        Assert.InRange(requests.Single(), 1000, 1010);
    }

    [Fact]
    public async Task Friend_requests_list_acquaintances_first_and_work_again_a_week_after_a_refusal()
    {
        // The clock keeps running and can also be moved forward, which the refusal below needs.
        var clock = new Clock(runs: true);
        await using var server = await TestServer.Start(clock);
        var (mimi, mimiUser) = await server.Enter();
        var (stranger, strangerUser) = await server.Enter();
        var (teamMate, _) = await server.Enter();
        var (opponent, opponentUser) = await server.Enter();
        var (friendOfFriend, friendOfFriendUser) = await server.Enter();
        // The team mate links the two: friendOfFriend is no friend of Mimi, but shares one with
        // her.
        await teamMate.Befriend(mimi);
        await friendOfFriend.Befriend(teamMate);
        // Outcomes of the same match for both players make them former opponents.
        foreach (string player in (string[])[mimiUser.Id, opponentUser.Id])
            await server.InsertRow(MatchOutcome.Class, player, new { Coin = 1 }, StoredSeat.GetRowId("match", player));
        bool isSent;
        foreach (var connection in (Connection[])[stranger, opponent, friendOfFriend])
        {
            isSent = await connection.Request(new AskFriendship(mimiUser.Id));
            Assert.True(isSent);
        }
        var requests = await mimi.Request(new ListFriendRequests(0, 9));
        // The requests were sent by the stranger, the opponent and the friend of a friend, in this
        // order. The expected list is neither that order nor its reverse, so sorting by time alone
        // can't pass.
        Assert.Equal([opponentUser.Id, friendOfFriendUser.Id, strangerUser.Id],
            requests.Select(static request => request.From.Id));

        // The third entry is the stranger's request, as the order above has just shown.
        await mimi.Request(new AnswerFriendRequest(requests[2].Id, FriendAnswer.Decline));
        isSent = await stranger.Request(new AskFriendship(mimiUser.Id));
        Assert.False(isSent);
        // Eight days are safely past the week for which a refusal holds.
        clock.ElapsedTime += TimeSpan.FromDays(8);
        isSent = await stranger.Request(new AskFriendship(mimiUser.Id));
        Assert.True(isSent);
    }

    /// <summary>
    /// The first request ends in one of two ways: Mimi declines it, or Tom withdraws it by blocking
    /// her. Asking again must have the same effect in both cases.
    /// </summary>
    [Theory]
    [InlineData(false), InlineData(true)]
    public async Task Repeated_friend_request_sends_no_notification_but_can_be_accepted(bool isWithdrawn)
    {
        await using var server = await TestServer.Start();
        var (mimi, mimiUser) = await server.Enter();
        var (tom, tomUser) = await server.Enter();
        int notificationCount = 0;
        mimi.Subscribe<FriendNotification>(notice => notificationCount += notice.Event == FriendEvent.RequestReceived
            ? 1 : 0);
        await tom.Request(new AskFriendship(mimiUser.Id));
        if (isWithdrawn)
        {
            // The block removes Tom's own request, and lifting it lets him ask again.
            foreach (bool isBlocked in (bool[])[true, false])
                await tom.Request(new BlockPlayer(mimiUser.Id, isBlocked));
            // A withdrawn request is not shown as declined. It only appears there once Tom has
            // repeated it.
            Assert.Empty(await mimi.Request(new ListDeclinedRequests(0, 9)));
        }
        else
        {
            string id = FriendRequest.GetId(mimiUser.Id, tomUser.Id);
            await mimi.Request(new AnswerFriendRequest(id, FriendAnswer.Decline));
        }
        await tom.Request(new AskFriendship(mimiUser.Id));
        // The repeated request goes to the declined ones, where Mimi can still find and accept it
        // without being disturbed.
        Assert.Empty(await mimi.Request(new ListFriendRequests(0, 9)));
        var request = Assert.Single(await mimi.Request(new ListDeclinedRequests(0, 9)));
        bool isAccepted = await mimi.Request(new AnswerFriendRequest(request.Id, FriendAnswer.Accept));
        Assert.True(isAccepted);
        Assert.Equal(tomUser.Id, Assert.Single(await mimi.Request(new ListFriends(0, 9))).User.Id);
        Assert.Empty(await mimi.Request(new ListDeclinedRequests(0, 9)));
        await Wait.Until(() => notificationCount > 0);                 // notifications may arrive after later responses
        Assert.Equal(1, notificationCount);
    }

    [Fact]
    public async Task Answered_friend_request_updates_the_players_other_device()
    {
        await using var server = await TestServer.Start();
        await using var computer = server.Connect();
        await using var phone = server.Connect();
        using var key = DeviceKey.Create();
        // Both devices use the same key and so the same account. The computer has to create it
        // before the phone can sign in.
        var mimiUser = await computer.SignIn(key, isNew: true);
        await phone.SignIn(key);
        var receivedEvents = new ConcurrentQueue<(FriendEvent, string)>();
        phone.Subscribe<FriendNotification>(notice => receivedEvents.Enqueue((notice.Event, notice.Friend.User.Id)));
        (FriendAnswer?, FriendEvent)[] answers =
        [
            (FriendAnswer.Accept, FriendEvent.Added), (FriendAnswer.Decline, FriendEvent.FriendshipEnded),
            (null, FriendEvent.FriendshipEnded)
        ];
        foreach (var (answer, lastEvent) in answers)
        {
            var (tom, tomUser) = await server.Enter();
            await tom.Request(new AskFriendship(mimiUser.Id));
            if (answer is { } friendAnswer)
                await computer.Request(new AnswerFriendRequest(FriendRequest.GetId(mimiUser.Id, tomUser.Id),
                    friendAnswer));
            else await computer.Request(new BlockPlayer(tomUser.Id, true));
            // Two events are due per round, the request itself and its outcome. The text shows
            // what had arrived if the wait fails.
            await Wait.Until(() => receivedEvents.Count == 2, () => string.Join(' ', receivedEvents));
            Assert.Equal([(FriendEvent.RequestReceived, tomUser.Id), (lastEvent, tomUser.Id)], receivedEvents);
            // The queue serves all rounds, so leftovers would spoil the count of the next one.
            receivedEvents.Clear();
        }
    }
}
