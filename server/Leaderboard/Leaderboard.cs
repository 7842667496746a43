using Dapper;

namespace Velmora.Server;

/// <summary>The leaderboard: players by the score from their matches.</summary>
sealed class Leaderboard(Database database)
{
    const int MaxEntries = ListLeaderboard.MaxEntries;

    public void RegisterHandlers(RequestDispatcher dispatcher)
    {
        dispatcher.Handle<ListLeaderboard, RankingRow[]>((_, request) =>
        {
            int skip = Math.Max(request.Skip, 0);
            return ReadRows("true", new { skip, limit = Math.Clamp(request.Limit, 0, MaxEntries) }, skip);
        });
        dispatcher.Handle<ListGroupLeaderboard, RankingRow[]>((_, request) =>
        {
            var values = new DynamicParameters(new { skip = 0, limit = MaxEntries });
            string players = SqlQuery.AddInClause(values, "player", request.Players.Take(MaxEntries));
            return ReadRows($"class = '{PlayerProfile.Class}' and id in {players}", values);
        });
        dispatcher.Handle<FindOnLeaderboard, RankingRow[]>(async (_, request) =>
        {
            int rank = await database.Read(c => c.ExecuteScalarAsync<int>($"""
                select count(*) from record r join record me on me.class = '{PlayerProfile.Class}' and me.id = @Player
                where r.score is not null and r.score >= me.score and (r.score > me.score or r.id < me.id)
                """, request));
            return await ReadRows($"class = '{PlayerProfile.Class}' and id = @Player",
                new { request.Player, skip = 0, limit = 1 }, rank);
        });
    }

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
