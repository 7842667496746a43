/*
 * Tests Database and DatabaseCleanup: backup copies and the replacement of damaged files, messages
 * for the operator, transactions, fair queues and deletion by age. The file tests work in a
 * temporary folder and open a Database on the same path repeatedly, because Initialize restores a
 * damaged or missing file from the copy that BackUp wrote next to it. The others mostly open a
 * further Database on the data of a running TestServer. Signals fix the order of concurrent steps,
 * and a Clock with separate ElapsedTime and Offset simulates passing time and wrong clocks.
 */
using System.Collections.Concurrent;
using System.Data.Common;
using System.Net;
using System.Net.Sockets;
using Dapper;

namespace Velmora.Server.Tests;

public sealed class DatabaseTests
{
    [Fact]
    public async Task Damaged_database_file_is_replaced_by_its_copy()
    {
        string folder = Directory.CreateTempSubdirectory("velmora").FullName;
        string file = Path.Combine(folder, "test.db");
        await using (var originalDatabase = Server.Database.Create(file))
        {
            await originalDatabase.Initialize();
            await originalDatabase.BackUp();
            // A time in the future, as left by a clock that was ahead, must not keep the next
            // BackUp from replacing the copy. The table kept is created after the first backup, so
            // only the second copy contains it.
            File.SetLastWriteTimeUtc(file + ".copy", DateTime.UtcNow.AddYears(1));
            await originalDatabase.Read(c => c.ExecuteAsync("create table kept (number int)"));
            await originalDatabase.BackUp();
            // The files contain private messages, so other users of the machine mustn't read them.
            if (!OperatingSystem.IsWindows())
                foreach (string path in Directory.GetFiles(folder))
                    Assert.Equal(UnixFileMode.UserRead | UnixFileMode.UserWrite, File.GetUnixFileMode(path));
        }
        foreach (bool hasCopy in (bool[])[true, false])
        {
            // 20,000 letters x aren't a SQLite file, so Initialize has to treat the database as
            // damaged. The letter also identifies the file later.
            File.WriteAllText(file, new string('x', 20_000));
            if (!hasCopy) File.Delete(file + ".copy");
            else
            {
                // While the copy can't be restored, the damaged file stays. Without a file, the next start would create
                // an empty database.
                string obstacle = Directory.CreateDirectory(file + ".restored").FullName;
                // The directory occupies the path that ends in .restored, so restoring the copy
                // fails and Initialize must throw instead of carrying on.
                await using (var blockedDatabase = Server.Database.Create(file))
                    await Assert.ThrowsAnyAsync<Exception>(blockedDatabase.Initialize);
                Assert.True(File.Exists(file));
                Directory.Delete(obstacle);
            }
            await using var restoredDatabase = Server.Database.Create(file);
            await restoredDatabase.Initialize();
            // BackupTime is null when there was no copy and the database starts empty. The damaged
            // file is set aside under the name in DamagedFile, and its first byte shows that it is
            // the one written above.
            Assert.Equal(hasCopy, restoredDatabase.Damage!.BackupTime != null);
            Assert.Equal('x', (char)File.ReadAllBytes(restoredDatabase.Damage.DamagedFile!)[0]);
            File.Delete(restoredDatabase.Damage.DamagedFile!);
            int tableCount = await restoredDatabase.Read(c =>
                c.ExecuteScalarAsync<int>("select count(*) from sqlite_master where name = 'kept'"));
            Assert.Equal(hasCopy ? 1 : 0, tableCount);
        }
        Directory.Delete(folder, true);
    }

