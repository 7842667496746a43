using System.Text.Json;
using System.Text.Json.Nodes;

namespace Velmora.Server;

/// <summary>
/// Fetches the daily tasks from the address that the edition names. However slowly they come, the last ones hold until then, so no
/// day is without.
/// </summary>
sealed class TaskSource(Database database, StartRows rows, string address, TimeProvider clock, ILogger log)
{
    static readonly TimeSpan pause = TimeSpan.FromMinutes(1);
    static readonly HttpClient http = new() { Timeout = TimeSpan.FromMinutes(10) };

    public Task Run(CancellationToken end) =>
        address == "" ? Task.CompletedTask : Chore.Run(() => Fetch(end), pause, $"The page with the day's tasks, {address},", clock, log, end);

    async Task Fetch(CancellationToken end)
    {
        var tasks = JsonNode.Parse(await http.GetStringAsync(address, end)) as JsonObject;
        if (tasks?["challenges"]?.Deserialize<DailyChallenge[]>(CloudJson.Options) is not { Length: > 0 }) throw new JsonException("there are no tasks in it");
        await database.Change(async work =>
        {
            await rows.Write(work, TaskCatalogue.Class, "tasks", tasks, follows: true);
            return true;
        });
    }
}
