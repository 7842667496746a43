using Velmora.Sim;
using Velmora.Engine;
using static Velmora.Trials.EquipmentCases;

namespace Velmora.Trials;

/// <summary>
/// One effect of a passive, and the number that proves it. If possible, the expected number comes from the hero's data.
/// </summary>
/// <param name="PercentBase">
/// value to which a percentage in the description refers; 0 if the description has no percentage
/// </param>
/// <param name="IsDuration">whether the number is a duration in seconds</param>
sealed record PassiveCase(int Kind, Func<PassiveNumbers, Fp> Expected, Func<TestArena, Fp> Play, double PercentBase = 0,
    bool IsDuration = false)
{
    /// <param name="hero">hero with the passive; null means the first one that has it</param>
    public double Run(Content content, bool isPassiveOff, out double expected, HeroInfo? hero = null)
    {
        using var arena = new TestArena(content, passive: Kind, wearer: hero);
        expected = Expected(new(arena)).ToDouble();
        if (isPassiveOff)
        {
            arena.Frame.Remove<PassiveAbility>(arena.Wearer);
            foreach (var item in arena.Frame.With<ItemData>()) arena.Frame.Destroy(item);
        }
        arena.Run(TestArena.SetupTicks);
        return Play(arena).ToDouble();
    }
}

/// <summary>Numbers of a hero's passive, from the hero's data.</summary>
readonly struct PassiveNumbers(TestArena arena)
{
    public PassiveAbilityData Passive { get; } = arena.Frame.Get<PassiveAbility>(arena.Wearer).Passive;

    /// <summary>Returns a number from the passive's description, by position.</summary>
    public Fp Text(int place)
    {
        var prototype = arena.Frame.Get<View>(arena.Wearer).Prototype;
        return (Fp)Trials.TextNumbers.Of(arena.Content.Heroes.First(hero => hero.Prototype.Id == prototype.Id))[place];
    }

    /// <summary>Returns the amount of a skill object's first effect at the hero's level.</summary>
    public unsafe Fp EffectOf(AssetRef<EntityPrototype> skillObject)
    {
        var item = arena.Frame.Assets.Find(skillObject)!;
        var effect = item.Open(item.Find<ItemData>()->Active)[0].Stats;
        return effect.Value + effect.AddPerLevel * arena[arena.Wearer].Level;
    }
}

/// <summary>Cases for all passives. Each case is played with the first hero that has the passive.</summary>
static class PassiveCases
{
    // n: the numbers of the hero's passive. r: the arena.
    static readonly PassiveCase[] cases =
    [
        new(PassiveAbilityData.REACTIVEARMOR, _ => 3 * 30,
            r => MeasureAfter(() => HitOften(r, 3), () => r.Stats.HealthRegen.ModifiedValue)),
        new(PassiveAbilityData.REACTIVEARMOR, n => n.Text(0) * 30,
            r => MeasureAfter(() => HitOften(r, 12), () => r.Stats.HealthRegen.ModifiedValue)),
        new(PassiveAbilityData.SHOOTERTALENT, n => -100 + n.Passive.ShooterTalent.PhysicsDamage,
            r => r.Stats.PhysicalDamage.ModifiedValue),
        new(PassiveAbilityData.MOONBLESS, n => -100 - 350 * n.Passive.MoonBless.PhysicsDamagePercent,
            r => r.Stats.PhysicalDamage.ModifiedValue, PercentBase: 350),
        new(PassiveAbilityData.FIREPOUREDOUT, _ => 1,
            r => MeasureAfter(() => Fire(r, AbilityType.Attack, 2), () => CountObjects(r))),
        new(PassiveAbilityData.GROW, n => -100 - 5000 / n.Text(0) * n.Text(1),
            r => r.Stats.PhysicalDamage.ModifiedValue),
        new(PassiveAbilityData.GROW, n => 5000 / n.Text(0) * n.Text(2), r => r.Stats.PhysicalResistance.ModifiedValue),
        new(PassiveAbilityData.GROW, n => 5000 / n.Text(0) * n.Text(3), r => r.Stats.MagicResistance.ModifiedValue),
        new(PassiveAbilityData.TIDEPOWER, _ => 1, r => MeasureAfter(() => r.RunSeconds(7.2), () => CountObjects(r))),
        new(PassiveAbilityData.DOUBLESTRIKE, _ => 1,
            r => MeasureAfter(() => Fire(r, AbilityType.Attack, 3), () => CountObjects(r))),
        new(PassiveAbilityData.DOUBLESTRIKE, _ => 5,
            r => MeasureAfter(() => Fire(r, AbilityType.Attack, 3), () => MeasureLifetime(r)), IsDuration: true),
        // The fire hurts the target six times.
        new(PassiveAbilityData.BURNING, n => -6 * n.EffectOf(n.Passive.Burning.ProjectilePrototype),
            r => r.HitDummy(100, ticks: 240) - 100),
        new(PassiveAbilityData.SHADOWPOWER, _ => 80,
            r => MeasureAfter(() => r.Stats.Health.Value = 3000,
                () => MeasureAfter(() => r.HitDummy(400), () => r.Stats.Health.Value - 3000)), PercentBase: 400),
        new(PassiveAbilityData.SHADOWPOWER, _ => 2 * 80, HealTwice),
        new(PassiveAbilityData.WINDWARD, _ => 560,
            r => MeasureAfter(() => Fire(r, AbilityType.Skill_3, 1), () => r.Stats.Shield.Value)),
        new(PassiveAbilityData.FANTASYWING, n => 100 - 100 * n.Passive.FantasyWing.OrdinaryAttackResistance,
            r => r.HitWearer(100, isBasic: true), PercentBase: 100),
        new(PassiveAbilityData.INVIOLABILITY, n => 4 + 4 * n.EffectOf(n.Passive.Inviolability.ProjectilePrototype),
            r => MeasureAfter(() => r.HitWearer(100), () => r.Frame.Get<KCC>(r.Dummy).MaxSpeed)),
        new(PassiveAbilityData.POLARICE, n => 4 + 4 * n.EffectOf(n.Passive.PolarIce.ProjectilePrototype),
            r => MeasureAfter(() => r.Run(5), () => r.Frame.Get<KCC>(r.Dummy).MaxSpeed), PercentBase: 4),
        new(PassiveAbilityData.BODYOFHOLYLIGHT, _ => 120,
            r => MeasureAfter(() => r.Stats.Health.Value = 3000, () => -r.Hit(r.Wearer, r.Wearer, -100)),
            PercentBase: 100),
        new(PassiveAbilityData.DESOLATION, n => -n.Passive.Desolation.Value - 10 * n.Passive.Desolation.AddPerLevel,
            r => r.HitDummy(100, isBasic: true) - 100),
    ];

