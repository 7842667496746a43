/*
 * Goes through the entity prototypes twice: first to find the shortest range at which a tower
 * attacks, then to check each unit's abilities against it. The order matters, because Check
 * compares hero attacks with the finished minimum. Run checks what concerns the unit as a whole
 * and hands each ability to Check with its position in the list. Errors go through ReportError,
 * which looks up the place in the data files by a path of field names. Nothing is thrown for a bad
 * value, so one run can collect many errors.
 */
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Checks the abilities of units.</summary>
sealed unsafe class AbilityCheck(DataFolder data, PrototypeReader prototypes)
{
    /// <summary>
    /// Starts at the largest value, so that the first tower found lowers it, and without towers no
    /// normal range counts as too long.
    /// </summary>
    Fp minTowerRange = Fp.Max;

    public void Run()
    {
        foreach (var tower in data.Assets.All<EntityPrototype>())
        {
            var building = tower.Find<CharacterData>();
            // Prototypes under shared/ are bases for others and may be incomplete, so both passes
            // leave them out.
            if (building == null || building->Type != UnitType.Tower || tower.Name.StartsWith("shared/")) continue;
            foreach (ref var ability in tower.Open(tower.Find<Abilities>()->Abilitys))
                if (ability.Data.Field == AbilityData.AUTOABILITY)
                    minTowerRange = FpMath.Min(minTowerRange, ability.Data.AutoAbility.Range);
        }
        foreach (var unit in data.Assets.All<EntityPrototype>())
        {
            var abilities = unit.Find<Abilities>();
            if (abilities == null || unit.Name.StartsWith("shared/")) continue;
            if (abilities->ScheduleInterval == 0) ReportError(unit, "ScheduleInterval must be at least 1", "Abilities");
            bool isHero = unit.Find<CharacterData>()->Type == UnitType.Hero;
            int index = 0;
            foreach (ref var ability in unit.Open(abilities->Abilitys))
            {
                Check(unit, ref ability, index, isHero);
                index++;
            }
            if (!isHero) continue;
            // Relies on the enum's order: every type from Attack to Skill_3 is required, so a type
            // inserted between them becomes mandatory for heroes too.
            for (var type = AbilityType.Attack; type <= AbilityType.Skill_3; type++)
                if (!HasAbility(unit, abilities, type))
                    ReportError(unit, $"a hero needs an ability of type {type}", "Abilities", "Abilitys");
            var controller = unit.Find<KCC>();
            if (controller == null || controller->Acceleration < 60)
                ReportError(unit, "a hero's KCC needs an Acceleration of 60, or a dash covers only part of its way",
                    "KCC", "Acceleration");
        }
    }

    /// <summary>
    /// Walks the unit's whole list, so the position of an ability and duplicates of its type make
    /// no difference.
    /// </summary>
    static bool HasAbility(EntityPrototype unit, Abilities* abilities, AbilityType type)
    {
        foreach (ref var ability in unit.Open(abilities->Abilitys))
            if (ability.Type == type) return true;
        return false;
    }

