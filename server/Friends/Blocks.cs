using System.Collections.Concurrent;
using Dapper;

namespace Velmora.Server;

/// <summary>He doesn't want to hear from him, nor be found by him.</summary>
sealed record Block(string other) : ILink { public static string Class => "_Block"; }

/// <summary>Somebody doesn't want to hear another any more, or does again: news for every machine on which he may be.</summary>
sealed record Blocking(string Who, string Other, bool IsBlocked);

/// <summary>Who wants nothing to do with whom. Whatever brings players together asks here first.</summary>
sealed class Blocks
{
    const int Most = 10_000;

    readonly Database database;

    /// <summary>Whom those have blocked whose rooms others have entered lately. It is asked for after it stands here: so no news comes between.</summary>
    readonly ConcurrentDictionary<string, Lazy<Task<HashSet<string>>>> known = [];

    public Blocks(Database database, News news)
    {
        this.database = database;
        news.Hear<Blocking>(now => known.TryRemove(now.Who, out _));
        news.Missed += known.Clear;
    }

    /// <returns>those of the others who have blocked him</returns>
    public async Task<HashSet<string>> Against(string who, params IEnumerable<string> others)
    {
        var values = new DynamicParameters();
        string these = Query.List(values, "link", others.Select(other => Friendships.Id(other, who)));
        return [.. await database.Read(c => c.QueryAsync<string>($"select owner from record where class = '{Block.Class}' and id in {these}", values))];
    }

    /// <summary>The same of one who is asked about again and again: for each who comes into his room.</summary>
    public async Task<bool> HasBlocked(string who, string other)
    {
        if (!known.TryGetValue(who, out var all))
        {
            if (known.Count >= Most) known.Clear();
            all = known.GetOrAdd(who, new Lazy<Task<HashSet<string>>>(() => By(who)));
        }
        try { return (await all.Value).Contains(other); }
        catch (Exception)
        {
            known.TryRemove(new(who, all));
            throw;
        }
    }

    /// <returns>whom he has blocked</returns>
    public async Task<HashSet<string>> By(string who) => [.. await database.Read(
        c => c.QueryAsync<string>($"select data->>'{nameof(Block.other)}' from record where class = '{Block.Class}' and owner = @who", new { who }))];
}
