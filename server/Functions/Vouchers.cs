/*
 * Changes a player's voucher balance on request. Change locks the UserForm row, lets Amount turn
 * the request's key into a signed amount, and refuses what the balance can't cover. Add then
 * writes the new balance with a _VoucherChange row that records the reason, and only after that
 * are the bought rows saved.
 */
using System.Globalization;
using System.Text.Json;

namespace Velmora.Server;

/// <summary>The premium currency. Only the server changes it, and it knows what everything costs.</summary>
sealed class Vouchers(Records records, Ids ids, TimeProvider clock)
{
    const int Done = 0, Failed = 1, TooFew = 2;

    /// <summary>
    /// The digits at the end of a key are its price, so a new key must end in what it costs.
    /// </summary>
    static readonly string[] prices =
    [
        "BuyHero128", "BuyHero158", "BuyHero188", "BuyHero288", "BuyHero388", "BuyHero488", "BuySkin388", "BuySkin588", "BuySkin688",
        "BuyDiscountHero48", "BuyDiscountHero58", "BuyEmoticon80", "BuyEmoticonPack488", "BuyNoviceGiftPack80", "ChangeNickName99"
    ];

    public async Task<object> Change(string who, JsonElement parameters, Work work)
    {
        var asked = CloudJson.Read<VoucherRequest>(parameters);
        if (asked.userId != who) throw new CloudException(Refused.Forbidden, "everybody changes his own vouchers");
        // Locked before the balance is read, so two purchases at once can't spend the same
        // vouchers.
        if (await records.Lock(work, "UserForm", null, who) is not { } row) return new { code = Failed, voucher = 0 };
        int balance = new Row(row.In("UserForm")).Int("voucher");
        int? amount = await Amount(work, who, asked);
        // With 100 vouchers, "BuyHero128" would leave -28, so the answer is TooFew and the balance
        // stays 100.
        if (amount == null || balance + amount < 0) return new { code = amount == null ? Failed : TooFew, voucher = balance };
        balance = await Add(work, who, row, asked.key, asked.content, amount.Value);
        return new { code = Done, voucher = balance, rows = await records.Save(work, who, asked.buys ?? [], isPaid: true) };
    }

    /// <summary>Changes the balance of an account that the caller holds, and writes down why.</summary>
    public async Task<int> Add(Work work, string who, Stored account, string key, string content, int amount)
    {
        // The balance comes from the row passed in, so it must be freshly locked; an older copy
        // would overwrite later changes.
        int balance = new Row(account.In("UserForm")).Int("voucher") + amount;
        await records.Write(work, "UserForm", account, new Fields { ["voucher"] = balance });
        await records.Insert(work, "_VoucherChange", ids.Next(), who, new Fields { ["key"] = key, ["content"] = content, ["amount"] = amount, ["voucher"] = balance }, isOnly: false);
        return balance;
    }

    /// <summary>Null: there is nothing to get for this.</summary>
    async Task<int?> Amount(Work work, string who, VoucherRequest asked)
    {
        // For "BuyHero128" the last character that is no digit is the "o"; the rest, "128",
        // becomes -128.
        if (prices.Contains(asked.key)) return -int.Parse(asked.key.AsSpan(asked.key.AsSpan().LastIndexOfAnyExceptInRange('0', '9') + 1), CultureInfo.InvariantCulture);
        // Both 50 and -50 give -50, and a missing value gives 0. The long is needed because
        // Math.Abs throws for the smallest int.
        if (asked.key == "ReduceVoucher") return -(int)Math.Min(Math.Abs((long)(asked.value ?? 0)), int.MaxValue);      // some callers send what it costs, some what it changes
        if (asked.key == "MonthlyCardReward30") return await IsCardDue(work, who) ? 30 : null;
        // The product is checked first, so no receipt is used up for one that gives no vouchers.
        return Products.OfKey(asked.key) is { Vouchers: > 0 } product && await Receipts.Use(work, who, asked.key) ? product.Vouchers : null;
    }

    /// <summary>While the card runs, once for each day in Beijing.</summary>
    async Task<bool> IsCardDue(Work work, string who)
    {
        var now = clock.GetUtcNow().UtcDateTime + Receipts.Beijing;
        // The end is checked before the day's row is inserted. That row's ID holds player and day,
        // so a second claim on one day gets null.
        return await records.Lock(work, "MonthlyCardForm", null, who) is { } card && new Row(card.In("MonthlyCardForm")).Time("endTime") > now
            && await records.Insert(work, "_CardReward", $"{who}:{now:yyyyMMdd}", who, [], isOnly: false) != null;
    }
}