    /// <summary>
    /// A cleaning program has deleted the file, an interrupted copy has left it empty, or the operator has restored an
    /// older one. The next backup must not replace a copy that contains more.
    /// </summary>
    [Fact]
    public async Task Backup_copy_is_never_replaced_by_a_database_that_contains_less()
    {
        string folder = Directory.CreateTempSubdirectory("velmora").FullName;
        string file = Path.Combine(folder, "test.db"), olderFile = Path.Combine(folder, "older.db");
        // Leaves 1 in the file, and the older file keeps this state. After the next run, both the
        // database and its copy contain 1 and 2.
        await Run(addedNumber: 1, expectedNumbers: []);
        File.Copy(file, olderFile);
        // With no copy, the next BackUp has to write one. A recent copy would stay as it is: the 3
        // and the 4 added below don't turn up in later runs.
        File.Delete(file + ".copy");
        await Run(addedNumber: 2, expectedNumbers: [1]);

        File.Delete(file);
        // The missing file is restored from the copy, hence 1 and 2. DamagedFile is null because
        // there was nothing to set aside.
        Assert.Null((await Run(addedNumber: 3, expectedNumbers: [1, 2]))!.DamagedFile);
        File.WriteAllText(file, "");
        // An empty file counts as damage and not as a new database. BackupTime shows that the copy
        // was used.
        Assert.NotNull((await Run(addedNumber: 4, expectedNumbers: [1, 2]))!.BackupTime);

        File.Copy(olderFile, file, overwrite: true);
        // The older database is intact, so it opens with only 1 and without Damage. The copy with
        // 1 and 2 is set aside under a longer name, and the next run proves that it is still
        // complete.
        Assert.Null(await Run(addedNumber: 5, expectedNumbers: [1]));
        string newerCopy = Assert.Single(Directory.GetFiles(folder, "test.db.copy-*"));
        File.Copy(newerCopy, file, overwrite: true);
        await Run(addedNumber: 6, expectedNumbers: [1, 2]);

        // Both are damaged. Parts of them may still be readable.
        File.WriteAllText(file, new string('x', 20_000));
        File.WriteAllText(file + ".copy", new string('y', 20_000));
        Assert.Null((await Run(addedNumber: 7, expectedNumbers: []))!.BackupTime);
        // The unreadable copy is kept as well, under some name in the folder, although the
        // database has to start empty.
        Assert.Single(Directory.GetFiles(folder), path => File.ReadAllText(path).StartsWith("yyy"));
        Directory.Delete(folder, true);

        // Opens the database, compares the numbers it finds with the expected ones before it adds
        // another, and then backs up. The database is disposed on return, so the test can replace
        // its file. The table may have to be created first, because a new or lost database doesn't
        // have it.
        async Task<Damage?> Run(int addedNumber, int[] expectedNumbers)
        {
            await using var database = Server.Database.Create(file);
            await database.Initialize();
            await database.Read(c => c.ExecuteAsync("create table if not exists note (number int)"));
            Assert.Equal(expectedNumbers,
                await database.Read(c => c.QueryAsync<int>("select number from note order by number")));
            await database.Read(c => c.ExecuteAsync("insert into note values (@addedNumber)", new { addedNumber }));
            await database.BackUp();
            return database.Damage;
        }
    }

    [Fact]
    public async Task Database_opens_although_its_copy_cant_be_read()
    {
        if (OperatingSystem.IsWindows()) return;
        string folder = Directory.CreateTempSubdirectory("velmora").FullName;
        string file = Path.Combine(folder, "test.db");
        await using (var newDatabase = Server.Database.Create(file)) await newDatabase.Initialize();
        // Nobody can open a socket as a file, not even the administrator.
        using var socket = new Socket(AddressFamily.Unix, SocketType.Stream, ProtocolType.Unspecified);
        // Bind creates an entry in the file system at the copy's path, which exists but can't be
        // read. The database file itself is in order, so Initialize has to succeed regardless.
        socket.Bind(new UnixDomainSocketEndPoint(file + ".copy"));
        await using (var database = Server.Database.Create(file)) await database.Initialize();
        Directory.Delete(folder, true);
    }

    [Fact]
    public async Task Only_one_of_two_servers_copies_their_database()
    {
        string folder = Directory.CreateTempSubdirectory("velmora").FullName;
        string file = Path.Combine(folder, "test.db");
        // Declared outside, so that it outlives the first one. The database that was initialized
        // first holds the right to copy, so BackUp of the second makes no copy until the first is
        // disposed.
        await using (var secondDatabase = Server.Database.Create(file))
        {
            await using (var firstDatabase = Server.Database.Create(file))
            {
                await firstDatabase.Initialize();
                await secondDatabase.Initialize();
                await secondDatabase.BackUp();
                Assert.False(File.Exists(file + ".copy"));
            }
            await secondDatabase.BackUp();
            Assert.True(File.Exists(file + ".copy"));
        }
        Directory.Delete(folder, true);
    }

