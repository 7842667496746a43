using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Updates the equipment of all heroes, and handles what they buy and sell.</summary>
public sealed unsafe class InventorySystem : GameSystem, ISignalShopCommand, ISignalOnComponentAdded<Inventory>
{
    /// <summary>
    /// Share of the price that is refunded for a sale. As a fixed-point number it is slightly below 0.6.
    /// </summary>
    static readonly Fp Refund = (Fp)0.6;

    /// <summary>Pieces of equipment after which opposing bots stop buying in a player's first match.</summary>
    const int BeginnerLimit = 4;

    public override void Update(Frame frame)
    {
        foreach (var hero in frame.With<Inventory, CharacterData, PlayerData, Transform2D>())
        {
            frame.Get<Inventory>(hero).Update(frame, hero);
            var player = frame.Get<PlayerData>(hero).Player;
            if (player.IsNone || frame.GetPlayerCommand(player.Slot) is not ShopCommand command) continue;
            CompleteTutorialSteps(frame, hero);
            BuyOrSell(frame, hero, command.PurchaseEquipment, command.SellEquipment, command.CommodityIndex,
                command.EquipmentIndex);
        }
    }

    static void BuyOrSell(Frame frame, EntityRef hero, bool purchase, bool sell, int commodity, int slot)
    {
        if (purchase) Purchase(frame, hero, commodity);
        else if (sell) Sell(frame, hero, slot);
    }

    /// <summary>Completes the steps of the tutorial that ask the player to buy equipment.</summary>
    static void CompleteTutorialSteps(Frame frame, EntityRef hero)
    {
        if (!frame.IsTutorial || frame.Get<CharacterData>(hero).TeamID != TutorialRules.PlayerTeam) return;
        ref var guidance = ref frame.Global.NoviceGuidance;
        frame.CompleteStep(ref guidance.PurchaseEquipment, hero, TutorialLesson.Learn);
        if (guidance.KillMinionCount > 3)
            frame.CompleteStep(ref guidance.PurchaseEquipmentAgain, hero, TutorialLesson.LookAround);
    }

    static void Purchase(Frame frame, EntityRef hero, int index)
    {
        if (GetCommodityInfo(frame, index) is not { } info) return;
        ref var inventory = ref frame.Get<Inventory>(hero);
        ref var unit = ref frame.Get<CharacterData>(hero);
        int price = GetSynthesisPrice(frame, hero, info, drop: false);
        // The new piece can take the slot of a part that it uses up.
        bool hasRoom = price != info.Price || IndexOf(frame.Open(inventory.Items), Inventory.Empty) >= 0;
        if (unit.Coins < price || !hasRoom) return;
        unit.Coins -= price;
        GetSynthesisPrice(frame, hero, info, drop: true);               // takes the parts out of their slots
        inventory.Add(frame, hero, index);
        frame.Events.PlayCommonSfx(hero, CommonSfxType.PurchaseEquipment);
    }

    static void Sell(Frame frame, EntityRef hero, int slot)
    {
        ref var inventory = ref frame.Get<Inventory>(hero);
        var items = frame.Open(inventory.Items);
        if ((uint)slot >= (uint)items.Count || GetCommodityInfo(frame, items[slot].Index) is not { } info) return;
        inventory.Drop(frame, hero, slot);
        inventory.Discharge(info);
        frame.Get<CharacterData>(hero).Coins += RefundOf(info);
    }

    /// <summary>Returns the gold for selling a piece of equipment, rounded down.</summary>
    public static int RefundOf(CommodityInfo info) => (info.Price * Refund).FloorToInt;

    public void ShopCommand(Frame frame, PlayerRef player, bool purchase, bool sell, int commodity, int slot) =>
        PurchaseOrSell(frame, player, purchase, sell, commodity, slot);

    /// <summary>Buys or sells equipment for a bot.</summary>
    public static void PurchaseOrSell(Frame frame, PlayerRef player, bool purchase, bool sell, int commodity, int slot)
    {
        foreach (var hero in frame.With<Inventory, CharacterData, PlayerData, Transform2D>())
        {
            if (frame.Get<PlayerData>(hero).Player != player) continue;
            if (!purchase || !HasEnoughEquipment(frame, hero)) BuyOrSell(frame, hero, purchase, sell, commodity, slot);
        }
    }

    /// <summary>
    /// Whether a bot must stop buying. This only applies to opponents in a player's first match.
    /// </summary>
    static bool HasEnoughEquipment(Frame frame, EntityRef hero)
    {
        if (frame.Config.TotalField != 0 || BotBrain.HasPlayers(frame, frame.Get<CharacterData>(hero).TeamID))
            return false;
        int count = 0;
        foreach (ref var item in frame.Open(frame.Get<Inventory>(hero).Items))
            if (item.Index != Inventory.Empty) count++;
        return count >= BeginnerLimit;
    }

    public static CommodityInfo? GetCommodityInfo(Frame frame, int index)
    {
        var scratch = frame.Scratch;
        scratch.Shop ??= frame.Assets.Find(frame.Config.ShopInfo);
        return scratch.Shop?.GetCommodityInfo(frame, index);
    }

    /// <summary>Returns the first slot with this piece of equipment, or -1.</summary>
    public static int IndexOf(ListView<Commodity> items, int index)
    {
        for (int i = 0; i < items.Count; i++)
            if (items[i].Index == index) return i;
        return -1;
    }

    /// <summary>
    /// Returns the price of a piece of equipment minus the prices of its parts that the hero owns. Parts of parts
    /// count, too.
    /// </summary>
    /// <param name="drop">whether to take these parts out of their slots</param>
    public static int GetSynthesisPrice(Frame frame, EntityRef hero, CommodityInfo info, bool drop)
    {
        ref var inventory = ref frame.Get<Inventory>(hero);
        Span<int> ownedPieces = stackalloc int[Inventory.MAX_ITEMS];
        ownedPieces.Fill(Inventory.Empty);
        var items = frame.Open(inventory.Items);
        for (int i = 0; i < items.Count; i++) ownedPieces[i] = items[i].Index;

        int price = info.Price;
        foreach (int part in info.SynthesisIndexs)
        {
            if (part == 0 || GetCommodityInfo(frame, part) is not { } partInfo) continue;
            price -= UsePart(frame, hero, partInfo, ownedPieces, drop);
            foreach (int piece in partInfo.SynthesisIndexs)
                if (GetCommodityInfo(frame, piece) is { } pieceInfo)
                    price -= UsePart(frame, hero, pieceInfo, ownedPieces, drop);
        }
        return price;
    }

    /// <summary>Uses up one copy of a part and returns its price, or 0 if the hero doesn't have it.</summary>
    static int UsePart(Frame frame, EntityRef hero, CommodityInfo part, Span<int> ownedPieces, bool drop)
    {
        int slot = ownedPieces.IndexOf(part.Index);
        if (slot < 0) return 0;
        ownedPieces[slot] = Inventory.Empty;
        if (drop) frame.Get<Inventory>(hero).Drop(frame, hero, slot);
        return part.Price;
    }

    public void OnAdded(Frame frame, EntityRef entity, ref Inventory inventory) => inventory.OnInit(frame);
}
