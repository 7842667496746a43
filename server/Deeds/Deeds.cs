using System.Reflection;

namespace Velmora.Server;

/// <summary>What has happened to somebody's vouchers, and how many he has now.</summary>
/// <param name="key">what he did</param>
sealed record VoucherChange(string key, string content, int amount, int voucher) : IRow { public static string Class => "_VoucherChange"; }

/// <summary>
/// Carries out what players do with what they own, see <see cref="Deed{T}"/>. Every deed of the rules is open to them by itself;
/// what also needs others' rows looks there first, and then calls <see cref="Do"/> with a rule.
/// </summary>
sealed class Deeds(RowStore store, TimeProvider clock)
{
    public void Open(Desk desk)
    {
        var open = GetType().GetMethod(nameof(OpenOne), BindingFlags.NonPublic | BindingFlags.Instance)!;
        foreach (var deed in typeof(Deed<>).Assembly.GetTypes())
            if (deed.BaseType is { IsGenericType: true } kind && kind.GetGenericTypeDefinition() == typeof(Deed<>))
                open.MakeGenericMethod(deed, kind.GenericTypeArguments[0]).Invoke(this, [desk]);
    }

    void OpenOne<TDeed, T>(Desk desk) where TDeed : Deed<T> =>
        desk.Changes<TDeed, Done<T>>((who, deed, work) => Do(work, who, typeof(TDeed).Name, deed.Classes, deed.Do));

    /// <summary>Lets a rule change a player's rows. His account is held first, so that all he does waits for each other.</summary>
    /// <param name="why">stands beside what happens to his vouchers</param>
    public async Task<Done<T>> Do<T>(Work work, string who, string why, IEnumerable<string> classes, Func<Books, T> rule)
    {
        var held = new Dictionary<string, Stored?>();
        var (rows, all) = (new List<Row>(), classes.Append(Prices.Class).Distinct().ToLookup(static name => Rights.Find(name)?.IsGlobal == true));
        foreach (string name in all[false].Order(StringComparer.Ordinal).Prepend(Account.Class))
        {
            var row = held[name] = await store.Lock(work, name, null, who);
            if (row == null && name == Account.Class) throw new CloudException(Refused.NotFound, "this player hasn't come in yet");
            rows.Add(row != null ? new(row.Sent) : Row.Empty(name));
        }
        rows.AddRange((await store.Everybodys(work, [.. all[true]])).Select(static row => new Row(row.Sent)));
        int vouchers = rows[0].As<Account>().voucher;
        var books = new Books(clock.GetUtcNow().UtcDateTime, Random.Shared, rows);
        T got = rule(books);
        var told = new List<RowData>();
        foreach (var row in rows.Where(row => held.ContainsKey(row.Class)))
            if (row.Changed.Count > 0) told.Add(Rights.ForOwner((await store.Keep(work, row.Class, who, held[row.Class], row.Changed)).Sent));
            // Another device of his may have done the same a moment ago: then this one doesn't know it yet.
            else if (row.Class != Account.Class && held[row.Class] is { } known) told.Add(Rights.ForOwner(known.Sent));
        if (rows[0].As<Account>().voucher is var now && now != vouchers)
            await store.Add(work, who, new VoucherChange(why, "", now - vouchers, now));
        return new(got, [.. told]);
    }
}