    [Fact]
    public async Task Database_that_is_damaged_while_it_runs_keeps_its_copy_and_asks_for_a_restart()
    {
        string folder = Directory.CreateTempSubdirectory("velmora").FullName;
        string file = Path.Combine(folder, "test.db"), copy = file + ".copy";
        await using var database = Server.Database.Create(file);
        await database.Initialize();
        // Fills the file with 5000 rows of 1000 characters, about 5 MB. The checkpoint moves them
        // from the write-ahead log into the main file; otherwise damage to that file might not
        // touch what a query reads.
        await database.Read(c => c.ExecuteAsync("""
            create table note as with recursive n(i) as (select 1 union all select i + 1 from n where i < 5000)
                select i, hex(randomblob(500)) as text from n;
            pragma wal_checkpoint(truncate)
            """));
        await database.BackUp();
        // A copy from yesterday is due for replacement. If it were fresh, BackUp might leave it
        // alone without reading the damaged pages.
        File.SetLastWriteTimeUtc(copy, DateTime.UtcNow.AddDays(-1));
        byte[] content = File.ReadAllBytes(copy);
        using (var stream = File.Open(file, FileMode.Open, FileAccess.Write, FileShare.ReadWrite))
        {
            // Zeros in the middle leave the beginning of the file intact, so it can still be
            // opened and the damage shows only when a query reaches those pages.
            stream.Position = stream.Length / 2;
            stream.Write(new byte[500_000]);
        }
        // Pooled connections may still have good pages in their caches. New ones have to read the
        // damaged file.
        Microsoft.Data.Sqlite.SqliteConnection.ClearAllPools();
        var exception = await Assert.ThrowsAsync<IOException>(() => database.RunOrExplain(() =>
            database.Read(c => c.QueryAsync<string>("select text from note"))));
        Assert.Contains("Restart the server", exception.Message);
        // BackUp must fail with an exception that IsDamage recognizes and leave the copy the same
        // byte for byte, because the copy is now the only good version.
        Assert.True(database.IsDamage(await Assert.ThrowsAnyAsync<Exception>(database.BackUp)));
        Assert.Equal(content, File.ReadAllBytes(copy));
    }

    /// <param name="response">the first bytes that the database sends</param>
    [Theory]
    [InlineData("Disable", new byte[] { (byte)'R', 0, 0, 0, 8, 0, 0, 0, 3 }, "the password of cats is missing")]
    [InlineData("Require", new[] { (byte)'N' }, "there is no encrypted connection to it. SSL connection requested")]
    public async Task Operator_learns_why_PostgreSQL_refuses_the_connection(string encryption, byte[] response,
        string message)
    {
        // Plays a PostgreSQL server that takes the client's first message and answers with the
        // prepared bytes. Port 0 lets the system choose a free port.
        using var postgres = new TcpListener(IPAddress.Loopback, 0);
        postgres.Start();
        int port = ((IPEndPoint)postgres.LocalEndpoint).Port;
        await using var database =
            Server.Database.Create($"Host=127.0.0.1;Port={port};Username=cats;SSL Mode={encryption}");
        // Not awaited yet, because opening can only end when the code below has accepted the
        // connection and sent the response.
        var exceptionTask = Assert.ThrowsAsync<IOException>(() => database.RunOrExplain(database.Open));
        using var client = await postgres.AcceptSocketAsync();
        Assert.NotEqual(0, await client.ReceiveAsync(new byte[1000]));
        await client.SendAsync(response);
        Assert.Contains(message, (await exceptionTask).Message);
    }

    [Fact]
    public async Task Database_file_closes_after_its_last_reader_and_stays_closed()
    {
        string folder = Directory.CreateTempSubdirectory("velmora").FullName;
        var database = Server.Database.Create(Path.Combine(folder, "test.db"));
        await database.Initialize();
        var startSignal = new TaskCompletionSource();
        var endSignal = new TaskCompletionSource();
        // Keeps a reader active across the disposal: it reports that it has begun, and runs its
        // query only after endSignal.
        var readTask = database.Read(async c =>
        {
            startSignal.SetResult();
            await endSignal.Task;
            return await c.ExecuteScalarAsync<int>("select count(*) from record");
        });
        await startSignal.Task;
        // Disposing refuses new readers at once but waits for the running one. Awaiting it here
        // would block, because endSignal is set further below.
        var closeTask = database.DisposeAsync().AsTask();
        await Assert.ThrowsAsync<ObjectDisposedException>(() => database.Read(c => c.ExecuteAsync("select 1")));
        Assert.False(closeTask.IsCompleted);
        endSignal.SetResult();
        Assert.Equal(0, await readTask);
        await closeTask;
        // SQLite removes the write-ahead log and its index when the last connection closes, so
        // further files would mean that something was still open.
        Assert.Equal(["test.db"], Directory.EnumerateFiles(folder).Select(Path.GetFileName));
        Directory.Delete(folder, true);
    }

