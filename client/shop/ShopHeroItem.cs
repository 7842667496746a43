namespace Velmora.Client.Shop;

/// <summary>
/// Fills a card of the shop: image, name and price. Two prices are shown side by side, a single one is centred.
/// </summary>
static class ShopHeroItem
{
    public static void Show(Node row, Offer offer)
    {
        bool isOwned = offer.IsOwned, isForBoth = offer is { Coins: not 0, Vouchers: > 0 },
            isOnSale = offer.OriginalVouchers != 0 && !isOwned;
        row.Find<Widget>("portrait").Look = offer.Look;
        string name = MenuManager.Localization(offer.Name);
        // The name of a skin is shown below that of its hero.
        row.Find<Widget>("heroName").Text = offer.Title.Replace(name + " ", name + "\n");
        row.Find("haveObj").Visible = isOwned;
        Price("coinObj", "coinTxt", offer.Coins, UserManager.Instance.Coin, offer.Coins != 0);
        Price("voucherObj", "voucherTxt", offer.Vouchers, UserManager.Instance.Voucher, isForBoth);
        Price("voucherHorizontalLayout", "voucherHorizontalTxt", offer.Vouchers, UserManager.Instance.Voucher,
            offer.Vouchers > 0 && !isForBoth);
        foreach (var oldPrice in row.FindAll<Widget>("voucherOriginalTxts"))
            (oldPrice.Visible, oldPrice.Text) = (isOnSale, Numbers.Format(offer.OriginalVouchers));
        if (row.FindOrNull("sale") is { } tag) tag.Visible = isOnSale;
        // Makes room for the old price.
        if (row.FindOrNull("prices") is { } prices) prices.Position.X = isOnSale ? -22 : 0;

        void Price(string group, string label, int price, int balance, bool isShown)
        {
            if (row.FindOrNull(group) is not { } place) return;
            place.Visible = isShown && !isOwned;
            place.Find<Widget>(label).Text = Numbers.Format(price);
            PriceTag.ApplyStyle(place, price <= balance);
        }
    }

    /// <summary>Shows the daily gift as one of the cards.</summary>
    /// <param name="isReceived">null if this card isn't the gift</param>
    public static void ShowGift(Node row, bool? isReceived)
    {
        var free = row.Find<Widget>("freeObj");
        (free.Visible, free.Enabled) = (isReceived != null, isReceived != true);
        free.Text = MenuManager.Localization(isReceived == true ? "已领取" : "免费");
        row.Find("freeRedDot").Visible = isReceived == false;
        var gift = row.Find<Widget>("gift");
        (gift.Visible, gift.Look) = (isReceived != null, isReceived == true ? "gift_base" : "gift");
        row.Find("portrait").Visible = isReceived == null;
        ((Widget)row).Look = isReceived == null ? "card" : "card_selected";
        if (isReceived == null) return;
        row.Find<Widget>("heroName").Text = MenuManager.Localization("每日礼包");
        foreach (string other in (string[])["voucherHorizontalLayout", "haveObj", "sale"])
            row.Find(other).Visible = false;
    }
}
