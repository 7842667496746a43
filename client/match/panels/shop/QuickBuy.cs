using Velmora.Client.Equipment;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>
/// The hero's next purchases: the build that the player follows, the equipment that they have planned, and two buttons
/// on the battle screen that offer the next pieces.
/// </summary>
public sealed unsafe partial class Shop
{
    /// <summary>
    /// Special values of preOrderCommodityIndex: the next purchase must be computed again, or the build is complete.
    /// </summary>
    const int Recompute = -1, BuildComplete = -2, NotPlanned = -1;

    /// <summary>Equipment with a higher ID than this is boots.</summary>
    const int MaxIdBeforeBoots = 4200;

    /// <summary>Two bows of which a hero needs only one.</summary>
    const int LongBow = 1303, ShortBow = 1208;

    /// <summary>The builds of the three preset buttons: equipment IDs, in the order of purchase.</summary>
    static readonly int[][] presets =
    [
        [4204, 1305, 1301, 1303, 1304, 1306],
        [4203, 2303, 2304, 2305, 2302, 2306],
        [4202, 3302, 3303, 3304, 3305, 3301],
    ];

    /// <summary>
    /// All equipment with an ID above <see cref="MaxIdBeforeBoots"/>. A build needs only one pair, because a second
    /// pair doesn't make the hero faster.
    /// </summary>
    static readonly int[] boots = [4201, 4202, 4203, 4204, 4205];

    /// <summary>Equipment whose cooldowns aren't shown.</summary>
    static readonly int[] itemsWithoutCooldown = [3206, 3301, 3307];

    /// <summary>The build that the player follows: equipment IDs, in the order of purchase.</summary>
    readonly List<int> preOrderCommodityIndexs = [4204, 1305, 1305, 1303, 1304, 1306];

    /// <summary>Buffers for the equipment that a build still needs, and for the parts of a piece.</summary>
    readonly List<int> preOrderIndexs = [], synthesisIndexsList = [];

    /// <summary>The cooldowns of equipment that are shown on the battle screen.</summary>
    readonly List<EquipSkillCd> equipSkillCds = [];
    readonly GameObjectPoolData equipSkillCdPool = new();
    readonly ShopItem[] mainViewShopItems = new ShopItem[2];            // the two buttons on the battle screen
    int preOrderCommodityIndex = Recompute;                             // ID of the next purchase
    int manualPreOrderCommodityIndex = NotPlanned;                      // ID of the purchase that the player plans
    [Id] readonly Widget preset0 = null!, preset1 = null!, preset2 = null!;
    Tabs builds = null!;

    /// <summary>
    /// Time from which the two buttons accept presses. After a new offer has appeared, presses are ignored until the
    /// player has had time to read the offer.
    /// </summary>
    double pressesAcceptedFrom;

    void CreateQuickBuy()
    {
        for (int i = 0; i < mainViewShopItems.Length; i++)
        {
            var button = Node.Find<Widget>("mainViewShopItem" + (i + 1));
            var item = button.Attach(new ShopItem(button));
            mainViewShopItems[i] = item;
            button.Attach(new ButtonEffect());
            int pressedItem = -1;
            button.Touched += touch =>
            {
                if (touch.Phase == TouchPhase.Down) pressedItem = App.Time >= pressesAcceptedFrom ? item.Index : -1;
            };
            button.Clicked += () =>
            {
                if (pressedItem > 0) Buy(pressedItem);
            };
        }
        HideQuickBuy();
        var parent = Node.Find("equipSkillCdParent");
        foreach (var sample in parent.Children.ToArray()) sample.Destroy();
        equipSkillCdPool.Init(() =>
        {
            var widget = App.Screens.BuildPart("hud", "gearCd");
            widget.Anchor = Vector2.Zero;
            widget.Pivot = Vector2.Zero;
            widget.Position = new(equipSkillCds.Count * (widget.Size.X + 6), 0);
            equipSkillCds.Add(widget.Attach(new EquipSkillCd(widget)));
            return widget;
        }, parent, 2);
        builds = new([preset0, preset1, preset2]);
        builds.Changed += OnChangepPreOrder;
    }

    void HideQuickBuy()
    {
        foreach (var item in mainViewShopItems)
        {
            item.Node.Visible = false;
            item.Index = -1;
        }
    }

    /// <summary>
    /// Buys what the first button offers. The tutorial counts the request, so it is sent even without an offer.
    /// </summary>
    public void BuyOffered() => Purchase(mainViewShopItems[0].Index);

    /// <summary>Loads the build that the player has saved for this hero, or else the hero's default build.</summary>
    void LoadBuild(Frame frame)
    {
        var savedBuild = HeroLooks.FindInfo(localEntity) is { } hero ? ItemBuild.FindSaved(hero, App.Preferences)
            : null;
        var inventory = frame.Find<Inventory>(localEntity);
        List<int> build = [];
        if (savedBuild != null) build.AddRange(savedBuild);
        else if (inventory != null)
            foreach (int commodity in frame.Open(inventory->Preset)) build.Add(commodity);
        build.RemoveAll(commodity => InfoOf(commodity) == null);
        // A player who has saved an empty build gets no offers.
        if (build.Count > 0 || savedBuild is []) SetBuild(build);
        builds.Select(Array.FindIndex(presets, preOrderCommodityIndexs.SequenceEqual), silent: true);
    }

    void SetBuild(IEnumerable<int> build)
    {
        preOrderCommodityIndexs.Clear();
        preOrderCommodityIndexs.AddRange(build);
    }

    CommodityInfo? InfoOf(int commodity) => cabinets.InfoOf(commodity);

