namespace Velmora.Client.Core;

/// <summary>The monthly card, and orders for real money.</summary>
public partial class TapDataStorage
{
    public const string Paying = "支付中", Paid = "已支付";
    const int PackCoins = 5000;

    static Fields FirstCard => new(Named) { ["recentCollectionDate"] = "" };

    public Task InitMonthlyCardInfo(DateTime startTime, DateTime endTime) =>
        Init(monthlyCardData, new(FirstCard) { ["startTime"] = startTime, ["endTime"] = endTime });

    /// <param name="isNewRequest">the held row may be older than a purchase</param>
    public Task<Row?> GetMonthlyCardInfo(bool isNewRequest) => If(() => monthlyCardData.Read(isFresh: isNewRequest));

    public Task SetMonthlyCardInfo(DateTime startTime, DateTime endTime) =>
        Set(monthlyCardData, new() { ["userName"] = Player.UserName, ["startTime"] = startTime, ["endTime"] = endTime }, FirstCard);

    /// <summary>A month that was paid for: thirty days more, or from today on. False: it hasn't been written.</summary>
    public async Task<bool> PurchaseMonthlyCard()
    {
        var card = await GetMonthlyCardInfo(isNewRequest: true);
        if (HasFailed("MonthlyCardForm")) return false;
        var today = DateTimeUtil.GetBeiJingTime();
        var (start, end) = CardPeriod.Extend(card?.Time("endTime") is { } last ? new(card.Time("startTime") ?? today.Date, last) : null, today, DateTimeUtil.Clock.GetLocalNow().Date);
        var period = new Fields { ["startTime"] = start, ["endTime"] = end };
        if (!await Saved(new Change("MonthlyCardForm") { Set = period, First = new Fields(FirstCard) })) return false;
        Player.monthlyCardEndTime = end;
        return true;
    }

    /// <summary>The starter pack that was paid for: the hero and skin that the player has chosen, and coins, in one save. False: he has to choose first.</summary>
    public async Task<bool> PurchaseNoviceGiftPack()
    {
        if (PendingPurchase.Pack is not { } pack || userData.Mine?.Flag("isBuyNoviceGiftPack") == true) return false;
        var put = new Dictionary<string, Dictionary<string, System.Text.Json.JsonElement>>();
        if (pack.Hero != "") put["unlockHero"] = new Fields { [pack.Hero] = true };
        if (pack.Skin != "") put["unlockSkins"] = new Fields { [pack.Skin] = true };
        if (!await UpdateCoin(PackCoins, new Change("UserForm") { Put = put, Set = new Fields { ["isBuyNoviceGiftPack"] = true } })) return false;
        if (pack.Hero != "") Player.unlockHero[pack.Hero] = true;
        if (pack.Skin != "") Player.unlockSkin[pack.Skin] = true;
        PendingPurchase.Pack = null;
        return true;
    }

    async Task<bool> Saved(params Change[] changes)
    {
        var rows = await Cloud.OrNone(() => Together(changes, async () => await Cloud.Connection.Ask(new SaveRows(changes)), rows => rows));
        return rows != null && rows.All(row => row != null);
    }

    public Task UpdateCollectionDate(string recentCollectionDate) =>
        Set(monthlyCardData, new() { ["userName"] = Player.UserName, ["recentCollectionDate"] = recentCollectionDate });

    /// <returns>the order's id; empty when it couldn't be made</returns>
    public async Task<string> AddRechargeOrder(string channel, string price, string productName, string thirdPartyOrderNumber) =>
        (await Cloud.OrNone(() => Add(new("RechargeOrderForm")
        {
            First = new Fields(Named)
            {
                ["channel"] = channel, ["productPrice"] = price.Replace("US$", ""), ["productName"] = productName, ["state"] = Paying,
                ["thirdPartyOrderNumber"] = thirdPartyOrderNumber
            }
        })))?.Id ?? "";

    public Task UpdateRechargeOrder(string objectId, string rechargeAmount, string thirdPartyOrderNumber) => Write("RechargeOrderForm", objectId, new()
    {
        ["state"] = Paid, ["rechargeAmount"] = rechargeAmount, ["thirdPartyOrderNumber"] = thirdPartyOrderNumber
    });

    public Task<Row?> GetRechargeOrder(string objectId) => Cloud.OrNone(() => Find("RechargeOrderForm", objectId));
}
