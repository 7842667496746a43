namespace Velmora.Server;

/// <summary>
/// What publishers and the web gateway tell when somebody has paid them. The order only says who that was: players write
/// that row themselves, so nothing else in it counts.
/// </summary>
sealed class Payments(Records records, Receipts receipts, bool isTrial)
{
    const string Order = "RechargeOrderForm", Paid = "已支付";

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
        await receipts.Leave(work, who, sold.Key != "" ? sold.Key : sold.id, transaction);
        await receipts.Hand(work, who, new());              // a starter pack waits until he has said what he wants
        if (await records.Lock(work, Order, order, who) is { } row) await records.Write(work, Order, row, new Fields { ["state"] = Paid, ["rechargeAmount"] = $"{sold.price} USD", ["thirdPartyOrderNumber"] = transaction });
        return true;
    }
}
