/*
 * Shows the four pages of the shop and turns taps into purchases or a claim of the gift. OnCreate
 * ties each ScrollList to its entry in offers, which Fill reloads from ShopCatalogue when the
 * panel is shown or its data changes. A tap on an item goes through Choose to PurchaseDialog,
 * which calls back OnUnlocked after success. The toggles, listIds, offers and lists share one page
 * order: discounts, heroes, skins, emoticons.
 */
using Velmora.Client.Rewards;

namespace Velmora.Client.Shop;

/// <summary>
/// The shop: the daily gift and discounts, heroes, skins, emoticons. A tap on a card asks how to pay for it.
/// </summary>
public sealed class ShopView() : Panel("shop", opens: static sounds => sounds.PlayShopButtonSound())
{
    /// <summary>Number of cards before the discounts on the first page: only the daily gift.</summary>
    const int GiftCount = 1;

    static readonly string[] toggles = ["toggle0", "toggle1", "toggle2", "toggle3"],
        listIds = ["giftPackContent", "heroContent", "skinContent", "emoticonContent"];

    [Id] readonly Node dailyGiftPackRedDots = null!;

    /// <summary>
    /// Refilled in place, never replaced: the handlers from OnCreate hold references to the lists
    /// of pages 1 to 3.
    /// </summary>
    readonly List<Offer>[] offers = [[], [], [], []];
    ScrollList[] lists = [];
    Pages pages = null!;

    protected override void OnCreate()
    {
        pages = new(Widgets, toggles, listIds);
        lists = [.. listIds.Select(Widgets.Find<ScrollList>)];
        lists[0].Bind = (row, i) =>
        {
            ShopHeroItem.ShowGift(row, i < GiftCount ? DailyGift.IsReceived : null);
            if (i >= GiftCount) ShopHeroItem.Show(row, offers[0][i - GiftCount]);
        };
        lists[0].OnTapAsync(i =>
        {
            if (i < GiftCount) return ClaimDailyGift();
            Choose(offers[0][i - GiftCount]);
            return Task.CompletedTask;
        });
        for (int i = 1; i < lists.Length; i++)
        {
            // A local for each pass, because the lambdas run later, when i is 4 and offers[i]
            // would be out of range.
            var pageOffers = offers[i];
            lists[i].Bind = (row, index) => ShopHeroItem.Show(row, pageOffers[index]);
            lists[i].OnTap(index => Choose(pageOffers[index]));
        }
    }

    protected override void OnShow()
    {
        pages.Show(0);
        foreach (var content in lists) content.Offset = 0;
        Fill();
    }

    protected override void OnDataChanged() => Fill();

    void Fill()
    {
        List<Offer>[] newOffers =
            [ShopCatalogue.GetDiscounts(), ShopCatalogue.GetHeroes(), ShopCatalogue.GetSkins(),
                ShopCatalogue.GetEmoticons()];
        for (int i = 0; i < offers.Length; i++)
        {
            offers[i].Clear();
            offers[i].AddRange(newOffers[i]);
            // With 3 discounts, page 0 has 4 cards, and card 1 shows offers[0][0]. Without
            // discounts, the gift card remains.
            lists[i].Count = offers[i].Count + (i == 0 ? GiftCount : 0);
            lists[i].Refresh();
        }
        dailyGiftPackRedDots.Visible = !DailyGift.IsReceived;
    }

    void Choose(Offer offer)
    {
        if (!offer.IsOwned)
        {
            PurchaseDialog.Open(Scene, offer, () => OnUnlocked(offer));
        }
        else if (offer.Type is UnlockType.Hero or UnlockType.Skin) ShowToast("已拥有");
    }

    /// <summary>
    /// Moves a bought item to the end of its page, and updates all cards. Heroes with a discount are on two pages.
    /// </summary>
    void OnUnlocked(Offer boughtOffer)
    {
        foreach (var pageOffers in offers)
        {
            // Compares type and key only, as the discounted and the regular offer of a hero can
            // differ in coins. Moving items keeps the list's length, so Count stays valid.
            var boughtOffers = pageOffers.FindAll(offer => offer.Type == boughtOffer.Type
                && offer.Key == boughtOffer.Key);
            pageOffers.RemoveAll(boughtOffers.Contains);
            pageOffers.AddRange(boughtOffers);
        }
        foreach (var content in lists) content.Refresh();
        // Runs before PurchaseDialog checks for an open ClaimRewardsView, which replaces its
        // success message.
        if (IsOpen && boughtOffer.Type is UnlockType.Hero or UnlockType.Skin
            && RewardHeroInfo.Of(boughtOffer.Key) is { } heroOrSkin)
            GetOrCreate<ClaimRewardsView>(Scene).ShowNew(heroOrSkin);
    }

    /// <summary>
    /// Shares PurchaseDialog's lock, so a claim and a purchase can't overlap.
    /// </summary>
    Task ClaimDailyGift() => DailyGift.IsReceived ? Task.CompletedTask
        : PurchaseDialog.RunExclusively(Scene, async () =>
    {
        var (outcome, coins) = await DailyGift.Claim();
        if (IsDestroyed) return;
        lists[0].Refresh();
        dailyGiftPackRedDots.Visible = !DailyGift.IsReceived;
        if (coins > 0) RewardFlight.Unwrap(Scene, RewardInfo.Coins(coins), lists[0].GetEntryCentre(0));
        ShowToast(outcome == Outcome.Done
            ? new LocalizedText("获得{0}金币", coins) : outcome.GetFailureText(FailureTexts.Reward));
    });
}
