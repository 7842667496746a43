namespace Velmora.Client.Shop;

/// <summary>
/// Fills a card of the shop with a hero, a skin, an emoticon or the daily gift. Two prices are side by side, and a
/// single price is centred.
/// </summary>
static class ShopHeroItem
{
    public static void Show(Node row, Offer offer)
    {
        bool isOwned = offer.IsOwned, isForBoth = offer is { Coins: not 0, Vouchers: > 0 },
            isOnSale = offer.OriginalVouchers != 0 && !isOwned;
        row.Find<Widget>("portrait").Look = offer.Look;
        row.Find<Widget>("heroName").Text = offer.TitleInTwoLines;
        row.Find("haveObj").Visible = isOwned;
        ShowPrice("coinObj", "coinTxt", offer.Coins, UserManager.Instance.Coin, offer.Coins != 0);
        ShowPrice("voucherObj", "voucherTxt", offer.Vouchers, UserManager.Instance.Voucher, isForBoth);
        ShowPrice("voucherHorizontalLayout", "voucherHorizontalTxt", offer.Vouchers, UserManager.Instance.Voucher,
            offer.Vouchers > 0 && !isForBoth);
        foreach (var oldPrice in row.FindAll<Widget>("voucherOriginalTxts"))
        {
            oldPrice.Visible = isOnSale;
            oldPrice.Text = Numbers.Format(offer.OriginalVouchers);
        }
        if (row.FindOrNull("sale") is { } tag) tag.Visible = isOnSale;
        // Makes room for the old price.
        if (row.FindOrNull("prices") is { } prices) prices.Position.X = isOnSale ? -22 : 0;

        void ShowPrice(string group, string label, int price, int balance, bool isShown)
        {
            if (row.FindOrNull(group) is not { } place) return;
            place.Visible = isShown && !isOwned;
            place.Find<Widget>(label).Text = Numbers.Format(price);
            PriceTag.ApplyStyle(place, price <= balance);
        }
    }

    /// <summary>Shows the daily gift as one of the cards.</summary>
    /// <param name="isReceived">whether the player has claimed the gift; null if the card shows something else</param>
    public static void ShowGift(Node row, bool? isReceived)
    {
        var free = row.Find<Widget>("freeObj");
        free.Visible = isReceived != null;
        free.Enabled = isReceived != true;
        free.Text = MenuManager.Localization(isReceived == true ? "已领取" : "免费");
        row.Find("freeRedDot").Visible = isReceived == false;
        var gift = row.Find<Widget>("gift");
        gift.Visible = isReceived != null;
        gift.Look = isReceived == true ? "gift_base" : "gift";
        row.Find("portrait").Visible = isReceived == null;
        ((Widget)row).Look = isReceived == null ? "card" : "card_selected";
        if (isReceived == null) return;
        row.Find<Widget>("heroName").Text = MenuManager.Localization("每日礼包");
        foreach (string unusedId in (string[])["voucherHorizontalLayout", "haveObj", "sale"])
            row.Find(unusedId).Visible = false;
    }
}
