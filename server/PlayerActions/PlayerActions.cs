using System.Reflection;

namespace Velmora.Server;

/// <summary>A change of a player's vouchers.</summary>
/// <param name="key">The action that has changed the number of vouchers.</param>
/// <param name="content">Unused, always empty.</param>
/// <param name="amount">How many vouchers the player has gained, or lost if it is negative.</param>
/// <param name="voucher">How many vouchers the player has after the change.</param>
sealed record VoucherChange(string key, string content, int amount, int voucher) : IRow
{
    public static string Class => "_VoucherChange";
}

/// <summary>
/// Carries out what players do with their own data, see <see cref="PlayerAction{T}"/>. Clients can request every player
/// action of the rules. Requests that also need other players' rows check those first, and then call
/// <see cref="Execute"/>.
/// </summary>
sealed class PlayerActions(RowStore store, TimeProvider clock)
{
    public void RegisterHandlers(RequestDispatcher dispatcher)
    {
        var register = GetType().GetMethod(nameof(RegisterAction), BindingFlags.NonPublic | BindingFlags.Instance)!;
        foreach (var action in typeof(PlayerAction<>).Assembly.GetTypes())
            if (action.BaseType is { IsGenericType: true } baseType
                && baseType.GetGenericTypeDefinition() == typeof(PlayerAction<>))
                register.MakeGenericMethod(action, baseType.GenericTypeArguments[0]).Invoke(this, [dispatcher]);
    }

    void RegisterAction<TAction, T>(RequestDispatcher dispatcher) where TAction : PlayerAction<T> =>
        dispatcher.HandleChange<TAction, ActionResult<T>>((accountId, action, transaction) =>
            Execute(transaction, accountId, typeof(TAction).Name, action.Classes, action.Apply));

    /// <summary>
    /// Lets a rule change a player's rows. The account is locked first, so that a player's actions wait for each other.
    /// </summary>
    /// <param name="reason">The reason that is stored with a change of vouchers.</param>
    public async Task<ActionResult<T>> Execute<T>(Transaction transaction, string accountId, string reason,
        IEnumerable<string> classes, Func<ActionContext, T> rule)
    {
        var lockedRows = new Dictionary<string, StoredRow?>();
        var rows = new List<Row>();
        string[] allClasses = [.. classes.Append(Prices.Class).Distinct()];
        string[] globalClasses = [.. allClasses.Where(static name => RowPolicy.Find(name)?.IsGlobal == true)];
        // Lock the rows always in the same order, the account first, to prevent deadlocks.
        foreach (string name in allClasses.Except(globalClasses).Order(StringComparer.Ordinal).Prepend(Account.Class))
        {
            var row = await store.Lock(transaction, name, id: null, accountId);
            lockedRows[name] = row;
            if (row == null && name == Account.Class)
                throw new CloudException(CloudError.NotFound, "this player hasn't entered the game yet");
            rows.Add(row != null ? new(row.AsRowData) : Row.Empty(name));
        }
        var globalRows = await store.GetGlobal(transaction, globalClasses);
        rows.AddRange(globalRows.Select(static row => new Row(row.AsRowData)));
        var account = rows[0].As<Account>();            // locked first
        int lastVouchers = account.voucher;
        var context = new ActionContext(clock.GetUtcNow().UtcDateTime, Random.Shared, rows);
        T result = rule(context);
        var changedRows = new List<RowData>();
        foreach (var row in rows.Where(row => lockedRows.ContainsKey(row.Class) && row.ChangedFields.Count > 0))
        {
            var savedRow =
                await store.SaveFields(transaction, row.Class, accountId, lockedRows[row.Class], row.ChangedFields);
            changedRows.Add(RowPolicy.ForOwner(savedRow.AsRowData));
        }
        int newVouchers = account.voucher;
        if (newVouchers != lastVouchers)
            await store.Add(transaction, accountId,
                new VoucherChange(reason, "", newVouchers - lastVouchers, newVouchers));
        return new(result, [.. changedRows]);
    }
}
