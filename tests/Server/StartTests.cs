/*
 * Starts servers on databases that are unreachable, shared, locked, damaged or copied, and checks
 * what they log, what they answer and whether they stop. Tests that must kill a server or read its
 * real output use ServerProcess, and the others run VelmoraServer or TestServer inside the test.
 * Several tests start a TestServer just to get a database and stop it before their own server uses
 * that database. Log entries arrive from other threads, so they are collected in concurrent queues
 * and awaited with Wait.Until.
 */
using System.Collections.Concurrent;
using System.Text.RegularExpressions;
using Dapper;
using Microsoft.Data.Sqlite;
using Npgsql;

namespace Velmora.Server.Tests;

/// <summary>Servers start and stop properly, whatever state their database is in.</summary>
public sealed class StartTests
{
    /// <summary>After a power cut the database may take longer to start than its servers.</summary>
    [PostgresFact]
    public async Task Server_waits_for_its_database_logs_that_once_and_can_be_stopped()
    {
        // This server only provides the database. After Stop, the storage object can still run SQL
        // on it.
        await using var storage = await TestServer.Start();
        await storage.Stop();
        const string SocketName = ".s.PGSQL.5432";
        string socketFolder = Directory.CreateTempSubdirectory("velmora").FullName;
        // The host in this connection string is the folder of PostgreSQL's socket. Pointing the
        // server to an empty folder makes the database unreachable for it alone, and a link to the
        // socket makes it reachable again.
        string postgresFolder = new NpgsqlConnectionStringBuilder(storage.Database).Host!;
        using var server = new ServerProcess(storage.Database.Replace(postgresFolder, socketFolder),
            TestServer.FreePort());
        // Not awaited, because Start completes only when the server listens, and that needs the
        // database.
        var start = server.Start();
        Assert.Contains("failed: it doesn't respond", await server.FirstError);
        await server.End();
        // The server ended without printing that it listens, so the assertion in Start fails.
        await Assert.ThrowsAnyAsync<Exception>(() => start);

        start = server.Start();
        // Start has replaced the source of FirstError, so this waits for the second process and
        // not for the line of the first. Only then may the database appear, or the server might
        // not log a failure at all.
        await server.FirstError;
        MakeDatabaseReachable();
        await start;

        await using var player = server.Connect();
        await player.SignIn(DeviceKey.Create(), isNew: true);
        // This removes the link and not PostgreSQL's socket. Open connections would survive that,
        // so the query below also ends them. The query itself runs through the original folder and
        // spares its own connection.
        File.Delete(Path.Combine(socketFolder, SocketName));
        await storage.Sql<bool>("""
            select pg_terminate_backend(pid) from pg_stat_activity
            where datname = current_database() and pid <> pg_backend_pid()
            """);
        // The requests start during the outage, and WhenAll below throws if one of them fails for
        // good.
        var requests = Enumerable.Range(0, 20).Select(number => player.Request(new SetAvatar($"{number}"))).ToArray();
        // The log already has three entries from the two starts, so the fourth is the failure of
        // this outage. Without this wait, the check for the last entry below could be met by the
        // old "works again".
        await Wait.Until(() => server.Log.Length > 3);
        await Task.Delay(3000);                             // real time: lets more requests fail temporarily
        MakeDatabaseReachable();
        await Wait.For(Task.WhenAll(requests));
        await Wait.Until(() => server.Log[^1].Contains("works again"));
        // The first "failed" is from the stopped process, the next two entries are from the second
        // start, and the last two are from the outage. An entry that matches neither text becomes
        // an empty string and fails the comparison, so additional log lines are noticed too.
        Assert.Equal(["failed", "failed", "works again", "failed", "works again"],
            server.Log.Select(static line => Regex.Match(line, "failed(?=: )|works again").Value));
        // The process must end before its socket folder goes. The second Dispose at the end of the
        // method finds no process and does nothing.
        server.Dispose();
        Directory.Delete(socketFolder, true);

        void MakeDatabaseReachable() => File.CreateSymbolicLink(Path.Combine(socketFolder, SocketName),
            Path.Combine(postgresFolder, SocketName));
    }

