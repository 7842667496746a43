using System.Data.Common;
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
        await using var server = await TestServer.Start(rateLimitFactor: 1000);
        await using var database = Server.Database.Create(server.Database);
        var (mimi, _) = await server.Enter();
        await mimi.Request(new LoadPlayer());
        await InsertRows("_User", """
            '{"nickname":"cat' || n || '","shortId":"' || n || '","username":"","isAnonymous":true,"score":' || n || '}'
            """);
        await InsertRows("QualifyingForm", """'{"level":' || (n % 50) || ',"stars":' || (n % 5) || '}'""");
        await InsertRows("CompetitionRecordForm", """'{"userId":"player' || n || '"}'""");
        // PostgreSQL only analyzes the table by itself after a minute.
        if (database.IsShared) await database.Read(static c => c.ExecuteAsync("analyze record"));

        var slowRequests = new List<string>();
        string playerId = $"player{Players / 2}";
        string[] friends = [.. Enumerable.Range(1, 200).Select(static i => $"player{i * 100}")];
        await MeasureRequest(new ListLeaderboard(0, 200));
        await MeasureRequest(new FindOnLeaderboard(playerId));
        await MeasureRequest(new ListGroupLeaderboard(friends));
        await MeasureRequest(new FindPlayers(Id: playerId));
        await MeasureRequest(new FindPlayers(ShortId: "77"));
        await MeasureRequest(new FindPlayers(Name: "CAT77"));
        await MeasureRequest(new ListTopRanks(100));
        await MeasureRequest(new GetPlayersRows(PlayerRank.Class, friends[..GetPlayersRows.MaxPlayers]));
        await MeasureRequest(new ListMatches(playerId));
        await MeasureRequest(new CountMatches(playerId));
        await MeasureRequest(new ListFriends(0, 100));
        await MeasureRequest(new OpenChat());
        Assert.True(slowRequests.Count == 0, string.Join('\n', slowRequests));

        Task<int> InsertRows(string kind, string fields) =>
            database.RunTransaction(transaction => transaction.Execute($"""
            with recursive crowd(n) as (select 1 union all select n + 1 from crowd where n < {Players})
            insert into record (class, id, owner, slot, revision, created, updated, data)
            select '{kind}', 'player' || n, 'player' || n, '', 1, n, n, {transaction.Json($"({fields})")} from crowd
            """));

        // On any machine, a request that scans all players takes more than half as long as reading them all. The
        // fastest of many attempts counts, because other programs are running, too.
        async Task MeasureRequest<T>(IRequest<T> measuredRequest)
        {
            var fastestRequest = TimeSpan.MaxValue;
            var fastestScan = TimeSpan.MaxValue;
            for (int i = 0; i < 100 && fastestRequest > fastestScan / 2; i++)
            {
                var scanTime = await Time(() => database.Read(ScanPlayers));
                if (scanTime < fastestScan) fastestScan = scanTime;
                var requestTime = await Time(() => mimi.Request(measuredRequest));
                if (requestTime < fastestRequest) fastestRequest = requestTime;
            }
            if (fastestRequest > fastestScan / 2)
                slowRequests.Add($"{measuredRequest} takes {fastestRequest.TotalMilliseconds:0.0} ms, "
                    + $"and reading all players {fastestScan.TotalMilliseconds:0.0}");
        }

        static Task<long> ScanPlayers(DbConnection connection) => connection.ExecuteScalarAsync<long>("""
            select count(*) from record where class = 'CompetitionRecordForm' and cast(data as text) like '%nobody%'
            """);

        static async Task<TimeSpan> Time(Func<Task> action)
        {
            long start = Stopwatch.GetTimestamp();
            await action();
            return Stopwatch.GetElapsedTime(start);                 // real time: compared with other durations
        }
    }
}
