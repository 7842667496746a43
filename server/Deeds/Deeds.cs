using System.Reflection;

namespace Velmora.Server;

/// <summary>A change of a player's vouchers, and their number afterwards.</summary>
/// <param name="key">The deed that has changed them.</param>
sealed record VoucherChange(string key, string content, int amount, int voucher) : IRow { public static string Class => "_VoucherChange"; }

/// <summary>
/// The service that carries out what players do with their own data, see <see cref="Deed{T}"/>. Clients can request every deed of the
/// rules. Deeds that also need other players' rows check those first, and then call <see cref="Do"/> with a rule.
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

    /// <summary>Lets a rule change a player's rows. The account is locked first, so a player's deeds wait for each other.</summary>
    /// <param name="why">The reason that is stored with a change of vouchers.</param>
    public async Task<Done<T>> Do<T>(Work work, string who, string why, IEnumerable<string> classes, Func<Books, T> rule)
    {
        var held = new Dictionary<string, Stored?>();
        var (rows, all) = (new List<Row>(), classes.Append(Prices.Class).Distinct().ToLookup(static name => Rights.Find(name)?.IsGlobal == true));
        foreach (string name in all[false].Order(StringComparer.Ordinal).Prepend(Account.Class))
        {
            var row = held[name] = await store.Lock(work, name, null, who);
            if (row == null && name == Account.Class) throw new CloudException(Refused.NotFound, "this player hasn't entered the game yet");
            rows.Add(row != null ? new(row.Sent) : Row.Empty(name));
        }
        rows.AddRange((await store.Everybodys(work, [.. all[true]])).Select(static row => new Row(row.Sent)));
        int vouchers = rows[0].As<Account>().voucher;
        var books = new Books(clock.GetUtcNow().UtcDateTime, Random.Shared, rows);
        T got = rule(books);
        var changed = new List<RowData>();
        foreach (var row in rows.Where(row => held.ContainsKey(row.Class) && row.Changed.Count > 0))
            changed.Add(Rights.ForOwner((await store.Keep(work, row.Class, who, held[row.Class], row.Changed)).Sent));
        if (rows[0].As<Account>().voucher is var now && now != vouchers)
            await store.Add(work, who, new VoucherChange(why, "", now - vouchers, now));
        return new(got, [.. changed]);
    }
}
