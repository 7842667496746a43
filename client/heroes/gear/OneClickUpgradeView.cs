/*
 * Shows what an upgrade would give and cost, then pays for it with cash or vouchers. Both public
 * Show methods build a new plan, record its subject in chosenHeirloom and page, and call the
 * private Show, which fills the widgets and opens the window. Either pay button runs Upgrade,
 * which rejects an empty plan, awaits the payment and passes the upgraded ids to onUpgraded. Those
 * three fields can change during the wait, so Upgrade works on local copies.
 */
using Velmora.Client.Rewards;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Heroes;

/// <summary>
/// The window that upgrades heirlooms: all heirlooms of a set as far as possible, or a single heirloom by one level.
/// </summary>
/// <param name="onUpgraded">receives the heirlooms that have been upgraded</param>
sealed class OneClickUpgradeView(Action<IReadOnlyCollection<int>> onUpgraded) : Panel("")
{
    /// <summary>Two heirlooms are shown side by side. A single heirloom is this much further to the right.</summary>
    const float SingleHeirloomOffset = 174;

    static readonly Color affordableColour = Screen.Drawing.Colours.Parse("#F0E9C9"),
        unaffordableColour = Screen.Drawing.Colours.Parse("#D73131"), redColor = new(237, 120, 120);

    [Id] readonly Widget titleTxt = null!, cashCountTxt = null!, currentLevelTxt = null!, upgradedLevelTxt = null!,
        tipsTxt = null!;
    [Id] readonly Widget cashBtn = null!, voucherBtn = null!, cashPrice = null!, voucherPrice = null!;

    /// <summary>The heirloom before and after the upgrade, and the arrow between them.</summary>
    [Id] readonly Node currentInherit = null!, upgradedInherit = null!, upgradeIcon = null!;
    [Id] readonly ScrollList stats = null!;

    /// <summary>
    /// Null until one of the public Show methods has run; the row callback and the pay buttons rely
    /// on that order.
    /// </summary>
    UpgradePlan plan = null!;

    /// <summary>The heirloom to upgrade; null for the whole set.</summary>
    InheritInfo? chosenHeirloom;
    /// <summary>
    /// The caller's own list rather than a copy, so planning again sees later changes to the set;
    /// empty for a single heirloom.
    /// </summary>
    IReadOnlyList<int> page = [];
    float firstPieceX;

    static UserManager Player => UserManager.Instance;

    protected override void OnCreate()
    {
        // Read once here, because Show moves this node and needs the original position to move it
        // back.
        firstPieceX = currentInherit.Position.X;
        stats.Bind = (row, i) => ShowGain(row, plan.Attributes[i]);
        cashBtn.OnTapAsync(() => Upgrade(PayCash));
        voucherBtn.OnTapAsync(() => Upgrade(PayVouchers));
    }

    /// <summary>Shows the upgrade of a whole set.</summary>
    public void ShowOneClickUpgrade(IReadOnlyList<int> ids)
    {
        plan = UpgradePlan.CreateForSet(ids);
        chosenHeirloom = null;
        page = ids;
        Show();
    }

    /// <summary>Shows the upgrade of a single heirloom.</summary>
    public void ShowInheritUpgrade(InheritInfo heirloom)
    {
        plan = UpgradePlan.CreateForHeirloom(heirloom);
        chosenHeirloom = heirloom;
        page = [];
        Show();
    }

    /// <summary>Updates the plan, because another device may have upgraded something.</summary>
    protected override void OnDataChanged()
    {
        // The lookup by id makes the new plan start from the level and parts that are owned now;
        // the heirloom must still be owned.
        if (chosenHeirloom == null) ShowOneClickUpgrade(page);
        else ShowInheritUpgrade(HeirloomSets.FindOwned(chosenHeirloom.id)!);
    }

    void Show()
    {
        titleTxt.Text = MenuManager.Localization(chosenHeirloom == null ? "一键升级" : "装备升级");
        foreach (var part in (Node[])[currentLevelTxt, upgradedLevelTxt]) part.Visible = chosenHeirloom == null;
        currentInherit.Visible = chosenHeirloom != null;
        upgradedInherit.Visible = chosenHeirloom != null && !plan.IsHighest;
        upgradeIcon.Visible = chosenHeirloom == null || !plan.IsHighest;
        // At the highest level there is no second heirloom, so the first moves right: from 100 it
        // would go to 274. For a whole set it is hidden, and its position has no effect.
        currentInherit.Position.X = plan.IsHighest ? firstPieceX + SingleHeirloomOffset : firstPieceX;
        if (chosenHeirloom != null) ShowPieces(chosenHeirloom);
        currentLevelTxt.Text = Numbers.Format(plan.Level);
        upgradedLevelTxt.Text = Numbers.Format(plan.UpgradedLevel);
        tipsTxt.Visible = chosenHeirloom == null || plan.IsEmpty;
        tipsTxt.Text = MenuManager.Localization(!plan.IsEmpty ? "优先升级等级低的传承装备" : Obstacle);
        ShowPrices();
        stats.Count = plan.Attributes.Count;
        stats.Refresh();
        Open();
    }

    /// <summary>The reason why nothing can be upgraded.</summary>
    string Obstacle => plan.IsHighest ? "物品已升至最高等级" : "物品不足";

