using System.Text.Json;
using System.Text.Json.Nodes;

namespace Velmora.Server;

/// <summary>
/// The daily tasks from the edition's web address. The last tasks stay valid until new ones arrive, so no day is
/// without tasks.
/// </summary>
sealed class DailyTaskSource(Database database, SeedRows rows, string address, TimeProvider clock, ILogger log)
{
    static readonly TimeSpan interval = TimeSpan.FromMinutes(1);
    static readonly HttpClient http = new() { Timeout = TimeSpan.FromMinutes(10) };

    public Task Run(CancellationToken shutdownToken) => address == ""
        ? Task.CompletedTask
        : PeriodicTask.Run(() => Fetch(shutdownToken), interval, $"Loading the daily tasks from {address}", clock,
            log, shutdownToken);

    async Task Fetch(CancellationToken shutdownToken)
    {
        var tasks = JsonNode.Parse(await http.GetStringAsync(address, shutdownToken)) as JsonObject;
        if (tasks?["challenges"]?.Deserialize<DailyChallenge[]>(CloudJson.Options) is not { Length: > 0 })
            throw new JsonException("the response contains no tasks");
        await database.RunTransaction(async transaction =>
        {
            await rows.Write(transaction, TaskCatalogue.Class, "tasks", tasks, updatesExisting: true);
            return true;
        });
    }
}
