using Velmora.Client.Equipment;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>
/// The equipment shop: cabinets with all equipment, the hero's six slots, the planned purchase, and two quick-buy
/// buttons on the battle screen. The shop only sends commands. The simulation carries them out and reports the result
/// as an event.
/// </summary>
public sealed unsafe partial class Shop()
    : Panel("matchshop", "content", opens: static sounds => sounds.PlayPreorderInStoreSound(),
        closes: static sounds => sounds.PlayBackReturnSound())
{
    const int Slots = Inventory.MAX_ITEMS;

    /// <summary>
    /// Seconds for which the shop waits for the result of a purchase, and seconds that players get to read a new offer.
    /// </summary>
    const float MaxResponseTime = 1, ReadingTime = .8f;
    const float PendingAlpha = .5f;                         // opacity of the offers while the shop waits

    readonly GameObjectPoolData pool = new();
    readonly ShopItem?[] purchased = new ShopItem?[Slots];  // the buttons of the hero's equipment, one for each slot
    readonly int[] purchasedIndexs = new int[Slots];        // the IDs of this equipment; 0 for empty slots
    readonly List<NumberLabel> coinsTxts = [];              // the labels that show the hero's gold
    [Id] readonly ScrollList scroll = null!, gaps = null!;
    [Id] readonly Node cabinet = null!, purchasedContent = null!;
    [Id] readonly Widget physicsToggle = null!, magicToggle = null!, defenseToggle = null!, moveToggle = null!;
    EquipmentCatalogue cabinets = null!;
    EntityRef localEntity;
    int coins = -1;                                         // the hero's gold

    /// <summary>Whether something has changed that the shop shows.</summary>
    bool isStale = true;

    /// <summary>
    /// Match time until which purchases are ignored. A double click must neither buy twice nor buy the next offer on
    /// the same button.
    /// </summary>
    double purchasesIgnoredUntil;
    bool isPurchasePending;

    bool IsChinese => !App.Texts.IsLatin;

    /// <summary>
    /// Match time in seconds. It stops without a connection, so that the shop doesn't give up waiting for a purchase.
    /// </summary>
    static double MatchTime => MatchSimulation.Verified?.Global.GameTime.ToDouble() ?? 0;

    protected override void OnCreate()
    {
        Node.Find<Widget>("shopBtn").Clicked += SetActive;
        foreach (var root in (Node[])[Node, Widgets])
            foreach (var label in root.FindAll<Widget>("coinsTxts")) coinsTxts.Add(new(label));
        var tabs = new Tabs([physicsToggle, magicToggle, defenseToggle, moveToggle]);
        cabinets = new(scroll, tabs, firstPosition: new(84, 30), columnDistance: 320, OnItemTapped, cabinet);
        tabs.Changed += ShowNextPurchaseIn;
        FindDetails();
        CreateQuickBuy();
        gaps.Count = Slots;
        foreach (var sample in purchasedContent.Children.ToArray()) sample.Destroy();
        pool.Init(() => cabinets.CreateItem().Node, purchasedContent, 2);
    }

    protected override void OnStart() =>
        MatchSimulation.Session!.Events.Subscribe<EventInventoryAction>(this, e => OnInventoryAction(e));

    /// <summary>
    /// Prepares the shop for the local hero, which can be replaced in practice. Returns false if there is no hero.
    /// While a match fast-forwards, purchases raise no events, so this method compares the slots with the frame.
    /// </summary>
    bool PrepareForHero(Frame frame)
    {
        var hero = GameManager.GetLocalPlayer();
        if (hero != localEntity)
        {
            localEntity = hero;
            if (!hero.IsNone) LoadBuild(frame);
            isStale = true;
        }
        if (hero.IsNone) return false;
        if (AreSlotsCurrent(frame)) return true;
        UpdatePurchased(frame);
        if (manualPreOrderCommodityIndex < 0) preOrderCommodityIndex = Recompute;
        return true;
    }

    protected override void OnDestroy() => MatchSimulation.Session?.Events.Unsubscribe(this);

    public override void Open()
    {
        if (detailsCommodityInfo is not { } details || purchasedIndexs.Contains(details.Index) || IsSecondPair(details))
            ShowNextPurchase();
        base.Open();
    }

    // ---- slots

    /// <summary>Returns whether the slots show the equipment that the hero has in this frame.</summary>
    bool AreSlotsCurrent(Frame frame)
    {
        var inventory = frame.Find<Inventory>(localEntity);
        if (inventory == null) return true;
        var items = frame.Open(inventory->Items);
        for (int slot = 0; slot < items.Count; slot++)
            if (Math.Max(items[slot].Index, 0) != purchasedIndexs[slot]) return false;
        return true;
    }

    /// <summary>Shows the hero's equipment in the slots.</summary>
    void UpdatePurchased(Frame frame)
    {
        pool.PutAll();
        Array.Clear(purchased);
        Array.Clear(purchasedIndexs);
        isStale = true;
        var inventory = frame.Find<Inventory>(localEntity);
        if (inventory == null) return;
        var items = frame.Open(inventory->Items);
        for (int slot = 0; slot < items.Count; slot++)
        {
            if (items[slot].Index <= 0) continue;
            var button = pool.Get();
            button.Visible = true;
            var item = button.GetComponent<ShopItem>()!;
            purchased[slot] = item;
            purchasedIndexs[slot] = items[slot].Index;
            item.Slot = slot;
            item.SetIcon(items[slot].Index);
            item.IsChosen = false;
            const int slotDistance = 133, firstSlotX = -332;        // canvas units
            button.Position = new(firstSlotX + slot * slotDistance, 0);
        }
        if (detailsSlot >= 0 && purchasedIndexs[detailsSlot] != detailsCommodityInfo?.Index) HideDetails();
    }

    int FilledSlots => purchased.Count(static p => p != null);

    int PriceOf(Frame frame, CommodityInfo info) => InventorySystem.GetSynthesisPrice(frame, localEntity, info, false);

    /// <summary>
    /// Returns whether there is a slot for the equipment. If all six are full, one must contain a part of this
    /// equipment.
    /// </summary>
    bool HasRoom(CommodityInfo info, int price) => FilledSlots < Slots || price != info.Price;

    /// <summary>
    /// Returns whether the equipment would be the hero's second pair of boots. A second pair doesn't make the hero
    /// faster, but its other effects count.
    /// </summary>
    bool IsSecondPair(CommodityInfo info) =>
        info.Type == CommodityType.Move && purchasedIndexs.Any(item =>
            InfoOf(item) is { Type: CommodityType.Move } && !info.SynthesisIndexs.Contains(item));

    bool MayBuy(Frame frame, CommodityInfo info) => GetRefusal(frame, info) == "";

    /// <summary>Returns why the hero can't buy something; "" if it can.</summary>
    string GetRefusal(Frame frame, CommodityInfo info)
    {
        int price = PriceOf(frame, info);
        if (coins < price) return "金币还不够";
        return HasRoom(info, price) ? "" : "没有空位，请先出售";
    }

    /// <summary>Handles a click on a button that buys.</summary>
    void Buy(int commodity)
    {
        if (MatchTime >= purchasesIgnoredUntil) Purchase(commodity);
    }

    /// <summary>Requests a purchase. The simulation ignores the request if the hero can't pay.</summary>
    void Purchase(int commodity)
    {
        purchasesIgnoredUntil = MatchTime + MaxResponseTime;
        GUISoundManager.Instance?.PlayEquipmentClickSound();
        firstItemClicked = 0;
        if (commodity == preOrderCommodityIndex && cabinets.ItemOf(commodity) is { } item) item.IsPlanned = false;
        var purchase = new UEvent(EventTypeName.PURCHASE_EQUIPMENT, new FloatData(commodity));
        ObjectEventDispatcher.dispatcher.DispatchEvent(purchase, this);
    }

    void Sell(int slot, int commodity)
    {
        GUISoundManager.Instance?.PlaySaleSound();
        firstItemClicked = 0;
        var sale = new UEvent(EventTypeName.SELL_EQUIPMENT, new IntListData(slot, commodity));
        ObjectEventDispatcher.dispatcher.DispatchEvent(sale, this);
    }

    void OnInventoryAction(in EventInventoryAction e)
    {
        if (e.Owner != localEntity || MatchSimulation.Verified is not { } frame) return;
        UpdatePurchased(frame);                                 // first, because the code below uses the slots
        if (e.ActionType != InventoryActionType.Purchase) return;
        purchasesIgnoredUntil = MatchTime + DoubleTapTime;
        int itemIndex = e.ItemIndex;
        var button = Array.Find(mainViewShopItems, item => item.Index == itemIndex)?.Node ?? Node.Find("shopBtn");
        HeroGainAnimation.FlyToHero("item/" + itemIndex, button);
        if (itemIndex == manualPreOrderCommodityIndex)
        {
            if (cabinets.ItemOf(itemIndex) is { } item) item.IsPlanned = false;
            manualPreOrderCommodityIndex = NotPlanned;
            preOrderCommodityIndex = Recompute;
            UpdatePreOrderButton();
        }
        else if (manualPreOrderCommodityIndex < 0) preOrderCommodityIndex = Recompute;
        HideQuickBuy();
    }

    protected override void OnUpdate(float time)
    {
        if (MatchSimulation.Verified is not { } frame || !PrepareForHero(frame)) return;
        int currentCoins = (int)frame.Get<CharacterData>(localEntity).Coins;
        if (currentCoins != coins)
        {
            coins = currentCoins;
            isStale = true;
            foreach (var label in coinsTxts) label.Show(currentCoins);
        }
        UpdateCooldowns(frame);
        bool wasPending = isPurchasePending;
        isPurchasePending = MatchTime < purchasesIgnoredUntil;
        isStale |= isPurchasePending != wasPending;
        if (!isStale) return;
        isStale = false;
        UpdateQuickBuy(frame);
        UpdatePurchaseButton(frame);
    }
}