    /// <summary>Returns whether a case of this passive results in the given number.</summary>
    public static bool HasCaseWith(Content content, int kind, double number, bool isDuration = false) =>
        cases.Any(item => item.Kind == kind && item.IsDuration == isDuration
            && IsSame(item.Run(content, isPassiveOff: false, out double expected), number)
            && IsSame(expected, number));

    public static unsafe int GetKind(Content content, HeroInfo hero) =>
        content.Assets.Find(hero.Prototype)!.Find<PassiveAbility>()->Passive.Field;

    /// <summary>
    /// Whether the hero's passive changes a value by this share. This plays the passive's own case, because a longer
    /// scene could show the same share by chance.
    /// </summary>
    public static bool HasCaseWithShare(Content content, HeroInfo hero, double share)
    {
        int kind = GetKind(content, hero);
        return cases.Any(item => item.PercentBase > 0 && item.Kind == kind
            && IsSame(DifferenceOf(item), share * item.PercentBase));

        double DifferenceOf(PassiveCase item)
        {
            double withPassive = item.Run(content, isPassiveOff: false, out _, hero);
            double withoutPassive = item.Run(content, isPassiveOff: true, out _, hero);
            return Math.Abs(withPassive - withoutPassive);
        }
    }

    /// <summary>Finds passives that make no difference, or don't do what they should.</summary>
    public static IEnumerable<string> FindIneffective(Content content)
    {
        var kinds = Shape.Of<PassiveAbilityData>().Members;
        for (int kind = 1; kind <= kinds.Length; kind++)
            if (cases.All(c => c.Kind != kind))
                yield return $"passive {kinds[kind - 1].Name} has no case; add one to trials/coverage/PassiveCases.cs";
        foreach (var item in cases)
        {
            string name = kinds[item.Kind - 1].Name;
            double withPassive = item.Run(content, isPassiveOff: false, out double expected);
            double withoutPassive = item.Run(content, isPassiveOff: true, out _);
            const string Advice =
                "; change the passive in sim/combat/passives, or its case in trials/coverage/PassiveCases.cs";
            if (!IsSame(withPassive, expected))
                yield return $"passive {name} gives {withPassive:0.##}, not {expected:0.##}{Advice}";
            if (IsSame(withPassive, withoutPassive)) yield return $"passive {name} does nothing{Advice}";
        }
    }

    /// <summary>
    /// Returns the healing during the hero's second skill, whose description promises twice as much healing.
    /// </summary>
    static Fp HealTwice(TestArena arena)
    {
        arena[arena.Wearer].PlayerStateTime.DamageConvertedToTreatmentTime = 1;
        arena.Stats.Health.Value = 3000;
        arena.HitDummy(400);
        return arena.Stats.Health.Value - 3000;
    }

    static void HitOften(TestArena arena, int times)
    {
        for (int i = 0; i < times; i++) arena.HitWearer(300);
    }

    static unsafe void Fire(TestArena arena, AbilityType type, int times)
    {
        var passive = arena.Frame.Find<PassiveAbility>(arena.Wearer);
        for (int i = 0; i < times && passive != null; i++) passive->OnAbilityFired(arena.Frame, type, level: 9);
        arena.Run(2);
    }

    /// <summary>
    /// Returns the seconds until the objects that the passive has created are gone, up to a minute.
    /// </summary>
    static Fp MeasureLifetime(TestArena arena)
    {
        int ticks = 0;
        for (; CountObjects(arena) > 0 && ticks < 60 * MatchPlan.TickRate; ticks++) arena.Run();
        return (Fp)ticks / MatchPlan.TickRate;
    }

    /// <summary>Returns the number of skill objects that the passive has created.</summary>
    static Fp CountObjects(TestArena arena)
    {
        int count = 0;
        foreach (var item in arena.Frame.With<ItemData>())
            if (arena.Frame.Get<ItemData>(item).IsPassiveSkill) count++;
        return count;
    }
}