    [Fact]
    public async Task Cleanup_deletes_old_rows_but_keeps_running_matches_after_the_machine_slept()
    {
        var clock = new Clock(runs: true);
        await using var server = await TestServer.Start();
        await server.Stop();                                        // so that its own cleanup doesn't interfere
        await using var database = Server.Database.Create(server.Database);
        var cleanup = CreateCleanup(database, clock);
        await cleanup.Clean();
        // This match has the RunId of the open database, so it stays although nothing has updated
        // it for eight hours. The next two are deleted: one is over, and the other names a run
        // that doesn't exist.
        await server.InsertRow("runs", new(database.RunId, "", 0, [], [], []));
        await server.InsertRow("over", new(database.RunId, "", 0, [], [], [], IsOver: true));
        await server.InsertRow("lost", new("gone", "", 0, [], [], []));
        await InsertResponses(database, 2500, at: 0);
        clock.ElapsedTime = TimeSpan.FromHours(8);
        await cleanup.Clean();
        Assert.Equal(["runs"], await server.Sql<string>("select id from record where class = '_Match'"));
        Assert.Equal(0, (await server.Sql<int>("select count(*) from answer")).Single());
    }

    /// <summary>Clients repeat a change until they get its response. Without it, they would buy twice.</summary>
    [Theory, InlineData(5, false), InlineData(5, true), InlineData(10_000, false), InlineData(10_000, true)]
    public async Task Cleanup_keeps_responses_for_an_hour_although_the_clock_is_set_forward(int hours, bool restarts)
    {
        var clock = new Clock();
        await using var server = await TestServer.Start(clock);
        await using var database = Server.Database.Create(server.Database);
        var cleanup = CreateCleanup(database, clock);
        await cleanup.Clean();
        clock.ElapsedTime = TimeSpan.FromHours(3);
        var (mimi, _) = await server.Enter();
        await mimi.Request(new SaveSettings(PlayerSettings.Class, []));
        // Offset moves the time of day, ElapsedTime the time that has really passed. After 10,000
        // hours the response looks more than a year old, but it must be judged by the time passed.
        clock.Offset = TimeSpan.FromHours(hours);
        // A new instance doesn't know what the old one observed before the jump. The cleanup of
        // the other server is also created only after it.
        if (restarts) cleanup = CreateCleanup(database, clock);
        var otherServersCleanup = CreateCleanup(database, clock);
        // Runs at 0, 10 and so on up to 60 minutes after the jump. In the first six rounds
        // responses must be left; in the seventh they must be gone, so deleting too late fails as
        // well.
        for (int minutes = 0; minutes <= 60; minutes += 10, clock.ElapsedTime += TimeSpan.FromMinutes(10))
        {
            await cleanup.Clean();
            await otherServersCleanup.Clean();
            Assert.Equal(minutes < 60, (await server.Sql<int>("select count(*) from answer")).Single() > 0);
        }
    }

    /// <summary>A computer without a battery begins in the past until a time server corrects its clock.</summary>
    [Fact]
    public async Task Cleanup_keeps_what_was_stored_while_the_clock_was_behind_and_then_continues()
    {
        var clock = new Clock();
        await using var server = await TestServer.Start(clock);
        await using var database = Server.Database.Create(server.Database);
        var cleanup = CreateCleanup(database, clock);
        await cleanup.Clean();
        // These are old by the right clock too. Their account is literally mimi, so the count
        // below can tell them from the responses to the two players.
        await InsertResponses(database, 1000, at: clock.GetUtcNow().AddDays(-15).ToUnixTimeMilliseconds());
        // Sets the clock back by some 27 years. What the players store now bears such a date and
        // looks ancient once the clock is right again.
        clock.Offset = TimeSpan.FromDays(-10_000);
        await Wait.For(cleanup.Clean());
        var (mimi, _) = await server.Enter();
        var (_, tomUser) = await server.Enter();
        await mimi.Request(new WriteTo(tomUser.Id, IsRoom: false, "miau"));
        await cleanup.Clean();
        Assert.NotEqual(0, await Count("answer where account <> 'mimi'"));
        clock.Offset = default;
        // Twelve rounds make two hours on the corrected clock. The sessions and the message must
        // outlast them despite their dates, while old and new responses are deleted, which shows
        // that the cleanup hasn't stopped.
        for (int i = 0; i < 12; i++, clock.ElapsedTime += TimeSpan.FromMinutes(10)) await cleanup.Clean();
        Assert.Equal((2, 1), (await Count("record where class = '_Session'"),
            await Count("record where class = '_Message'")));
        Assert.Equal(0, await Count("answer"));

        async Task<int> Count(string rows) => (await server.Sql<int>($"select count(*) from {rows}")).Single();
    }

