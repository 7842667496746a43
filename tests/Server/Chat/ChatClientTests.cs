/*
 * Checks chat against a test server, partly through ChatClient and partly with plain requests.
 * Messages arrive at their own time, so callbacks collect them in a task source or a concurrent
 * queue, and the tests wait for these. States that are hard to reach by chatting are written into
 * the record table with SQL. There, the revision of a _Conversation row is the number its next
 * message will get, which InsertMessage and several tests depend on.
 */
namespace Velmora.Server.Tests.Chat;

public sealed class ChatClientTests
{
    /// <summary>The room was deleted while the player was offline.</summary>
    [Fact]
    public async Task Chat_receives_private_messages_after_a_public_room_was_deleted()
    {
        await using var server = await TestServer.Start();
        var (mimi, _) = await server.Enter();
        var (_, tomUser) = await server.Enter();
        var chat = new ChatClient(mimi);
        var receivedText = new TaskCompletionSource<string>();
        chat.OnMessage = message =>
        {
            receivedText.TrySetResult(message.Text);
            return Task.CompletedTask;
        };
        await chat.Open();
        var publicRoom = await chat.GetOrCreateRoom(ChatRoom.World.Name);
        var conversation = await chat.GetOrCreateConversation(tomUser.Id);
        await chat.Send(conversation, "are you there?");

        await server.Stop();
        await server.Sql<int>("delete from record where class = '_Conversation' and id = @Id returning 1", publicRoom);
        // No server is running to announce this message, so the chat can only get it by catching
        // up after it has reconnected, despite the room that is gone.
        await InsertMessage(server, conversation, tomUser.Id, "miau");
        await server.Restart();
        Assert.Equal("miau", await Wait.For(receivedText.Task));
    }

    /// <param name="newMessages">how many messages others write before the player is back</param>
    [Theory, InlineData(0), InlineData(2), InlineData(3)]
    public async Task Chat_receives_messages_after_the_operator_has_restored_a_backup(int newMessages)
    {
        await using var server = await TestServer.Start();
        var (mimi, mimiUser) = await server.Enter();
        var (tom, tomUser) = await server.Enter();
        var chat = new ChatClient(mimi);
        var texts = new System.Collections.Concurrent.ConcurrentQueue<string>();
        chat.OnMessage = message =>
        {
            texts.Enqueue(message.Text);
            return Task.CompletedTask;
        };
        await chat.Open();
        var room = await chat.GetOrCreateRoom(ChatRoom.World.Name);
        var conversation = (await tom.Request(new WriteTo(mimiUser.Id, IsRoom: false, "1"))).Conversation;
        foreach (string text in (string[])["2", "3"])
            foreach (string id in (string[])[conversation.Id, room.Id]) await tom.Request(new SendMessage(id, text));
        // "1" went only to the conversation, "2" and "3" went to both the conversation and the
        // room: 1 + 2 * 2 = 5.
        await Wait.Until(() => texts.Count == 5);
        await chat.MarkRead(conversation);

        await server.Stop();
        // Together with the next two statements, this takes the database back to the time after
        // the first message: message 1 is left, the next number is 2, and the player has read up
        // to 1. The client, however, has already seen number 3.
        await server.Sql<int>("update record set revision = 2 where class = '_Conversation' returning 1");
        await server.Sql<int>("delete from record where class = '_Message' and id not like '%0001' returning 1");
        await server.Change($"{conversation.Id}:{mimiUser.Id}",
            static (ConversationMember member) => member with { read = 1 });
        // The numbers start again at 2. Without new messages, "5" gets number 2, which the client
        // has already seen with another text. With two, they get 2 and 3, just as far as the
        // client had come. With three, they reach 4 and go past it.
        string[] newTexts = [.. Enumerable.Range(2, newMessages).Select(static number => $"new {number}")];
        foreach (string text in newTexts) await InsertMessage(server, conversation, tomUser.Id, text);
        var reconnected = new TaskCompletionSource();
        // Set before the restart, so that the reconnection can't be missed.
        chat.OnReconnected = reconnected.SetResult;
        await server.Restart();
        await Wait.For(reconnected.Task);
        await chat.Join(room);
        await tom.Request(new SendMessage(room.Id, "4"));
        await tom.Request(new SendMessage(conversation.Id, "5"));
        // The order doesn't matter, since the texts come from two conversations. None of them was
        // used before the restart, so finding them proves that they are new.
        await Wait.Until(() => newTexts.Concat(["4", "5"]).All(text => texts.Contains(text)));
    }

