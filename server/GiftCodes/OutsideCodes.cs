using System.Collections.Concurrent;
using System.Data.Common;
using System.Text.Json;

namespace Velmora.Server;

/// <summary>
/// Exchanges codes that the store platform's service knows. Asking there uses a code up, and may take long. Whoever asks again meanwhile, or
/// hasn't heard the answer, hears the same one, and its coins come once.
/// </summary>
sealed class OutsideCodes(Database database, Records records, CodeService service, Func<Work, string, Prize[], Task> give)
{
    const string Exchanged = "_Exchanged";
    const int Attempts = 300;

    readonly ConcurrentDictionary<string, Lazy<Task<CodeAnswer>>> asked = [];

    /// <summary>
    /// What was asked there is booked: the service tells once what a code gives, and who asks it again hears only that it has been used.
    /// </summary>
    public Task Booked() => Task.WhenAll(asked.Values.Select(static answer => answer.Value));

    public void Open(Desk desk) => desk.Answers<ExchangeCode, CodeAnswer>(async (who, number, exchange) =>
    {
        string use = $"{exchange.Code}:{who}";
        var answer = asked.GetOrAdd(use, _ => new(() => Exchange(who, number, exchange.Code, use)));
        try { return await answer.Value; }
        finally { asked.TryRemove(new(use, answer)); }
    });

    async Task<CodeAnswer> Exchange(string who, Guid number, string code, string use)
    {
        // Not while his account, or the whole database, is away.
        var last = await database.Change(async work => await records.Lock(work, Account.Class, null, who) != null
            ? await records.Lock(work, Exchanged, use, who) : throw new CloudException(Refused.NotFound, "this player hasn't come in yet"));
        if (last?.Fields is { } told && told["number"].GetGuid() == number) return new(0, told["prizes"].Deserialize<Prize[]>(CloudJson.Options)!);
        var answer = await service.Ask(code, who);
        if (answer.Error == 0) await Retry.Run(() => database.Change(Give), Attempts, mayPass: static fault => fault is DbException);
        return answer;

        async Task<Stored?> Give(Work work)
        {
            await give(work, who, answer.Prizes);
            var fields = new Fields { ["number"] = number, ["prizes"] = answer.Prizes };
            return last != null ? await records.Replace(work, Exchanged, last, fields) : await records.Insert(work, Exchanged, use, who, fields, isOnly: false);
        }
    }
}