    [SqliteFact]
    public async Task Server_warns_if_another_one_uses_its_database()
    {
        await using var firstServer = await TestServer.Start();
        var log = new ConcurrentQueue<string>();
        // The log is shared by all rounds. The first two servers run beside firstServer and add
        // one warning each, the third runs alone and adds none, so the counts are 1, 2 and 2. Each
        // server is disposed at the end of its round, so that the next one can't mistake it for a
        // rival.
        for (int i = 0; i < 3; i++)
        {
            if (i == 2) await firstServer.Stop();
            await using var server = await VelmoraServer.Start(new()
            {
                Database = firstServer.Database, StartsRoomsOnDemand = true, Log = log.Enqueue
            });
            Assert.Equal(Math.Min(i + 1, 2), log.Count(static line => line.Contains("in use by another server")));
        }
    }

    /// <summary>The server stops while it is still preparing its rooms.</summary>
    [Fact]
    public async Task Server_that_stops_right_after_its_start_logs_no_errors()
    {
        var log = new ConcurrentQueue<string>();
        var folder = Directory.CreateTempSubdirectory("velmora");
        for (int i = 0; i < 3; i++)
        {
            // The content is loaded in a task of its own. The rounds share one file, so the first
            // begins without a database and the later ones find it there.
            var server = await VelmoraServer.Start(new()
            {
                Database = Path.Combine(folder.FullName, "test.db"),
                Content = static () => Task.Run(static () => Sim.Tests.GameContent.Content),
                Log = log.Enqueue
            });
            await server.DisposeAsync();
        }
        folder.Delete(true);
        // On failure the message shows the unexpected log lines.
        Assert.True(log.IsEmpty, string.Join("\n", log));
    }

    /// <summary>
    /// The player's own server runs inside the client, so players can't restart it. They free some space and try again.
    /// </summary>
    [Theory]
    [InlineData("saves", false)]                             // the database's folder can't be created
    [InlineData("saves/test.db", true)]                      // the database can't be opened
    public async Task Next_request_opens_the_database_if_that_has_failed_at_the_start(string obstacle, bool isFolder)
    {
        // The obstacle has the wrong kind: a file stands where the folder saves is needed, or a
        // folder where the file test.db is needed.
        var folder = Directory.CreateTempSubdirectory("velmora");
        string path = Path.Combine(folder.FullName, obstacle);
        if (isFolder) Directory.CreateDirectory(path);
        else File.WriteAllText(path, "");
        var options = new ServerOptions
        {
            Database = Path.Combine(folder.FullName, "saves/test.db"), Log = static _ => { }
        };
        // Start passes the error on to its caller, while StartListening below returns a server
        // that accepts connections even though its database can't be opened.
        await Assert.ThrowsAnyAsync<IOException>(() => VelmoraServer.Start(options));
        await using (var server = await VelmoraServer.StartListening(options))
        {
            await using var player = new Connection(server.Address)
            {
                Clock = FairClock.Read, RequestTimeout = Wait.Timeout
            };
            // The second refusal shows that a failed attempt to open the database doesn't stop the
            // server from answering.
            for (int i = 0; i < 2; i++)
                await player.AssertRefused(CloudError.InternalError, new GetChallenge());
            // In the folder case saves itself stays. In the file case nothing is left, and the
            // server has to create the folder.
            if (isFolder) Directory.Delete(path);
            else File.Delete(path);
            // The same connection and server go on, so the database must have been opened without
            // a restart. Ready must complete as well, despite the earlier failures.
            await player.SignIn(DeviceKey.Create(), isNew: true);
            await Wait.For(server.Ready);
        }
        folder.Delete(true);
    }

