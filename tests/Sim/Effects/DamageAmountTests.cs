/*
 * Checks the amount that a skill object gets for its STATS effect from levels, stats, towers and
 * time. Each test prepares units or global values first and then calls GetAmount, which shoots an
 * object and reads the amount at once, before a tick runs. Damage is negative and healing
 * positive; attack stats are negative too.
 */
using Velmora.Engine;

namespace Velmora.Sim.Tests.Effects;

/// <summary>Damage and healing of a skill object when it is created.</summary>
public sealed class DamageAmountTests : SkillObjectTestBase
{
    /// <summary>
    /// The object has no behavior and a single effect, so entry 0 is the one under test. Pass an
    /// Owner in skillObject when the hero isn't the attacker.
    /// </summary>
    Fp GetAmount(string effect, EntityRef target, SkillObject skillObject = default)
    {
        string blow = DefineObject("", $$"""{ "STATS": { {{effect}} } }""");
        return Frame.Open(Item(Shoot(blow, target, skillObject: skillObject)).Active)[0].Stats.Value;
    }

    /// <summary>
    /// The item's level comes first, then the ability's, then the owner's; -1 means that a level
    /// isn't set. Item and ability levels count from 1 (level 4 adds 3 · -10), the owner's from 0
    /// (level 3 adds 3 · -10).
    /// </summary>
    [Theory]
    [InlineData(-1, -1, 3, -130)]       // grows with the owner's level
    [InlineData(1, 5, 3, -100)]
    [InlineData(4, -1, 0, -130)]
    [InlineData(-1, 3, 0, -120)]
    public void Damage_grows_with_each_level_above_the_first(int itemLevel, int abilityLevel, int ownerLevel,
        int amount)
    {
        Arena.Unit(Hero).Level = ownerLevel;
        Assert.Equal(amount, GetAmount(""" "Value": -100, "AddPerLevel": -10 """, Opponent,
            new() { ItemLevel = itemLevel, AscriptionAbilityLevel = abilityLevel }));
    }

    [Theory]
    [InlineData("", -100)]
    [InlineData(""" "PHYSICAL": { "Value": 2 } """, -300)]
    [InlineData(""" "PHYSICAL": {} """, -200)]                                    // a ratio of 0 counts as 1
    // half of the magic attack, and the whole physical attack
    [InlineData(""" "MAGIC": { "Value": 0.5 } """, -400)]
    [InlineData(""" "PHYSICALMAGIC": { "PhysicalValue": 2, "MagicValue": 0.5 } """, -500)]
    [InlineData(""" "MAXHEALTH": { "Value": 0.5 } """, -600)]
    [InlineData(""" "TARGETHASLOSTHEALTH": { "Value": 0.5 } """, -200)]
    public void Damage_grows_with_the_stats_of_its_owner(string bonus, int amount)
    {
        // The physical attack is 60 + 40 = 100. With both bonuses the damage is 100 + 2 · 100 +
        // 0.5 · 400 = 500. The hero has 800 of 1000 health, so half of the missing health adds
        // 100.
        ref var stats = ref Arena.Unit(Hero).BaseStats;
        stats.BaseDamage.Value = -60;
        stats.PhysicalDamage.Value = -40;
        stats.MagicDamage.Value = -400;
        stats.Health.Value = 800;
        string bonusField = bonus == "" ? "" : $$""", "AttributeBonus": { {{bonus}} }""";
        Assert.Equal(amount, GetAmount($""" "DamageType": "Physical", "Value": -100{bonusField} """, Opponent,
            new() { IsOrdinaryAttack = true }));
    }

    [Fact]
    public void Healing_only_grows_with_physical_attack_and_missing_health()
    {
        ref var stats = ref Arena.Unit(Hero).BaseStats;
        stats.PhysicalDamage.Value = -40;
        stats.MagicDamage.Value = -400;
        stats.Health.Value = 800;
        Assert.Equal(140, GetAmount(""" "Value": 100, "AttributeBonus": { "PHYSICAL": {} } """, Hero));
        Assert.Equal(300, GetAmount(""" "Value": 100, "AttributeBonus": { "TARGETHASLOSTHEALTH": {} } """, Hero));
        Assert.Equal(100, GetAmount(""" "Value": 100, "AttributeBonus": { "MAGIC": {} } """, Hero));
    }

    [Fact]
    public void Tower_damage_grows_with_each_hit_on_the_same_hero()
    {
        var tower = Arena.AddTower(0, 0, 6);
        Arena.Unit(tower).BaseStats.BaseDamage.Value = -100;
        var minion = Arena.AddMinion(1, 2);
        Fp Hit(EntityRef target) => GetAmount(""" "Value": 0 """, target, new() { Owner = tower });
        // The hits must run in this order, because each one adds 50 to the next. Growth stops at
        // 100 + 9 · 50 = 550, and a hit on another target starts it anew.
        Assert.Equal([-100, -150, -200], [Hit(Opponent), Hit(Opponent), Hit(Opponent)]);
        for (int i = 0; i < 10; i++) Hit(Opponent);
        Assert.Equal(-550, Hit(Opponent));
        Assert.Equal(-100, Hit(minion));
        Assert.Equal(-100, Hit(Opponent));
    }

    [Fact]
    public void Minions_of_the_team_with_more_towers_deal_100_more_damage()
    {
        var minion = Arena.AddMinion(1, 2);
        Arena.Unit(minion).BaseStats.BaseDamage.Value = -20;
        Fp Hit() => GetAmount(""" "Value": -30 """, Hero, new() { Owner = minion });
        Assert.Equal(-50, Hit());
        // Both teams start with equally many towers. Now the minion's team 1 leads by one; two
        // towers fewer put it behind, and the bonus is gone.
        Frame.Global.TowersTeam0--;
        Assert.Equal(-150, Hit());
        Frame.Global.TowersTeam1 -= 2;
        Assert.Equal(-50, Hit());
    }

    /// <summary>
    /// The two halvings multiply: 100 · 0.5 · 0.5 = 25.
    /// </summary>
    [Theory]
    [InlineData(100, 0, -50)]
    [InlineData(100, 5, -25)]
    [InlineData(150, 5, -50)]
    [InlineData(150, 0, -100)]
    public void Buildings_take_half_damage_early_in_a_match_and_after_another_fell(int time, int protection, int amount)
    {
        Frame.Global.GameTime = time;
        Frame.Global.TowerTeam1ProtectDuration = protection;
        Assert.Equal(amount, GetAmount(""" "Value": -100 """, Arena.AddTower(1, 0, 6)));
    }
}
