using Velmora.Client.Rewards;

namespace Velmora.Client.Shop;

/// <summary>
/// Unlocks a hero, skin or emoticon for the player. Payment and item are saved together: either both succeed, or
/// neither does.
/// <code>
/// PurchaseDialog.Open(Scene, Offer.OfHero(hero), onUnlock: Refresh);
/// </code>
/// </summary>
public static class PurchaseDialog
{
    /// <summary>
    /// Whether the player can start a purchase. This is false while another purchase is in progress, on any screen.
    /// </summary>
    static readonly PerPlayer<bool> isUnlockClickable = new(static () => true);

    static UserManager Player => UserManager.Instance;

    /// <summary>Asks how the player wants to pay.</summary>
    /// <param name="onUnlock">called when the player owns the item</param>
    public static void Open(Scene scene, Offer offer, Action onUnlock)
    {
        var buyWindow = Panel.GetOrCreate<ShopBuyView>(scene);
        void HandleUnlock()
        {
            buyWindow.Hide(offer.Title);
            onUnlock();
        }
        buyWindow.Show(offer.Portrait, offer.Title, offer.Coins, offer.Vouchers, offer.OriginalVouchers,
            () => CoinUnlock(scene, offer, HandleUnlock), () => VoucherUnlock(scene, offer, HandleUnlock));
    }

    /// <summary>Buys an item with coins.</summary>
    public static Task CoinUnlock(Scene scene, Offer offer, Action onUnlock)
    {
        return Purchase(scene, offer, onUnlock, Pay, outcome => outcome.GetFailureText(FailureTexts.CoinPurchase));

        async Task<Outcome> Pay()
        {
            if (Player.Coin < offer.Coins) return Outcome.InsufficientBalance;
            var purchase = new BuyItem(offer.Kind, offer.Key, WithVouchers: false, offer.Coins);
            var (outcome, _) = await TapDataStorage.Instance.Execute(purchase);
            return outcome;
        }
    }

    /// <summary>
    /// Buys an item with vouchers. Players who don't have enough vouchers can buy some, after which the purchase is
    /// repeated. During a match, they only see a message.
    /// </summary>
    public static Task VoucherUnlock(Scene scene, Offer offer, Action onUnlock)
    {
        return Purchase(scene, offer, onUnlock, Pay, HandleFailure);

        async Task<Outcome> Pay()
        {
            if (Player.Voucher < offer.Vouchers) return Outcome.InsufficientBalance;
            var purchase = new BuyItem(offer.Kind, offer.Key, WithVouchers: true, offer.Vouchers);
            var (outcome, _) = await TapDataStorage.Instance.Execute(purchase);
            return outcome;
        }

        string HandleFailure(Outcome outcome)
        {
            if (outcome == Outcome.InsufficientBalance && scene.IsLoaded && Player.Voucher < offer.Vouchers)
            {
                if (RunningMatches.Current != null) return outcome.GetFailureText(FailureTexts.Reward);
                var voucherWindow = Panel.GetOrCreate<InsufficientVoucherView>(scene);
                voucherWindow.Offer(offer.Vouchers - Player.Voucher, offer.Title,
                    () => VoucherUnlock(scene, offer, onUnlock));
                if (voucherWindow.IsOpen) Panel.GetOrCreate<ShopBuyView>(scene).Hide();
                return "";
            }
            return outcome.GetFailureText(offer.Type switch
            {
                UnlockType.Hero => FailureTexts.Hero,
                UnlockType.Skin => FailureTexts.Skin,
                UnlockType.EmoticonPack => FailureTexts.EmoticonPack,
                _ => FailureTexts.Emoticon
            });
        }
    }

    /// <summary>Runs a purchase, or claims a gift, unless another purchase is in progress.</summary>
    public static async Task RunExclusively(Scene scene, Func<Task> purchase)
    {
        if (!isUnlockClickable.Value)
        {
            ShowToast(scene, "请勿重复点击");
            return;
        }
        isUnlockClickable.Value = false;
        try { await purchase(); }
        finally { isUnlockClickable.Value = true; }
    }

    /// <param name="handleFailure">may offer vouchers; returns the message, or "" for none</param>
    static Task Purchase(Scene scene, Offer offer, Action onUnlock, Func<Task<Outcome>> pay,
        Func<Outcome, string> handleFailure) => RunExclusively(scene, async () =>
    {
        string accountId = Player.ObjectId;
        var outcome = await pay();
        if (accountId != Player.ObjectId) return;
        if (outcome == Outcome.Changed)
        {
            ShowToast(scene, ErrorTexts.SituationChanged);
            if (scene.IsLoaded && Panel.GetOrCreate<ShopBuyView>(scene).IsOpen)
                Open(scene, offer.AtCurrentPrice, onUnlock);
            return;
        }
        if (outcome is not (Outcome.Done or Outcome.AlreadyDone))
        {
            ShowToast(scene, handleFailure(outcome), offer.Title);
            return;
        }
        AddToQuickChat(scene, offer);
        if (!scene.IsLoaded) return;
        onUnlock();
        GUISoundManager.Instance?.PlayPurchaseSound();
        // If the new hero or skin is being presented, a message isn't necessary.
        if (scene.Root.GetComponentInChildren<ClaimRewardsView>() is not { IsOpen: true }) ShowToast(scene, "解锁成功");
    });

    /// <summary>Adds new emoticons to those that the player can use in matches, if there is room.</summary>
    static void AddToQuickChat(Scene scene, Offer offer)
    {
        int[] newEmoticons =
        [
            .. from pack in EmoticonList.emoticonPacks
               from emoticon in pack.emoticons
               where offer.Type == UnlockType.Emoticon && offer.Key == emoticon.Key
                   || offer.Type == UnlockType.EmoticonPack && offer.Key == pack.name
               select emoticon.index
        ];
        if (newEmoticons.Length == 0) return;
        var preferences = scene.App.Preferences;
        QuickChatSet.Emoticons.Store(preferences,
            [.. QuickChatSet.Emoticons.Read(preferences).Union(newEmoticons).Take(QuickChatSet.Emoticons.Places)]);
    }

    static void ShowToast(Scene scene, string term, string name = "")
    {
        if (term != "" && scene.IsLoaded)
            MessagesUI.AddTo(scene)
                .AddMessageRaw(MenuManager.Localization(term).Replace("{0}", MenuManager.Localization(name)), "",
                    MessageLevel.None);
    }
}
