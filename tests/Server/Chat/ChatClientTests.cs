namespace Velmora.Server.Tests.Chat;

public sealed class ChatClientTests
{
    /// <summary>It was taken down while his line was away.</summary>
    [Fact]
    public async Task A_room_that_is_closed_to_him_costs_him_no_line_of_the_others()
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
        var (garden, talk) = (await chat.MakeRoom(ChatRoom.World.Name), await chat.MakeConversation(him.Id));
        await chat.Send(talk, "are you there?");

        await server.Stop();
        await server.Sql<int>("delete from record where class = '_Conversation' and id = @Id returning 1", garden);
        const string next = "update record set revision = revision + 1 where class = '_Conversation' and id = @Id returning revision - 1";
        long number = (await server.Sql<long>(next, talk)).Single();
        await server.Grant(TalkLine.Class, talk.Id, new { from = him.Id, text = "miau" }, $"{talk.Id}-{number:x16}");
        await server.Restart();
        Assert.Equal("miau", await Wait.For(heard.Task));
    }

    /// <summary>Any number of made-up players may have written to him while he was away. His game asks for one talk after the other.</summary>
    [Fact]
    public async Task Whatever_strangers_have_written_a_friends_line_comes_first()
    {
        const int Strangers = 300;
        await using var server = await TestServer.Start();
        var ((mimi, her), (tom, _)) = (await server.Enter(), await server.Enter());
        await tom.Ask(new AskFriendship(her.Id));
        await mimi.Ask(new AnswerFriendRequest((await mimi.Ask(new ListFriendRequests(0, 1))).Single().Id, FriendAnswer.Accept));
        var talk = (await tom.Ask(new WriteTo(her.Id, IsRoom: false, "miau"))).Conversation;
        var (mate, _) = await server.Enter();
        var answered = (await mate.Ask(new WriteTo(her.Id, IsRoom: false, "that was a good match"))).Conversation;
        await mimi.Ask(new SendMessage(answered.Id, "it was"));
        await server.Sql<int>("update record set updated = 0 where class = '_Member' returning 1");                 // long ago
        await server.Grant(Enumerable.Range(0, Strangers).SelectMany(i => new (string, string, object, string?)[]
        {
            (Talk.Class, $"crowd{i}&{her.Id}", new { name = "", isTransient = false }, $"talk{i}"),
            (TalkMember.Class, her.Id, new { conversation = $"talk{i}", name = "", read = 0 }, $"talk{i}:{her.Id}")
        }));
        var told = await mimi.Ask(new OpenChat());
        Assert.Equal([new(talk, 1, 0), new(answered, 2, 0)], told[..2]);
        Assert.InRange(told.Length, 2, Strangers / 10);
    }

    /// <summary>It comes from many addresses, and each says no more than one may.</summary>
    [Fact]
    public async Task A_crowd_that_fills_the_garden_with_words_keeps_nobody_from_saying_one()
    {
        const int Houses = 4, OfHouse = 4;
        await using var server = await TestServer.Start(new Clock());
        var (mimi, _) = await server.Enter();
        var garden = await mimi.Ask(new MakeRoom(ChatRoom.World.Name));
        int said = 0;
        await Task.WhenAll(Enumerable.Range(0, Houses * OfHouse).Select(async i =>
        {
            await using var one = new Connection(server.Address) { Patience = Wait.Patience, From = new([10, 1, 1, (byte)(i % Houses)]) };
            await one.SignIn(DeviceKey.Make(), isNew: true);
            try
            {
                for (; ; Interlocked.Increment(ref said)) await one.Ask(new SendMessage(garden.Id, "buy"));
            }
            catch (CloudException) { }
        }));
        Assert.InRange(said, Limits.Spoken.AtOnce, Limits.Spoken.AtOnce + Houses * OfHouse * Limits.SpokenByOne.AtOnce);
        await mimi.Ask(new SendMessage(garden.Id, "miau"));
    }

    /// <summary>He may be in the middle of a match.</summary>
    [Fact]
    public async Task However_much_strangers_write_somebody_hears_little_of_it_and_all_of_a_friend()
    {
        int most = Limits.HeardOfStrangers.AtOnce;
        await using var server = await TestServer.Start(new Clock());
        var ((mimi, her), (tom, his), (stranger, _)) = (await server.Enter(), await server.Enter(), await server.Enter());
        await tom.Ask(new AskFriendship(her.Id));
        await mimi.Ask(new AnswerFriendRequest((await mimi.Ask(new ListFriendRequests(0, 1))).Single().Id, FriendAnswer.Accept));
        var heard = new System.Collections.Concurrent.ConcurrentQueue<string>();
        mimi.Hear<MessageNotice>(notice => heard.Enqueue(notice.Message.From));
        await mimi.Ask(new OpenChat());
        for (int i = 0; i < 2 * most; i++) await stranger.Ask(new WriteTo(her.Id, IsRoom: false, "miau"));
        for (int i = 0; i < 2 * most; i++) await tom.Ask(new WriteTo(her.Id, IsRoom: false, "miau"));
        await Wait.Until(() => heard.Count(from => from == his.Id) >= 2 * most && heard.Count >= 3 * most);
        Assert.Equal(3 * most, heard.Count);
    }

    [Fact]
    public async Task A_talk_keeps_its_lines_until_nobody_has_gone_on_for_a_year()
    {
        await using var server = await TestServer.Start();
        await using var database = Server.Database.At(server.Database);
        var ((mimi, _), (tom, his)) = (await server.Enter(), await server.Enter());
        var talk = (await mimi.Ask(new WriteTo(his.Id, IsRoom: false, "miau"))).Conversation;
        await mimi.Ask(new WriteTo(ChatRoom.World.Name, IsRoom: true, "hello"));
        await server.Sql<int>("update record set revision = 100 where class = '_Conversation' returning 1");
        Assert.Equal(100, (await tom.Ask(new WriteTo(talk.Name.Split('&')[0], IsRoom: false, "miau?"))).Number);
        await tom.Ask(new WriteTo(ChatRoom.World.Name, IsRoom: true, "hello, too"));
        foreach (var (days, gone) in ((int, int)[])[(364, 0), (366, 1)])
        {
            Assert.Equal(["hello", "hello, too", "miau", "miau?"], await Lines());
            Assert.Equal(gone, await database.Change(work => Conversations.Clean(work, DateTimeOffset.UtcNow.AddDays(days).ToUnixTimeMilliseconds())));
        }
        Assert.Equal(["hello", "hello, too"], await Lines());
        Assert.Equal(1, (await mimi.Ask(new WriteTo(his.Id, IsRoom: false, "miau!"))).Number);

        async Task<string[]> Lines() =>
            [.. (await server.Sql<string>("select data->>'text' from record where class = '_Message'")).Order(StringComparer.Ordinal)];
    }

    [Fact]
    public async Task Who_signs_out_on_one_device_still_hears_on_the_other()
    {
        await using var server = await TestServer.Start();
        var ((mimi, _), (phone, desk)) = (await server.Enter(), (server.Connect(), server.Connect()));
        using var key = DeviceKey.Make();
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
        await talk.Send(await talk.MakeConversation(tom.Id), "miau");
        Assert.Equal("miau", await Wait.For(heard.Task));
    }
}
