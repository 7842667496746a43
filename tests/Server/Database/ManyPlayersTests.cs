/*
 * Fills a database with up to a million rows and checks that requests and cleanup don't read them
 * all. The SQLite tests give each statement a budget of steps, so that a scan fails the request.
 * The last test measures time against a deliberate scan instead, and so also works on PostgreSQL.
 * Rows come from one recursive SQL statement per class, in which IDs, owners and data are SQL
 * expressions over the row number n, and they must be in place before a request is judged.
 */
using System.Data.Common;
using System.Diagnostics;
using Dapper;
using Velmora.Tools;

namespace Velmora.Server.Tests;

/// <summary>Requests stay fast, however many players there are.</summary>
public sealed class ManyPlayersTests
{
    /// <summary>
    /// Serves both as the default number of rows per class and as the step limit, so a statement
    /// that visits a row of each player runs over the limit.
    /// </summary>
    const int Players = 100_000;

    /// <summary>
    /// SQLite aborts statements that take more steps, and the request fails. Reading all players takes several times as
    /// many. All kinds of requests are sent, so this finds statements that nobody has thought of.
    /// </summary>
    [SqliteFact]
    public async Task No_request_reads_all_players()
    {
        await using var server = await TestServer.Start(rateLimitFactor: 1000, maxStepsPerStatement: Players);
        // This second connection to the same data has no step limit, because the bulk inserts
        // below take far more steps than a request may.
        await using var database = Server.Database.Create(server.Database);
        var (mimi, _) = await server.Enter();
        await mimi.Request(new LoadPlayer());
        await InsertPlayers(database);
        string[] classes = ["_Settled", "_Seat", "_Session", "_Conversation", "_Message", "_GiftUse", "_FriendRequest"];
        // All these classes reuse the IDs player1 to player100000 and get empty data. With the
        // three classes from InsertPlayers, the table grows by 1,000,000 rows.
        foreach (string name in classes) await InsertRows(database, name, "'{}'");
        // Has to follow InsertPlayers, because both tables are filled from the _User rows and
        // would stay nearly empty otherwise.
        await database.RunTransaction(static transaction => transaction.Execute("""
            insert into presence select id, 'elsewhere', 1, 0, '{}' from record where class = '_User';
            insert into room select id, 0, '{"StateNumber":1}' from record where class = '_User'
            """));
        var requests = new Mutations(seed: 1);
        var players = await Task.WhenAll(Enumerable.Range(0, 3).Select(_ => server.Enter()));
        foreach (var (player, _) in players) await player.Request(new LoadPlayer());
        await Task.WhenAll(players.Select(player => requests.SendRequests(player.Connection, countPerKind: 3)));
        // Failed requests are collected rather than thrown, so an aborted statement only shows up
        // here.
        Assert.Empty(requests.Errors);
        // The limit works.
        await server.InsertRow(GiftCode.Class, "", new GiftCode([], null, Players), "player7");
        // Hands all 100,000 uses to the one gift code. The rows came with an empty slot, so each
        // takes its ID as slot, as InsertRows does for rows whose ID and owner differ.
        await server.Sql<int>("update record set owner = 'player7', slot = id where class = '_GiftUse' returning 1");
        // Without this check, the test would also pass if the step limit had no effect.
        await Assert.ThrowsAsync<CloudException>(() => mimi.Request(new RedeemGiftCode("player7")));
    }

    [SqliteFact]
    public async Task Cleanup_only_reads_old_rows()
    {
        // Number of rows per class and also the step limit for cleanup: reading one class
        // completely is already too much.
        const int Rows = 20_000;
        await using var server = await TestServer.Start();
        await using var database = Server.Database.Create(server.Database);
        foreach (string name in RowPolicy.ExpiringClasses.Append(StoredConversation.Class).Append(RunningMatch.Class))
            await InsertRows(database, name, "'{}'", Rows);
        var clock = TimeProvider.System;
        long now = clock.GetUtcNow().ToUnixTimeMilliseconds();
        // InsertRows sets the update time to n, which is 1 to 20,000 milliseconds after 1970. With
        // the current time instead, no row is old, and cleanup has no reason to touch any.
        await database.RunTransaction(transaction =>
            transaction.Execute("update record set updated = @now", new { now }));
        // Only cleanup gets the limited database. The inserts and the update above touch all rows
        // and would be aborted.
        await using var limitedDatabase = Server.Database.Create(server.Database, maxStepsPerStatement: Rows);
        var store = new RowStore(limitedDatabase, new(clock), clock);
        // There is nothing to assert: the test fails when an aborted statement makes this call
        // throw.
        await new DatabaseCleanup(limitedDatabase, store, new(limitedDatabase, clock), clock).Clean();
    }

