namespace Velmora.Server.Tests.Chat;

public sealed class ChatClientTests
{
    /// <summary>The room was deleted while the player was offline.</summary>
    [Fact]
    public async Task Chat_client_receives_other_messages_when_one_room_was_closed()
    {
        await using var server = await TestServer.Start();
        var ((mimi, _), (_, him)) = (await server.Enter(), await server.Enter());
        var chat = new ChatClient(mimi);
        var heard = new TaskCompletionSource<string>();
        chat.OnMessage = message =>
        {
            heard.TrySetResult(message.Text);
            return Task.CompletedTask;
        };
        await chat.Open();
        var garden = await chat.GetOrCreateRoom(ChatRoom.World.Name);
        var talk = await chat.GetOrCreateConversation(him.Id);
        await chat.Send(talk, "are you there?");

        await server.Stop();
        await server.Sql<int>("delete from record where class = '_Conversation' and id = @Id returning 1", garden);
        const string next = "update record set revision = revision + 1 where class = '_Conversation' and id = @Id returning revision - 1";
        long number = (await server.Sql<long>(next, talk)).Single();
        await server.InsertRow(StoredMessage.Class, talk.Id, new { from = him.Id, text = "miau" },
            $"{talk.Id}-{number:x16}");
        await server.Restart();
        Assert.Equal("miau", await Wait.For(heard.Task));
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
        var ((mimi, her), (tom, _)) = (await server.Enter(), await server.Enter());
        await tom.Request(new AskFriendship(her.Id));
        await mimi.Request(new AnswerFriendRequest((await mimi.Request(new ListFriendRequests(0, 1))).Single().Id,
            FriendAnswer.Accept));
        var talk = (await tom.Request(new WriteTo(her.Id, IsRoom: false, "miau"))).Conversation;
        var (mate, _) = await server.Enter();
        var answered = (await mate.Request(new WriteTo(her.Id, IsRoom: false, "that was a good match"))).Conversation;
        await mimi.Request(new SendMessage(answered.Id, "it was"));
        await server.Sql<int>("update record set updated = 0 where class = '_Member' returning 1");          // long ago
        await server.InsertRow(Enumerable.Range(0, Strangers).SelectMany(i => new (string, string, object, string?)[]
        {
            (StoredConversation.Class, $"crowd{i}&{her.Id}", new { name = "", isTransient = false }, $"talk{i}"),
            (ConversationMember.Class, her.Id, new { conversation = $"talk{i}", name = "", read = 0 },
                $"talk{i}:{her.Id}")
        }));
        var told = await mimi.Request(new OpenChat());
        Assert.Equal([new(talk, 1, 0), new(answered, 2, 0)], told[..2]);
        Assert.InRange(told.Length, 2, Strangers / 10);
    }

    /// <summary>The crowd comes from many IP addresses, and nobody exceeds their own limit.</summary>
    [Fact]
    public async Task Public_room_accepts_a_players_message_while_a_crowd_floods_it()
    {
        const int AddressCount = 4, PlayersPerAddress = 4;
        await using var server = await TestServer.Start(new Clock());
        var (mimi, _) = await server.Enter();
        var garden = await mimi.Request(new CreateChatRoom(ChatRoom.World.Name));
        int said = 0;
        await Task.WhenAll(Enumerable.Range(0, AddressCount * PlayersPerAddress).Select(async i =>
        {
            await using var one = new Connection(server.Address)
            {
                Clock = FairClock.Read, RequestTimeout = Wait.Timeout,
                ForwardedFor = new([10, 1, 1, (byte)(i % AddressCount)])
            };
            await one.SignIn(DeviceKey.Create(), isNew: true);
            try
            {
                for (; ; Interlocked.Increment(ref said)) await one.Request(new SendMessage(garden.Id, "buy"));
            }
            catch (CloudException) { }
        }));
        Assert.InRange(said, Limits.MessagesPerRoom.Burst,
            Limits.MessagesPerRoom.Burst + AddressCount * PlayersPerAddress * Limits.GuaranteedMessages.Burst);
        await mimi.Request(new SendMessage(garden.Id, "miau"));
    }

