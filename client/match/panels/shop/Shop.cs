using Velmora.Client.Equipment;
using Velmora.Screen.Sound;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>
/// The equipment shop: cabinets of commodities, the hero's six slots, what he plans to buy, and two buttons for quick buying
/// on the battle screen. It only asks: the simulation sells, and answers with an event.
/// </summary>
public sealed unsafe partial class Shop()
    : Panel("matchshop", "content", opens: static sounds => sounds.PlayPreorderInStoreSound(), closes: static sounds => sounds.PlayBackReturnSound())
{
    const int Slots = Inventory.MAX_ITEMS;
    const float LongestAnswer = 1, Reading = .8f, Resting = .5f;

    readonly GameObjectPoolData pool = new();
    readonly ShopItem?[] purchased = new ShopItem?[Slots];
    readonly int[] purchasedIndexs = new int[Slots];
    readonly List<NumberLabel> coinsTxts = [];
    [Id] readonly ScrollList scroll = null!, gaps = null!;
    [Id] readonly Node cabinet = null!, purchasedContent = null!;
    [Id] readonly Widget physicsToggle = null!, magicToggle = null!, defenseToggle = null!, moveToggle = null!;
    Cabinets cabinets = null!;
    EntityRef localEntity;
    int coins = -1;

    /// <summary>What was shown last may no longer hold.</summary>
    bool isStale = true;

    /// <summary>Until then nothing more is bought: a double click buys once, and not what has just taken the place of the first.</summary>
    double restsUntil;
    bool isResting;

    static Frame? f => MatchSimulation.Verified;
    bool IsChinese => !App.Texts.IsLatin;

    /// <summary>The match's own clock: it stands while the line is down, and what was bought is still on its way.</summary>
    static double Now => f?.Global.GameTime.ToDouble() ?? 0;

    protected override void OnCreate()
    {
        Node.Find<Widget>("shopBtn").Clicked += SetActive;
        foreach (var root in (Node[])[Node, Widgets])
            foreach (var label in root.FindAll<Widget>("coinsTxts")) coinsTxts.Add(new(label));
        var tabs = new Tabs([physicsToggle, magicToggle, defenseToggle, moveToggle]);
        cabinets = new(scroll, tabs, first: new(84, 30), column: 320, Tapped, cabinet);
        tabs.Changed += ShowNextIn;
        FindDetails();
        FindQuickBuy();
        gaps.Count = Slots;
        foreach (var sample in purchasedContent.Kids.ToArray()) sample.Destroy();
        pool.Init(() => cabinets.Make().Node, purchasedContent, 2);
    }

    protected override void OnStart() => MatchSimulation.Session!.Events.Subscribe<EventInventoryAction>(this, e => OnInventoryAction(e));

    /// <summary>
    /// In practice another hero may come in place of the first. When the match is run again he is gone for a while, and of what he buys
    /// until he is back in the present nothing is heard.
    /// </summary>
    bool Serve(Frame frame)
    {
        var hero = GameManager.GetLocalPlayer();
        if (hero != localEntity)
        {
            localEntity = hero;
            if (!hero.IsNone) LoadBuild(frame);
            isStale = true;
        }
        if (hero.IsNone) return false;
        if (IsShown(frame)) return true;
        UpdatePurchased(frame);
        if (manualPreOrderCommodityIndex < 0) preOrderCommodityIndex = Recompute;
        return true;
    }

    protected override void OnDestroy() => MatchSimulation.Session?.Events.Unsubscribe(this);

    public override void Open()
    {
        if (detailsCommodityInfo is not { } shown || purchasedIndexs.Contains(shown.Index) || IsSecondPair(shown)) ShowPlanned();
        base.Open();
    }

    // ---- slots

    /// <summary>The slots hold what he has.</summary>
    bool IsShown(Frame frame)
    {
        var inventory = frame.Find<Inventory>(localEntity);
        if (inventory == null) return true;
        var items = frame.Open(inventory->Items);
        for (int slot = 0; slot < items.Count; slot++)
            if (Math.Max(items[slot].Index, 0) != purchasedIndexs[slot]) return false;
        return true;
    }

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
            var item = purchased[slot] = button.Component<ShopItem>()!;
            purchasedIndexs[slot] = items[slot].Index;
            item.Slot = slot;
            item.SetIcon(items[slot].Index);
            item.IsChosen = false;
            button.At = new(slot * 133 - 332, 0);
        }
        if (detailsSlot >= 0 && purchasedIndexs[detailsSlot] != detailsCommodityInfo?.Index) HideDetails();
    }

    int Filled => purchased.Count(static p => p != null);

    int PriceOf(Frame frame, CommodityInfo info) => InventorySystem.GetSynthesisPrice(frame, localEntity, info, false);

    /// <summary>With six pieces only what uses one of them up finds room.</summary>
    bool HasRoom(CommodityInfo info, int price) => Filled < Slots || price != info.Price;

    /// <summary>Of several pairs of boots only one makes him faster. All else that they do counts.</summary>
    bool IsSecondPair(CommodityInfo info) =>
        info.Type == CommodityType.Move && purchasedIndexs.Any(held => InfoOf(held) is { Type: CommodityType.Move } && !info.SynthesisIndexs.Contains(held));

    bool MayBuy(Frame frame, CommodityInfo info) => Refusal(frame, info) == "";

    /// <summary>Why he can't buy it, on whichever button; "" if he can.</summary>
    string Refusal(Frame frame, CommodityInfo info)
    {
        int price = PriceOf(frame, info);
        return coins < price ? "金币还不够" : !HasRoom(info, price) ? "没有空位，请先出售" : "";
    }

    /// <summary>A click on one of the buttons that buy.</summary>
    void Buy(int commodity)
    {
        if (Now >= restsUntil) Purchase(commodity);
    }

    void Purchase(int commodity)
    {
        restsUntil = Now + LongestAnswer;
        GUISoundManager.Instance?.PlayEquipmentClickSound();
        firstItemClicked = 0;
        if (commodity == preOrderCommodityIndex && cabinets.ItemOf(commodity) is { } item) item.IsPlanned = false;
        ObjectEventDispatcher.dispatcher.DispatchEvent(new(EventTypeName.PURCHASE_EQUIPMENT, new FloatData(commodity)), this);
    }

    void Sell(int slot, int commodity)
    {
        GUISoundManager.Instance?.PlaySaleSound();
        firstItemClicked = 0;
        ObjectEventDispatcher.dispatcher.DispatchEvent(new(EventTypeName.SELL_EQUIPMENT, new IntListData(slot, commodity)), this);
    }

    void OnInventoryAction(in EventInventoryAction e)
    {
        if (e.Owner != localEntity || f is not { } frame) return;
        UpdatePurchased(frame);                                 // now: what follows goes by it
        if (e.ActionType != InventoryActionType.Purchase) return;
        restsUntil = Now + DoubleTap;
        int bought = e.ItemIndex;
        Gain.ToHero("item/" + bought, Array.Find(mainViewShopItems, item => item.Index == bought)?.Node ?? Node.Find("shopBtn"));
        App.Sound.Play("match/PurchaseEquipment", kind: SoundKind.Own);
        if (e.ItemIndex == manualPreOrderCommodityIndex)
        {
            if (cabinets.ItemOf(e.ItemIndex) is { } item) item.IsPlanned = false;
            manualPreOrderCommodityIndex = preOrderCommodityIndex = Recompute;
            ShowPreOrder();
        }
        else if (manualPreOrderCommodityIndex < 0) preOrderCommodityIndex = Recompute;
        HideQuickBuy();
    }

    protected override void OnUpdate(float time)
    {
        if (f is not { } frame || !Serve(frame)) return;
        int now = (int)frame.Get<CharacterData>(localEntity).Coins;
        if (now != coins)
        {
            (coins, isStale) = (now, true);
            foreach (var label in coinsTxts) label.Show(now);
        }
        UpdateCooldowns(frame);
        if (isResting != Now < restsUntil) (isResting, isStale) = (!isResting, true);
        if (!isStale) return;
        isStale = false;
        UpdateQuickBuy(frame);
        UpdatePurchaseButton(frame);
    }
}
