using System.Diagnostics;
using System.Net;
using Dapper;

namespace Velmora.Server;

/// <summary>
/// The members of the cluster. They are one row of the shared database, whose revision grows with each change. A single
/// server keeps them in memory.
/// </summary>
/// <param name="name">
/// The cluster's name, from <see cref="Join"/>. Servers only talk to members of the same cluster.
/// </param>
sealed class SiloTable(Database database, string name) : IMembershipTable
{
    internal sealed record Suspicion(string By, DateTime At);

    internal sealed record Entry(string Address, SiloStatus Status, string Name, string Host, DateTime Started,
        DateTime Alive, Suspicion[] Suspected)
    {
        /// <summary>
        /// Whether the server is a member of the cluster, or about to become one. The name is part of the stored row.
        /// </summary>
        public bool IsThere => Status is SiloStatus.Joining or SiloStatus.Active;

        public static Entry From(MembershipEntry entry) =>
            new(entry.SiloAddress.ToParsableString(), entry.Status, entry.SiloName, entry.HostName, entry.StartTime,
                entry.IAmAliveTime,
                [.. (entry.SuspectTimes ?? []).Select(s => new Suspicion(s.Item1.ToParsableString(), s.Item2))]);

        public MembershipEntry Read() => new()
        {
            SiloAddress = SiloAddress.FromParsableString(Address), Status = Status, SiloName = Name, HostName = Host,
            StartTime = Started, IAmAliveTime = Alive,
            SuspectTimes = [.. Suspected.Select(s => Tuple.Create(SiloAddress.FromParsableString(s.By), s.At))]
        };
    }

    /// <param name="First">The server that created the cluster.</param>
    /// <param name="All">The members by address.</param>
    internal sealed record ClusterRow(string Name, string First, Dictionary<string, Entry> All) : IRow
    {
        public static string Class => "_Silos";

        public string Write() => CloudJson.Write(this).GetRawText();
    }

    sealed record Row(long Revision, string Data)
    {
        public ClusterRow Read() =>
            CloudJson.Read<ClusterRow>(System.Text.Json.JsonSerializer.Deserialize<System.Text.Json.JsonElement>(Data));
    }

    static readonly string selectSql =
        $"select revision, data from record where class = '{ClusterRow.Class}' and id = 'all'";

    static readonly TimeSpan memberLifetime = TimeSpan.FromMinutes(10), pollInterval = TimeSpan.FromMilliseconds(200);

    /// <summary>
    /// How long this server waits for the listed servers to connect to the database. Running servers reconnect within
    /// two seconds, because they write to it regularly.
    /// </summary>
    static readonly TimeSpan reconnectTimeout = TimeSpan.FromSeconds(6);

    readonly Lock entriesLock = new();
    Dictionary<string, Entry> entries = [];
    int version;

    readonly CancellationTokenSource shutdown = new();

    /// <summary>
    /// Limits how long a server that shuts down waits for the database. After this time, Orleans gets the last known
    /// members. Without them it would repeat its requests for a minute or more.
    /// </summary>
    public void LimitShutdown(TimeSpan timeout) => shutdown.CancelAfter(timeout);

    /// <summary>Changes the entries, and returns the next version of the table; null if nothing has changed.</summary>
    delegate int? TableChange(int version, Dictionary<string, Entry> entries);

    /// <param name="change">null to read the table without a change</param>
    async Task<MembershipTableData?> ReadOrChangeUntilShutdown(TableChange? change = null)
    {
        try { return await ReadOrChange(change).WaitAsync(shutdown.Token); }
        catch (OperationCanceledException) when (shutdown.IsCancellationRequested)
        {
            return ToTableData(version, entries);
        }
    }

    async Task<MembershipTableData?> ReadOrChange(TableChange? change)
    {
        if (!database.IsShared)
            lock (entriesLock)
            {
                if (change == null) return ToTableData(version, entries);
                if (change(version, entries) is not { } next) return null;
                version = next;
                return ToTableData(version, entries);
            }
        return await database.RunTransaction(async transaction =>
        {
            var row = (await transaction.QueryFirst<Row>(change == null ? selectSql : selectSql + " for update"))!;
            var cluster = row.Read();
            if (cluster.Name != name)
            {
                // The other servers have created a new cluster without this one. Orleans now gets a table in which this
                // server is dead, with the highest possible version. That makes this server join the new cluster.
                var deadEntries = entries.ToDictionary(static entry => entry.Key,
                    static entry => entry.Value with { Status = SiloStatus.Dead });
                return change == null ? ToTableData(int.MaxValue, deadEntries) : null;
            }
            (version, entries) = ((int)row.Revision, cluster.All);
            if (change == null) return ToTableData(version, entries);
            if (change(version, entries) is not { } next) return null;
            await transaction.Execute($"""
                update record set revision = @next, data = @data::jsonb
                where class = '{ClusterRow.Class}' and id = 'all'
                """, new { next, data = cluster.Write() });
            version = next;
            return ToTableData(version, entries);
        });
    }

