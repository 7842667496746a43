using System.Diagnostics;
using Dapper;

namespace Velmora.Server.Tests;

/// <summary>Requests stay fast, however many players there are.</summary>
public sealed class ManyPlayersTests
{
    const int Players = 100_000;

    [Fact]
    public async Task Queries_stay_fast_with_a_hundred_thousand_players()
    {
        await using var server = await TestServer.Start(limitSpeed: 1000);
        await using var database = Server.Database.Create(server.Database);
        var (mimi, _) = await server.Enter();
        await mimi.Request(new LoadPlayer());
        await InsertRows("_User", """'{"nickname":"cat' || n || '","shortId":"' || n || '","username":"","isAnonymous":true,"score":' || n || '}'""");
        await InsertRows("QualifyingForm", """'{"level":' || (n % 50) || ',"stars":' || (n % 5) || '}'""");
        await InsertRows("CompetitionRecordForm", """'{"userId":"player' || n || '"}'""");
        // PostgreSQL does so by itself after a minute
        if (database.IsShared) await database.Read(static c => c.ExecuteAsync("analyze record"));

        var slow = new List<string>();
        string someone = $"player{Players / 2}";
        string[] friends = [.. Enumerable.Range(1, 200).Select(static i => $"player{i * 100}")];
        await MeasureRequest(new ListLeaderboard(0, 200));
        await MeasureRequest(new FindOnLeaderboard(someone));
        await MeasureRequest(new ListGroupLeaderboard(friends));
        await MeasureRequest(new FindPlayers(Id: someone));
        await MeasureRequest(new FindPlayers(ShortId: "77"));
        await MeasureRequest(new FindPlayers(Name: "CAT77"));
        await MeasureRequest(new FindRows(new RowQuery(PlayerRank.Class) { Limit = 100 }.OrderBy("level",
            descending: true)
            .OrderBy("stars", descending: true)));
        await MeasureRequest(new FindRows(new RowQuery(MatchHistoryEntry.Class) { Limit = 100 }.Where("userId",
            someone)));
        await MeasureRequest(new ListFriends(0, 100));
        await MeasureRequest(new OpenChat());
        Assert.True(slow.Count == 0, string.Join('\n', slow));

        Task<int> InsertRows(string kind, string fields) => database.RunTransaction(work => work.Execute($"""
            with recursive crowd(n) as (select 1 union all select n + 1 from crowd where n < {Players})
            insert into record (class, id, owner, slot, revision, created, updated, data)
            select '{kind}', 'player' || n, 'player' || n, '', 1, n, n, {work.Json($"({fields})")} from crowd
            """));

        // On any machine, a query that scans all players takes more than half the time of reading them all. The best of
        // many attempts counts, because other programs are running, too.
        async Task MeasureRequest<T>(IRequest<T> question)
        {
            var (best, all) = (TimeSpan.MaxValue, TimeSpan.Zero);
            for (int i = 0; i < 100 && best > all / 2; i++)
            {
                var reading = await Time(() => database.Read(static c =>
                    c.ExecuteScalarAsync<long>("select count(*) from record where class = 'CompetitionRecordForm' and cast(data as text) like '%nobody%'")));
                all = i == 0 || reading < all ? reading : all;
                if (await Time(() => mimi.Request(question)) is var took && took < best) best = took;
            }
            if (best > all / 2) slow.Add($"{question} takes {best.TotalMilliseconds:0.0} ms, and reading all players {all.TotalMilliseconds:0.0}");
        }

        static async Task<TimeSpan> Time(Func<Task> work)
        {
            long start = Stopwatch.GetTimestamp();
            await work();
            return Stopwatch.GetElapsedTime(start);                 // clock: see above
        }
    }
}
