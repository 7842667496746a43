using Velmora.Engine;
using Velmora.Trials;

namespace Velmora.Sim.Tests;

/// <summary>What the case of each equipment skill leaves open.</summary>
public sealed class EquipmentTests : IDisposable
{
    static readonly Content content = Shipped.Content;

    readonly Ring ring = new(content);

    public void Dispose() => ring.Dispose();

    ref Inventory Inventory => ref ring.Frame.Get<Inventory>(ring.Wearer);

    void Trade(int buy, int sell = -1)
    {
        ring[ring.Wearer].Coins = 10000;
        InventorySystem.PurchaseOrSell(ring.Frame, PlayerRef.Of(0), sell < 0, sell >= 0, buy, sell);
        ring.Run();
    }

    [Fact]
    public void Every_skill_does_what_its_text_says()
    {
        var faults = EquipmentCases.FindIdle(content).ToArray();
        Assert.True(faults.Length == 0, string.Join('\n', faults));
    }

    [Fact]
    public void Of_skills_with_one_name_the_strongest_counts()
    {
        Trade(1307);
        Trade(1207);
        Assert.Equal(130, ring.Stats.PhysicalPierceThrough.ModifiedValue);
        Trade(0, sell: 0);
        Assert.Equal(60, ring.Stats.PhysicalPierceThrough.ModifiedValue);
        Trade(1208);
        Trade(1309);
        Assert.Equal(0.4, ring.Stats.PhysicalPierceThroughPercentage.ModifiedValue.ToDouble(), 3);
    }

    [Fact]
    public void A_charge_lapses_five_seconds_after_the_last_skill()
    {
        Trade(1310);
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
    public void A_sold_belt_slows_nobody()
    {
        Trade(1310);
        Inventory.IsReleaseSkill = true;
        ring.Run(2);
        Trade(0, sell: 0);
        Trade(1205);
        Inventory.IsReleaseSkill = true;
        ring.Run(2);
        Assert.True(ring.HitDummy(100, isBasic: true) > 400);
        Assert.Equal(4, ring.Frame.Get<KCC>(ring.Dummy).MaxSpeed);
    }

    [Fact]
    public void Who_has_gone_gets_no_answer()
    {
        Trade(3302);
        Trade(3303);
        Trade(1306);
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
    public void Who_keeps_hitting_heroes_keeps_the_whole_bonus()
    {
        Trade(2307);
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
    public void Fear_is_lost_five_times_and_comes_back()
    {
        Trade(1310);
        for (int i = 0; i < 7; i++) ring.HitWearer(10, ticks: 1);
        Assert.Equal(5, Inventory.FearlessSufferDamagesNumber);
        ring.RunSeconds(3.1);
        Assert.Equal(0, Inventory.FearlessSufferDamagesNumber);
    }

    [Fact]
    public void A_hero_who_has_gone_leaves_no_lists_behind()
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
