using Velmora.Engine;
using Velmora.Trials;

namespace Velmora.Sim.Tests;

/// <summary>Rules for the heroes' numbers that must hold however they are tuned.</summary>
public sealed unsafe class HeroTests
{
    static readonly Content content = GameContent.Content;
    static readonly int Gloom = FindHero("youying"), Wukong = FindHero("wukong"), Roofrunner = FindHero("yanke");

    /// <summary>Returns a hero's index by the name of its folder.</summary>
    static int FindHero(string folder) => Array.FindIndex(content.Heroes, hero => hero.Folder == folder);

    /// <summary>Returns the health that an enemy loses by one attack and everything that the attack triggers.</summary>
    static Fp MeasureAttack(int hero, int level, int equipmentCount, bool isStrengthened)
    {
        using var duel = new Duel(content, hero, Wukong, level, equipmentCount);
        duel.Frame.Remove<PassiveAbility>(duel.Hero);   // a passive could strengthen the plain attack
        Fp damage = 0;
        for (int tick = 0, hitTick = 0; tick < 120 && (hitTick == 0 || tick < hitTick + 15); tick++)
        {
            if (isStrengthened) duel.Frame.Get<CharacterData>(duel.Hero).BaseStats.StrengthenAttack.Modifier = 1;
            damage += duel.Run(tick == 1 ? AbilityType.Attack : AbilityType.None);
            if (damage > 0 && hitTick == 0) hitTick = tick;
        }
        return damage;
    }

    [Fact]
    public void Strengthened_attacks_are_stronger_than_plain_ones()
    {
        int checkedHeroes = 0;
        for (int hero = 0; hero < content.Heroes.Length; hero++)
        {
            using var duel = new Duel(content, hero, Wukong, 1, 0);
            if (duel.Frame.Get<Abilities>(duel.Hero).GetAbility(duel.Frame, AbilityType.Attack_Strengthen) == null)
                continue;
            checkedHeroes++;
            foreach (var (level, equipmentCount) in new[] { (1, 0), (5, 1), (8, 3), (11, 4), (15, 6) })
            {
                Fp plainDamage = MeasureAttack(hero, level, equipmentCount, false);
                Fp strengthenedDamage = MeasureAttack(hero, level, equipmentCount, true);
                Assert.True(strengthenedDamage > plainDamage && plainDamage > 0,
                    $"{content.Heroes[hero].Folder} at level {level}: {strengthenedDamage} instead of {plainDamage}");
            }
        }
        Assert.Equal(4, checkedHeroes);
    }

    [Theory]
    [InlineData(4)]
    [InlineData(8)]
    [InlineData(12)]
    public void Burial_skill_hits_five_times(int level)
    {
        using var duel = new Duel(content, Gloom, Wukong, level, 0);
        int strikes = 0;
        for (int tick = 0; tick < 90; tick++)
            if (duel.Run(tick == 1 ? AbilityType.Skill_3 : AbilityType.None) > 0) strikes++;
        Assert.Equal(5, strikes);
    }

    /// <summary>
    /// The hero starts a little closer to the wall each time, because the hook moves a third of a unit per tick.
    /// </summary>
    [Fact]
    public void Grapple_catches_every_wall_in_its_reach()
    {
        for (int i = 0; i < 12; i++)
        {
            using var duel = new Duel(content, Roofrunner, Wukong, 4, 0);
            ref var transform = ref duel.Frame.Get<Transform2D>(duel.Hero);
            transform.Position = new(-48, 5 + (Fp)0.03 * i);
            duel.Frame.Get<Transform2D>(duel.Opponent).Position = new(-48, 30);      // behind the edge of the garden
            for (int tick = 0; tick < 60; tick++) duel.Run(tick == 1 ? AbilityType.Skill_2 : AbilityType.None);
            Assert.True(transform.Position.Y > 7, $"{i}: the hero stands at {transform.Position}");
        }
    }
}
