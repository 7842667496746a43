/*
 * Checks what effects do once their object reaches a unit. Send defines an object, shoots it, puts
 * it on its target and runs two ticks, so a hit has already happened when it returns. Tests then
 * read lost health, stats or the objects that an effect left behind, often the plain "ball".
 * HitBehavior ends the object with its hit, while AreaBehavior reaches every enemy that it
 * touches; tests that need a lasting object pass a behavior without Destroy.
 */
using Velmora.Engine;

namespace Velmora.Sim.Tests.Effects;

public sealed class EffectTests : SkillObjectTestBase
{
    const string AreaBehavior = """{ "APPLYONTOUCH": { "Conditions": "EnemyTeam", "TouchType": "TriggerEnter" } }""";
    const string HitBehavior = """{ "APPLYWHENCLOSE": { "Conditions": "Destroy", "Distance": 50 } }""";

    /// <summary>Sends an object with these effects to a unit and waits until it arrives.</summary>
    EntityRef Send(string effects, EntityRef target, string behavior = HitBehavior, SkillObject skillObject = default)
    {
        // The object is moved onto the target, so the result doesn't depend on its speed or path.
        // With HitBehavior the returned entity may already be gone.
        var entity = Shoot(DefineObject(behavior, effects), target, skillObject: skillObject);
        Frame.Get<Transform2D>(entity).Position = PositionOf(target);
        Arena.Run(2);
        return entity;
    }

    [Fact]
    public void Shield_of_one_target_doesnt_change_the_damage_to_the_next()
    {
        var healedHero = Arena.AddHero(3, 4, 0);
        var shieldedHero = Arena.AddHero(5, 4, 0);
        var lastHero = Opponent;
        Arena.Unit(healedHero).PlayerStateTime.InjuryConvertedToTreatmentTime = 1;
        Arena.Unit(healedHero).BaseStats.Health.Value = 500;
        Arena.Unit(shieldedHero).BaseStats.Shield.Value = 90;
        var minion = Arena.AddMinion(1, 4);
        Send("""{ "STATS": { "Value": -100, "Flags": "MultipleShots" } }""", lastHero, AreaBehavior);
        EntityRef[] units = [lastHero, healedHero, shieldedHero, minion];
        // Units have 1000 health. The healed hero goes from 500 to 600 and so lacks 400, and the
        // shield leaves 10 of 100. The other two must lose the full 100, whatever order the units
        // are hit in.
        Assert.Equal([100, 400, 10, 100], units.Select(GetHealthLost));
    }

    /// <summary>
    /// Without a repeating flag, only one of the two units in the area is hit. MultipleShots hits
    /// both once. Second repeats every 10 s here, so 20 more ticks add nothing.
    /// </summary>
    [Theory]
    [InlineData("", 10, 10)]
    [InlineData("MultipleShots", 20, 20)]
    [InlineData("Second", 20, 20)]
    public void Effect_without_a_repeating_flag_acts_once(string flags, int sum, int laterSum)
    {
        var other = Arena.AddMinion(1, 4);
        Send($$"""{ "STATS": { "Value": -10, "Time": 10, "Flags": "{{(flags == "" ? "Restore" : flags)}}" } }""",
            Opponent, AreaBehavior);
        Assert.Equal(sum, GetHealthLost(Opponent) + GetHealthLost(other));
        Arena.Run(20);
        Assert.Equal(laterSum, GetHealthLost(Opponent) + GetHealthLost(other));
    }

    [Fact]
    public void Periodic_damage_hits_all_units_in_the_area_at_the_same_time()
    {
        var other = Arena.AddMinion(1, 4);
        Send("""{ "STATS": { "Value": -10, "Time": 0.5, "Flags": "Second" } }""", Opponent,
            """{ "APPLYONTOUCH": { "Conditions": "EnemyTeam" } }""");
        // The first hit falls within Send and the next one 30 ticks later: 25 ticks are too few,
        // 35 are enough.
        Arena.Run(25);
        Assert.Equal((10, 10), (GetHealthLost(Opponent), GetHealthLost(other)));
        Arena.Run(10);
        Assert.Equal((20, 20), (GetHealthLost(Opponent), GetHealthLost(other)));
    }

    [Fact]
    public void Temporary_stat_bonus_ends_with_its_skill_object()
    {
        ref var armour = ref Arena.Unit(Opponent).BaseStats.PhysicalResistance;
        // Leaves room for the bonus below the maximum.
        armour.MaxValue = 1000;
        var ward = Send("""{ "STATS": { "Type": "PhysicalResistance", "Value": 50, "Flags": "Restore" } }""",
            Opponent, """{ "APPLYWHENCLOSE": { "Distance": 5 } }""");
        Assert.Equal(50, armour.Value);
        // The Restore flag ties the bonus to the object, so destroying the object must take it
        // back.
        Item(ward).Destroy(Frame, ward);
        Assert.Equal(0, armour.Value);
    }

    [Fact]
    public void Damage_uses_up_the_shield_that_expires_first()
    {
        // The longer shield is sent first, so the order of arrival can't explain the result. The
        // hit of 350 takes 300 from the short shield and 50 from the long one, which leaves 250
        // after the short one expires. Using the long one first would leave 0.
        foreach (string lifetime in (string[])["1", "0.5"])
            Send("""{ "STATS": { "Type": "Shield", "Value": 300, "Flags": "Restore" } }""", Opponent,
                $$"""{ "APPLYWHENCLOSE": { "Distance": 5 } }, { "TIMEDDESTROY": { "Timeout": {{lifetime}} } }""");
        Arena.Hit(Opponent, Hero, 350);
        ref var shield = ref Arena.Unit(Opponent).BaseStats.Shield;
        Arena.Run(40);
        Assert.Equal(250, shield.Value);
        Arena.Run(40);
        Assert.Equal((0, 0), (shield.Value, GetHealthLost(Opponent)));
    }

