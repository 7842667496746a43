/*
 * Checks that hero passives have their effect by playing a short scene for each and measuring one
 * number. FindIdle goes through the table of cases and runs each twice, in a new Ring every time,
 * once with the passive and once stripped of it. A case is reported when the first number isn't
 * the expected one or when both numbers are the same. Kinds that the table lacks are reported as
 * well.
 */
using Velmora.Sim;
using Velmora.Simulation;

namespace Velmora.Tools;

/// <summary>What a hero's passive does, and the number that shows it.</summary>
sealed record PassiveCase(int Kind, double Sees, Func<Ring, Fp> Play)
{
    public double Run(Content content, bool without)
    {
        using var ring = new Ring(content, passive: Kind);
        if (without)
        {
            // Both go before ring.Run, so the run without the passive starts with neither its
            // component nor any item that came with the setup, which Objects could otherwise
            // count.
            ring.Frame.Remove<PassiveAbility>(ring.Wearer);
            foreach (var item in ring.Frame.With<ItemData>()) ring.Frame.Destroy(item);
        }
        ring.Run();
        return Play(ring).ToDouble();
    }
}

/// <summary>A case for every kind of passive, played by the first hero who has it.</summary>
static class PassiveCases
{
    /// <summary>
    /// Sees is what Play must return with the passive in place, often after the plain blow is taken
    /// off: for BURNING, HitDummy must come to 304, as 304 - 100 = 6 * 34 = 204.
    /// </summary>
    static readonly PassiveCase[] all =
    [
        new(PassiveAbilityData.REACTIVEARMOR, 3 * 30, r => After(() => HitOften(r), () => r.Stats.HealthRegen.ModifiedValue)),
        new(PassiveAbilityData.SHOOTERTALENT, -110, r => r.Stats.PhysicalDamage.ModifiedValue),
        new(PassiveAbilityData.MOONBLESS, -124.5, r => r.Stats.PhysicalDamage.ModifiedValue),
        new(PassiveAbilityData.FIREPOUREDOUT, 1, r => After(() => Fire(r, AbilityType.Attack, 2), () => Objects(r))),
        new(PassiveAbilityData.GROW, -175, r => r.Stats.PhysicalDamage.ModifiedValue),
        new(PassiveAbilityData.TIDEPOWER, 1, r => After(() => r.RunSeconds(7.2), () => Objects(r))),
        new(PassiveAbilityData.DOUBLESTRIKE, 1, r => After(() => Fire(r, AbilityType.Attack, 3), () => Objects(r))),
        new(PassiveAbilityData.BURNING, 6 * 34, r => r.HitDummy(100, ticks: 240) - 100),
        new(PassiveAbilityData.SHADOWPOWER, 80, r => After(() => r.Stats.Health.Value = 3000, () => After(() => r.HitDummy(400), () => r.Stats.Health.Value - 3000))),
        new(PassiveAbilityData.WINDWARD, 560, r => After(() => Fire(r, AbilityType.Skill_3, 1), () => r.Stats.Shield.Value)),
        new(PassiveAbilityData.FANTASYWING, 88, r => r.HitWearer(100, isBasic: true)),
        new(PassiveAbilityData.INVIOLABILITY, 3.2, r => After(() => r.HitWearer(100), () => r.Frame.Get<KCC>(r.Dummy).MaxSpeed)),
        new(PassiveAbilityData.POLARICE, 3.52, r => After(() => r.Run(5), () => r.Frame.Get<KCC>(r.Dummy).MaxSpeed)),
        new(PassiveAbilityData.BODYOFHOLYLIGHT, 120, r => After(() => r.Stats.Health.Value = 3000, () => -r.Hit(r.Wearer, r.Wearer, -100))),
        new(PassiveAbilityData.DESOLATION, 60, r => r.HitDummy(100, isBasic: true) - 100),
    ];

    /// <summary>Passives that leave everything as it is, or don't do what they should.</summary>
    public static IEnumerable<string> FindIdle(Content content)
    {
        var kinds = Shape.Of<PassiveAbilityData>().Members;
        // Kinds count from 1 and Members from 0, so kind 1 gets its name from kinds[0].
        for (int kind = 1; kind <= kinds.Length; kind++)
            if (all.All(c => c.Kind != kind)) yield return $"passive {kinds[kind - 1].Name} has no case";
        foreach (var item in all)
        {
            string name = kinds[item.Kind - 1].Name;
            double with = item.Run(content, without: false), without = item.Run(content, without: true);
            // Separate from the next check, because a passive can change something and still miss
            // its number; one passive may get both messages.
            if (!EquipmentCases.IsSame(with, item.Sees)) yield return $"passive {name} makes {with:0.##}, not {item.Sees:0.##}";
            if (EquipmentCases.IsSame(with, without)) yield return $"passive {name} does nothing";
        }
    }

    /// <summary>
    /// The act comes first, so that see reads what it left behind. In SHADOWPOWER the inner pair
    /// starts from 3000 health and returns just the change after the blow.
    /// </summary>
    static Fp After(Action act, Func<Fp> see)
    {
        act();
        return see();
    }

    static void HitOften(Ring ring)
    {
        for (int i = 0; i < 3; i++) ring.HitWearer(1000);
    }

    static unsafe void Fire(Ring ring, AbilityType type, int times)
    {
        // Null in the run without the passive: nothing fires then, but the ticks below still pass,
        // so both runs last equally long.
        var passive = ring.Frame.Find<PassiveAbility>(ring.Wearer);
        for (int i = 0; i < times && passive != null; i++) passive->OnFire(ring.Frame, type, 9);
        ring.Run(2);
    }

    /// <summary>Skill objects of the wearer that wait to be used.</summary>
    static Fp Objects(Ring ring)
    {
        int count = 0;
        foreach (var item in ring.Frame.With<ItemData>())
            if (ring.Frame.Get<ItemData>(item).IsPassiveSkill) count++;
        return count;
    }
}
