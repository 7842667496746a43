/*
 * Tests buying and selling through the same commands that a player sends. Most tests first fill
 * the empty shop of the arena with their own goods, then send commands one tick at a time, and
 * compare the pieces, coins and stats of one hero. Goods must be offered before they can be
 * bought. The test of bots raises the shop signal directly, and the last test uses the real
 * content in an arena of its own.
 */
using System.Runtime.InteropServices;
using Velmora.Engine;

namespace Velmora.Sim.Tests;

public sealed class ShopTests : IDisposable
{
    static readonly Content content = GameContent.Content;

    readonly Arena arena = new();
    readonly EntityRef hero;
    readonly List<string> log = [];

    public ShopTests()
    {
        hero = arena.AddHero(0);
        // Records sales and purchases in the order in which they are delivered, which shows how an
        // upgrade uses up its parts.
        arena.Events.Subscribe<EventInventoryAction>(this, e => log.Add($"{e.ActionType} {e.ItemIndex}"));
    }

    public void Dispose() => arena.Dispose();

    ref CharacterData Unit => ref arena.Unit(hero);
    ref CharacterStats Stats => ref Unit.BaseStats;
    ListView<Commodity> Items => arena.Frame.Open(arena.Frame.Get<Inventory>(hero).Items);

    /// <summary>The hero's equipment, slot by slot.</summary>
    string OwnedPieces
    {
        get
        {
            var indexes = new List<int>();
            foreach (ref var item in Items) indexes.Add(item.Index);
            // Entries with a negative index hold no equipment and are left out. The text thus
            // shows the order of the pieces but not their slot numbers.
            return string.Join(' ', indexes.Where(i => i >= 0));
        }
    }

    /// <summary>Adds a piece of equipment to the shop.</summary>
    void Offer(int index, int price, int[]? parts = null, CommodityType type = CommodityType.Defense,
        params (StatsType, double)[] rows)
    {
        var assets = arena.Frame.Assets;
        var info = assets.Add($"commodity {index}", new CommodityInfo
        {
            Index = index, Price = price, Type = type, SynthesisIndexs = [.. parts ?? []]
        });
        foreach (var (stat, value) in rows) info.Datas.Add(new() { ValueType = stat, Value = (Fp)value });
        // The arena registers an empty shop under this name. Only a reference in its list puts the
        // piece on sale; the asset alone doesn't.
        assets.Find<ShopInfo>("shop")!.ShopInfos.Add(new(info.Id));
    }

    void Buy(params int[] indexes)
    {
        // Each piece has its own command and tick, so a purchase sees the coins and slots that the
        // one before it left.
        foreach (int index in indexes) SendCommand(new() { PurchaseEquipment = true, CommodityIndex = index });
    }

    void Sell(int slot) => SendCommand(new() { SellEquipment = true, EquipmentIndex = slot });

    void SendCommand(ShopCommand command)
    {
        arena.Send(0, command);
        arena.Run();
    }

    [Fact]
    public void Upgrade_costs_less_by_the_price_of_owned_parts_and_their_parts()
    {
        Offer(1, 100);
        Offer(2, 150);
        Offer(3, 400, [1, 2]);
        Offer(4, 50);
        // Nothing with index 0 is on sale, so this part must neither lower the price nor block the
        // purchase.
        Offer(5, 1000, [3, 4, 0]);
        Unit.Coins = 100 + 400 + 49;
        Buy(1, 3, 1);
        Assert.Equal(("3 1", 49), (OwnedPieces, (int)Unit.Coins));    // 400 - 100, and another 100 for the loose part
        Unit.Coins = 499;
        // The hero is one coin short: 1000 less 400 for piece 3 and 100 for the loose piece 1
        // makes 500. Index 77 isn't in the shop and must change nothing.
        Buy(5, 77);
        Assert.Equal("3 1", OwnedPieces);
        Unit.Coins = 500;
        log.Clear();
        Buy(5);
        Assert.Equal(("5", 0), (OwnedPieces, (int)Unit.Coins));
        // The used parts leave their slots before the new piece arrives, and they pay no refund,
        // since the coins end at 0.
        Assert.Equal(["Sell 0", "Sell 1", "Purchase 5"], log);
        Unit.Coins = 100 + 900;
        Buy(1, 5);
        Assert.Equal(("5 5", 0), (OwnedPieces, (int)Unit.Coins));   // 1 is a part of 3, which the hero doesn't have
    }

    [Fact]
    public void Hero_with_six_pieces_of_equipment_can_only_buy_upgrades()
    {
        Offer(1, 100);
        Offer(2, 300, [1]);
        Offer(3, 300);
        Unit.Coins = 10000;
        Buy(1, 1, 1, 1, 1, 1, 1, 3);
        Assert.Equal("1 1 1 1 1 1", OwnedPieces);
        // The upgrade costs 300 - 100 = 200 and fits because it takes the slot of the part that it
        // uses up.
        Buy(2);
        Assert.Equal("2 1 1 1 1 1", OwnedPieces);
        Assert.Equal(10000 - 600 - 200, Unit.Coins);
    }

    [Theory]
    [InlineData(5, 2)]
    [InlineData(100, 59)]
    [InlineData(1000, 599)]
    public void Selling_equipment_refunds_three_fifths_of_its_price_rounded_down(int price, int refund)
    {
        // The refunds are one below the exact 3, 60 and 600. This agrees with 0.6 cut to 16
        // fractional bits, 39321/65536: times 5 it gives 2.9999, which rounds down to 2.
        Offer(1, price);
        Unit.Coins = price;
        Buy(1);
        // An empty slot, a negative one and one past the six slots must all be ignored without
        // paying anything.
        Sell(3);
        Sell(-1);
        Sell(6);
        Assert.Equal(0, Unit.Coins);
        Sell(0);
        Assert.Equal(("", refund), (OwnedPieces, (int)Unit.Coins));
    }