    [Fact]
    public void Splash_hits_the_enemies_around_the_target_but_not_the_target()
    {
        EntityRef nearMinion = Arena.AddMinion(1, 5);
        EntityRef farMinion = Arena.AddMinion(1, 9);
        EntityRef alliedMinion = Arena.AddMinion(0, 4);
        Send("""{ "SPURTING": { "ProjectilePrototype": "ball", "SpurtingRange": 2 } }""", Opponent);
        // The single ball rules out the target itself, the ally and the minion outside the range
        // of 2.
        Assert.Equal(nearMinion, Item(Assert.Single(FindObjects())).Target);
    }

    [Fact]
    public void Critical_hit_has_only_one_follow_up_at_a_time()
    {
        Arena.Unit(Opponent).IsCriticalHit = true;
        const string crit =
            """{ "CRITICALHIT": { "ProjectilePrototype": "ball", "AddCriticalHitProbability": 0.25 } }""";
        Send(crit, Opponent);
        Send(crit, Opponent);
        Assert.Single(FindObjects());
        // A follow-up is blocked only while the previous one exists, so removing it allows the
        // next.
        Frame.Destroy(FindObjects()[0]);
        Send(crit, Opponent);
        Assert.Single(FindObjects());
        Arena.Unit(Opponent).IsCriticalHit = false;
        Frame.Destroy(FindObjects()[0]);
        Send(crit, Opponent);
        Assert.Empty(FindObjects());
    }

    /// <summary>
    /// The attacker gets back 100 · share: 50 nearby. At a distance of 4 the factor is 0.5, which
    /// gives 25. A share of 0.005 would return only 0.5.
    /// </summary>
    [Theory]
    [InlineData(1, 0.5, 50)]
    [InlineData(4, 0.5, 25)]        // weaker beyond a distance of 2: 1/4 · (4 + 2 - 4)
    [InlineData(1, 0.005, 0)]       // too little to send an object
    public void Refractive_damage_returns_a_share_of_the_damage_taken(int distance, double share, int returnedDamage)
    {
        // The returned amount replaces the thorn's own damage of 1, which is why the expected sums
        // don't contain it.
        Define("thorn", HitBehavior, """{ "STATS": { "Value": -1 } }""");
        Define("mirror", "", $$"""
            { "REFRACTIVEDAMAGE": { "ProjectilePrototype": "thorn", "Range": 4,
              "AttenuationRange": 2, "Attenuation": 0.25, "Value": {{share}} } }
            """);
        Frame.Get<Transform2D>(Opponent).Position = new(distance, 0);
        Arena.Run();
        Shoot("mirror");
        Arena.Hit(Hero, Opponent, 100);
        Arena.Run(2);
        Assert.Equal(returnedDamage, GetHealthLost(Opponent));
        // The damage must come back only once, so more ticks change nothing.
        Arena.Run(5);
        Assert.Equal(returnedDamage, GetHealthLost(Opponent));
    }

    [Fact]
    public void Damage_grows_with_each_enemy_around_the_owner()
    {
        Arena.Unit(Hero).BaseStats.PhysicalDamage.Value = -100;
        Arena.AddMinion(1, 2);
        Arena.AddMinion(0, 1);
        Arena.AddTower(1, 0, 4);
        Arena.Run();
        Send("""{ "BONUSOFENEMYUNITSINRANGE": { "Range": 5, "PhysicBonus": 0.5 } }, { "STATS": { "Value": -10 } }""",
            Opponent);
        // The opponent and the enemy minion count, with half of the physical attack of 100 each.
        // The allied minion and the tower don't count, although both are in range.
        Assert.Equal(10 + 2 * 50, GetHealthLost(Opponent));
    }

    [Fact]
    public void Chain_drags_an_enemy_until_it_is_near()
    {
        Define("land", "");
        var hook = Send("""{ "CHAIN": { "ProjectilePrototype": "land", "MinDistance": 3 } }""", Opponent,
            """{ "APPLYWHENCLOSE": { "Distance": 1 } }""");
        // About 2.2 from the hero and thus within the MinDistance of 3: the chain pulls the unit
        // here, then ends by creating "land" for it.
        Frame.Get<Transform2D>(hook).Position = new(2, 1);
        Arena.Run();
        Assert.Equal(new(2, 1), PositionOf(Opponent));
        Arena.Run(5);
        Assert.Single(FindObjects(item => item.Target == Opponent && item.Owner == Hero), land => land != hook);
    }

    [Fact]
    public void Additional_damage_is_added_to_each_hit_of_an_ally()
    {
        Send("""{ "ADDITIONALDAMAGE": { "Time": 1, "Value": -30 } }""", Hero);
        Assert.Equal(130, Arena.Hit(Opponent, Hero, 100));
        // The bonus lasts 1 s, or 60 ticks; one more makes sure that it has ended.
        Arena.Run(61);
        Assert.Equal(100, Arena.Hit(Opponent, Hero, 100));
    }
}