    /// <summary>Notifications mustn't flood a player who is in a match.</summary>
    [Fact]
    public async Task Chat_limits_notifications_about_strangers_but_not_about_friends()
    {
        int max = Limits.StrangerNotifications.Burst;
        await using var server = await TestServer.Start(new Clock());
        var ((mimi, her), (tom, his), (stranger, _)) = (await server.Enter(), await server.Enter(),
            await server.Enter());
        await tom.Request(new AskFriendship(her.Id));
        await mimi.Request(new AnswerFriendRequest((await mimi.Request(new ListFriendRequests(0, 1))).Single().Id,
            FriendAnswer.Accept));
        var heard = new System.Collections.Concurrent.ConcurrentQueue<string>();
        mimi.Subscribe<MessageNotification>(notification => heard.Enqueue(notification.Message.From));
        await mimi.Request(new OpenChat());
        for (int i = 0; i < 2 * max; i++) await stranger.Request(new WriteTo(her.Id, IsRoom: false, "miau"));
        for (int i = 0; i < 2 * max; i++) await tom.Request(new WriteTo(her.Id, IsRoom: false, "miau"));
        await Wait.Until(() => heard.Count(from => from == his.Id) >= 2 * max && heard.Count >= 3 * max);
        Assert.Equal(3 * max, heard.Count);
    }

    [Fact]
    public async Task Conversation_is_deleted_a_year_after_its_last_message()
    {
        await using var server = await TestServer.Start();
        await using var database = Server.Database.Create(server.Database);
        var ((mimi, _), (tom, his)) = (await server.Enter(), await server.Enter());
        var talk = (await mimi.Request(new WriteTo(his.Id, IsRoom: false, "miau"))).Conversation;
        await mimi.Request(new WriteTo(ChatRoom.World.Name, IsRoom: true, "hello"));
        await server.Sql<int>("update record set revision = 100 where class = '_Conversation' returning 1");
        Assert.Equal(100, (await tom.Request(new WriteTo(talk.Name.Split('&')[0], IsRoom: false, "miau?"))).Number);
        await tom.Request(new WriteTo(ChatRoom.World.Name, IsRoom: true, "hello, too"));
        foreach (var (days, gone) in ((int, int)[])[(364, 0), (366, 1)])
        {
            Assert.Equal(["hello", "hello, too", "miau", "miau?"], await Lines());
            Assert.Equal(gone, await database.RunTransaction(work =>
                Conversations.Clean(work, DateTimeOffset.UtcNow.AddDays(days).ToUnixTimeMilliseconds())));
        }
        Assert.Equal(["hello", "hello, too"], await Lines());
        Assert.Equal(1, (await mimi.Request(new WriteTo(his.Id, IsRoom: false, "miau!"))).Number);

        async Task<string[]> Lines() =>
            [.. (await server.Sql<string>("select data->>'text' from record where class = '_Message'")).Order(StringComparer.Ordinal)];
    }

    [Fact]
    public async Task Chat_continues_on_one_device_after_sign_out_on_another()
    {
        await using var server = await TestServer.Start();
        var ((mimi, _), (phone, desk)) = (await server.Enter(), (server.Connect(), server.Connect()));
        using var key = DeviceKey.Create();
        var tom = await phone.SignIn(key, isNew: true);
        await desk.SignIn(key);
        ChatClient[] his = [new(phone), new(desk)];
        var heard = new TaskCompletionSource<string>();
        foreach (var chat in his)
        {
            chat.OnMessage = message =>
            {
                heard.TrySetResult(message.Text);
                return Task.CompletedTask;
            };
            await chat.Open();
        }
        his[0].Close();
        await phone.SignOut();
        var talk = new ChatClient(mimi);
        await talk.Send(await talk.GetOrCreateConversation(tom.Id), "miau");
        Assert.Equal("miau", await Wait.For(heard.Task));
    }
}
