namespace Velmora.Client.Heroes;

/// <summary>The player's heirloom sets, and locked rows for more. Each new set costs more than the last.</summary>
/// <param name="getWornSet">returns the set that the hero wears</param>
/// <param name="wearSet">lets the hero wear another set</param>
/// <param name="onRenamed">called after a set has been renamed</param>
sealed class InheritPageView(Func<int> getWornSet, Action<int> wearSet, Action onRenamed) : Panel("", "sets")
{
    [Id("itemParent2")] readonly ScrollList itemParent = null!;
    [Id("attributeItems2")] readonly ScrollList attributeItems = null!;

    InheritPageItems items = null!;

    static UserManager Player => UserManager.Instance;

    protected override void OnCreate()
    {
        items = new(Widgets, itemParent, attributeItems, getWornSet, wearSet, onRenamed);
        itemParent.OnTap(OnUnlock, "unlockBtn");
    }

    public override void Open()
    {
        items.Show(BuyHeirloomSet.Prices.Length);
        base.Open();
    }

    void OnUnlock(int entry)
    {
        int setCount = Player.Heirlooms.inheritPageInfos.Count, cost = BuyHeirloomSet.Prices[setCount - 1];
        string question = string.Format(MenuManager.Localization("确定花费<color=#FED702>{0}</color>竞技券购买新的传承页吗？"), cost);
        PopUpUI.GetOrCreate(Scene).ShowRaw(MenuManager.Localization("提示"), question, MenuManager.Localization("确定"),
            MenuManager.Localization("取消"), () => _ = PressHandler.Run(App, () => Unlock(entry, setCount)));
    }

    /// <param name="setCount">the number of sets when the player saw the price, which rises with each set</param>
    async Task Unlock(int entry, int setCount)
    {
        bool isBought = await HeirloomPayment.Pay(this, new BuyHeirloomSet(setCount), FailureTexts.HeirloomsForTickets);
        if (IsDestroyed) return;
        if (isBought) items.Unlock(entry);
        else items.Show(BuyHeirloomSet.Prices.Length);                 // another device may have bought a set
    }
}
