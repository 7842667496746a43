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
        var (garden, talk) = (await chat.MakeRoom("garden"), await chat.MakeConversation(him.Id));
        await chat.Send(talk, "are you there?");

        await server.Stop();
        await server.Sql<int>("delete from record where class = '_Conversation' and id = @Id returning 1", garden);
        const string next = "update record set revision = revision + 1 where class = '_Conversation' and id = @Id returning revision - 1";
        long number = (await server.Sql<long>(next, talk)).Single();
        await server.Grant("_Message", talk.Id, new { from = him.Id, text = "miau" }, $"{talk.Id}-{number:x16}");
        await server.Restart();
        Assert.Equal("miau", await heard.Task.WaitAsync(TimeSpan.FromMinutes(1)));
    }
}
