/*
 * Checks single pieces of equipment against exact numbers in a small fight between a wearer and a
 * dummy. xUnit creates the class anew for each test, so arenas are separate while the static
 * content is shared. A typical test buys equipment, writes a flag or lands a hit, lets the arena
 * run and then reads stats, health or speed. Order matters: hits with zero ticks are gathered
 * first, and equipment reacts to them in the following run.
 */
using Velmora.Engine;
using Velmora.Trials;

namespace Velmora.Sim.Tests;

/// <summary>Behaviour of equipment that <see cref="EquipmentCases"/> doesn't cover.</summary>
public sealed class EquipmentTests : IDisposable
{
    static readonly Content content = GameContent.Content;

    readonly TestArena arena = new(content);

    public void Dispose() => arena.Dispose();

    /// <summary>
    /// Looks the component up at each use and returns it by reference, so that setting
    /// IsReleaseSkill changes the frame and not a copy.
    /// </summary>
    ref Inventory Inventory => ref arena.Frame.Get<Inventory>(arena.Wearer);

    /// <summary>
    /// Buys equipmentId, or sells the piece in soldSlot when that is zero or more; a sale passes 0
    /// as the id. Refilling the coins each time keeps prices from deciding a test, and the run lets
    /// the rules react before the caller reads anything.
    /// </summary>
    void BuyOrSell(int equipmentId, int soldSlot = -1)
    {
        arena[arena.Wearer].Coins = 10000;
        InventorySystem.PurchaseOrSell(arena.Frame, PlayerRef.Of(0), soldSlot < 0, soldSlot >= 0, equipmentId,
            soldSlot);
        arena.Run();
    }

    [Fact]
    public void Equipment_skills_do_what_their_texts_say()
    {
        var errors = EquipmentCases.FindIneffective(content).ToArray();
        Assert.True(errors.Length == 0, string.Join('\n', errors));
    }

    [Fact]
    public void Equipment_skills_with_the_same_name_dont_stack()
    {
        BuyOrSell(1307);
        BuyOrSell(1207);
        Assert.Equal(130, arena.Stats.PhysicalPierceThrough.ModifiedValue);
        // Slot 0 holds 1307, the first purchase. After its sale the value has to drop from 130 to
        // what 1207 gives alone, 60.
        BuyOrSell(0, soldSlot: 0);
        Assert.Equal(60, arena.Stats.PhysicalPierceThrough.ModifiedValue);
        BuyOrSell(1208);
        BuyOrSell(1309);
        Assert.Equal(0.4, arena.Stats.PhysicalPierceThroughPercentage.ModifiedValue.ToDouble(), 3);
    }

    [Fact]
    public void Charged_attack_expires_five_seconds_after_the_last_skill()
    {
        BuyOrSell(1310);
        Inventory.IsReleaseSkill = true;
        arena.RunSeconds(3);
        // The second release has to restart the five seconds. Counted from the first one, the
        // charge would end two seconds into the next wait; counted from here, it is still there
        // after 4.9 seconds and gone after 5.1.
        Inventory.IsReleaseSkill = true;
        arena.RunSeconds(4.9);
        Assert.Equal(StrikeHardType.Warrior, Inventory.StrikeHards[2].Type);
        arena.RunSeconds(0.2);
        Assert.Equal(StrikeHardType.No, Inventory.StrikeHards[2].Type);
        Assert.Equal(100, arena.HitDummy(100, isBasic: true));
    }

    [Fact]
    public void Selling_equipment_removes_the_attack_that_it_has_charged()
    {
        BuyOrSell(1310);
        Inventory.IsReleaseSkill = true;
        arena.Run(2);
        BuyOrSell(0, soldSlot: 0);
        BuyOrSell(1205);
        Inventory.IsReleaseSkill = true;
        arena.Run(2);
        Assert.True(arena.HitDummy(100, isBasic: true) > 400);
        // A speed of 4 means that nothing slows the dummy, so the hit carried only the charge of
        // 1205 and no slow left over from the piece sold before.
        Assert.Equal(4, arena.Frame.Get<KCC>(arena.Dummy).MaxSpeed);
    }

