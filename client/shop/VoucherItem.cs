namespace Velmora.Client.Shop;

/// <summary>Fills a card of the top-up page with a product, and with a button that shows the price.</summary>
static class VoucherItem
{
    const float MaxGiftWidth = 320, Margin = 16;

    /// <param name="tier">position among the voucher products; the pile of vouchers in the image grows with it</param>
    public static void Show(Node row, ProductInfo product, int tier)
    {
        bool isCard = product.amount == 0;
        ((Widget)row).Look = isCard ? "row_own" : "row";
        row.Find<Widget>("iconImg").Look = isCard ? "calendar" : "voucher";
        (row.Find("second").Visible, row.Find("third").Visible) = (!isCard && tier > 0, !isCard && tier > 2);
        row.Find<Widget>("titleTxt").Text = RechargeView.TitleOf(product);
        var gift = row.Find<Widget>("contentTxt");
        gift.Visible = product.giveVoucher > 0;
        gift.Text = MenuManager.Localization("赠送{0}点券").Replace("{0}", Numbers.Format(product.giveVoucher));
        gift.Size.X = gift.GetSizeForText(new(MaxGiftWidth, gift.Size.Y)).X + Margin;
        row.Find("noteTxt").Visible = isCard;
        var (button, cardButton) = (row.Find<Widget>("buyBtn"), row.Find<Widget>("cardBtn"));
        (button.Visible, cardButton.Visible) = (!isCard, isCard);
        button.Text = cardButton.Text = product.priceString;
    }
}