    /// <summary>The clock was set back between the end of the match and its settlement.</summary>
    [Fact]
    public async Task Cleanup_keeps_outcomes_as_long_as_results_so_that_no_match_is_settled_twice()
    {
        var clock = new Clock();
        await using var server = await TestServer.Start(clock);
        await server.Stop();                                        // so that its own cleanup doesn't interfere
        await using var database = Server.Database.Create(server.Database);
        var cleanup = CreateCleanup(database, clock);
        await cleanup.Clean();
        clock.ElapsedTime = TimeSpan.FromHours(2);
        await server.InsertRow(MatchResult.Class, "", new { }, "match");
        long now = clock.GetUtcNow().ToUnixTimeMilliseconds();
        // Only the result gets the clock's time. The outcome has to stay because its result does,
        // whatever its own date says.
        await server.Sql<int>("update record set updated = @now where id = 'match' returning 1", new { now });
        // The id begins with the id of the result, match, and so connects the outcome with it.
        await server.InsertRow(MatchOutcome.Class, "mimi", new { }, "match:mimi");
        await cleanup.Clean();
        Assert.Equal(["match:mimi"], await GetOutcomes());
        // Once the result is gone, the match can't be settled again, and the next Clean may delete
        // the outcome.
        await server.Sql<int>($"delete from record where class = '{MatchResult.Class}' returning 1");
        await cleanup.Clean();
        Assert.Empty(await GetOutcomes());

        Task<string[]> GetOutcomes() =>
            server.Sql<string>($"select id from record where class = '{MatchOutcome.Class}'");
    }

    /// <summary>After a start, the clock may be wrong until a time server corrects it.</summary>
    [Fact]
    public async Task Cleanup_keeps_messages_and_results_while_the_clock_is_a_year_ahead()
    {
        var clock = new Clock(runs: true);
        await using var server = await TestServer.Start();
        await using var database = Server.Database.Create(server.Database);
        var (mimi, _) = await server.Enter();
        var (_, tomUser) = await server.Enter();
        await mimi.Request(new WriteTo(tomUser.Id, IsRoom: false, "miau"));
        await server.InsertRow("_Result", "", new { }, "match");
        long longAgo = DateTimeOffset.UtcNow.AddDays(-28).ToUnixTimeMilliseconds();
        // Dates the rows back to 28 days ago. While the clock is 400 days ahead, they look 428
        // days old.
        await server.Sql<int>("update record set updated = @longAgo returning 1", new { longAgo });
        await CleanUp(database, clock);
        clock.Offset = TimeSpan.FromDays(400);
        for (int i = 0; i < 6; i++) await CleanUp(database, clock);                     // for an hour
        Assert.Equal(2, (await server.Sql<int>(
            "select count(*) from record where class in ('_Message', '_Result')")).Single());
        clock.Offset = default;
        // Three days later the rows are 31 days old by the right clock. That is past the limit for
        // results but not for messages.
        clock.ElapsedTime = TimeSpan.FromDays(3);
        for (int i = 0; i < 3 * 4; i++) await CleanUp(database, clock);
        Assert.Equal(["_Message"], await server.Sql<string>(
            "select class from record where class in ('_Message', '_Result')"));
    }

    /// <summary>
    /// The recursive query counts from 1 to count and uses the number as the request, so the rows
    /// differ within one account. The time is in milliseconds since 1970.
    /// </summary>
    static Task InsertResponses(Database database, int count, long at) =>
        database.RunTransaction(transaction => transaction.Execute("""
            with recursive old(n) as (select 1 union all select n + 1 from old where n < @count)
            insert into answer (account, request, reply, at) select 'mimi', cast(n as text), '', @at from old
            """, new { count, at }));

    /// <summary>
    /// The helpers are new as well, so a cleanup remembers nothing of earlier ones and shares only
    /// the database and the clock with them.
    /// </summary>
    static DatabaseCleanup CreateCleanup(Database database, Clock clock) =>
        new(database, new(database, new(clock), clock), new(database, clock), clock);

    /// <summary>Runs the cleanup once.</summary>
    static async Task CleanUp(Database database, Clock clock)
    {
        using var shutdown = new CancellationTokenSource();
        var cleanupTask = CreateCleanup(database, clock)
            .Run(Microsoft.Extensions.Logging.Abstractions.NullLogger.Instance, shutdown.Token);
        // Cancelling right after the start lets Run end after its first pass. Awaiting the task
        // makes sure that the deletions are done before the test counts rows.
        await shutdown.CancelAsync();
        await cleanupTask;
    }

