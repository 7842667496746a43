/*
 * Checks which daily tasks the server keeps in its task catalogue. One test seeds the rows with
 * and without a shop and looks at the task that pays vouchers. The other plays the web service
 * that the server loads tasks from, and decides itself when the answer comes.
 */
using System.Net;
using System.Text;

namespace Velmora.Server.Tests.Rows;

public sealed class DailyTaskTests
{
    [Theory]
    [InlineData(false, "no_card")]
    [InlineData(true, "monthly_card")]
    public async Task Task_for_vouchers_needs_the_monthly_card_only_where_it_is_sold(bool hasShop, string task)
    {
        await using var server = await TestServer.Start();
        await using var database = Database.Create(server.Database);
        string data = Sim.DataFolder.Find();
        var store = new RowStore(database, new(TimeProvider.System), TimeProvider.System);
        await database.RunTransaction(new SeedRows(store, data, Edition.Read(data), hasShop).Write);
        var tasks = (await server.GetRows<TaskCatalogue>()).Single().challenges;
        // Single also fails if two tasks pay vouchers, so exactly one has to be there in either
        // case.
        Assert.Equal(task, Assert.Single(tasks, static task => task.rewardId == "voucher").challengeId);
    }

    [Fact]
    public async Task Daily_tasks_stay_the_same_until_new_ones_have_been_loaded()
    {
        await using var server = await TestServer.Start();
        using var web = new HttpListener();
        string address = $"http://127.0.0.1:{TestServer.FreePort()}/";
        web.Prefixes.Add(address);
        web.Start();
        await server.Restart(Edition.Read(Sim.DataFolder.Find()) with { TaskAddress = address + "tasks" });
        // The request is held unanswered, so the next read surely sees the catalogue as it is
        // before loading ends.
        var taskRequest = await web.GetContextAsync();
        Assert.Equal("start_match", (await ReadTasks())[0].challengeId);

        taskRequest.Response.Close(Encoding.UTF8.GetBytes("""
            { "startDate": "0", "challenges": [
              { "challengeId": "sing", "name": "赢得2场对战", "actionId": "winMatch2", "maxProgress": "2",
                "rewardId": "coin", "rewardAmount": "70" } ] }
            """), willBlock: true);
        // The server takes in the answer at a moment the test can't see, so it reads again until
        // the one new task is there.
        List<DailyChallenge> tasks = [];
        await Wait.Until(async () =>
        {
            tasks = await ReadTasks();
            return tasks.Count == 1;
        });
        Assert.Equal(("sing", 2, 70), (tasks[0].challengeId, tasks[0].maxProgress, tasks[0].rewardAmount));
        // Nobody answers a request after this restart, so "sing" can only come from what was
        // stored before.
        await server.Restart(Edition.Read(Sim.DataFolder.Find()) with { TaskAddress = address + "tasks" });
        Assert.Equal("sing", (await ReadTasks())[0].challengeId);

        async Task<List<DailyChallenge>> ReadTasks() =>
            (await server.GetRows<TaskCatalogue>()).Single().challenges;
    }
}
