using System.Collections.Concurrent;

namespace Velmora.Server;

/// <summary>A player's attempt to redeem a code of the outside service.</summary>
/// <param name="number">The number of the player's request.</param>
/// <param name="prizes">Null as long as the outcome is unknown.</param>
sealed record OutsideCode(Guid number, Prize[]? prizes = null) : IRow { public static string Class => "_Exchanged"; }

/// <summary>
/// The service that redeems codes of the store platform. A request there uses up the code, and may take long. A player who repeats the request
/// meanwhile, or hasn't received the response, gets the same response, and the reward once.
/// </summary>
sealed class OutsideCodes(Database database, RowStore store, CodeService service, Func<Work, string, Prize[], Task> give, ILogger log)
{
    const int Glances = 5;

    static readonly TimeSpan second = TimeSpan.FromSeconds(1);

    readonly ConcurrentDictionary<string, Lazy<Task<CodeAnswer>>> asked = [];

    /// <summary>
    /// Completes when all current requests have been settled. The service names a code's reward only once, and later calls the code used.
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
        var (row, isNew) = await database.Change(work => Note(work, who, number, use));
        if (!isNew && row.Read<OutsideCode>().number == number && Told(row) is { } told) return told;
        bool wasOpen = !isNew && Told(row) == null;
        var (answer, isFirst) = await service.Ask(code, who);
        if (answer.Error == 0)
            await database.Insist(async work =>
            {
                await give(work, who, answer.Prizes);
                return await store.Replace(work, row, new OutsideCode(number, answer.Prizes));
            });
        else if (answer.Error == CodeService.Used && (wasOpen || !isFirst)) return await Elsewhere(use, who, wasOpen ? Glances : 0);
        else if (isNew) await database.Change(work => RowStore.Remove<OutsideCode>(work, use));
        return answer;
    }

    /// <summary>
    /// Records the attempt before the service gets the request, because the server may be killed before it has stored the response.
    /// </summary>
    async Task<(Stored Row, bool IsNew)> Note(Work work, string who, Guid number, string use)
    {
        // Don't use up a code while the account or the whole database isn't available.
        if (await store.Lock<Account>(work, of: who) == null) throw new CloudException(Refused.NotFound, "this player hasn't entered the game yet");
        if (await store.Lock<OutsideCode>(work, use) is { } row) return (row, false);
        return ((await store.Add(work, who, new OutsideCode(number), use))!, true);
    }

    /// <summary>Returns null as long as the outcome is unknown.</summary>
    static CodeAnswer? Told(Stored row) => row.Read<OutsideCode>().prizes is { } prizes ? new(0, prizes) : null;

    /// <summary>Handles a used code without a reward: another server may be about to give it, or the response was lost.</summary>
    async Task<CodeAnswer> Elsewhere(string use, string who, int glances)
    {
        for (; glances > 0; glances--)
        {
            if (await database.Change(work => store.Lock<OutsideCode>(work, use)) is { } row && Told(row) is { } told) return told;
            await Task.Delay(second);
        }
        log.LogWarning("Player {Player} has used the gift code \"{Code}\", but the response was lost. Give them the reward", who, use[..^(who.Length + 1)]);
        throw new CloudException(Refused.NotAvailable, "the reward of this code is unknown");
    }
}
