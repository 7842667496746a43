using Velmora.Sim;

namespace Velmora.Client.Shop;

/// <summary>
/// The panel that sells the starter pack: a hero and a skin of the player's choice, and coins. Players can buy it once.
/// </summary>
public sealed class NoviceGiftPackView() : PaymentPanel("starter", "NoviceGiftPackView")
{
    const string NotAvailable = "功能暂未开放";

    [Id] readonly ScrollList heros = null!, skins = null!;
    [Id] readonly Widget model = null!, offersTxt = null!, rechargeBtn = null!;

    Offer[] heroOffers = [], skinOffers = [];
    Offer? chosenHero, chosenSkin;

    static PaymentChannel Channel => PaymentChannel.Current;

    protected override void OnCreate()
    {
        BindList(heros, () => heroOffers, () => chosenHero, chosen => chosenHero = chosen);
        BindList(skins, () => skinOffers, () => chosenSkin, chosen => chosenSkin = chosen);
        rechargeBtn.OnTapAsync(OnRechargeClick);
    }

    /// <summary>
    /// How much more than the pack its cheapest hero and skin cost in the shop: in percent, rounded down to hundreds.
    /// Items that the player owns don't count.
    /// </summary>
    int ExtraValue
    {
        get
        {
            int price = PurchaseDelivery.PackInVouchers;
            int value = FindLowestPrice(heroOffers) + FindLowestPrice(skinOffers);
            return (value - price) / price * 100;
        }
    }

    /// <summary>Returns the lowest price in vouchers; 0 if the player owns all items.</summary>
    static int FindLowestPrice(Offer[] offers) => offers.Where(static offer => !offer.IsOwned)
        .Select(static offer => offer.Vouchers).DefaultIfEmpty().Min();

    /// <summary>
    /// Fills a list with items. A tap selects an item, and another tap deselects it. Items that the player owns can't
    /// be selected.
    /// </summary>
    void BindList(ScrollList list, Func<Offer[]> offers, Func<Offer?> getChosen, Action<Offer?> setChosen)
    {
        list.Bind = (card, i) =>
        {
            var offer = offers()[i];
            card.Find<Widget>("image").Look = offer.Look;
            card.Find<Widget>("nameTxt").Text = offer.TitleInTwoLines;
            card.Find("alreadyOwned").Visible = offer.IsOwned;
            card.Find("chosen").Visible = getChosen()?.Key == offer.Key;
        };
        list.OnTap(i =>
        {
            var offer = offers()[i];
            if (offer.IsOwned)
            {
                ShowToast("已拥有");
                return;
            }
            bool isNewChoice = getChosen()?.Key != offer.Key;
            setChosen(isNewChoice ? offer : null);
            if (isNewChoice) model.Look = offer.Portrait;
            list.Refresh();
        });
    }

    protected override void OnShow()
    {
        heroOffers = [.. PurchaseDelivery.PackHeroes.Select(key => Offer.OfHero(Hero(key)))];
        skinOffers = [.. PurchaseDelivery.PackSkins.Select(key => Offer.OfSkin(Hero(key.Split('_')[0]),
            int.Parse(key.Split('_')[1])))];
        offersTxt.Visible = ExtraValue > 0;
        offersTxt.Text = $"{MenuManager.Localization("优惠")}{ExtraValue}%";
        // The player may have bought a selected item somewhere else.
        if (chosenHero is { IsOwned: true }) chosenHero = null;
        if (chosenSkin is { IsOwned: true }) chosenSkin = null;
        var shownOffer = chosenHero ?? chosenSkin
            ?? heroOffers.Concat(skinOffers).FirstOrDefault(static offer => !offer.IsOwned);
        if (shownOffer != null) model.Look = shownOffer.Portrait;
        (heros.Count, skins.Count) = (heroOffers.Length, skinOffers.Length);
        heros.Refresh();
        skins.Refresh();
        (rechargeBtn.Text, rechargeBtn.Enabled) = Channel.Pack is { } pack
            ? (pack.priceString, true) : (MenuManager.Localization(NotAvailable), false);
        _ = Cloud.RunAndLogErrors(ShowPaid);

        static HeroInfo Hero(string name) => GameData.Heroes.First(hero => hero.HeroName == name);
    }

    /// <summary>
    /// Changes the button if the player has paid on another device. They then only have to choose the items.
    /// </summary>
    async Task ShowPaid()
    {
        if (await IsPaid() && !IsDestroyed)
        {
            rechargeBtn.Text = MenuManager.Localization("领取");
            rechargeBtn.Enabled = true;
        }
    }

    static async Task<bool> IsPaid() =>
        (await Cloud.Connection.Request(new ListUndeliveredPurchases())).Contains(Products.NoviceGiftPack);

    async Task OnRechargeClick()
    {
        if ((chosenHero == null && !heroOffers.All(static offer => offer.IsOwned))
            || (chosenSkin == null && !skinOffers.All(static offer => offer.IsOwned)))
        {
            ShowToast("请选择奖励");
            return;
        }
        PendingPurchase.Pack = (chosenHero?.Key ?? "", chosenSkin?.Key ?? "");
        string? failure = await LoadingOverlay.ShowWhile(Node, GetPack());
        if (IsDestroyed) return;
        Scene.Root.GetComponentInChildren<Lobby.PlayerSummary>()?.UpdateStarterPack();
        if (failure == null) BuySuccess();
        else ShowToast(failure);
    }

    /// <summary>Collects a pack that has been paid for on any device, or buys one.</summary>
    static async Task<string?> GetPack()
    {
        int deliveredBefore = TapCloud.Instance.CountDelivered(Products.NoviceGiftPack);
        await TapCloud.Instance.CollectPaidProducts();
        if (TapCloud.Instance.CountDelivered(Products.NoviceGiftPack) > deliveredBefore) return null;
        return Channel.Pack is { } pack ? await Channel.Buy(pack, pack.name) : NotAvailable;
    }

    /// <summary>Closes the panel after the player has received the pack.</summary>
    void BuySuccess()
    {
        Widgets.Visible = false;
        GUISoundManager.Instance?.PlayPurchaseSound();
        ShowToast("购买成功");
    }
}
