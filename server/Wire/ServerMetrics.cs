using System.Diagnostics.Metrics;

namespace Velmora.Server;

/// <summary>The state of a server.</summary>
/// <param name="isCutOff">Whether the server can't join the others.</param>
/// <param name="answers">
/// Number of responses in the last minute. The values below are for the last minute, too. Times are in milliseconds.
/// </param>
/// <param name="half">Half of the responses took no longer than this.</param>
/// <param name="most">99 % of the responses took no longer than this.</param>
/// <param name="late">99 % of the match ticks were no later than this.</param>
/// <param name="faults">The number of log entries.</param>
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
    public static readonly TimeSpan ReportInterval = TimeSpan.FromSeconds(5), OfflineTimeout = 4 * ReportInterval;

    readonly Meter meter = new("Velmora.Server");
    readonly MinuteHistogram responseTimes = new(clock), tickDelays = new(clock), errors = new(clock);
    Histogram<double>? responseHistogram, tickHistogram;
    Counter<long>? errorCounter;
    Func<int> players = static () => 0, rooms = static () => 0, matches = static () => 0;
    Func<bool> isCutOff = static () => false;

    /// <summary>Adds what can only be measured once the server's parts exist.</summary>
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
        responseHistogram = meter.CreateHistogram<double>("velmora.answer", "ms", "response time");
        tickHistogram = meter.CreateHistogram<double>("velmora.tick", "ms", "delay of match ticks");
        errorCounter = meter.CreateCounter<long>("velmora.faults", description: "log entries");
    }

    public void RecordResponse(TimeSpan duration)
    {
        responseTimes.Add(duration.TotalMilliseconds);
        responseHistogram?.Record(duration.TotalMilliseconds);
    }

    public void RecordTick(TimeSpan delay)
    {
        tickDelays.Add(delay.TotalMilliseconds);
        tickHistogram?.Record(delay.TotalMilliseconds);
    }

    public void RecordError()
    {
        errors.Add(1);
        errorCounter?.Add(1);
    }

    /// <summary>
    /// Records the server's state regularly. If the server fails, its row stays until another server starts at the same
    /// address.
    /// </summary>
    /// <param name="getAddress">Returns the server's address. It may change until the server listens.</param>
    public async Task Run(Database database, RowStore store, Func<string> getAddress, ILogger log,
        CancellationToken shutdownToken)
    {
        await PeriodicTask.Run(async () =>
        {
            string address = getAddress();
            var status = new ServerStatus(address, players(), rooms(), matches(), isCutOff(),
                responseTimes.Count, responseTimes.GetPercentile(.5), responseTimes.GetPercentile(.99),
                tickDelays.GetPercentile(.99), errors.Count);
            string[] connectedServers = await database.GetConnectedRunIds();
            long oldestRecord = (clock.GetUtcNow() - OfflineTimeout).ToUnixTimeMilliseconds();
            await database.RunTransaction(async transaction =>
            {
                var lastRows = await transaction.QueryAll<StoredRow>(
                    $"{StoredRow.SelectFrom<ServerStatus>()} and data->>'{nameof(ServerStatus.address)}' = @address",
                    new { address });
                foreach (var row in lastRows)
                    if (row.Updated < oldestRecord || !connectedServers.Contains(row.Id))
                        await RowStore.Remove<ServerStatus>(transaction, row.Id);
                var newRow = await store.Add(transaction, "", status, database.RunId);
                if (newRow != null) return newRow;
                var existing = await store.Lock<ServerStatus>(transaction, database.RunId);
                return await store.Replace(transaction, existing!, status);
            });
        }, ReportInterval, "Recording the server's state", clock, log, shutdownToken);
        try
        {
            await database.RunTransaction(transaction => RowStore.Remove<ServerStatus>(transaction, database.RunId));
        }
        catch (System.Data.Common.DbException) { }              // the row stays, as after a failure
    }

    /// <summary>
    /// Returns a line for each server, also for those that have stopped reporting without shutting down.
    /// </summary>
    public static async Task<string> Read(Transaction transaction, DateTimeOffset now)
    {
        var rows = await transaction.QueryAll<StoredRow>(
            $"{StoredRow.SelectFrom<ServerStatus>()} order by data->>'{nameof(ServerStatus.address)}'");
        if (rows.Length == 0) return "no server is using this database";
        var silentRows = rows.Where(row => DateTimeOffset.FromUnixTimeMilliseconds(row.Updated) < now - OfflineTimeout)
            .ToArray();
        var lines = silentRows.Select(static row => $"{row.Read<ServerStatus>().address} hasn't reported since "
            + $"{DateTimeOffset.FromUnixTimeMilliseconds(row.Updated):u}: "
            + "it has failed, hangs or can't reach the database");
        string[] tables = silentRows.Length == rows.Length ? [] : [FormatTable(rows.Except(silentRows))];
        return string.Join('\n', tables.Concat(lines));
    }

    static string FormatTable(IEnumerable<StoredRow> rows)
    {
        string[] titles = ["server", "players", "rooms", "matches", "responses", "half within", "99 % within",
            "tick delay", "log entries"];
        ServerStatus[] statuses = [.. rows.Select(static row => row.Read<ServerStatus>())];
        var lines = statuses.Select(static status => (string[])
        [
            status.address, $"{status.players}", status.isCutOff ? "none" : $"{status.rooms}", $"{status.matches}",
            $"{status.answers}",
            FormatMilliseconds(status.half), FormatMilliseconds(status.most), FormatMilliseconds(status.late),
            $"{status.faults}"
        ]).Prepend(titles).ToArray();
        int nameWidth = lines.Max(static line => line[0].Length);
        var aligned = lines.Select(line => string.Concat(
            line.Select((cell, i) => i == 0 ? cell.PadRight(nameWidth) : cell.PadLeft(titles[i].Length + 2))));
        string text = string.Join('\n', aligned) + "\nresponses, delays and log entries of the last minute";
        if (statuses.Any(static status => status.isCutOff))
            text += "\nrooms: none until that server has joined the others. It keeps trying";
        return text;
    }

    static string FormatMilliseconds(double time) => FormattableString.Invariant($"{time:0.0} ms");

    public void Dispose() => meter.Dispose();
}

