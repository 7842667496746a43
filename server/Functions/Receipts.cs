using Dapper;

namespace Velmora.Server;

/// <summary>
/// What was paid for and not yet handed out. Whoever takes the money leaves a receipt; each serves once. What clients write
/// about their orders proves nothing.
/// </summary>
sealed class Receipts(Database database, Records records, Ids ids, TimeProvider clock, bool isTrial)
{
    const string Receipt = "_Receipt";

    static readonly TimeSpan LongestCard = TimeSpan.FromDays(CardPeriod.Days);

    /// <summary>Days begin there.</summary>
    public static readonly TimeSpan Beijing = TimeSpan.FromHours(8);

    public void Open(Desk desk)
    {
        desk.Changes<BuyOnTrial, string>(async (who, buy, work) =>
        {
            if (!isTrial) throw new CloudException(Refused.NotAvailable, "buying is not available here");
            string transaction = "trial-" + ids.Next();
            await Leave(work, who, buy.Key, transaction);
            return transaction;
        });
        desk.Answers<ListPaid, string[]>((who, _) => database.Read(async c =>
            (await c.QueryAsync<string>("select data->>'key' from record where class = '_Receipt' and owner = @who order by created, id", new { who })).ToArray()));
        records.Demand("MonthlyCardForm", async (work, owner, before, after) =>
        {
            DateTime old = End(before), end = End(after), now = clock.GetUtcNow().UtcDateTime + Beijing;
            if (end <= old) return;
            if (end > (old > now ? old : now) + LongestCard) throw new CloudException(Refused.Forbidden, "a card runs for 30 days");
            if (!await Use(work, owner, Products.MonthlyCard)) throw new CloudException(Refused.Forbidden, "nobody has paid for this card");
        });
        records.Demand("UserForm", async (work, owner, before, after) =>
        {
            if (HasPack(after) && !HasPack(before) && !await Use(work, owner, Products.NoviceGiftPack)) throw new CloudException(Refused.Forbidden, "nobody has paid for this pack");
        });
    }

    /// <summary>For the payment side: a payment that it reports twice counts once.</summary>
    public async Task<bool> Leave(Work work, string account, string key, string transaction) =>
        await records.Insert(work, Receipt, transaction, account, new Fields { ["key"] = key }, isOnly: false) != null;

    /// <summary>Call it with the account's row held, so that nobody else takes the same one.</summary>
    public static async Task<bool> Use(Work work, string account, string key) => await work.Execute("""
        delete from record where class = '_Receipt' and id =
            (select id from record where class = '_Receipt' and owner = @account and data->>'key' = @key order by created, id limit 1)
        """, new { account, key }) > 0;

    static bool HasPack(Dictionary<string, System.Text.Json.JsonElement> account) =>
        account.TryGetValue("isBuyNoviceGiftPack", out var has) && has.ValueKind == System.Text.Json.JsonValueKind.True;

    static DateTime End(Dictionary<string, System.Text.Json.JsonElement> card) =>
        card.TryGetValue("endTime", out var end) ? CloudJson.Read<DateTime?>(end) ?? default : default;
}