    /// <summary>Adds a message while the server is stopped.</summary>
    static async Task InsertMessage(TestServer server, Conversation conversation, string sender, string text)
    {
        // Returns the revision from before the update. With revision 2, the message gets number 2
        // and the revision becomes 3, so the server continues with 3 after its restart.
        const string nextNumberSql = """
            update record set revision = revision + 1 where class = '_Conversation' and id = @Id
            returning revision - 1
            """;
        long number = (await server.Sql<long>(nextNumberSql, conversation)).Single();
        // The number ends the ID as 16 hexadecimal digits, so that IDs sort like numbers.
        await server.InsertRow(StoredMessage.Class, conversation.Id, new { from = sender, text },
            $"{conversation.Id}-{number:x16}");
    }

    /// <summary>
    /// Any number of fake accounts may have written while the player was away, and the client reads one conversation
    /// after the other.
    /// </summary>
    [Fact]
    public async Task Chat_lists_friends_first_however_many_strangers_have_written()
    {
        const int Strangers = 300;
        await using var server = await TestServer.Start();
        var (mimi, mimiUser) = await server.Enter();
        var (tom, _) = await server.Enter();
        await tom.Befriend(mimi);
        var conversation = (await tom.Request(new WriteTo(mimiUser.Id, IsRoom: false, "miau"))).Conversation;
        var (teamMate, _) = await server.Enter();
        var repliedConversation =
            (await teamMate.Request(new WriteTo(mimiUser.Id, IsRoom: false, "good match"))).Conversation;
        await mimi.Request(new SendMessage(repliedConversation.Id, "it was"));
        // Only the memberships of the friend and the team mate exist yet. The strangers' rows
        // follow below and keep their newer time, so sorting by time alone would put the friend
        // last.
        await server.Sql<int>("update record set updated = 0 where class = '_Member' returning 1");          // long ago
        // Each stranger gets two rows, the conversation and the player's membership in it, linked
        // by the ID talk{i}. This is faster than signing in 300 accounts.
        await server.InsertRow(Enumerable.Range(0, Strangers).SelectMany(i => new (string, string, object, string?)[]
        {
            (StoredConversation.Class, $"crowd{i}&{mimiUser.Id}", new { name = "", isTransient = false }, $"talk{i}"),
            (ConversationMember.Class, mimiUser.Id, new { conversation = $"talk{i}", name = "", read = 0 },
                $"talk{i}:{mimiUser.Id}")
        }));
        var conversations = await mimi.Request(new OpenChat());
        // The friend comes first, then the conversation in which the player has replied. The 1 and
        // 2 are the numbers of their last messages.
        Assert.Equal([new(conversation, 1, 0), new(repliedConversation, 2, 0)], conversations[..2]);
        // With 300 strangers, at most 30 conversations may be listed, so the reply doesn't grow
        // with the crowd.
        Assert.InRange(conversations.Length, 2, Strangers / 10);
    }

    /// <summary>The crowd comes from many IP addresses, and nobody exceeds their own limit.</summary>
    [Fact]
    public async Task Public_room_accepts_a_players_message_while_a_crowd_floods_it()
    {
        const int AddressCount = 4, PlayersPerAddress = 4;
        // This clock stands still, so limits don't refill during the test and each sender has no
        // more than a burst to spend.
        await using var server = await TestServer.Start(new Clock());
        var (mimi, _) = await server.Enter();
        var publicRoom = await mimi.Request(new CreateChatRoom(ChatRoom.World.Name));
        int sentCount = 0;
        await Task.WhenAll(Enumerable.Range(0, AddressCount * PlayersPerAddress).Select(async i =>
        {
            await using var connection = new Connection(server.Address)
            {
                Clock = FairClock.Read, RequestTimeout = Wait.Timeout,
                ForwardedFor = new([10, 1, 1, (byte)(i % AddressCount)])
            };
            await connection.SignIn(DeviceKey.Create(), isNew: true);
            try
            {
                // The loop ends only when the server refuses a message with a CloudException. The
                // counter is raised after a request has succeeded, so it counts accepted messages
                // only.
                for (; ; Interlocked.Increment(ref sentCount))
                    await connection.Request(new SendMessage(publicRoom.Id, "buy"));
            }
            catch (CloudException) { }
        }));
        // The crowd can use up the burst of the room and, beyond that, at most the guaranteed
        // burst of each of its 16 players.
        Assert.InRange(sentCount, Limits.MessagesPerRoom.Burst,
            Limits.MessagesPerRoom.Burst + AddressCount * PlayersPerAddress * Limits.GuaranteedMessages.Burst);
        // The room's burst is spent by now, so this passes only thanks to the player's own
        // guaranteed messages. A refusal would throw and fail the test.
        await mimi.Request(new SendMessage(publicRoom.Id, "miau"));
    }