    [Fact]
    public void Equipment_changes_stats_only_while_the_hero_has_it()
    {
        Offer(1, 1, rows:
            [(StatsType.Health, 200), (StatsType.CriticalHitProbability, 0.6), (StatsType.MagicDamage, -30)]);
        // The arena leaves this maximum at 0. With a cap of 1, two pieces of 0.6 give 1 instead of
        // 1.2, and selling one must lead back to 0.6 and not to 1 - 0.6.
        Stats.CriticalHitProbability.MaxValue = 1;
        Stats.Health.Value = 500;
        Unit.Coins = 10;
        Buy(1);
        // The hero keeps his share of health: 500 of 1000 becomes 600 of 1200.
        Assert.Equal((600, 1200), ((int)Stats.Health.Value, (int)Stats.Health.MaxValue));
        Assert.Equal(-30, Stats.MagicDamage.Value);
        Buy(1);
        Assert.Equal(1, Stats.CriticalHitProbability.Value);
        Sell(0);
        Assert.Equal((Fp)0.6, Stats.CriticalHitProbability.Value);
    }

    [Theory]
    [InlineData(0, 1)]
    [InlineData(1, 0)]
    public void Only_the_first_of_two_pairs_of_boots_adds_speed(int firstSlot, int secondSlot)
    {
        Offer(1, 1, null, CommodityType.Move, (StatsType.Speed, 0.5));
        Offer(2, 1, null, CommodityType.Move, (StatsType.Speed, 0.75));
        Unit.Coins = 10;
        Buy(1, 2);
        Assert.Equal(4.5, Stats.Speed.Value.ToDouble());
        // From a base of 4, the first boots give 4.5 and the second pair adds nothing until slot 0
        // is sold, which gives 4.75. The second sale also shows that slots don't move up when one
        // becomes empty.
        Sell(firstSlot);
        Assert.Equal(firstSlot == 0 ? 4.75 : 4.5, Stats.Speed.Value.ToDouble());
        Sell(secondSlot);
        Assert.Equal(4, Stats.Speed.Value);
    }

    [Theory]
    [InlineData(0, 0, "1 1 1 1")]
    [InlineData(1, 0, "1 1 1 1 1")]
    [InlineData(0, 1, "1 1 1 1 1")]   // the bot's team has a player
    public void Bots_against_a_beginner_buy_only_four_pieces(int matches, int playerCount, string expected)
    {
        Offer(1, 1);
        arena.Config.TotalField = matches;
        Unit.TeamID = 1;
        // Only the entries set here count as players. The hero's own slot 0 gets none, so he buys
        // as a bot.
        for (int slot = 1; slot <= playerCount; slot++) arena.Frame.SetPlayerData(slot, new() { TeamID = 1 });
        Unit.Coins = 10;
        // Raises the signal five times without a command from a player. The fifth purchase fails
        // only with no matches played and no player on the team.
        for (int i = 0; i < 5; i++) arena.Frame.Signals.ShopCommand(PlayerRef.Of(0), true, false, 1, -1);
        Assert.Equal(expected, OwnedPieces);
    }

    [Fact]
    public void Selling_the_fog_cape_removes_the_magic_shield()
    {
        // The piece has no stat rows, so the shield can only vanish because the rules know the
        // index 3304.
        Offer(3304, 1);
        Unit.Coins = 1;
        Buy(3304);
        Stats.MagicShield.Value = 500;
        Sell(0);
        Assert.Equal(0, Stats.MagicShield.Value);
    }

    /// <summary>Buying the parts first costs the same, and selling the equipment restores all stats.</summary>
    [Fact]
    public void All_equipment_can_be_bought_part_by_part_and_sold()
    {
        using var arena = new Trials.TestArena(content);
        var frame = arena.Frame;
        var player = PlayerRef.Of(0);
        ref var unit = ref arena[arena.Wearer];
        // A copy of the struct, which stays as it is while unit changes the live stats.
        var initialStats = unit.BaseStats;
        foreach (var reference in frame.Assets.Find(frame.Config.ShopInfo)!.ShopInfos)
        {
            var info = frame.Assets.Find(reference)!;
            // The coins match the full price exactly, so they reach 0 only if the parts are
            // deducted at the price that was paid for them.
            unit.Coins = info.Price;
            foreach (int part in info.SynthesisIndexs)
                InventorySystem.PurchaseOrSell(frame, player, true, false, part, -1);
            InventorySystem.PurchaseOrSell(frame, player, true, false, info.Index, -1);
            Assert.Equal(0, unit.Coins);
            Assert.Equal(info.Index, frame.Open(frame.Get<Inventory>(arena.Wearer).Items)[0].Index);
            // Empties the inventory again, so that the next piece also ends up in slot 0.
            InventorySystem.PurchaseOrSell(frame, player, false, true, -1, 0);
            unit.BaseStats.Health.Value = initialStats.Health.Value;   // rounding may have changed the health
            Assert.Equal(GetNumbers(initialStats), GetNumbers(unit.BaseStats));
        }
    }

    /// <summary>
    /// Views the whole struct as 64-bit numbers. A stat that is added later is compared without a
    /// change here.
    /// </summary>
    static long[] GetNumbers(in CharacterStats stats) =>
        MemoryMarshal.Cast<CharacterStats, long>(new(in stats)).ToArray();
}