    /// <summary>
    /// The index must be the ability's position in the unit's list, because ReportAt builds the
    /// path to the source from it.
    /// </summary>
    void Check(EntityPrototype unit, ref Ability ability, int index, bool isHero)
    {
        var type = ability.Type;
        bool isAttack = type.IsAttack;
        bool isSkill = type is >= AbilityType.Skill_1 and <= AbilityType.Skill_3;
        if (type == AbilityType.None) ReportAt("an ability needs a Type");
        if (ability.ProjectilePrototype.IsNone && type != AbilityType.Move)
            ReportAt("an ability without a ProjectilePrototype never fires", "ProjectilePrototype");
        // None means that the ability changes into nothing. Any other type must be in the list of
        // the same unit.
        if (ability.StrengthenAbilityType != AbilityType.None
            && !HasAbility(unit, unit.Find<Abilities>(), ability.StrengthenAbilityType))
            ReportAt($"there is no ability of type {ability.StrengthenAbilityType} to change into",
                "StrengthenAbilityType");
        if (ability.MinAnimationTime > ability.AnimationTime)
            ReportAt("MinAnimationTime is the locked part of AnimationTime and can't be longer", "MinAnimationTime");
        // Each of the three conditions gets its own report, so that the error points to the field
        // to change. With a Time of 0.4, a MinAnimationTime of 0.3 is reported and 0.4 passes.
        if (ability.Drift.Distance > 0)
        {
            const string Dash = "a dash needs both exemptions from control and a MinAnimationTime as long as its Time, "
                + "or any stun interrupts it";
            if (!ability.IsMagicExemptionControl) ReportAt(Dash, "IsMagicExemptionControl");
            if (!ability.IsPhysicsExemptionControl) ReportAt(Dash, "IsPhysicsExemptionControl");
            if (ability.MinAnimationTime < ability.Drift.Time) ReportAt(Dash, "MinAnimationTime");
        }
        if (ability.IsJump && ability.Drift.JumpSpeed <= 0) ReportAt("a jump needs a JumpSpeed", "Drift");
        if (isAttack && !ability.DontWait)
            ReportAt("attacks need DontWait, or each attack waits until the last shot has ended", "DontWait");
        // Field tells which member of Data is in use, so each case reads just the member that
        // belongs to it.
        switch (ability.Data.Field)
        {
            case AbilityData.SKILLSHOT:
                ref var shot = ref ability.Data.SkillShot;
                if (shot.ViewRange < shot.AttackRange) ReportAt("ViewRange must be at least AttackRange", "Data");
                // An equal range counts as too long: if the weakest tower reaches 7, an attack
                // range of 7 is reported and 6.9 passes.
                if (isHero && isAttack && shot.AttackRange >= minTowerRange)
                    ReportAt($"a hero's attack must not outrange towers, which reach {minTowerRange} units", "Data",
                        "SKILLSHOT", "AttackRange");
                if (isHero && isAttack && !shot.IsAttackFollow && !shot.IsAutoFind)
                    ReportAt("a hero's attack needs IsAttackFollow or IsAutoFind: without a target it hits nothing",
                        "Data");
                break;
            // Skills for the own team are exempt. If the object isn't found, the case doesn't
            // match and nothing is reported here.
            case AbilityData.RANGESKILL when !ability.Data.RangeSkill.IsSameTeam
                && data.Assets.Find(ability.ProjectilePrototype) is { } area && HitsOnlyOneUnit(area):
                ReportAt($"{area} only affects the nearest enemy; remove Destroy and SingleTarget",
                    "ProjectilePrototype");
                break;
        }
        if (isHero && isAttack && ability.Data.Field != AbilityData.SKILLSHOT)
            ReportAt("a hero's attack must be a SKILLSHOT", "Data");
        // The checks below all read the spawned object, so an ability without one, such as Move,
        // ends here.
        if (data.Assets.Find(ability.ProjectilePrototype) is not { } prototype) return;
        int furtherLevels = type == AbilityType.Skill_3 ? 2 : 5;        // the third skill has three levels, others six
        // The cooldown at the highest level, which is the shortest if AddPerLevel is negative.
        // With a Cooldown of 10 and -1 per level, the first skill ends at 10 - 5 = 5 and the third
        // at 10 - 2 = 8.
        Fp cooldown = ability.TimeControl.Cooldown + ability.TimeControl.AddPerLevel * furtherLevels;
        if (isSkill && GetLifetime(prototype) > cooldown)
            ReportAt($"{prototype} lasts longer than the cooldown, and delays the next cast", "ProjectilePrototype");
        if (ability.IsInterruptEntity
            && prototype.Effects().Any(e => e.Field == EffectData.STATS && e.Stats.Flags.HasFlag(EffectFlags.Restore)))
            ReportAt($"{prototype} has an effect with Restore, which stays for good if the ability is interrupted",
                "ProjectilePrototype");
        if (!isSkill && prototype.Behaviors().Any(b => b.Field == BehaviorData.DISTANCEINCREASESDAMAGE))
            ReportAt($"{prototype} has DISTANCEINCREASESDAMAGE, which only works for the three skills",
                "ProjectilePrototype");

        // Puts the way to this ability before the given path: "Drift" for the third ability
        // becomes Abilities, Abilitys, 2, Drift. Without a path the error points to the ability
        // itself.
        void ReportAt(string fix, params ReadOnlySpan<string> path) =>
            ReportError(unit, $"{type}: {fix}", ["Abilities", "Abilitys", index.ToString(), .. path]);
    }

    /// <summary>
    /// One matching touch behavior is enough. Either of the two flags limits the hits, unless the
    /// same behavior also has InitOwnerAsTarget.
    /// </summary>
    static bool HitsOnlyOneUnit(EntityPrototype prototype) =>
        prototype.Behaviors().Any(b => b.Field == BehaviorData.APPLYONTOUCH
        && (b.ApplyOnTouch.Conditions & (BehaviorConditions.Destroy | BehaviorConditions.SingleTarget)) != 0
        && !b.ApplyOnTouch.Conditions.HasFlag(BehaviorConditions.InitOwnerAsTarget));

    /// <summary>
    /// Takes the Timeout of the first TIMEDDESTROY. An object without one yields 0 and so doesn't
    /// exceed a positive cooldown.
    /// </summary>
    static Fp GetLifetime(EntityPrototype prototype) =>
        prototype.Behaviors().Where(b => b.Field == BehaviorData.TIMEDDESTROY).Select(b => b.TimedDestroy.Timeout)
            .FirstOrDefault();

    void ReportError(EntityPrototype prototype, string fix, params ReadOnlySpan<string> path) =>
        data.ReportError(prototypes.FindSource(prototype, path), $"{prototype}: {fix}");
}