/// <summary>The distribution of the values from the last minute, in a fixed amount of memory.</summary>
sealed class MinuteHistogram(TimeProvider clock)
{
    /// <summary>The last minute consists of slices. The newest slice replaces the oldest.</summary>
    const int SliceCount = 6, SecondsPerSlice = 10;

    const int BucketCount = 100;
    const double MinValue = .01, BucketFactor = 1.2;

    readonly long[][] slices = [.. Enumerable.Range(0, SliceCount).Select(static _ => new long[BucketCount])];
    long newestSlice;

    public void Add(double value)
    {
        int bucket = Math.Clamp((int)(Math.Log(value / MinValue) / Math.Log(BucketFactor)), 0, BucketCount - 1);
        lock (slices) MoveToCurrentSlice()[bucket]++;
    }

    public long Count
    {
        get
        {
            lock (slices)
            {
                MoveToCurrentSlice();
                return slices.Sum(static slice => slice.Sum());
            }
        }
    }

    /// <summary>
    /// Returns the value that this share of the measurements doesn't exceed, or 0 if there are no measurements.
    /// </summary>
    public double GetPercentile(double share)
    {
        lock (slices)
        {
            MoveToCurrentSlice();
            long total = slices.Sum(static slice => slice.Sum());
            long count = 0;
            for (int bucket = 0; bucket < BucketCount && total > 0; bucket++)
            {
                count += slices.Sum(slice => slice[bucket]);
                if (count >= share * total) return MinValue * Math.Pow(BucketFactor, bucket + 1);
            }
            return 0;
        }
    }

    /// <summary>Clears the slices that are older than a minute, and returns the slice for new values.</summary>
    long[] MoveToCurrentSlice()
    {
        long now = (long)clock.GetElapsedTime(0).TotalSeconds / SecondsPerSlice;
        newestSlice = Math.Max(newestSlice, now - SliceCount);          // clear each slice once at most
        while (newestSlice < now)
        {
            newestSlice++;
            Array.Clear(slices[newestSlice % SliceCount]);
        }
        return slices[now % SliceCount];
    }
}