    [Fact]
    public async Task Failed_change_is_rolled_back_without_undoing_concurrent_ones()
    {
        await using var server = await TestServer.Start();
        await using var database = Server.Database.Create(server.Database);
        await database.Read(c => c.ExecuteAsync("create table note (number int primary key)"));
        // 0, 5, 10 and 15 throw after their insert. Changes can share a commit, so undoing 5 must
        // not take 4 or 6 with it, and the other sixteen numbers must be stored.
        var changes = Enumerable.Range(0, 20).Select(i => database.RunTransaction(async transaction =>
        {
            await transaction.Execute("insert into note values (@i)", new { i });
            return i % 5 > 0 ? i : throw new InvalidOperationException("broken");
        })).ToArray();
        for (int i = 0; i < changes.Length; i++)
            if (i % 5 > 0) Assert.Equal(i, await changes[i]);
            else await Assert.ThrowsAsync<InvalidOperationException>(() => changes[i]);
        Assert.Equal(Enumerable.Range(0, 20).Where(i => i % 5 > 0),
            await server.Sql<int>("select number from note order by number"));
    }

    /// <summary>More changes wait for the slow one than fit into the next commit.</summary>
    [Fact]
    public async Task Every_change_is_stored_when_many_wait_for_a_slow_one()
    {
        await using var server = await TestServer.Start();
        await using var database = Server.Database.Create(server.Database);
        await database.Read(c => c.ExecuteAsync("create table note (number int primary key)"));
        var quotas = new QuotaTracker(TimeProvider.System);
        var startSignal = new TaskCompletionSource();
        var endSignal = new TaskCompletionSource();
        var changes = Enumerable.Range(0, 60).Select(async i =>
        {
            // Only change 0 goes ahead. The other 59 wait until it is inside its transaction, so
            // they pile up behind it.
            if (i > 0) await startSignal.Task;
            var caller = new CallerContext(quotas, $"player{i % 7}", "home");
            // Half of the changes begin with a second of writing already charged, so the queue
            // mixes callers who have used their quotas differently.
            if (i % 2 > 0) caller.Charge(Limits.WriteMilliseconds, TimeSpan.FromSeconds(1));
            caller.MakeCurrent();
            await database.RunTransaction(async transaction =>
            {
                // Runs in more than one change, so TrySetResult is needed: a second SetResult
                // would throw.
                startSignal.TrySetResult();
                if (i == 0) await endSignal.Task;
                return await transaction.Execute("insert into note values (@i)", new { i });
            });
        }).ToArray();
        await startSignal.Task;
        await Task.Delay(100);                    // real time: makes the first change slow; a longer delay does no harm
        endSignal.SetResult();
        await Wait.For(Task.WhenAll(changes));
        Assert.Equal(Enumerable.Range(0, changes.Length),
            await server.Sql<int>("select number from note order by number"));
    }

    [SqliteFact]                                            // PostgreSQL runs changes in parallel
    public async Task Single_change_doesnt_wait_for_all_changes_of_another_caller()
    {
        await using var server = await TestServer.Start();
        await using var database = Server.Database.Create(server.Database);
        var observedClock = new ObservedClock();
        var startedCallers = new ConcurrentQueue<string>();
        var endSignal = new TaskCompletionSource();
        var changes = Enumerable.Repeat("busy", 50).Select(accountId => Change(accountId, TimeProvider.System))
            .ToList();
        await Wait.Until(() => !startedCallers.IsEmpty);
        changes.Add(Change("mimi", observedClock));
        // Only the change of mimi uses this clock, so its first reading shows that her quota is
        // being checked, shortly before the change queues.
        await Wait.For(observedClock.FirstRead.Task);
        await Task.Delay(1000);                      // real time: gives the thread time to queue the change of mimi
        endSignal.SetResult();
        await Wait.For(Task.WhenAll(changes));
        // Index 0 is the busy change that was already running. At most four more may go before
        // mimi; in order of arrival, she would come after all 50.
        Assert.InRange(startedCallers.ToList().IndexOf("mimi"), 1, 5);

        Task<bool> Change(string accountId, TimeProvider clock) => Task.Run(() =>
        {
            new CallerContext(new(clock), accountId, "home").MakeCurrent();
            return database.RunTransaction(async _ =>
            {
                startedCallers.Enqueue(accountId);
                await endSignal.Task;
                return true;
            });
        });
    }

    /// <summary>Reports when the caller's quota is read for the first time.</summary>
    sealed class ObservedClock : TimeProvider
    {
        /// <summary>
        /// Continuations run asynchronously, so that the thread that reads the clock goes on to
        /// queue its change instead of running the test's code first.
        /// </summary>
        public readonly TaskCompletionSource FirstRead = new(TaskCreationOptions.RunContinuationsAsynchronously);

