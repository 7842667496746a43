using Dapper;

namespace Velmora.Server;

/// <summary>The leaderboard: players by the score from their matches.</summary>
sealed class Leaderboard(Database database)
{
    const int Most = ListLeaderboard.MaxEntries;

    public void RegisterHandlers(RequestDispatcher dispatcher)
    {
        dispatcher.Handle<ListLeaderboard, RankingRow[]>((_, read) =>
        {
            int skip = Math.Max(read.Skip, 0);
            return Rows("true", new { skip, limit = Math.Clamp(read.Limit, 0, Most) }, skip);
        });
        dispatcher.Handle<ListGroupLeaderboard, RankingRow[]>((_, read) =>
        {
            var values = new DynamicParameters(new { skip = 0, limit = Most });
            string players = SqlQuery.AddInClause(values, "player", read.Players.Take(Most));
            return Rows($"class = '{PlayerProfile.Class}' and id in {players}", values);
        });
        dispatcher.Handle<FindOnLeaderboard, RankingRow[]>(async (_, read) =>
        {
            int above = await database.Read(c => c.ExecuteScalarAsync<int>($"""
                select count(*) from record r join record me on me.class = '{PlayerProfile.Class}' and me.id = @Player
                where r.score is not null and r.score >= me.score and (r.score > me.score or r.id < me.id)
                """, read));
            return await Rows($"class = '{PlayerProfile.Class}' and id = @Player",
                new { read.Player, skip = 0, limit = 1 }, above);
        });
    }

    Task<RankingRow[]> Rows(string condition, object values, int first = 0) => database.Read(async connection =>
    {
        var rows = await connection.QueryAsync<StoredRow>($"""
            {StoredRow.SelectWhere} score is not null and {condition} order by score desc, id limit @limit offset @skip
            """, values);
        return rows.Select((stored, i) =>
        {
            var player = stored.As<PlayerProfile>();
            return new RankingRow(first + i, Accounts.ToUser(stored), player.score ?? 0,
                new() { ["win"] = player.win ?? 0, ["fail"] = player.fail ?? 0 });
        }).ToArray();
    });
}
