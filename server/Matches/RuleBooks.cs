using System.Collections.Concurrent;

namespace Velmora.Server;

/// <summary>What matches are played by: all game data that counts there, and the program that goes with them. The id is their fingerprint.</summary>
sealed record RuleBook(string program, Dictionary<string, string> pack) : IRow { public static string Class => "_Rules"; }

/// <summary>
/// The rules by which matches have begun, by their fingerprints. An update may change any hero: what is played at that moment is
/// judged by the old ones. Only of another program nobody knows how it would have played.
/// </summary>
/// <param name="program">the fingerprint of this one</param>
sealed class RuleBooks(RowStore store, Lazy<Task<Sim.Content>> content, string program)
{
    readonly ConcurrentDictionary<string, Lazy<Sim.Content>> former = [];

    /// <summary>A match begins by the rules of now.</summary>
    public async Task Keep(Work work)
    {
        var own = await content.Value;
        if (!await RowStore.Has<RuleBook>(work, own.Fingerprint))
            await store.Add(work, "", new RuleBook(program, own.Pack()), own.Fingerprint);
    }

    /// <summary>A match that has begun elsewhere, or before an update, is to go on here.</summary>
    /// <returns>whether it can</returns>
    public async Task<bool> Find(Work work, string rules)
    {
        if (former.ContainsKey(rules)) return true;
        if (await RowStore.Find<RuleBook>(work, rules) is not { } row) return false;
        var book = row.Read<RuleBook>();
        if (book.program != program) return false;
        former[rules] = new(() => Sim.Content.Load(book.pack));
        return true;
    }

    /// <summary>Only for threads that may wait.</summary>
    /// <exception cref="InvalidDataException">It has begun with another program.</exception>
    public Sim.Content Of(string rules) =>
        content.Value.Result is var own && own.Fingerprint == rules
            ? own : former.GetValueOrDefault(rules)?.Value ?? throw new InvalidDataException("it has begun with other rules");
}
