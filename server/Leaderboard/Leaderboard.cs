/*
 * Answers three requests for players ranked by score: a page of the list, a group, and a single
 * player. Each handler supplies an SQL condition and its parameters, and ReadRows runs the query
 * and numbers the rows from a zero-based first rank. Equal scores are ordered by id, both there
 * and in the rank count, so the two agree.
 */
using Dapper;

namespace Velmora.Server;

/// <summary>The leaderboard: players by the score from their matches.</summary>
sealed class Leaderboard(Database database)
{
    /// <summary>
    /// Maximum entries to skip, because the database would sort all players. Clients only show the first page.
    /// </summary>
    const int MaxSkipped = 1000;

    const int MaxEntries = ListLeaderboard.MaxEntries;

    public void RegisterHandlers(RequestDispatcher dispatcher)
    {
        dispatcher.Handle<ListLeaderboard, RankingRow[]>((_, request) =>
        {
            int skip = Math.Max(request.Skip, 0);
            // A skip of 1000 still returns rows, but 1001 makes the limit 0 and the result empty.
            int limit = skip > MaxSkipped ? 0 : Math.Clamp(request.Limit, 0, MaxEntries);
            return ReadRows("true", new { skip, limit }, skip);
        });
        dispatcher.Handle<ListGroupLeaderboard, RankingRow[]>((_, request) =>
        {
            var values = new DynamicParameters(new { skip = 0, limit = MaxEntries });
            string players = SqlQuery.AddInClause(values, "player", request.Players.Take(MaxEntries));
            // Without a first rank, the ranks start at 0 within the group.
            return ReadRows($"class = '{PlayerProfile.Class}' and id in {players}", values);
        });
        dispatcher.Handle<FindOnLeaderboard, RankingRow[]>(async (_, request) =>
        {
            // Clients don't show ranks beyond the list, so nobody needs the exact ones.
            int rank = await database.Read(c => c.ExecuteScalarAsync<int>($"""
                select count(*) from (
                    select id, score from record where score is not null
                    order by score desc, id limit {MaxEntries}) best
                join record me on me.class = '{PlayerProfile.Class}' and me.id = @Player
                where best.score > me.score or best.score = me.score and best.id < me.id
                """, request));
            // Two better players give rank 2, and everybody below the list gets its length as
            // rank. Without a score the result is empty.
            return await ReadRows($"class = '{PlayerProfile.Class}' and id = @Player",
                new { request.Player, skip = 0, limit = 1 }, rank);
        });
    }

    /// <summary>
    /// The condition becomes SQL text, so request data belongs in the values, which must also
    /// contain skip and limit.
    /// </summary>
    Task<RankingRow[]> ReadRows(string condition, object values, int firstRank = 0) => database.Read(async connection =>
    {
        var rows = await connection.QueryAsync<StoredRow>($"""
            {StoredRow.SelectWhere} score is not null and {condition} order by score desc, id limit @limit offset @skip
            """, values);
        return rows.Select((stored, i) =>
        {
            var player = stored.As<PlayerProfile>();
            return new RankingRow(firstRank + i, Accounts.ToUser(stored), player.score ?? 0,
                new() { ["win"] = player.win ?? 0, ["fail"] = player.fail ?? 0 });
        }).ToArray();
    });
}