    /// <summary>Notifications mustn't flood a player who is in a match.</summary>
    [Fact]
    public async Task Chat_limits_notifications_about_strangers_but_not_about_friends()
    {
        int max = Limits.StrangerNotifications.Burst;
        await using var server = await TestServer.Start(new Clock());
        var (mimi, mimiUser) = await server.Enter();
        var (tom, tomUser) = await server.Enter();
        var (stranger, _) = await server.Enter();
        await tom.Befriend(mimi);
        var senders = new System.Collections.Concurrent.ConcurrentQueue<string>();
        mimi.Subscribe<MessageNotification>(notification => senders.Enqueue(notification.Message.From));
        await mimi.Request(new OpenChat());
        for (int i = 0; i < 2 * max; i++) await stranger.Request(new WriteTo(mimiUser.Id, IsRoom: false, "miau"));
        for (int i = 0; i < 2 * max; i++) await tom.Request(new WriteTo(mimiUser.Id, IsRoom: false, "miau"));
        // The stranger gets max notifications through and the friend all 2 * max, together 3 *
        // max. The comparison is >=, so that surplus notifications end the wait and fail the
        // assertion below.
        await Wait.Until(() => senders.Count(from => from == tomUser.Id) >= 2 * max && senders.Count >= 3 * max);
        Assert.Equal(3 * max, senders.Count);
    }

    [Fact]
    public async Task Conversation_is_deleted_a_year_after_its_last_message()
    {
        await using var server = await TestServer.Start();
        // A second way into the server's database, so that the test can run the cleanup itself
        // with a time of its choice.
        await using var database = Server.Database.Create(server.Database);
        var (mimi, _) = await server.Enter();
        var (tom, tomUser) = await server.Enter();
        var conversation = (await mimi.Request(new WriteTo(tomUser.Id, IsRoom: false, "miau"))).Conversation;
        await mimi.Request(new WriteTo(ChatRoom.World.Name, IsRoom: true, "hello"));
        // Makes 100 the next number, to tell a conversation that continues from one that starts
        // again at 1.
        await server.Sql<int>("update record set revision = 100 where class = '_Conversation' returning 1");
        // The name joins the IDs of both players with "&"; the test takes the first as that of
        // mimi.
        string mimiId = conversation.Name.Split('&')[0];
        var message = await tom.Request(new WriteTo(mimiId, IsRoom: false, "miau?"));
        Assert.Equal(100, message.Number);
        await tom.Request(new WriteTo(ChatRoom.World.Name, IsRoom: true, "hello, too"));
        // After 364 days nothing may go, after 366 days only the private conversation. The public
        // room stays although its messages are just as old. Each round reads the messages before
        // it deletes, so the second one also shows that the first left them alone.
        foreach (var (days, expectedCount) in ((int, int)[])[(364, 0), (366, 1)])
        {
            Assert.Equal(["hello", "hello, too", "miau", "miau?"], await ReadMessages());
            long now = DateTimeOffset.UtcNow.AddDays(days).ToUnixTimeMilliseconds();
            int deleted = await database.RunTransaction(transaction =>
                Conversations.DeleteOldConversations(transaction, now));
            Assert.Equal(expectedCount, deleted);
        }
        Assert.Equal(["hello", "hello, too"], await ReadMessages());
        // Number 1 instead of 101 shows that the conversation was created anew.
        message = await mimi.Request(new WriteTo(tomUser.Id, IsRoom: false, "miau!"));
        Assert.Equal(1, message.Number);

        async Task<string[]> ReadMessages()
        {
            string[] texts = await server.Sql<string>("select data->>'text' from record where class = '_Message'");
            // Sorted, because the query promises no order.
            return [.. texts.Order(StringComparer.Ordinal)];
        }
    }

    [Fact]
    public async Task Chat_continues_on_one_device_after_sign_out_on_another()
    {
        await using var server = await TestServer.Start();
        var (mimi, _) = await server.Enter();
        var phone = server.Connect();
        var computer = server.Connect();
        // Both devices sign in with the same key, so they share one account.
        using var key = DeviceKey.Create();
        var tom = await phone.SignIn(key, isNew: true);
        await computer.SignIn(key);
        ChatClient[] chats = [new(phone), new(computer)];
        var receivedText = new TaskCompletionSource<string>();
        foreach (var chat in chats)
        {
            chat.OnMessage = message =>
            {
                receivedText.TrySetResult(message.Text);
                return Task.CompletedTask;
            };
            await chat.Open();
        }
        // Both chats complete the same task source, but the phone is closed and signed out before
        // the message is sent, so the text must come from the computer.
        chats[0].Close();
        await phone.SignOut();
        var senderChat = new ChatClient(mimi);
        var conversation = await senderChat.GetOrCreateConversation(tom.Id);
        await senderChat.Send(conversation, "miau");
        Assert.Equal("miau", await Wait.For(receivedText.Task));
    }
}
