namespace Velmora.Server;

/// <summary>
/// What publishers and the web gateway tell when somebody has paid them. The order only says who that was: players write
/// that row themselves, so nothing else in it counts.
/// </summary>
sealed class Payments(Records records, Receipts receipts, Vouchers vouchers, Ids ids, TimeProvider clock, bool isTrial)
{
    const string Order = "RechargeOrderForm", Card = "MonthlyCardForm", Paid = "已支付";

    public void Open(Desk desk) => desk.Changes<PayOrderOnTrial, bool>((who, pay, work) =>
        isTrial ? Take(work, pay.Order, pay.Product, pay.Transaction, who) : throw new CloudException(Refused.NotAvailable, "buying is not available here"));

    /// <summary>Gives the player what he has paid for, once for each transaction, however often it is told.</summary>
    /// <param name="by">when given, only his orders</param>
    /// <returns>false: that was known</returns>
    public async Task<bool> Take(Work work, string order, string product, string transaction, string? by = null)
    {
        var sold = Products.Find(product) ?? throw new CloudException(Refused.BadRequest, "nobody sells this");
        string? who = await work.First<string>("select owner from record where class = 'RechargeOrderForm' and id = @order", new { order });
        if (who == null || (by != null && by != who)) throw new CloudException(Refused.NotFound, "there is no such order");
        if (await records.Insert(work, "_Payment", transaction, who, new Fields { ["order"] = order, ["product"] = product }, isOnly: false) == null) return false;
        var account = await records.Lock(work, "UserForm", null, who) ?? throw new CloudException(Refused.NotFound, "this player has no account yet");
        if (sold.Key == Products.NoviceGiftPack) await receipts.Leave(work, who, sold.Key, transaction);            // he has still to say what he wants
        else if (sold.Key == Products.MonthlyCard) await Extend(work, who, new Row(account.In("UserForm")).Text("userName"));
        else await vouchers.Add(work, who, account, sold.name, "充值", sold.Vouchers);
        if (await records.Lock(work, Order, order, who) is { } row) await records.Write(work, Order, row, new Fields { ["state"] = Paid, ["rechargeAmount"] = $"{sold.price} USD", ["thirdPartyOrderNumber"] = transaction });
        return true;
    }

    async Task Extend(Work work, string who, string name)
    {
        var today = clock.GetUtcNow().UtcDateTime + Receipts.Beijing;
        var row = await records.Lock(work, Card, null, who);
        var known = row == null ? null : new Row(row.In(Card));
        var card = CardPeriod.Extend(known?.Time("endTime") is { } end ? new(known.Time("startTime") ?? today.Date, end) : null, today, today);
        var period = new Fields { ["startTime"] = card.Start, ["endTime"] = card.End };
        if (row != null) await records.Replace(work, Card, row, new Fields(row.Fields.Where(field => !period.ContainsKey(field.Key)).Concat(period)));
        else await records.Insert(work, Card, ids.Next(), who, new Fields(period) { ["userId"] = who, ["userName"] = name, ["recentCollectionDate"] = "" }, isOnly: true);
    }
}
