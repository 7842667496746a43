using System.Diagnostics.Metrics;

namespace Velmora.Server;

/// <summary>The state of a server.</summary>
/// <param name="answers">
/// Number of responses in the last minute. The values below are for the last minute, too. Times are in milliseconds.
/// </param>
/// <param name="half">Half of the responses took no longer than this.</param>
/// <param name="most">99 % of the responses took no longer than this.</param>
/// <param name="late">99 % of the match ticks were no later than this.</param>
sealed record ServerStatus(string address, int players, int rooms, int matches, bool isCutOff,
    long answers, double half, double most, double late, long faults) : IRow
{
    public static string Class => "_Server";
}

/// <summary>
/// Measurements of this server for its operator. The usual tools read them from .NET's meter, and <c>velmora-server
/// status</c> from the rows of all servers.
/// </summary>
sealed class ServerMetrics(TimeProvider clock) : IDisposable
{
    /// <summary>
    /// How often a server records its state, and after how long without a new record it counts as failed.
    /// </summary>
    public static readonly TimeSpan ReportInterval = TimeSpan.FromSeconds(5), OfflineAfter = 4 * ReportInterval;

    readonly Meter meter = new("Velmora.Server");
    readonly MinuteHistogram answers = new(clock), ticks = new(clock), errors = new(clock);
    Histogram<double>? answered, late;
    Counter<long>? failed;
    Func<int> players = static () => 0, rooms = static () => 0, matches = static () => 0;
    Func<bool> isCutOff = static () => false;

    /// <summary>Adds what can only be measured once the server has started.</summary>
    /// <param name="isCutOff">Whether the server can't join the others.</param>
    public void AddSources(Func<int> players, Func<int> rooms, Func<int> matches, Func<bool> isCutOff)
    {
        this.players = players;
        this.rooms = rooms;
        this.matches = matches;
        this.isCutOff = isCutOff;
        meter.CreateObservableGauge("velmora.players", players, description: "connected accounts");
        meter.CreateObservableGauge("velmora.rooms", rooms, description: "rooms on this server");
        meter.CreateObservableGauge("velmora.matches", matches, description: "matches on this server");
        answered = meter.CreateHistogram<double>("velmora.answer", "ms", "response time");
        late = meter.CreateHistogram<double>("velmora.tick", "ms", "delay of match ticks");
        failed = meter.CreateCounter<long>("velmora.faults", description: "log entries");
    }

    public void RecordResponse(TimeSpan took)
    {
        answers.Add(took.TotalMilliseconds);
        answered?.Record(took.TotalMilliseconds);
    }

    public void RecordTick(TimeSpan late)
    {
        ticks.Add(late.TotalMilliseconds);
        this.late?.Record(late.TotalMilliseconds);
    }

    public void RecordError()
    {
        errors.Add(1);
        failed?.Add(1);
    }

    /// <summary>
    /// Records the server's state regularly. If the server fails, its row stays until another server starts at the same
    /// address.
    /// </summary>
    public async Task Run(Database database, RowStore store, string address, ILogger log, CancellationToken end)
    {
        await PeriodicTask.Run(async () =>
        {
            var now = new ServerStatus(address, players(), rooms(), matches(), isCutOff(),
                answers.Count, answers.GetPercentile(.5), answers.GetPercentile(.99), ticks.GetPercentile(.99),
                errors.Count);
            string[] present = await database.GetConnectedMachines();
            long since = (clock.GetUtcNow() - OfflineAfter).ToUnixTimeMilliseconds();
            await database.RunTransaction(async work =>
            {
                var earlier = await work.QueryAll<StoredRow>(
                    $"{StoredRow.SelectFrom<ServerStatus>()} and data->>'{nameof(ServerStatus.address)}' = @address",
                    new { address });
                foreach (var row in earlier)
                    if (row.Updated < since || !present.Contains(row.Id))
                        await RowStore.Remove<ServerStatus>(work, row.Id);
                var added = await store.Add(work, "", now, database.Machine);
                if (added != null) return added;
                var existing = await store.Lock<ServerStatus>(work, database.Machine);
                return await store.Replace(work, existing!, now);
            });
        }, ReportInterval, "Recording the server's state", clock, log, end);
        try { await database.RunTransaction(work => RowStore.Remove<ServerStatus>(work, database.Machine)); }
        catch (System.Data.Common.DbException) { }              // the row stays, as after a failure
    }

