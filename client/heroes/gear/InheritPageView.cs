namespace Velmora.Client.Heroes;

/// <summary>The player's heirloom sets, and locked rows for more. Each new set costs more than the last.</summary>
/// <param name="worn">returns the set that the hero wears</param>
/// <param name="use">lets the hero wear another set</param>
/// <param name="renamed">called after a set has been renamed</param>
sealed class InheritPageView(Func<int> worn, Action<int> use, Action renamed) : Panel("", "sets")
{
    [Id("itemParent2")] readonly ScrollList itemParent = null!;
    [Id("attributeItems2")] readonly ScrollList attributeItems = null!;

    InheritPageItems items = null!;

    static UserManager CurrentUser => UserManager.Instance;

    protected override void OnCreate()
    {
        items = new(Widgets, itemParent, attributeItems, worn, use, renamed);
        itemParent.OnTap(OnUnlock, "unlockBtn");
    }

    public override void Open()
    {
        items.Show(BuyHeirloomSet.Prices.Length);
        base.Open();
    }

    void OnUnlock(int entry)
    {
        int before = CurrentUser.Heirlooms.inheritPageInfos.Count, cost = BuyHeirloomSet.Prices[before - 1];
        string question = string.Format(MenuManager.Localization("确定花费<color=#FED702>{0}</color>竞技券购买新的传承页吗？"), cost);
        PopUpUI.GetOrCreate(Scene).ShowRaw(MenuManager.Localization("提示"), question, MenuManager.Localization("确定"),
            MenuManager.Localization("取消"),
            () => _ = PressHandler.Run(App, () => Unlock(entry, before)));
    }

    /// <param name="before">the number of sets when the player saw the price, which rises with each set</param>
    async Task Unlock(int entry, int before)
    {
        bool isBought = await HeirloomPayment.Pay(this, new BuyHeirloomSet(before), FailureTexts.GearForTickets);
        if (IsDestroyed) return;
        if (isBought) items.Unlock(entry);
        else items.Show(BuyHeirloomSet.Prices.Length);                 // another device may have bought it first
    }
}
