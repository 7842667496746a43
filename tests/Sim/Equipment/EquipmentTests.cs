using Velmora.Engine;
using Velmora.Trials;

namespace Velmora.Sim.Tests;

/// <summary>Behaviour of equipment that <see cref="EquipmentCases"/> doesn't cover.</summary>
public sealed class EquipmentTests : IDisposable
{
    static readonly Content content = GameContent.Content;

    readonly TestArena ring = new(content);

    public void Dispose() => ring.Dispose();

    ref Inventory Inventory => ref ring.Frame.Get<Inventory>(ring.Wearer);

    void BuyOrSell(int buy, int sell = -1)
    {
        ring[ring.Wearer].Coins = 10000;
        InventorySystem.PurchaseOrSell(ring.Frame, PlayerRef.Of(0), sell < 0, sell >= 0, buy, sell);
        ring.Run();
    }

    [Fact]
    public void Equipment_skills_do_what_their_texts_say()
    {
        var errors = EquipmentCases.FindIdle(content).ToArray();
        Assert.True(errors.Length == 0, string.Join('\n', errors));
    }

    [Fact]
    public void Equipment_skills_with_the_same_name_dont_stack()
    {
        BuyOrSell(1307);
        BuyOrSell(1207);
        Assert.Equal(130, ring.Stats.PhysicalPierceThrough.ModifiedValue);
        BuyOrSell(0, sell: 0);
        Assert.Equal(60, ring.Stats.PhysicalPierceThrough.ModifiedValue);
        BuyOrSell(1208);
        BuyOrSell(1309);
        Assert.Equal(0.4, ring.Stats.PhysicalPierceThroughPercentage.ModifiedValue.ToDouble(), 3);
    }

    [Fact]
    public void Charged_attack_expires_five_seconds_after_the_last_skill()
    {
        BuyOrSell(1310);
        Inventory.IsReleaseSkill = true;
        ring.RunSeconds(3);
        Inventory.IsReleaseSkill = true;
        ring.RunSeconds(4.9);
        Assert.Equal(StrikeHardType.Warrior, Inventory.StrikeHards[2].Type);
        ring.RunSeconds(0.2);
        Assert.Equal(StrikeHardType.No, Inventory.StrikeHards[2].Type);
        Assert.Equal(100, ring.HitDummy(100, isBasic: true));
    }

    [Fact]
    public void Selling_equipment_removes_the_attack_that_it_has_charged()
    {
        BuyOrSell(1310);
        Inventory.IsReleaseSkill = true;
        ring.Run(2);
        BuyOrSell(0, sell: 0);
        BuyOrSell(1205);
        Inventory.IsReleaseSkill = true;
        ring.Run(2);
        Assert.True(ring.HitDummy(100, isBasic: true) > 400);
        Assert.Equal(4, ring.Frame.Get<KCC>(ring.Dummy).MaxSpeed);
    }

    /// <summary>The wearer's equipment runs before that of the dummy.</summary>
    [Theory]
    [InlineData(false)]
    [InlineData(true)]
    public void Boots_shorten_slows_caused_by_equipment_for_either_hero(bool isWearerSlowed)
    {
        var (slowed, attacker) = isWearerSlowed ? (ring.Wearer, ring.Dummy) : (ring.Dummy, ring.Wearer);
        int TicksOfSlow()
        {
            ring.RunSeconds(9);                                        // the drum's cooldown
            ring.Hit(attacker, slowed, 100, ticks: 1);
            int ticks = 0;
            for (int i = 0; i < 120; i++, ring.Run())
                if (ring.Frame.Get<KCC>(slowed).MaxSpeed < 4) ticks++;
            return ticks;
        }
        ring.Frame.Get<Inventory>(attacker).Add(ring.Frame, attacker, 3306);
        int whole = TicksOfSlow();
        ring.Frame.Get<Inventory>(slowed).Add(ring.Frame, slowed, 4205);
        Assert.Equal(0.65, (double)TicksOfSlow() / whole, 1);
    }

    [Fact]
    public void Equipment_ignores_an_attacker_that_no_longer_exists()
    {
        BuyOrSell(3302);
        BuyOrSell(3303);
        BuyOrSell(1306);
        var minion = ring.AddMinion(2, 0);
        ring.Hit(minion, ring.Wearer, 400, type: DamageType.Physical, ticks: 0);
        ring.Frame.Destroy(minion);
        int errors = Log.Errors;
        ring.Run(5);
        ring.HitWearer(20000);
        ring.Run(5);
        Assert.Equal(errors, Log.Errors);
        Assert.True(ring[ring.Wearer].IsInvincible);
    }

    [Fact]
    public void Engrave_keeps_its_full_bonus_while_the_owner_keeps_hitting_heroes()
    {
        BuyOrSell(2307);
        Fp Bonus() => ring.Stats.MagicDamage.ModifiedValue / ring.Stats.MagicDamage.Value - 1;
        for (int hits = 0; hits < 30; hits++)
        {
            ring.HitDummy(1, ticks: 0);
            for (int tick = 0; tick < 65; tick++)
            {
                ring.Run();
                if (hits >= 8) Assert.Equal(0.16, Bonus().ToDouble(), 2);
            }
        }
        ring.RunSeconds(8.1);
        Assert.Equal(0, Bonus());
    }

    [Fact]
    public void Fearless_counts_up_to_five_hits_and_expires_after_three_seconds()
    {
        BuyOrSell(1310);
        for (int i = 0; i < 7; i++) ring.HitWearer(10, ticks: 1);
        Assert.Equal(5, Inventory.FearlessSufferDamagesNumber);
        ring.RunSeconds(3.1);
        Assert.Equal(0, Inventory.FearlessSufferDamagesNumber);
    }

    [Fact]
    public void Destroyed_heroes_free_all_their_lists()
    {
        int used = 0;
        for (int round = 0; round < 10; round++)
        {
            foreach (var hero in content.Heroes) ring.Frame.Destroy(ring.Frame.Create(hero.Prototype));
            ring.Run();
            if (round == 1) used = ring.Frame.Heap.Used;
        }
        Assert.Equal(used, ring.Frame.Heap.Used);
    }
}
