/*
 * Keeps the one piece of equipment that the player has chosen, and updates the description,
 * highlight and buttons that depend on it. Taps and suggestions both go through ShowDetails, which
 * stores the equipment and its slot; HideDetails clears both. A slot of -1 means an offer to buy
 * or plan, and any other slot means equipment to sell. OnUpdate calls UpdatePurchaseButton again
 * when gold, slots or a pending purchase change, so price and warning follow the match.
 */
using Velmora.Client.Equipment;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>The chosen equipment, with its description and buttons.</summary>
public sealed partial class Shop
{
    /// <summary>
    /// Also the time for which OnInventoryAction ignores further purchases after a successful one.
    /// </summary>
    const double DoubleTapTime = .5;

    [Id] readonly Widget detailsTxt = null!, preOrderTxt = null!, purchasePriceTxt = null!, sellPriceTxt = null!,
        preOrderBtn = null!, purchaseBtn = null!, sellBtn = null!;
    CommodityInfo? detailsCommodityInfo;                    // the chosen equipment

    /// <summary>Time of the last tap on equipment, in seconds.</summary>
    double firstItemClicked;
    int detailsSlot = -1, tappedCommodity;

    /// <summary>
    /// Needs the cabinets to exist, because HideDetails reaches them through Highlight. The
    /// handlers read the choice at the time of the click and rely on the buttons being hidden while
    /// nothing is chosen.
    /// </summary>
    void FindDetails()
    {
        preOrderBtn.Clicked += () => PreOrder(detailsCommodityInfo!.Index);
        purchaseBtn.Clicked += () => Buy(detailsCommodityInfo!.Index);
        sellBtn.Clicked += () => Sell(detailsSlot, detailsCommodityInfo!.Index);
        HideDetails();
    }

    void HideDetails()
    {
        detailsTxt.Text = "";
        detailsCommodityInfo = null;
        detailsSlot = -1;
        preOrderBtn.Visible = purchaseBtn.Visible = sellBtn.Visible = false;
        Highlight(null);
    }

    /// <param name="slot">the hero's slot that contains the equipment; -1 if the hero doesn't have it</param>
    void ShowDetails(int commodity, int slot, bool isPurchase, ShopItem button)
    {
        // Without a known commodity or a verified frame, the previous choice stays.
        if (InfoOf(commodity) is not { } info || MatchSimulation.Verified is not { } frame) return;
        detailsCommodityInfo = info;
        detailsSlot = slot;
        detailsTxt.Text = CommodityTexts.FormatDescription(info, IsChinese);
        Highlight(button);
        preOrderBtn.Visible = purchaseBtn.Visible = isPurchase;
        sellBtn.Visible = !isPurchase;
        if (isPurchase)
        {
            UpdatePreOrderButton();
            UpdatePurchaseButton(frame);
            // Must follow Highlight, which hides the lines.
            cabinets.ShowLines(info);
        }
        else sellPriceTxt.Text = MenuManager.Localization("出售") + " " + Numbers.Format(InventorySystem.RefundOf(info));
    }

    void Highlight(ShopItem? chosenItem)
    {
        cabinets.Choose(chosenItem);
        // Compares buttons, not commodities, so an offer in a cabinet doesn't also mark the same
        // equipment in a slot.
        foreach (var item in purchased)
            if (item != null) item.IsChosen = item == chosenItem;
        cabinets.HideLines();
    }

    void OnItemTapped(ShopItem item)
    {
        ShowDetails(item.Index, item.Slot, item.Slot < 0, item);
        bool isDoubleTap = item.Index == tappedCommodity && App.Time - firstItemClicked < DoubleTapTime;
        tappedCommodity = item.Index;
        // Resetting to 0 keeps a third quick tap from counting as another double tap: taps at
        // 10.0, 10.3 and 10.6 plan once.
        firstItemClicked = isDoubleTap ? 0 : App.Time;
        if (isDoubleTap) PreOrder(item.Index);
    }

    /// <summary>Shows the next purchase of the build when the player opens the shop.</summary>
    void ShowNextPurchase()
    {
        cabinets.ShowCategoryOf(preOrderCommodityIndex);
        Suggest(preOrderCommodityIndex);
    }

    /// <summary>
    /// Shows the next purchase from another cabinet: equipment from the player's build or, if there is none, from the
    /// preset build of this cabinet.
    /// </summary>
    void ShowNextPurchaseIn(int cabinet)
    {
        // The build comes first, so Distinct keeps its order ahead of the preset's. Commodities
        // without info drop out below, since null equals no cabinet.
        var candidates = preOrderCommodityIndexs.Concat(presets.ElementAtOrDefault(cabinet) ?? []).Distinct();
        preOrderIndexs.Clear();
        preOrderIndexs.AddRange(candidates.Where(commodity => (int?)InfoOf(commodity)?.Type == cabinet));
        Suggest(GetPreOrderIndex(preOrderIndexs));
    }

    void Suggest(int commodity)
    {
        if (cabinets.ItemOf(commodity) is { } item) ShowDetails(commodity, -1, true, item);
        else HideDetails();
    }

    void UpdatePreOrderButton()
    {
        bool isPlanned = detailsCommodityInfo?.Index == manualPreOrderCommodityIndex;
        preOrderTxt.Text = MenuManager.Localization(isPlanned ? "取消预购" : "预购");
    }

    void UpdatePurchaseButton(Frame frame)
    {
        if (detailsCommodityInfo is not { } info || !purchaseBtn.Visible) return;
        string refusal = GetRefusal(frame, info);
        // A second pair of boots only warns; a refusal takes precedence and also disables the
        // button.
        string warning = refusal == "" && IsSecondPair(info) ? "只有一双鞋加速" : refusal;
        string details = CommodityTexts.FormatDescription(info, IsChinese);
        if (warning != "") details += $"\n<color=#FF9D8A>{MenuManager.Localization(warning)}</color>";
        detailsTxt.Text = details;
        purchaseBtn.Enabled = !isPurchasePending && refusal == "";
        purchasePriceTxt.Text = MenuManager.Localization("购买") + " " + Numbers.Format(PriceOf(frame, info));
        PriceTag.ApplyStyle(purchaseBtn, "btn_gold", purchaseBtn.Enabled);
    }
}