    void ShowPrices()
    {
        cashCountTxt.Text = Numbers.Format(Player.Cash);
        cashPrice.Text = Numbers.Format(plan.Cash);
        voucherPrice.Text = Numbers.Format(plan.Vouchers);
        // False only for a single heirloom below the highest level that lacks parts. Otherwise the
        // buttons stay on even with an empty plan, so that a tap can show the obstacle.
        bool isEnabled = chosenHeirloom == null || plan.IsHighest || !plan.IsEmpty;
        cashBtn.Enabled = isEnabled;
        voucherBtn.Enabled = isEnabled;
        PriceTag.ApplyStyle(cashBtn, "btn_gold", isEnabled && Player.Cash >= plan.Cash);
        PriceTag.ApplyStyle(voucherBtn, "btn_blue", isEnabled && Player.Voucher >= plan.Vouchers);
        cashPrice.Style = cashPrice.Style with { Colour = Player.Cash < plan.Cash
            ? unaffordableColour : affordableColour };
    }

    void ShowPieces(InheritInfo heirloom)
    {
        ShowPiece(currentInherit, heirloom, lacksParts: plan is { IsEmpty: true, IsHighest: false });
        // Clamped, because the preview also appears when parts are missing: 5 parts with 8 needed
        // give 0, not -3, while 12 give 4.
        int debrisLeft = Math.Max(0, heirloom.debris - HeirloomLevel.GetUpgradeDebris(heirloom.level));
        ShowPiece(upgradedInherit, new() { id = heirloom.id, level = heirloom.level + 1, debris = debrisLeft },
            lacksParts: false);
    }

    static void ShowPiece(Node panel, InheritInfo heirloom, bool lacksParts)
    {
        var info = HeirloomSets.FindHeirloom(heirloom.id)!;
        panel.Find<Widget>("bg2").Look = InheritItem.GetCellLook(info);
        panel.Find<Widget>("iconImg3").Look = InheritItem.GetImageLook(info);
        panel.Find<Widget>("levelTxt3").Text = Numbers.Format(heirloom.level);
        panel.Find<Widget>("nameTxt3").Text = MenuManager.Localization(info.Title);
        var name = panel.Find<Widget>("nameTxt3");
        name.Style = name.Style with { Colour = InheritItem.GetColours(info.Quality).Name };
        panel.Find("lightObj").Visible = heirloom.level >= HeirloomLevel.MaxLevel;
        var progress = panel.Find<Widget>("progressValueTxt2");
        InheritItem.ShowProgress(panel.Find<Widget>("progressBar2"), progress, heirloom);
        progress.Style = progress.Style with { Colour = lacksParts ? redColor : Color.White };
    }

    static void ShowGain(Node row, AttributeInfo attribute)
    {
        InheritAttributeItem.Show(row, attribute);
        if (attribute.Type == AttributeType.HealthRegen)
            row.Find<Widget>("attributeTxt").Text = MenuManager.Localization("生命恢复");
        // Without a gain the text is cleared. A single heirloom that only lacks parts still shows
        // one, since its plan fills in the growth of the next level.
        row.Find<Widget>("addValueTxt").Text = attribute.UpgradeableValue == Fp.Zero
            ? "" : InheritAttributeItem.FormatValue(attribute.Type, attribute.UpgradeableValue);
    }

    // ---- paying

    async Task Upgrade(Func<UpgradePlan, Task<bool>> pay)
    {
        // An empty plan still carries a price for display, so it has to stop here, before a
        // request without upgrades is sent.
        if (plan.IsEmpty)
        {
            ShowToast(Obstacle);
            return;
        }
        // Keep the plan whose price the player has seen, because the fields may change before the server responds.
        var boughtPlan = plan;
        var upgradedHeirloom = chosenHeirloom;
        var upgradedPage = page;
        bool isPaid = await pay(boughtPlan);
        if (IsDestroyed) return;
        // Runs after a failed payment too, so that the balance and its colours are current.
        ShowPrices();
        if (!isPaid) return;
        GUISoundManager.Instance?.PlayReceivingRewardSound();
        // Called even if the window has closed or shows something else by now, because the page
        // behind it must still show the new levels.
        onUpgraded(boughtPlan.UpgradedIds);
        if (upgradedHeirloom == null) ShowToast("升级成功");
        else
        {
            string message = string.Format(MenuManager.Localization("升级至{0}级"),
                HeirloomSets.FindOwned(upgradedHeirloom.id)!.level);
            MessagesUI.AddTo(Scene).AddMessageRaw(message, "", MessageLevel.None);
        }
        // Ids are compared because planning again may replace the heirloom object. For sets both
        // ids are null, so the list reference decides. If heirloom 7 was paid for while 9 is now
        // shown, the window of 9 stays as it is.
        bool showsSameUpgrade = chosenHeirloom?.id == upgradedHeirloom?.id && page == upgradedPage;
        if (!IsOpen || !showsSameUpgrade) return;
        if (upgradedHeirloom == null) Widgets.Visible = false;
        else
        {
            ShowInheritUpgrade(HeirloomSets.FindOwned(upgradedHeirloom.id)!);
            GlowEffect.Highlight(currentInherit, currentInherit.Find("bg2"));
            foreach (var row in stats.Children) new ScaleFeedback(row.Find("valueTxt")).Play(App);
        }
    }

    /// <summary>
    /// The callback enters Upgrade afresh, so it takes the plan that is shown at that moment, not
    /// boughtPlan, and checks again whether it is empty.
    /// </summary>
    Task<bool> PayCash(UpgradePlan boughtPlan) =>
        HeirloomPayment.PayUpgrade(this, boughtPlan.CreateRequest(withVouchers: false), () => Upgrade(PayCash));

    Task<bool> PayVouchers(UpgradePlan boughtPlan) =>
        HeirloomPayment.PayUpgrade(this, boughtPlan.CreateRequest(withVouchers: true), () => Upgrade(PayVouchers));
}
