using System.Collections.Concurrent;

namespace Velmora.Server;

/// <summary>A player wants what a code of the outside service gives.</summary>
/// <param name="number">of his call</param>
/// <param name="prizes">null: nobody knows yet what came of it</param>
sealed record OutsideCode(Guid number, Prize[]? prizes = null) : IRow { public static string Class => "_Exchanged"; }

/// <summary>
/// Exchanges codes that the store platform's service knows. Asking there uses a code up, and may take long. Whoever asks again meanwhile, or
/// hasn't heard the answer, hears the same one, and its coins come once.
/// </summary>
sealed class OutsideCodes(Database database, RowStore store, CodeService service, Func<Work, string, Prize[], Task> give, ILogger log)
{
    const int Glances = 5;

    static readonly TimeSpan second = TimeSpan.FromSeconds(1);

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

    /// <summary>That he wants it is written down before the service hears of it: a server may be killed with the answer in its hands.</summary>
    async Task<(Stored Row, bool IsNew)> Note(Work work, string who, Guid number, string use)
    {
        // Not while his account, or the whole database, is away.
        if (await store.Lock<Account>(work, of: who) == null) throw new CloudException(Refused.NotFound, "this player hasn't come in yet");
        if (await store.Lock<OutsideCode>(work, use) is { } row) return (row, false);
        return ((await store.Add(work, who, new OutsideCode(number), use))!, true);
    }

    /// <summary>Null: nobody knows yet what came of it.</summary>
    static CodeAnswer? Told(Stored row) => row.Read<OutsideCode>().prizes is { } prizes ? new(0, prizes) : null;

    /// <summary>He has used it, and hasn't got anything yet: another server may just be giving it to him, or its answer was lost.</summary>
    async Task<CodeAnswer> Elsewhere(string use, string who, int glances)
    {
        for (; glances > 0; glances--)
        {
            if (await database.Change(work => store.Lock<OutsideCode>(work, use)) is { } row && Told(row) is { } told) return told;
            await Task.Delay(second);
        }
        log.LogWarning("Player {Player} has used the gift code \"{Code}\", and its answer was lost: give him what it is worth", who, use[..^(who.Length + 1)]);
        throw new CloudException(Refused.NotAvailable, "nobody knows what this code gives");
    }
}
