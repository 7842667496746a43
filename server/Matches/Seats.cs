namespace Velmora.Server;

/// <summary>
/// Who had a seat in which match. The server has seen it itself and remembers it for a while after the match: only they judge
/// each other and write down how it ended.
/// </summary>
static class Seats
{
    public const string Class = "_Seat";

    const string Left = "left";

    /// <summary>A match's record is made while its players take their seats.</summary>
    const long Beginning = 120_000;

    public static Task Take(Work work, Records records, string match, string player) =>
        records.Insert(work, Class, match + ":" + player, player, new Fields { ["match"] = match }, isOnly: false);

    /// <returns>null: he hasn't sat there yet</returns>
    public static async Task<bool?> HasLeft(Work work, string match, string player) =>
        await work.First<Stored>("select id, owner, created, updated, data from record where class = '_Seat' and id = @id", new { id = match + ":" + player }) is { } row ? row.Fields.ContainsKey(Left) : null;

    /// <summary>He stands up from wherever he sits.</summary>
    /// <returns>the matches</returns>
    public static async Task<string[]> Leave(Work work, Records records, string player)
    {
        var rows = await work.All<Stored>("select id, owner, created, updated, data from record where class = '_Seat' and owner = @player and data->>'left' is null", new { player });
        foreach (var row in rows) await records.Replace(work, Class, row, new(row.Fields) { [Left] = CloudJson.Write(true) });
        return [.. rows.Select(row => row.Id[..row.Id.IndexOf(':')])];
    }

    /// <summary>The match that a player entered last, and everybody who was in it.</summary>
    public static async Task<(string? Match, string[] Players)> Newest(Work work, string player)
    {
        string? match = await work.First<string>("select data->>'match' from record where class = '_Seat' and owner = @player order by created desc, id desc limit 1", new { player });
        return (match, match == null ? [] : await work.All<string>("select owner from record where class = '_Seat' and id > @from and id < @to", new { from = match + ":", to = match + ";" }));
    }

    /// <summary>Whether a player was in the match of this record: its maker, or somebody who sat there with him.</summary>
    public static async Task<bool> Had(Work work, string player, string record) => await work.First<int>("""
        select count(*) from record info where info.class = 'CompetitionInfoForm' and info.id = @record and (info.owner = @player or exists (
            select 1 from record maker join record mate on mate.class = '_Seat' and mate.id = (maker.data->>'match') || ':' || @player
            where maker.class = '_Seat' and maker.owner = info.owner and maker.created between info.created - @Beginning and info.created + @Beginning))
        """, new { player, record, Beginning }) > 0;
}
