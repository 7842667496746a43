using System.Data.Common;
using Dapper;

namespace Velmora.Server;

/// <summary>
/// Who had a seat in which match. The server has seen it itself and remembers it for a while after the match: only they judge
/// each other.
/// </summary>
static class Seats
{
    public const string Class = "_Seat";

    const string Left = "left", Paid = "paid";

    public static Task Take(Work work, RowStore store, string match, string player) =>
        store.Insert(work, Class, match + ":" + player, player, new Fields { ["match"] = match }, isOnly: false);

    /// <returns>null: he hasn't sat there yet</returns>
    public static async Task<bool?> HasLeft(Work work, string match, string player) =>
        await work.First<Stored>($"{Stored.Where} class = '_Seat' and id = @id", new { id = match + ":" + player }) is { } row
            ? row.Fields.ContainsKey(Left) : null;

    /// <summary>He stands up from wherever he sits.</summary>
    /// <returns>the matches</returns>
    public static async Task<string[]> Leave(Work work, RowStore store, string player)
    {
        var rows = await work.All<Stored>($"{Stored.Where} class = '_Seat' and owner = @player and data->>'left' is null", new { player });
        foreach (var row in rows) await store.Replace(work, Class, row, new(row.Fields) { [Left] = CloudJson.Write(true) });
        return [.. rows.Select(row => row.Id[..row.Id.IndexOf(':')])];
    }

    /// <summary>He has paid into the pot.</summary>
    public static async Task Raise(Work work, RowStore store, string match, string player, int amount)
    {
        var row = await store.Lock(work, Class, match + ":" + player, player)
            ?? throw new CloudException(Refused.NotFound, "this player is in no such match");
        await store.Replace(work, Class, row, new(row.Fields) { [Paid] = CloudJson.Write(PaidIn(row) + amount) });
    }

    /// <summary>Matches that nobody will ever judge, and of which he doesn't know it yet or has still something in the pot.</summary>
    public static Task<string[]> Lost(Work work, string player) => work.All<string>($"""
        select seat.data->>'match' from record seat left join record match on match.class = '_Match' and match.id = seat.data->>'match'
        where seat.class = '_Seat' and seat.owner = @player
        and (match.id is null and seat.data->>'paid' is not null or cast(match.data->>'IsLost' as text) in ('1', 'true')
            and not exists (select 1 from record line where line.class = '{PlayedMatch.Class}' and line.id = seat.id))
        and not exists (select 1 from record result where result.class = '_Result' and result.id = seat.data->>'match')
        """, new { player });

    /// <summary>The pot is settled for him.</summary>
    /// <returns>what he had paid</returns>
    public static async Task<int> Unpay(Work work, RowStore store, string match, string player)
    {
        if (await store.Lock(work, Class, match + ":" + player, player) is not { } row || !row.Fields.ContainsKey(Paid)) return 0;
        var rest = new Fields(row.Fields);
        rest.Remove(Paid);
        await store.Replace(work, Class, row, rest);
        return PaidIn(row);
    }

    static int PaidIn(Stored seat) => seat.Fields.TryGetValue(Paid, out var paid) ? paid.GetInt32() : 0;

    /// <summary>What he has paid so far.</summary>
    public static async Task<int> PaidBy(DbConnection connection, string match, string player) =>
        await connection.ExecuteScalarAsync<int?>("select cast(data->>'paid' as integer) from record where class = '_Seat' and id = @id",
            new { id = match + ":" + player }) ?? 0;

    /// <summary>What each player has paid into the pot.</summary>
    public static async Task<Dictionary<string, int>> Raised(Work work, string match) =>
        (await work.All<Stored>($"{Stored.Where} class = '_Seat' and id > @from and id < @to", new { from = match + ":", to = match + ";" }))
        .ToDictionary(row => row.Owner, row => PaidIn(row));
}