    /// <summary>
    /// Returns a line for each server, also for those that have stopped reporting without shutting down.
    /// </summary>
    public static async Task<string> Read(UnitOfWork work, DateTimeOffset now)
    {
        var all = await work.QueryAll<StoredRow>(
            $"{StoredRow.SelectFrom<ServerStatus>()} order by data->>'{nameof(ServerStatus.address)}'");
        if (all.Length == 0) return "no server is using this database";
        var silent = all.Where(row => DateTimeOffset.FromUnixTimeMilliseconds(row.Updated) < now - OfflineAfter)
            .ToArray();
        var lines = silent.Select(static row => $"{row.Read<ServerStatus>().address} hasn't reported since "
            + $"{DateTimeOffset.FromUnixTimeMilliseconds(row.Updated):u}: "
            + "it has failed, hangs or can't reach the database");
        string[] tables = silent.Length == all.Length ? [] : [Table(all.Except(silent))];
        return string.Join('\n', tables.Concat(lines));
    }

    static string Table(IEnumerable<StoredRow> rows)
    {
        string[] titles = ["server", "players", "rooms", "matches", "responses", "half within", "99 % within",
            "tick delay", "log entries"];
        ServerStatus[] all = [.. rows.Select(static row => row.Read<ServerStatus>())];
        var lines = all.Select(static now => (string[])
        [
            now.address, $"{now.players}", now.isCutOff ? "none" : $"{now.rooms}", $"{now.matches}", $"{now.answers}",
            Milliseconds(now.half), Milliseconds(now.most), Milliseconds(now.late), $"{now.faults}"
        ]).Prepend(titles).ToArray();
        int nameWidth = lines.Max(static line => line[0].Length);
        var aligned = lines.Select(line => string.Concat(
            line.Select((cell, i) => i == 0 ? cell.PadRight(nameWidth) : cell.PadLeft(titles[i].Length + 2))));
        string text = string.Join('\n', aligned) + "\nresponses, delays and log entries of the last minute";
        if (all.Any(static now => now.isCutOff))
            text += "\nrooms: none until that server has joined the others, which it keeps trying";
        return text;
    }

    static string Milliseconds(double time) => FormattableString.Invariant($"{time:0.0} ms");

    public void Dispose() => meter.Dispose();
}

/// <summary>The distribution of the values from the last minute, in a fixed amount of memory.</summary>
sealed class MinuteHistogram(TimeProvider clock)
{
    const int Slices = 6, Seconds = 10, BucketCount = 100;
    const double MinValue = .01, BucketFactor = 1.2;

    readonly long[][] slices = [.. Enumerable.Range(0, Slices).Select(static _ => new long[BucketCount])];
    long newest;

    public void Add(double value)
    {
        int bucket = Math.Clamp((int)(Math.Log(value / MinValue) / Math.Log(BucketFactor)), 0, BucketCount - 1);
        lock (slices) Now()[bucket]++;
    }

    public long Count
    {
        get
        {
            lock (slices)
            {
                Now();
                return slices.Sum(static slice => slice.Sum());
            }
        }
    }

    /// <summary>Returns the value that this part of the measurements doesn't exceed, or 0 if there are none.</summary>
    public double GetPercentile(double part)
    {
        lock (slices)
        {
            Now();
            long all = slices.Sum(static slice => slice.Sum());
            long seen = 0;
            for (int bucket = 0; bucket < BucketCount && all > 0; bucket++)
            {
                seen += slices.Sum(slice => slice[bucket]);
                if (seen >= part * all) return MinValue * Math.Pow(BucketFactor, bucket + 1);
            }
            return 0;
        }
    }

    long[] Now()
    {
        long now = (long)clock.GetElapsedTime(0).TotalSeconds / Seconds;
        for (newest = Math.Max(newest, now - Slices); newest < now; newest++)
            Array.Clear(slices[(newest + 1) % Slices]);
        return slices[now % Slices];
    }
}
