using Velmora.Client.Core;

namespace Velmora.Client.Heroes;

/// <summary>All sets of heirlooms, and places for more: the next one costs more than the one before.</summary>
/// <param name="worn">the set that the hero wears now</param>
/// <param name="use">he wears this one from now on</param>
/// <param name="renamed">a set is called otherwise now</param>
sealed class InheritPageView(Func<int> worn, Action<int> use, Action renamed) : Panel("", "sets")
{
    /// <summary>By how many the player has already.</summary>
    static readonly int[] price = [0, 0, 0, 100, 200, 300, 400, 600, 800, 1000, 1200, 1200, 1400, 1400, 1600, 1600, 1800, 1800, 2000, 2000];

    [Id("itemParent2")] readonly Rows itemParent = null!;
    [Id("attributeItems2")] readonly Rows attributeItems = null!;

    InheritPageItems items = null!;

    static UserManager Player => UserManager.Instance;

    protected override void OnCreate()
    {
        items = new(Widgets, itemParent, attributeItems, worn, use, renamed);
        itemParent.OnTap(OnUnlock, "unlockBtn");
    }

    public override void Open()
    {
        items.Show(price.Length);
        base.Open();
    }

    void OnUnlock(int entry)
    {
        GUISoundManager.Instance?.PlayCommonButtonClick();
        int had = Player.inheritPageInfos.Count, cost = price[had - 1];
        string question = string.Format(MenuManager.Localization("确定花费<color=#FED702>{0}</color>竞技券购买新的传承页吗？"), cost);
        PopUpUI.Of(Scene).ShowRaw(MenuManager.Localization("提示"), question, MenuManager.Localization("确定"), MenuManager.Localization("取消"), () => _ = Cloud.Alone(() => Unlock(entry, had, cost)));
    }

    /// <param name="had">the sets that he had when he was told the price: with another one it is higher</param>
    async Task Unlock(int entry, int had, int cost)
    {
        var page = new InheritPage { name = MenuManager.Localization("传承页") + (had + 1), ids = [.. new int[GearPage.Places]] };
        Change? Goods() => had != Player.inheritPageInfos.Count ? null : new("InheritForm") { Set = new Fields { ["inheritPageInfos"] = Player.inheritPageInfos.Append(page) } };
        if (await GearPayment.PayCash(this, cost, Goods, () => Player.inheritPageInfos.Add(page)) && !IsDestroyed) items.Unlock(entry);
    }
}
