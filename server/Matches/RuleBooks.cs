using System.Collections.Concurrent;

namespace Velmora.Server;

/// <summary>
/// The rules by which matches have begun, by their fingerprints. An update may change any hero: what is played at that moment is
/// judged by the old ones. Only of another program nobody knows how it would have played.
/// </summary>
sealed class RuleBooks(RowStore store, Lazy<Task<Sim.Content>> content)
{
    const string Class = "_Rules";

    sealed class Book : IRow
    {
        public static string Class => RuleBooks.Class;
        public string program = "";
        public Dictionary<string, string> pack = [];
    }

    readonly ConcurrentDictionary<string, Lazy<Sim.Content>> former = [];

    /// <summary>A match begins by the rules of now.</summary>
    public async Task Keep(Work work)
    {
        var own = await content.Value;
        if (await work.First<int>("select count(*) from record where class = @Class and id = @id", new { Class, id = own.Fingerprint }) == 0)
            await store.Insert(work, Class, own.Fingerprint, "",
                new Fields { [nameof(Book.program)] = Sim.Content.Program, [nameof(Book.pack)] = own.Pack() }, isOnly: false);
    }

    /// <summary>A match that has begun elsewhere, or before an update, is to go on here.</summary>
    /// <returns>whether it can</returns>
    public async Task<bool> Find(Work work, string rules)
    {
        if (former.ContainsKey(rules)) return true;
        if (await work.First<Stored>($"{Stored.Where} class = @Class and id = @rules", new { Class, rules }) is not { } row) return false;
        var book = row.As<Book>();
        if (book.program != Sim.Content.Program) return false;
        former[rules] = new(() => Sim.Content.Load(book.pack));
        return true;
    }

    /// <summary>Only for threads that may wait.</summary>
    /// <exception cref="InvalidDataException">It has begun with another program.</exception>
    public Sim.Content Of(string rules) =>
        content.Value.Result is var own && own.Fingerprint == rules
            ? own : former.GetValueOrDefault(rules)?.Value ?? throw new InvalidDataException("it has begun with other rules");
}