    /// <summary>The wearer's equipment runs before that of the dummy.</summary>
    [Theory]
    [InlineData(false)]
    [InlineData(true)]
    public void Boots_shorten_slows_caused_by_equipment_for_either_hero(bool isWearerSlowed)
    {
        var (slowedHero, attacker) = isWearerSlowed ? (arena.Wearer, arena.Dummy) : (arena.Dummy, arena.Wearer);
        // Lands one hit and counts the slowed ticks among the next 120. The loop reads the speed
        // before it runs the next tick, so the state right after the hit counts too.
        int CountSlowTicks()
        {
            arena.RunSeconds(9);                                        // longer than the cooldown of the drum
            arena.Hit(attacker, slowedHero, 100, ticks: 1);
            int ticks = 0;
            for (int i = 0; i < 120; i++, arena.Run())
                if (arena.Frame.Get<KCC>(slowedHero).MaxSpeed < 4) ticks++;
            return ticks;
        }
        // Adds the piece straight to the inventory, because BuyOrSell only serves player 0 and the
        // attacker can be the dummy.
        arena.Frame.Get<Inventory>(attacker).Add(arena.Frame, attacker, 3306);
        int ticksWithoutBoots = CountSlowTicks();
        arena.Frame.Get<Inventory>(slowedHero).Add(arena.Frame, slowedHero, 4205);
        // The count without boots has to be taken first, as the boots stay on. The cast avoids an
        // integer division, which would turn any ratio below one into 0.
        Assert.Equal(0.65, (double)CountSlowTicks() / ticksWithoutBoots, 1);
    }

    [Theory]
    [InlineData(false)]
    [InlineData(true)]
    public void Skill_that_hits_a_hero_and_a_minion_in_the_same_tick_triggers_equipment_on_both(bool isMinionFirst)
    {
        BuyOrSell(2301);
        var minion = arena.AddMinion(2, 0);
        EntityRef[] targets = isMinionFirst ? [minion, arena.Dummy] : [arena.Dummy, minion];
        // With zero ticks both hits wait for the same tick. Running both orders shows that the
        // result doesn't depend on which target was hit first.
        foreach (var target in targets) arena.Hit(arena.Wearer, target, 100, ticks: 0);
        arena.Run(15);
        Assert.All(targets, unit => Assert.Equal(3.2, arena[unit].BaseStats.Speed.ModifiedViewValue.ToDouble(), 2));
        Assert.Equal(4900, arena[minion].BaseStats.Health.Value);
        Assert.True(arena.DummyStats.Health.Value < 4700);   // skills with a cooldown choose the hero
    }

    [Fact]
    public void Thorns_return_damage_to_all_attackers_of_a_tick()
    {
        BuyOrSell(3302);
        // Takes the wearer's resistance out of the expected numbers. It comes after the purchase,
        // since buying equipment can change stats.
        arena.Stats.PhysicalResistance = default;
        var minion = arena.AddMinion(2, 0);
        foreach (var attacker in new[] { arena.Dummy, minion })
            arena.Hit(attacker, arena.Wearer, 400, type: DamageType.Physical, ticks: 0);
        arena.Run(15);
        Assert.Equal(4900, arena.DummyStats.Health.Value);
        Assert.Equal(4900, arena[minion].BaseStats.Health.Value);
    }

    /// <summary>Passives, lifesteal, and an object that is older than the wound.</summary>
    [Fact]
    public void Wound_halves_every_kind_of_healing()
    {
        // This local arena hides the field, but the Inventory property and BuyOrSell still use the
        // field. The test therefore reaches both heroes through frame.
        using var arena = new TestArena(content, passive: PassiveAbilityData.SHADOWPOWER);
        var (hero, frame) = (arena.Wearer, arena.Frame);
        arena.Stats.MagicBloodSucking = new() { Value = Fp.Half, MaxValue = 1 };
        var spring = Inventory.TryInstantiateProjectile(frame, hero, hero, new(AssetId.Of("equipment/reincarnation")));
        frame.Get<ItemData>(spring).SetDamage(frame, 100);
        frame.Get<ItemData>(spring).SetLifetime(frame, 60);

        // Returns the health that the wearer gains from a start of 1000. Null means waiting two
        // seconds without a hit; any other value hits the dummy with that type of damage, so that
        // healing through damage counts.
        Fp MeasureHealing(DamageType? hit)
        {
            ref var health = ref arena.Stats.Health.Value;
            health = 1000;
            if (hit == null) arena.RunSeconds(2);
            else arena.HitDummy(1000, type: hit.Value, ticks: 2);
            return health - 1000;
        }
        DamageType?[] sources = [null, DamageType.None, DamageType.Magic];
        // ToArray makes the measurements happen now. Select alone would delay them until the Zip
        // below, when the wearer already has the wound.
        var healthyAmounts = sources.Select(MeasureHealing).ToArray();
        // The dummy carries 1206, so its basic attack on the wearer causes the wound between the
        // two series.
        frame.Get<Inventory>(arena.Dummy).Add(frame, arena.Dummy, 1206);
        arena.HitWearer(10, isBasic: true);
        var woundedAmounts = sources.Select(MeasureHealing).ToArray();
        Assert.All(healthyAmounts.Zip(woundedAmounts), pair =>
        {
            // Each source must heal a real amount first; otherwise the ratio below would say
            // nothing or divide by zero.
            Assert.True(pair.First > 100);
            Assert.Equal(0.5, (pair.Second / pair.First).ToDouble(), 1);
        });
    }