    /// <summary>
    /// Returns the cluster that this server must join, and the server's generation. The generation is higher than that
    /// of earlier servers at the same address, even if their clock was ahead. If none of the listed servers is
    /// connected to the database, this server creates a new cluster. That happens after a power cut, and in a copy of a
    /// database, which lists the servers of the original.
    /// </summary>
    /// <param name="endpoint">
    /// The address and port of this server. If the table lists a server with the same endpoint, that was an earlier
    /// run.
    /// </param>
    /// <returns>The cluster's name, this server's generation, and the endpoints of the other servers.</returns>
    public static async Task<(string Name, int Generation, IPEndPoint[] Others)> Join(Database database,
        IPEndPoint endpoint)
    {
        int generation = SiloAddress.AllocateNewGeneration();
        var newCluster = new ClusterRow(Guid.NewGuid().ToString("N"), database.RunId, []);
        if (!database.IsShared) return (newCluster.Name, generation, []);
        await database.RunTransaction(transaction => transaction.Execute($"""
            insert into record (class, id, owner, slot, revision, created, updated, data)
            values ('{ClusterRow.Class}', 'all', '', 'all', 0, 0, 0, @data::jsonb)
            on conflict do nothing
            """, new { data = newCluster.Write() }));
        for (long start = Stopwatch.GetTimestamp(); ; await Task.Delay(pollInterval))
        {
            var row = await database.Read(static c => c.QueryFirstAsync<Row>(selectSql));
            var cluster = row.Read();
            Entry[] members = [.. cluster.All.Values.Where(entry => entry.IsThere && !IsEarlierRun(entry))];
            // The server that created the cluster may not have added itself yet.
            string[] expectedServers = cluster.All.Count == 0 ? [cluster.First]
                : [.. members.Select(static entry => entry.Name)];
            string[] connectedServers = await database.GetConnectedRunIds();
            IPEndPoint[] others =
                [.. members.Where(entry => connectedServers.Contains(entry.Name))
                    .Select(static entry => entry.Read().SiloAddress.Endpoint)];
            if (others.FirstOrDefault(other => IsLoopback(other) != IsLoopback(endpoint)) is { } unreachable)
            {
                var loopback = IsLoopback(endpoint) ? endpoint : unreachable;
                throw new IOException(
                    $"One server reaches the database from {loopback}, where the others can't call it. "
                    + "On that machine, set Host= to the database's name in the network, not to localhost. "
                    + "If /etc/hosts maps this name to 127.0.1.1, replace that by the machine's address");
            }
            if (expectedServers.Intersect(connectedServers).Any())
            {
                var generations = cluster.All.Values.Where(IsEarlierRun)
                    .Select(static entry => entry.Read().SiloAddress.Generation + 1);
                return (cluster.Name, generations.Append(generation).Max(), others);
            }
            if (expectedServers.Length > 0 && Stopwatch.GetElapsedTime(start) < reconnectTimeout) continue;
            int changed = await database.RunTransaction(transaction => transaction.Execute($"""
                update record set revision = revision + 1, data = @data::jsonb
                where class = '{ClusterRow.Class}' and id = 'all' and revision = @Revision
                """, new { row.Revision, data = newCluster.Write() }));
            if (changed == 1) return (newCluster.Name, generation, []);          // no other server was faster
        }

        bool IsEarlierRun(Entry entry) => entry.Read().SiloAddress.Endpoint.Equals(endpoint);
    }

    static bool IsLoopback(IPEndPoint endpoint) => IPAddress.IsLoopback(endpoint.Address);

    static MembershipTableData ToTableData(int version, Dictionary<string, Entry> members) =>
        new([.. members.Values.Select(e => Tuple.Create(e.Read(), $"{version}"))], new(version, $"{version}"));

    public Task InitializeMembershipTable(bool tryInitTableVersion) => Task.CompletedTask;

    async Task<bool> Write(MembershipEntry entry, TableVersion newVersion)
    {
        var newTable = await ReadOrChangeUntilShutdown((lastVersion, members) =>
        {
            if (newVersion.Version != lastVersion + 1)
                return null;          // another server was faster: Orleans reads the table again
            members[entry.SiloAddress.ToParsableString()] = Entry.From(entry);
            foreach (var (address, oldEntry) in members)
                if (oldEntry.Status == SiloStatus.Dead && DateTime.UtcNow - oldEntry.Alive > memberLifetime)
                    members.Remove(address);
            return newVersion.Version;
        });
        return newTable != null;
    }

    public Task<bool> InsertRow(MembershipEntry entry, TableVersion newVersion) => Write(entry, newVersion);

    public Task<bool> UpdateRow(MembershipEntry entry, string etag, TableVersion newVersion) =>
        Write(entry, newVersion);

    public Task UpdateIAmAlive(MembershipEntry entry) => ReadOrChangeUntilShutdown((lastVersion, members) =>
    {
        string address = entry.SiloAddress.ToParsableString();
        if (members.TryGetValue(address, out var oldEntry))
            members[address] = oldEntry with { Alive = entry.IAmAliveTime };
        return lastVersion;
    });

    public async Task<MembershipTableData> ReadAll() => (await ReadOrChangeUntilShutdown())!;

    public Task<MembershipTableData> ReadRow(SiloAddress address) => ReadAll();

    public Task DeleteMembershipTableEntries(string cluster) => Task.CompletedTask;

    public Task CleanupDefunctSiloEntries(DateTimeOffset before) => Task.CompletedTask;
}
