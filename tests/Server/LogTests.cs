/*
 * Checks what reaches the server's log by sending its entries into a plain list of strings and
 * then reading that list. Each test gets a logger or logger factory built on its own list, drives
 * a server component or the logger itself, and asserts on the text, order or number of entries.
 * Order matters, because several tests look at the last entry to prove that an important message
 * got through after a flood of others. The list doubles as the lock for code that writes or reads
 * it while another thread may be logging.
 */
using Microsoft.Extensions.Logging;

namespace Velmora.Server.Tests;

/// <summary>The log entries that tell operators when something goes wrong.</summary>
public sealed class LogTests
{
    /// <summary>A log whose entries go into a list.</summary>
    internal static ILogger CreateListLogger(List<string> entries) => Open(entries).CreateLogger("Velmora.Server");

    /// <summary>
    /// Returns the factory rather than a logger, so that a test can choose its own category names.
    /// The log runs on the system clock, even in a test that gives a manual clock to another
    /// component.
    /// </summary>
    static ILoggerFactory Open(List<string> entries)
    {
        return ServerLog.Open(WriteEntry, new(TimeProvider.System), TimeProvider.System);

        void WriteEntry(string entry)
        {
            // Components may log from another thread, and List<string> doesn't support concurrent
            // changes. A test that reads while entries can still arrive must lock the same list.
            lock (entries) entries.Add(entry);
        }
    }

    [Fact]
    public async Task Failed_request_is_logged_with_account_and_code_line_but_without_its_content()
    {
        var entries = new List<string>();
        await using var database = Database.Create(Path.Combine(Path.GetTempPath(), "never opened"));
        var dispatcher = new RequestDispatcher(database, new(TimeProvider.System), TimeProvider.System,
            new(TimeProvider.System), CreateListLogger(entries));
        dispatcher.HandleAnonymous<VerifyVersion, CloudResult>((_, _) => ThrowException());
        var client = new ClientConnection("", "", "", static () => { }) { Account = "mimi" };
        var envelope = new Envelope(nameof(VerifyVersion), Guid.NewGuid(), "mimi",
            CloudJson.Write(new VerifyVersion("my secret", "")));
        // The same request fails twice, so that the first entry can be compared with the one for a
        // repeated failure.
        for (int i = 0; i < 2; i++)
            Assert.Equal(CloudError.InternalError, (await dispatcher.Dispatch(client, envelope)).Code);

        string[] first = entries[0].Split('\n'), second = entries[1].Split('\n');
        Assert.Matches("error Velmora.Server: VerifyVersion from mimi failed after .* ms$", first[0]);
        Assert.Contains(first, static line => line.Contains(nameof(ThrowException))
            && line.Contains("LogTests.cs:line"));
        Assert.Equal(2, second.Length);                 // without a second stack trace
        // The version text in the envelope contains "secret", so a log that copied the request's
        // content would fail here.
        Assert.DoesNotContain(entries, static entry => entry.Contains("secret"));
    }

    [Fact]
    public async Task Failed_background_job_is_logged_and_repeated()
    {
        var entries = new List<string>();
        int runs = 0;
        var end = new CancellationTokenSource();
        await PeriodicTask.Run(() =>
        {
            // Runs 1 and 2 fail, run 3 succeeds, and run 4 cancels the token and then fails. Just
            // two entries may result: the failure of run 1 and the recovery in run 3. Run 2 adds
            // none because the job was already failing.
            runs++;
            if (runs == 4) end.Cancel();
            // The last failure isn't logged, because the server is stopping.
            return runs == 3 ? Task.CompletedTask : ThrowException();
        }, TimeSpan.FromMilliseconds(1), "The gardener", TimeProvider.System, CreateListLogger(entries), end.Token);
        Assert.Equal(4, runs);
        // A dot doesn't match a newline, so the group steps over whole lines until one names this
        // source file.
        Assert.Matches("The gardener failed: .*\n(.*\n)*.*LogTests.cs:line", entries[0]);
        Assert.Matches("The gardener works again after \\d+ s$", Assert.Single(entries.Skip(1)));
    }

    /// <summary>
    /// Reading Length of null throws before a task exists, so callers get the exception from the
    /// call itself and not from awaiting. The tests look for this method's name or source file in
    /// the stack trace.
    /// </summary>
    static Task<CloudResult> ThrowException() => Task.FromResult(new CloudResult(((string?)null)!.Length, ""));

    [Fact]
    public void Players_texts_cannot_imitate_a_log_entry()
    {
        var entries = new List<string>();
        // Holds a line break followed by a forged entry, a terminal escape sequence and a carriage
        // return. It is logged both as the message and as the exception's text, since both end up
        // in the entry.
        const string words = "meow\n2030-01-01 error Velmora.Server: all is lost\u001b[2J\r";
        CreateListLogger(entries).LogError(new InvalidOperationException(words), "{Words}", words);
        // Splitting at line breaks leaves the real header first. Every later line must be
        // indented, so the forged one can't pass for a header.
        Assert.All(Assert.Single(entries).Split('\n').Skip(1), static line => Assert.StartsWith("    ", line));
        Assert.DoesNotContain(entries[0], static c => char.IsControl(c) && c != '\n');
    }