        public override long GetTimestamp()
        {
            FirstRead.TrySetResult();
            return base.GetTimestamp();
        }
    }

    /// <summary>
    /// If the new server waited for the vacuum, all changes of players would wait for the new server.
    /// </summary>
    [PostgresFact]
    public async Task Server_starts_while_PostgreSQL_vacuums_the_table()
    {
        await using var server = await TestServer.Start();
        await using var database = Server.Database.Create(server.Database);
        await using var newDatabase = Server.Database.Create(server.Database);
        await database.RunTransaction(async transaction =>
        {
            // This lock mode conflicts with itself and with building an index concurrently, but
            // not with ordinary reads and writes of rows. Initialize must therefore finish without
            // such a step while the lock is held.
            await transaction.Execute("lock table record in share update exclusive mode");         // as vacuum does
            await Wait.For(newDatabase.Initialize());
            return true;
        });
    }

    /// <summary>Many updates need a new index. In a large database, it takes minutes.</summary>
    [PostgresFact]
    public async Task Players_can_save_while_a_new_server_creates_an_index()
    {
        await using var server = await TestServer.Start();
        await using var database = Server.Database.Create(server.Database);
        await using var newDatabase = Server.Database.Create(server.Database);
        // Makes Initialize of the new server find the index missing, so that it has to create it.
        await database.Read(static c => c.ExecuteAsync("drop index record_score"));
        // Declared outside the transaction, because the second attempt can finish only after it.
        // Awaiting that attempt inside would wait for the transaction's own end.
        var start = Task.CompletedTask;
        await database.RunTransaction(async transaction =>
        {
            // The transaction stays open while the index is attempted twice, which may take longer
            // than a change normally may.
            await database.RemoveTimeLimit(transaction);
            await Save(transaction, "old");                 // the index can't be completed before this is stored
            // The first attempt is interrupted, and leaves an incomplete index.
            start = newDatabase.Initialize();
            // Repeats until it has ended at least one connection, because Initialize needs a
            // moment to reach the point where it waits for the open transaction.
            await Wait.Until(async () => (await server.Sql<bool>($"""
                select pg_terminate_backend(pid) from pg_stat_activity where {IsCreatingIndex}
                """)).Length > 0);
            await Assert.ThrowsAnyAsync<DbException>(() => Wait.For(start));
            // The second attempt has to replace the incomplete index of the first, and waits for
            // the same open transaction.
            start = newDatabase.Initialize();
            await Wait.Until(async () => (await server.Sql<int>($"""
                select pid from pg_stat_activity where {IsCreatingIndex}
                """)).Length > 0);
            // The actual check: another change is stored while the creation of the index is still
            // waiting.
            await Wait.For(database.RunTransaction(static other => Save(other, "new")));
            return true;
        });
        await Wait.For(start);
        // An interrupted concurrent build leaves an index that exists but isn't valid, so its
        // existence alone would prove nothing.
        bool[] areValid = await server.Sql<bool>(
            "select indisvalid from pg_index where indexrelid = 'record_score'::regclass");
        Assert.Equal([true], areValid);

        // The string is interpolated, so literal braces have to come from an expression: {"{}"}
        // yields the empty JSON object {}.
        static Task<int> Save(Transaction transaction, string account) => transaction.Execute($"""
            insert into record (class, id, owner, slot, revision, created, updated, data)
            values ('_User', '{account}', '{account}', '', 1, 0, 0, '{"{}"}')
            """);
    }

    /// <summary>
    /// Selects the connections to this database that wait for a lock while they work on an index
    /// concurrently. A query with this condition contains the same words, but it isn't waiting for
    /// a lock itself, so it doesn't find itself.
    /// </summary>
    const string IsCreatingIndex =
        "datname = current_database() and wait_event_type = 'Lock' and query like '%index concurrently%'";

    /// <summary>
    /// A server on a busy machine may hang for seconds during a transaction. PostgreSQL then ends the transaction,
    /// because others may wait for its locks.
    /// </summary>
    [PostgresFact]
    public async Task Change_that_was_ended_for_idling_counts_as_a_temporary_failure()
    {
        await using var server = await TestServer.Start();
        await using var database = Server.Database.Create(server.Database);
        var exception =
            await Assert.ThrowsAnyAsync<DbException>(() => database.RunTransaction<bool>(async transaction =>
        {
            // Lets PostgreSQL end the transaction after one idle millisecond. The setting is
            // local, so it doesn't outlast this transaction on a pooled connection.
            await transaction.Execute("set local idle_in_transaction_session_timeout = 1");
            // This is never true, because PostgreSQL ends the transaction.
            await Wait.Until(async () => await transaction.Execute("select 1") > 0);
            return true;
        }));
        Assert.True(database.IsTransient(exception), exception.ToString());
    }