    /// <summary>The client asks the player to restart it if its own server reports this.</summary>
    [Fact]
    public async Task Server_notices_that_its_database_is_damaged_while_it_runs()
    {
        var folder = Directory.CreateTempSubdirectory("velmora");
        string file = Path.Combine(folder.FullName, "test.db");
        await using (var server = await VelmoraServer.Start(new() { Database = file, Log = static _ => { } }))
        {
            await using var player = new Connection(server.Address)
            {
                Clock = FairClock.Read, RequestTimeout = Wait.Timeout
            };
            await player.SignIn(DeviceKey.Create(), isNew: true);
            // Shows that the true result further down comes from the damage done in between.
            Assert.False(server.IsDatabaseDamaged());
            // Moves all changes from SQLite's log into the file. That fails while the server is using the database.
            await using (var connection = new SqliteConnection($"Data Source={file}"))
                await Wait.Until(async () =>
                    await connection.ExecuteScalarAsync<int>("pragma wal_checkpoint(truncate)") == 0);
            SqliteConnection.ClearAllPools();               // the server reads the file again
            const int PageSize = 4096;
            // The server still has the file open, so the file must be shared for reading and
            // writing.
            using (var stream = File.Open(file, FileMode.Open, FileAccess.Write, FileShare.ReadWrite))
            {
                // The first page holds SQLite's header and stays intact, so the file still looks
                // like a database. The rest becomes zeros: in a file of 10 pages, 36,864 bytes
                // from position 4096 on. Changes still in SQLite's log would hide the damage,
                // which is why they were moved into the file first.
                stream.Position = PageSize;
                stream.Write(new byte[stream.Length - PageSize]);
            }
            await player.AssertRefused(CloudError.InternalError, new LoadPlayer());
            Assert.True(server.IsDatabaseDamaged());
        }
        folder.Delete(true);
    }

    [PostgresFact]
    public async Task Server_stops_while_its_database_hangs()
    {
        await using var server = await TestServer.Start();
        await using var source = NpgsqlDataSource.Create(server.Database);
        await using var lockingConnection = await source.OpenConnectionAsync();
        await using var transaction = await lockingConnection.BeginTransactionAsync();
        // This mode conflicts with all other locks, even those of plain reads, so the server's
        // statements on the table wait. The lock lasts until the transaction is disposed at the
        // end of the method, after Stop had to succeed.
        await lockingConnection.ExecuteAsync("lock table record in access exclusive mode");
        await Wait.For(server.Stop());
    }

    /// <summary>The request waits for a lock, but the database responds to other requests.</summary>
    [PostgresFact]
    public async Task Request_that_times_out_in_the_database_is_logged()
    {
        await using var storage = await TestServer.Start();
        await storage.Stop();
        var log = new ConcurrentQueue<string>();
        // The timeout of one second applies to the server only. The locking connection below uses
        // the unchanged connection string.
        string connectionString = new NpgsqlConnectionStringBuilder(storage.Database) { CommandTimeout = 1 }.ToString();
        await using var server = await VelmoraServer.Start(new() { Database = connectionString, Log = log.Enqueue });
        await using var player = new Connection(server.Address)
        {
            Clock = FairClock.Read, RequestTimeout = Wait.Timeout
        };
        // Signing in comes before the lock, which would block it as well if it used the table.
        await player.SignIn(DeviceKey.Create(), isNew: true);
        await using var source = NpgsqlDataSource.Create(storage.Database);
        await using var lockingConnection = await source.OpenConnectionAsync();
        // The inner block releases the lock before the player and the server are disposed.
        await using (await lockingConnection.BeginTransactionAsync())
        {
            await lockingConnection.ExecuteAsync("lock table record in access exclusive mode");
            // The response doesn't matter here, only the log entry that names the request, so the
            // task is dropped.
            _ = player.Request(new ListFriends(0, 1));
            await Wait.Until(() => log.Any(static line => line.Contains("ListFriends from")));
        }
    }

    [PostgresFact]
    public async Task Server_logs_how_wrong_its_clock_is()
    {
        await using var storage = await TestServer.Start();
        await storage.Stop();
        var log = new ConcurrentQueue<string>();
        await using var server = await VelmoraServer.Start(new()
        {
            Database = storage.Database, Port = TestServer.FreePort(), AcceptsRemoteClients = true, Log = log.Enqueue,
            Clock = new Clock(runs: true) { Offset = TimeSpan.FromHours(1) }
        });
        // The offset of one hour is 3600 s. The measured difference may come out slightly smaller,
        // so 3599 counts too.
        await Wait.Until(() => log.Any(static line => line.Contains("clock is 3600 s ahead of the database's")
            || line.Contains("clock is 3599 s ahead")));
    }