    [Fact]
    public void Log_shows_important_entries_even_if_players_cause_many_others()
    {
        var entries = new List<string>();
        var log = CreateListLogger(entries);
        for (int i = 0; i < 1000; i++) log.LogWarning(ServerLog.CausedByPlayers, "a player sent an invalid packet");
        log.LogWarning("start it with --host cats.example");
        Assert.EndsWith("start it with --host cats.example", entries[^1]);
        // These warnings lack the CausedByPlayers event, so they test a flood from the server
        // itself. The disk failure must still come last, and over 2000 warnings must shrink to at
        // most 300 entries.
        for (int i = 0; i < 1000; i++) log.LogWarning("a match can't be stored");
        var disk = new DependencyMonitor("The disk", log);
        for (int i = 0; i < 1000; i++) disk.ReportFailure("it is full");
        Assert.EndsWith("The disk failed: it is full", entries[^1]);
        Assert.InRange(entries.Count, 3, 300);
    }

    /// <summary>
    /// An attacker connects with invented host names, from several IP addresses, before the first player does.
    /// </summary>
    [Fact]
    public void Log_shows_the_servers_real_host_name_among_invented_ones()
    {
        var entries = new List<string>();
        var clock = new Clock();
        var names = new ServerNames("", CreateListLogger(entries), clock);
        void CheckName(string name, string ipAddress) =>
            Assert.Throws<CloudException>(() => names.Check(name, ipAddress));
        // One address uses up 100 names, yet the first name from another address must still be
        // logged.
        for (int i = 0; i < 100; i++) CheckName($"liar{i}.example", "attacker");
        CheckName("cats.example", "player");
        Assert.EndsWith("start it with --host cats.example", entries[^1]);
        for (int i = 0; i < 100; i++) CheckName($"crowd{i}.example", $"address{i}");
        // After names from 100 different addresses, moving the manual clock by a minute lets a new
        // name through without a real wait. Only ServerNames sees this clock.
        clock.ElapsedTime += TimeSpan.FromMinutes(1);
        CheckName("mice.example", "player");
        Assert.EndsWith("start it with --host mice.example", entries[^1]);
        Assert.InRange(entries.Count, 4, 12);
    }

    [Fact]
    public void Log_reports_other_failures_beside_a_disk_that_fails_all_the_time()
    {
        var entries = new List<string>();
        var log = CreateListLogger(entries);
        var disk = new DependencyMonitor("The disk", log);
        for (int i = 0; i < 1000; i++)
        {
            // Each round reports a recovery, so the next failure counts as new and returns true.
            // Even so, 1000 rounds may leave at most 20 entries, including the one for the
            // database.
            Assert.True(disk.ReportFailure("it is full"));
            disk.ReportAvailable();
        }
        new DependencyMonitor("The database", log).ReportFailure("it doesn't respond");
        Assert.EndsWith("The database failed: it doesn't respond", entries[^1]);
        Assert.InRange(entries.Count, 3, 20);
    }

    /// <summary>The operator has opened the port only for TCP.</summary>
    [Fact]
    public async Task Log_explains_why_nobody_can_reach_a_match()
    {
        var entries = new List<string>();
        var clock = TimeProvider.System;
        using var relay = RelayPort.Create(0, clock, speed: 1000, new(clock), CreateListLogger(entries))!;
        relay.AddMatch(new("m", [], 1, 0, isMoved: false, relay.Enqueue, CreateListLogger(entries))
        {
            ApplyChoices = static (_, _) => Task.FromResult<Sim.RuntimePlayer[]>([]),
            GetPaidStake = static _ => Task.FromResult(0)
        });
        // The entry isn't expected to be there as soon as the match is added, so the test polls
        // for it, locking the list against a simultaneous write.
        await Wait.Until(() =>
        {
            lock (entries) return entries.Exists(entry => entry.Contains($"port {relay.Port} is open for UDP"));
        });
    }

    [Fact]
    public void Log_includes_library_warnings_but_no_noise()
    {
        var entries = new List<string>();
        var log = Open(entries);
        log.CreateLogger("Orleans.Runtime.CallbackData").LogWarning("another server doesn't respond to this call");
        log.CreateLogger("Polly").LogError(new Orleans.Runtime.SiloUnavailableException("it is gone"), "a call failed");
        var kestrel = log.CreateLogger("Microsoft.AspNetCore.Server.Kestrel");
        kestrel.LogInformation("a client has connected");
        kestrel.LogWarning(new EventId(22, "HeartbeatSlow"), "the machine is busy");
        log.CreateLogger("Orleans.Runtime.Scheduler.WorkItemGroup").LogWarning("the machine is busy");
        // Of six entries only this one may remain. It shares category and level with the
        // HeartbeatSlow warning, so a filter on the whole category would wrongly drop it.
        kestrel.LogWarning("the clock jumped");
        Assert.EndsWith("warning Microsoft.AspNetCore.Server.Kestrel: the clock jumped", Assert.Single(entries));
    }
}