    /// <summary>
    /// The simulation of matches has few threads. A change that begins on one of them mustn't continue there, because
    /// it would wait for other matches.
    /// </summary>
    [Fact]
    public async Task Change_runs_outside_the_callers_task_scheduler()
    {
        await using var server = await TestServer.Start();
        await using var database = Server.Database.Create(server.Database);
        // Runs one task at a time, like a simulation with a single thread.
        var scheduler = new ConcurrentExclusiveSchedulerPair().ExclusiveScheduler;
        var endSignal = new ManualResetEventSlim();
        Task<T> RunOnScheduler<T>(Func<T> action) =>
            Task.Factory.StartNew(action, CancellationToken.None, TaskCreationOptions.LongRunning, scheduler);
        var startSignal = new TaskCompletionSource();
        var change = RunOnScheduler(() => database.RunTransaction(async transaction =>
        {
            // This task gets its turn when the current one returns, and then blocks the scheduler
            // until endSignal is set. If the transaction continued there after Yield, it would
            // queue behind it and couldn't finish.
            _ = RunOnScheduler(() => endSignal.Wait(-1));
            startSignal.SetResult();
            await Task.Yield();
            return await transaction.Execute("delete from answer");
        }));
        await startSignal.Task;
        // Where changes run one after another, this one waits for the first, so it would time out
        // if the first were stuck on the blocked scheduler.
        int deletedRows =
            await Wait.For(database.RunTransaction(static transaction => transaction.Execute("delete from answer")));
        Assert.Equal(0, deletedRows);
        endSignal.Set();
        // The outer task ends when RunTransaction has returned its own task, so the second await
        // is needed for the transaction itself.
        await await change;
    }

    [Fact]
    public async Task Callers_over_their_quota_take_turns_and_nobody_is_refused()
    {
        await using var server = await TestServer.Start();
        await using var database = Server.Database.Create(server.Database);
        var quotas = new QuotaTracker(TimeProvider.System);
        var startedQueries = new ConcurrentQueue<string>();
        var endSignal = new SemaphoreSlim(0);
        // An hour of use puts greedy over its quota, so only MaxOverQuotaQueries of its 20 queries
        // begin and the rest wait.
        var greedyQueries = Enumerable.Range(0, 20).Select(_ => Query("greedy", TimeSpan.FromHours(1))).ToArray();
        await WaitForStarted(Server.Database.MaxOverQuotaQueries);
        // This caller has used nothing, so its query begins at once, although the places for
        // callers over their quota are taken.
        var modestQuery = Query("modest", TimeSpan.Zero);
        await WaitForStarted(Server.Database.MaxOverQuotaQueries + 1);
        // Ten seconds put this caller over its quota too, so it has to wait for a place behind
        // many earlier queries of greedy.
        var lateQuery = Query("late", TimeSpan.FromSeconds(10));
        endSignal.Release(2);                                 // for the first two queries
        // The two places that become free must go to different callers: one to late and one to
        // greedy. With the query of modest, that makes three more than the first group.
        await WaitForStarted(Server.Database.MaxOverQuotaQueries + 3);
        // One query of each caller has begun, however much time the caller had used before.
        Assert.Equal(["greedy", "late", "modest"], startedQueries.Skip(Server.Database.MaxOverQuotaQueries).Take(3)
            .Order());
        endSignal.Release(greedyQueries.Length + 1);
        await Task.WhenAll([.. greedyQueries, modestQuery, lateQuery]);

        Task WaitForStarted(int count) => Wait.Until(() => startedQueries.Count >= count);

        async Task Query(string accountId, TimeSpan usedTime)
        {
            // The time is charged before the read begins, so the database already finds the caller
            // over its quota. The tracker is shared, because the callers' use has to be
            // comparable.
            var caller = new CallerContext(quotas, accountId, "home of " + accountId);
            caller.Charge(Limits.ReadMilliseconds, usedTime);
            caller.MakeCurrent();
            await database.Read(async _ =>
            {
                // Added inside the read, so the queue shows the order in which the database let
                // the queries begin, not the order in which they were asked for.
                startedQueries.Enqueue(accountId);
                await endSignal.WaitAsync();
                return true;
            });
        }
    }
}