    /// <summary>
    /// An operator tries out a backup. The copy lists servers that use the original, and a server with the copy must
    /// not join them.
    /// </summary>
    [PostgresFact]
    public async Task Copied_database_gets_a_cluster_of_its_own()
    {
        // The original keeps running to the end, so the rows copied from it describe a server that
        // is really there.
        await using var original = await TestServer.Start();
        await using var copy = await TestServer.Start();
        await copy.Stop();
        // The copy's own list has to go first, so that just the original's rows remain. Sql
        // expects result rows, hence "returning 1".
        await copy.Sql<int>("delete from record where class = '_Silos' returning 1");
        var rows = await original.Sql<(string, string, long, string)>(
            "select id, slot, revision, data from record where class = '_Silos'");
        // The revision is copied unchanged, as in a real backup. The data was read as text and
        // needs the cast back to jsonb.
        foreach (var (id, slot, revision, data) in rows)
            await copy.Sql<int>("""
                insert into record (class, id, owner, slot, revision, created, updated, data)
                values ('_Silos', @id, '', @slot, @revision, 0, 0, @data::jsonb) returning 1
                """, new { id, slot, revision, data });
        await Wait.For(copy.Restart());
        int[] memberCounts = await copy.Sql<int>("""
            select (select count(*) from jsonb_object_keys(data->'All')) from record where class = '_Silos'
            """);
        // One row with one member is the copy's server alone. If it had joined the copied list,
        // the original's entry would be counted with it.
        Assert.Equal([1], memberCounts);
    }

    /// <summary>Players on the internet connect through a proxy, which has the certificate.</summary>
    [Fact]
    public async Task Proxied_players_need_the_servers_host_name_and_are_limited_by_their_own_addresses()
    {
        await using var storage = await TestServer.Start();
        await storage.Stop();
        await using var server = await VelmoraServer.Start(new()
        {
            Database = storage.Database, Port = TestServer.FreePort(), Host = "cats.example", Clock = new Clock()
        });
        // The limit is read from the server's own rules, so the test still fits when that number
        // changes.
        int maxNewAccounts = Limits.NewAccounts.PerAddress!.Value.Burst;
        Assert.Equal(CloudError.WrongHostName, await SignIn("mice.example", from: 1));
        // Ten more attempts than the burst allows are enough to meet the limit, and SignIn stops
        // at the first refusal.
        Assert.Equal(CloudError.RateLimited, await SignIn("cats.example", from: 1, times: maxNewAccounts + 10));
        // The first address has used up its allowance by now. The second one still gets in, so the
        // players behind a proxy don't share one limit.
        Assert.Equal(0, await SignIn("cats.example", from: 2));

        // Returns the error code for the last of several new players.
        async Task<int> SignIn(string hostName, byte from, int times = 1)
        {
            int code = 0;
            // A code of 0 means success. The first other code ends the loop and is returned.
            for (; times > 0 && code == 0; times--)
            {
                // Each player has a new connection.
                using var connection =
                    await Tools.RawConnection.Open(server.Address, hostName, new([203, 0, 113, from]));
                // A new key in each round makes each player a new account, which is what the limit
                // counts.
                using var key = DeviceKey.Create();
                string challenge = CloudJson.Read<string>((await connection.Request(new GetChallenge())).Result);
                // The signature covers the same host name that the connection uses. A refusal for
                // mice.example therefore comes from the server's configured host and not from a
                // contradiction within the request.
                byte[] signature = key.Sign(challenge, new("https://" + hostName));
                var response = await connection.Request(new SignInWithKey(key.PublicKey, signature, IsNew: true));
                code = response.Code;
            }
            return code;
        }
    }
}
