using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>
/// Heals the hero with each basic attack on a unit. Marks enemy heroes without team mates nearby, and adds damage to
/// basic attacks against them.
/// </summary>
public unsafe partial struct DesolationPassive
{
    /// <summary>Distance within which enemies are marked.</summary>
    const int MarkRange = 14;

    /// <summary>
    /// Distance within which a team mate of an enemy prevents the mark. For the additional damage, Range from the data
    /// counts.
    /// </summary>
    const int TeamMateRange = 5;

    public void Update(Frame frame, EntityRef owner, in CharacterData unit, in PassiveAbility passive)
    {
        if (Timer > 0)
        {
            Timer -= frame.DeltaTime;
        }
        else
        {
            Timer = (Fp)0.1;
            UpdateMarks(frame, owner, unit.TeamID, frame.Open(passive.MarkEntities));
        }
        foreach (ref var hit in frame.Open(passive.CauseDamages))
        {
            var victim = frame.Find<CharacterData>(hit.Target);
            if (!hit.IsOrdinaryAttack || victim == null) continue;
            int healing = 6 * unit.Level + 36;
            if (victim->Type is not (UnitType.Tower or UnitType.Base))
                Spawn(frame, owner, owner, BloodReturningPrototype, healing);
            if (victim->Type == UnitType.Hero && IsAlone(frame, hit.Target, Range))
                Spawn(frame, owner, hit.Target, ProjectilePrototype, Value + AddPerLevel * (unit.Level + 1));
        }
    }

    /// <summary>Returns whether a hero has no team mate in range.</summary>
    static bool IsAlone(Frame frame, EntityRef hero, Fp range) => !PassiveAbility.IsExistEnemyHero(frame, hero, range);

    /// <param name="amount">negative: damage, positive: healing</param>
    static void Spawn(Frame frame, EntityRef owner, EntityRef target, AssetRefEntityPrototype prototype, Fp amount)
    {
        var item = PassiveAbility.TryInstantiateProjectile(frame, owner, target, prototype);
        PassiveAbility.SetEntityDamage(frame, item, amount);
    }

    readonly void UpdateMarks(Frame frame, EntityRef owner, int team, MapView<EntityRef, EntityRef> marks)
    {
        var heroes = frame.Scratch.HeroRefs;
        heroes.Clear();
        foreach (ref readonly var hit in Ability.FindAround(frame, owner, MarkRange))
            if (PassiveAbility.IsHero(frame, hit.Entity, team, BehaviorConditions.EnemyTeam)) heroes.Add(hit.Entity);

        for (int i = marks.Count - 1; i >= 0; i--)
        {
            var hero = marks.At(i).Key;
            if (!heroes.Contains(hero)) Unmark(frame, marks, hero);
        }
        foreach (var hero in heroes)
        {
            if (!IsAlone(frame, hero, TeamMateRange))
            {
                Unmark(frame, marks, hero);
                continue;
            }
            if (marks.Has(hero)) continue;
            var mark = PassiveAbility.TryInstantiateProjectile(frame, owner, hero, MarkPrototype);
            marks.Set(hero, mark);
        }
    }

    static void Unmark(Frame frame, MapView<EntityRef, EntityRef> marks, EntityRef hero)
    {
        var mark = marks.Find(hero);
        if (mark == null) return;
        frame.Destroy(*mark);
        marks.Remove(hero);
    }

    /// <summary>Removes all marks, because the hero has died.</summary>
    internal static void ClearMarks(Frame frame, in PassiveAbility passive)
    {
        var marks = frame.Open(passive.MarkEntities);
        foreach (ref var pair in marks) frame.Destroy(pair.Value);
        marks.Clear();
    }
}
