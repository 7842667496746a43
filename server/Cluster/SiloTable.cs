namespace Velmora.Server;

/// <summary>
/// Which machines belong together, as they have written it down themselves: in one row of the database that they share, each
/// change with the next number. A machine alone keeps it in memory.
/// </summary>
/// <param name="name">The database's own. A copy of it brings the row of others, who don't belong to those that use the copy.</param>
sealed class SiloTable(Database database, string name) : IMembershipTable
{
    internal sealed record Suspicion(string By, DateTime At);

    internal sealed record Entry(string Address, SiloStatus Status, string Name, string Host, DateTime Started, DateTime Alive, Suspicion[] Suspected)
    {
        public static Entry Of(MembershipEntry entry) =>
            new(entry.SiloAddress.ToParsableString(), entry.Status, entry.SiloName, entry.HostName, entry.StartTime, entry.IAmAliveTime,
            [.. (entry.SuspectTimes ?? []).Select(s => new Suspicion(s.Item1.ToParsableString(), s.Item2))]);

        public MembershipEntry Read() => new()
        {
            SiloAddress = SiloAddress.FromParsableString(Address), Status = Status, SiloName = Name, HostName = Host, StartTime = Started, IAmAliveTime = Alive,
            SuspectTimes = [.. Suspected.Select(s => Tuple.Create(SiloAddress.FromParsableString(s.By), s.At))]
        };
    }

    /// <summary>All of them, by their addresses.</summary>
    internal sealed class Together : Dictionary<string, Entry>, IRow { public static string Class => "_Silos"; }

    sealed record Row(long Revision, string Data);

    static readonly TimeSpan remembered = TimeSpan.FromMinutes(10);

    readonly Lock turn = new();
    Dictionary<string, Entry> entries = [];
    int version;

    /// <param name="change">null: nothing changes</param>
    async Task<MembershipTableData?> Ask(Func<int, Dictionary<string, Entry>, int?>? change = null)
    {
        if (!database.IsShared)
            lock (turn)
            {
                if (change?.Invoke(version, entries) is { } next) version = next;
                else if (change != null) return null;
                return Show(version, entries);
            }
        return await database.Change(async work =>
        {
            string hold = change == null ? "" : " for update";
            var row = (await work.First<Row>($"select revision, data from record where class = '{Together.Class}' and id = @name" + hold, new { name }))!;
            var all = CloudJson.Read<Dictionary<string, Entry>>(System.Text.Json.JsonSerializer.Deserialize<System.Text.Json.JsonElement>(row.Data));
            if (change == null) return Show((int)row.Revision, all);
            if (change((int)row.Revision, all) is not { } next) return null;
            await work.Execute($"update record set revision = @next, data = @data::jsonb where class = '{Together.Class}' and id = @name",
                new { name, next, data = CloudJson.Write(all).GetRawText() });
            return Show(next, all);
        });
    }

    static MembershipTableData Show(int version, Dictionary<string, Entry> all) =>
        new([.. all.Values.Select(e => Tuple.Create(e.Read(), $"{version}"))], new(version, $"{version}"));

    public async Task InitializeMembershipTable(bool tryInitTableVersion)
    {
        if (database.IsShared)
            await database.Change(work => work.Execute($"""
                insert into record (class, id, owner, slot, revision, created, updated, data)
                values ('{Together.Class}', @name, '', @name, 0, 0, 0, @none::jsonb) on conflict do nothing
                """, new { name, none = "{}" }));
    }

    async Task<bool> Write(MembershipEntry entry, TableVersion next) => await Ask((last, all) =>
    {
        if (next.Version != last + 1) return null;          // somebody was quicker: it is looked at again
        all[entry.SiloAddress.ToParsableString()] = Entry.Of(entry);
        foreach (var (address, old) in all)
            if (old.Status == SiloStatus.Dead && DateTime.UtcNow - old.Alive > remembered) all.Remove(address);
        return next.Version;
    }) != null;

    public Task<bool> InsertRow(MembershipEntry entry, TableVersion next) => Write(entry, next);

    public Task<bool> UpdateRow(MembershipEntry entry, string etag, TableVersion next) => Write(entry, next);

    public Task UpdateIAmAlive(MembershipEntry entry) => Ask((last, all) =>
    {
        string address = entry.SiloAddress.ToParsableString();
        if (all.TryGetValue(address, out var known)) all[address] = known with { Alive = entry.IAmAliveTime };
        return last;
    });

    public async Task<MembershipTableData> ReadAll() => (await Ask())!;

    public Task<MembershipTableData> ReadRow(SiloAddress address) => ReadAll();

    public Task DeleteMembershipTableEntries(string cluster) => Task.CompletedTask;

    public Task CleanupDefunctSiloEntries(DateTimeOffset before) => Task.CompletedTask;
}