    /// <summary>Called when the player has chosen one of the preset builds.</summary>
    public void OnChangepPreOrder(int presetIndex)
    {
        GUISoundManager.Instance?.PlaySwitchCategoryOp2Sound();
        if ((uint)presetIndex < (uint)presets.Length) SetBuild(presets[presetIndex]);
        if (manualPreOrderCommodityIndex < 0) preOrderCommodityIndex = Recompute;
        isStale = true;
    }

    /// <summary>Plans a purchase, or cancels it if it is planned.</summary>
    public void PreOrder(int commodity)
    {
        GUISoundManager.Instance?.PlayPurchaseInStoreSound();
        if (cabinets.ItemOf(manualPreOrderCommodityIndex) is { } previousItem) previousItem.IsPlanned = false;
        bool isCancelled = commodity == manualPreOrderCommodityIndex;
        if (!isCancelled && cabinets.ItemOf(commodity) is { } item) item.IsPlanned = true;
        manualPreOrderCommodityIndex = isCancelled ? NotPlanned : commodity;
        preOrderCommodityIndex = isCancelled ? Recompute : commodity;
        UpdatePreOrderButton();
        isStale = true;
    }

    /// <summary>
    /// Returns the first piece of a build that the hero needs. Equipment that the hero has isn't needed, nor are the
    /// parts of this equipment.
    /// </summary>
    /// <param name="build">the build; the pieces that aren't needed are removed from it</param>
    int GetPreOrderIndex(List<int> build)
    {
        foreach (int item in purchasedIndexs)
        {
            if (InfoOf(item) is not { } info) continue;
            if (item > MaxIdBeforeBoots)
                foreach (int pair in boots) build.Remove(pair);
            if (item is LongBow or ShortBow) build.Remove(item == LongBow ? ShortBow : LongBow);
            build.Remove(item);
            foreach (int part in info.SynthesisIndexs)
            {
                build.Remove(part);
                if (InfoOf(part) is not { } partInfo) continue;
                foreach (int piece in partInfo.SynthesisIndexs) build.Remove(piece);
            }
        }
        return build.Count > 0 ? build[0] : BuildComplete;
    }

    int GetNextOfBuild(int excludedCommodity = 0)
    {
        preOrderIndexs.Clear();
        preOrderIndexs.AddRange(preOrderCommodityIndexs);
        if (excludedCommodity != 0) preOrderIndexs.Remove(excludedCommodity);
        return GetPreOrderIndex(preOrderIndexs);
    }

    void UpdateQuickBuy(Frame frame)
    {
        foreach (var item in mainViewShopItems) item.Node.Visible = false;
        if (preOrderCommodityIndex == Recompute) preOrderCommodityIndex = GetNextOfBuild();
        if (InfoOf(preOrderCommodityIndex) is not { } target) return;
        int price = PriceOf(frame, target);
        if (coins < price)
        {
            OfferParts(frame, target);
            return;
        }
        if (MayBuy(frame, target)) Offer(0, target, price);
        if (target.Index > MaxIdBeforeBoots || FilledSlots >= Slots) return;
        int nextCommodity = GetNextOfBuild(excludedCommodity: target.Index);
        if (nextCommodity != target.Index && InfoOf(nextCommodity) is { } nextInfo && MayBuy(frame, nextInfo))
            Offer(1, nextInfo, PriceOf(frame, nextInfo));
    }

    /// <summary>
    /// If the target is too expensive, offers up to two of its parts that the hero can pay. Parts with higher IDs come
    /// first, because they consist of other parts.
    /// </summary>
    void OfferParts(Frame frame, CommodityInfo target)
    {
        synthesisIndexsList.Clear();
        foreach (int part in target.SynthesisIndexs)
            if (!purchasedIndexs.Contains(part) && InfoOf(part) is { } info)
                synthesisIndexsList.AddRange(info.SynthesisIndexs);
        synthesisIndexsList.AddRange(target.SynthesisIndexs);
        synthesisIndexsList.Sort(static (a, b) => b.CompareTo(a));
        foreach (int item in purchasedIndexs) synthesisIndexsList.Remove(item);
        int lastPart = 0, buttonIndex = 0;
        foreach (int part in synthesisIndexsList)
        {
            if (part == lastPart || buttonIndex == mainViewShopItems.Length) continue;
            if (InfoOf(part) is not { } info || !MayBuy(frame, info)) continue;
            Offer(buttonIndex, info, PriceOf(frame, info));
            buttonIndex++;
            lastPart = part;
        }
    }

    void Offer(int button, CommodityInfo info, int price)
    {
        var item = mainViewShopItems[button];
        item.SetPrice(price);
        item.Node.Visible = true;
        item.Node.Alpha = isPurchasePending ? PendingAlpha : 1;
        if (item.Index == info.Index) return;
        // A press that has just begun was meant for the previous offer.
        if (item.Index > 0) pressesAcceptedFrom = App.Time + ReadingTime;
        item.SetIcon(info.Index);
        item.SetDetailTxt(CommodityTexts.GetEquipDetails(info, IsChinese));
    }

    void UpdateCooldowns(Frame frame)
    {
        var inventory = frame.Find<Inventory>(localEntity);
        if (inventory == null) return;
        int shownCount = 0;
        foreach (ref var item in frame.Open(inventory->Items))
        {
            if (item.Index <= 0 || itemsWithoutCooldown.Contains(item.Index)) continue;
            foreach (ref var skill in frame.Open(item.AbilityCds))
            {
                if (skill.Time <= 0) continue;
                if (shownCount == equipSkillCds.Count) equipSkillCdPool.Get();
                equipSkillCds[shownCount].Show(item.Index, skill.Time, skill.Cooldown);
                shownCount++;
            }
        }
        for (int i = shownCount; i < equipSkillCds.Count; i++) equipSkillCds[i].Node.Visible = false;
    }
}