    /// <summary>Such a player has hundreds of friends, who have hundreds of friends, too.</summary>
    [SqliteFact]
    public async Task Friend_requests_of_a_popular_player_are_sent_and_listed_in_few_steps()
    {
        const int Friends = 300;
        await using var server = await TestServer.Start(maxStepsPerStatement: Players);
        await using var database = Server.Database.Create(server.Database);
        var (mimi, mimiUser) = await server.Enter();
        var (tom, tomUser) = await server.Enter();
        await InsertRows(database, PlayerProfile.Class, """'{"nickname":"cat","shortId":"' || n || '"}'""");
        // Both get player1 to player300 as friends, so Tom's request comes from somebody with 300
        // common friends.
        foreach (string user in (string[])[mimiUser.Id, tomUser.Id])
            await InsertRelations(Friendship.Class, Friends, $"'{user}'", "'player' || n");
        // The integer division gives each block of 300 numbers one owner: n = 650 makes player650
        // a friend of player2. The parentheses matter, because || binds more tightly than / in
        // SQLite.
        await InsertRelations(Friendship.Class, Friends * Friends, $"'player' || (n / {Friends})", "'player' || n");
        // The senders are player1001 to player2000, none of whom is among Mimi's own friends.
        await InsertRelations(StoredFriendRequest.Class, 1000, $"'{mimiUser.Id}'", "'player' || (n + 1000)");
        await tom.Request(new AskFriendship(mimiUser.Id));
        Assert.Equal(100, (await mimi.Request(new ListFriendRequests(0, 100))).Length);
        // The last page: it skips 200 of the 300 friends and must still be full.
        Assert.Equal(100, (await mimi.Request(new ListFriends(Friends - 100, 100))).Length);

        // The ID joins owner and other player, as in player2:player650. Both arguments are SQL
        // expressions, so a fixed ID needs its own single quotes.
        Task<int> InsertRelations(string kind, int count, string owner, string other) =>
            InsertRows(database, kind, $$"""'{"other":"' || {{other}} || '"}'""", count, $"{owner} || ':' || {other}",
                owner);
    }

    [Fact]
    public async Task Queries_stay_fast_with_a_hundred_thousand_players()
    {
        await using var server = await TestServer.Start(rateLimitFactor: 1000);
        await using var database = Server.Database.Create(server.Database);
        var (mimi, _) = await server.Enter();
        await mimi.Request(new LoadPlayer());
        await InsertPlayers(database);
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
        // Stored nicknames are in lower case, such as cat77, so this also covers a search that
        // differs in case.
        await MeasureRequest(new FindPlayers(Name: "CAT77"));
        await MeasureRequest(new ListTopRanks(100));
        await MeasureRequest(new GetPlayersRows(PlayerRank.Class, friends[..GetPlayersRows.MaxPlayers]));
        await MeasureRequest(new ListMatches(playerId));
        await MeasureRequest(new CountMatches(playerId));
        await MeasureRequest(new ListFriends(0, 100));
        await MeasureRequest(new OpenChat());
        // Slow requests are collected first, so that one run names all of them.
        Assert.True(slowRequests.Count == 0, string.Join('\n', slowRequests));

        // On any machine, a request that scans all players takes more than half as long as reading them all. The
        // fastest of many attempts counts, because other programs are running, too.
        async Task MeasureRequest<T>(IRequest<T> measuredRequest)
        {
            var fastestRequest = TimeSpan.MaxValue;
            var fastestScan = TimeSpan.MaxValue;
            // Stops at the first success. If the fastest scan took 40 ms, a request of 25 ms leads
            // to another attempt, and one of 18 ms ends the loop. The maximum start values let the
            // first attempt run.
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

        // The cast and the leading wildcard force the database to look into the data of each row.
        // No row contains the text, so the count is 0 and only the time matters.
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

    /// <summary>
    /// Player 77 gets the nickname cat77, the short ID 77, the score 77, level 27 and 2 stars. The
    /// three classes share the player's ID. Parentheses around the remainders keep || from being
    /// applied first in SQLite.
    /// </summary>
    static async Task InsertPlayers(Database database)
    {
        await InsertRows(database, "_User", """
            '{"nickname":"cat' || n || '","shortId":"' || n || '","username":"","isAnonymous":true,"score":' || n || '}'
            """);
        await InsertRows(database, "QualifyingForm", """'{"level":' || (n % 50) || ',"stars":' || (n % 5) || '}'""");
        await InsertRows(database, "CompetitionRecordForm", """'{"userId":"player' || n || '"}'""");
    }

    /// <param name="id">SQL for the ID of the row with the number n.</param>
    /// <param name="owner">SQL for the owner of the row with the number n.</param>
    static Task<int> InsertRows(Database database, string kind, string fields, int count = Players,
        string id = "'player' || n", string owner = "'player' || n") =>
        database.RunTransaction(transaction => transaction.Execute($"""
        with recursive crowd(n) as (select 1 union all select n + 1 from crowd where n < {count})
        insert into record (class, id, owner, slot, revision, created, updated, data)
        select '{kind}', {id}, {owner}, {(id == owner ? "''" : id)}, 1, n, n, {transaction.Json($"({fields})")}
        from crowd
        """));
}
