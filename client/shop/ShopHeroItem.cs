namespace Velmora.Client.Shop;

/// <summary>
/// A card on a shelf: its picture, its name, and what it costs. A price in coins and one in vouchers stand beside each other, one alone in
/// the middle.
/// </summary>
static class ShopHeroItem
{
    public static void Show(Node row, Offer offer)
    {
        bool isOwned = offer.IsOwned, isForBoth = offer is { Coins: not 0, Vouchers: > 0 }, isOnSale = offer.Original != 0 && !isOwned;
        row.Find<Widget>("portrait").Look = offer.Look;
        string name = MenuManager.Localization(offer.Name);
        row.Find<Widget>("heroName").Text = offer.Title.Replace(name + " ", name + "\n");             // a skin's stands below his own
        row.Find("haveObj").Visible = isOwned;
        Price("coinObj", "coinTxt", offer.Coins, UserManager.Instance.Coin, offer.Coins != 0);
        Price("voucherObj", "voucherTxt", offer.Vouchers, UserManager.Instance.Voucher, isForBoth);
        Price("voucherHorizontalLayout", "voucherHorizontalTxt", offer.Vouchers, UserManager.Instance.Voucher, offer.Vouchers > 0 && !isForBoth);
        foreach (var before in row.FindAll<Widget>("voucherOriginalTxts")) (before.Visible, before.Text) = (isOnSale, Numbers.Of(offer.Original));
        if (row.Seek("sale") is { } tag) tag.Visible = isOnSale;
        if (row.Seek("prices") is { } prices) prices.At.X = isOnSale ? -22 : 0;                       // makes room for the old one

        void Price(string group, string label, int price, int purse, bool isShown)
        {
            if (row.Seek(group) is not { } place) return;
            place.Visible = isShown && !isOwned;
            place.Find<Widget>(label).Text = Numbers.Of(price);
            PriceTag.Dress(place, price <= purse);
        }
    }

    /// <summary>The daily gift stands among the cards.</summary>
    /// <param name="isReceived">null: this is none</param>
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
        foreach (string other in (string[])["voucherHorizontalLayout", "haveObj", "sale"]) row.Find(other).Visible = false;
    }
}