    [Fact]
    public void Charged_attack_counts_the_magic_attack_that_other_equipment_adds()
    {
        BuyOrSell(2308);
        BuyOrSell(2302);
        Inventory.IsReleaseSkill = true;
        arena.Run(2);
        // Damage stats are negative numbers, hence the minus signs. Value leaves out the
        // percentage bonus, so the factor 1.3 adds 30 percent by hand.
        double magic = -1.3 * arena.Stats.MagicDamage.Value.ToDouble();
        double physical = -arena.Stats.PhysicalDamage.Value.ToDouble();
        Assert.Equal(100 + 0.7 * magic + 0.303 * physical, arena.HitDummy(100, isBasic: true).ToDouble(), 0);
    }

    [Fact]
    public void Sure_critical_hit_is_as_strong_as_any_other()
    {
        BuyOrSell(1301);
        // A probability of 1 removes chance from the test, so the hit of 100 has to come out at
        // 240 each time.
        new CriticalHitEffect { AddCriticalHitProbability = 1 }.Init(arena.Frame, arena.Wearer);
        Assert.Equal(240, arena.HitDummy(100, isBasic: true).ToDouble(), 0);
    }

    [Fact]
    public void Equipment_ignores_an_attacker_that_no_longer_exists()
    {
        BuyOrSell(3302);
        BuyOrSell(3303);
        BuyOrSell(1306);
        var minion = arena.AddMinion(2, 0);
        arena.Hit(minion, arena.Wearer, 400, type: DamageType.Physical, ticks: 0);
        // The hit is recorded but not yet handled, so the equipment meets an owner that is gone
        // when the next tick runs.
        arena.Frame.Destroy(minion);
        // The error count is shared by the whole process, so only its change during this test
        // means anything.
        int errors = Log.ErrorCount;
        arena.Run(5);
        arena.HitWearer(20000);
        arena.Run(5);
        Assert.Equal(errors, Log.ErrorCount);
        Assert.True(arena[arena.Wearer].IsInvincible);
    }

    [Fact]
    public void Engrave_skill_keeps_its_full_bonus_while_the_owner_keeps_hitting_heroes()
    {
        BuyOrSell(2307);
        // Gives the bonus as a fraction: a modified value of 1.16 times the plain one yields 0.16.
        Fp GetBonus() => arena.Stats.MagicDamage.ModifiedValue / arena.Stats.MagicDamage.Value - 1;
        for (int hits = 0; hits < 30; hits++)
        {
            arena.HitDummy(1, ticks: 0);
            for (int tick = 0; tick < 65; tick++)
            {
                arena.Run();
                // Hits come 65 ticks apart, and from the ninth on the bonus is checked after each
                // tick. A drop for a single tick while the skill is renewed would fail the test.
                if (hits >= 8) Assert.Equal(0.16, GetBonus().ToDouble(), 2);
            }
        }
        arena.RunSeconds(8.1);
        Assert.Equal(0, GetBonus());
    }

    [Fact]
    public void Fearless_skill_counts_up_to_five_hits_and_expires_after_three_seconds()
    {
        BuyOrSell(1310);
        // Two hits more than the limit show that the counter stops at five.
        for (int i = 0; i < 7; i++) arena.HitWearer(10, ticks: 1);
        Assert.Equal(5, Inventory.FearlessSufferDamagesNumber);
        arena.RunSeconds(3.1);
        Assert.Equal(0, Inventory.FearlessSufferDamagesNumber);
    }

    [Fact]
    public void Destroyed_heroes_free_all_their_lists()
    {
        int usedHeap = 0;
        for (int round = 0; round < 10; round++)
        {
            foreach (var hero in content.Heroes) arena.Frame.Destroy(arena.Frame.Create(hero.Prototype));
            arena.Run();
            // The baseline is taken in the second round, so that memory which the first round sets
            // up for good doesn't count. Eight more rounds must then leave the heap at the same
            // size.
            if (round == 1) usedHeap = arena.Frame.Heap.UsedBytes;
        }
        Assert.Equal(usedHeap, arena.Frame.Heap.UsedBytes);
    }
}
