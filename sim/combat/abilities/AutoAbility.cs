using Velmora.Engine;

namespace Velmora.Sim;

// Finds the targets of minions, creatures, towers and palaces.
public unsafe partial struct AutoAbility
{
    /// <summary>Ticks for which towers and palaces prefer an enemy that has hit a hero of their team.</summary>
    const int AggressorTicks = 35;

    /// <summary>Returns whether there is a target to attack.</summary>
    public bool Update(Frame frame, EntityRef owner, in Abilities abilities, out EntityRef target)
    {
        ref var unit = ref frame.Get<CharacterData>(owner);
        target = EntityRef.None;
        if (frame.IsInactiveCreature(unit.Type)) return false;
        bool isBuilding = unit.Type is UnitType.Tower or UnitType.Base;
        if (isBuilding && FindAggressor(frame, owner, unit.TeamID, out target))
        {
            Target = target;
            return true;
        }
        if (TargetIsValid(frame, owner, out bool inRange) && inRange)
        {
            target = Target;
            return true;
        }
        // Each unit searches only every few ticks, and different units search in different ticks.
        if (frame.Tick % abilities.ScheduleInterval == owner.Index % abilities.ScheduleInterval
            && GetClosestTarget(frame, owner, Range, out Target))
        {
            target = Target;
            return true;
        }
        if (isBuilding)
        {
            unit.TagTarget = EntityRef.None;
            unit.TagCount = 0;
        }
        target = EntityRef.None;
        return false;
    }

    /// <summary>Finds an enemy in range that has just hit a hero of the building's team.</summary>
    readonly bool FindAggressor(Frame frame, EntityRef owner, int team, out EntityRef target)
    {
        foreach (ref readonly var hit in Ability.FindAround(frame, owner, Range))
        {
            target = hit.Entity;
            if (!Ability.ValidateTarget(frame, team, BehaviorConditions.EnemyTeam, target)) continue;
            ref var enemy = ref frame.Get<CharacterData>(target);
            if (enemy.Type == UnitType.Hero && frame.Exists(enemy.AttackingHeroTarget)
                && frame.Tick - enemy.AttackingHeroFrame < AggressorTicks) return true;
        }
        target = EntityRef.None;
        return false;
    }

    /// <summary>Whether the current target is alive and visible.</summary>
    public readonly bool TargetIsValid(Frame frame, EntityRef owner, out bool inRange)
    {
        inRange = false;
        var unit = frame.Find<CharacterData>(Target);
        if (unit == null || unit->IsDead || unit->Invisible.IsInvisible || unit->PlayerState == PlayerState.Disappear)
            return false;
        inRange = Range >= FpVec2.Distance(frame.Get<Transform2D>(owner).Position,
            frame.Get<Transform2D>(Target).Position);
        return true;
    }

    /// <summary>
    /// Finds the nearest target. Heroes are only chosen if there is no other target. Tank minions prefer buildings.
    /// </summary>
    public static bool GetClosestTarget(Frame frame, EntityRef owner, Fp range, out EntityRef target)
    {
        target = EntityRef.None;
        if (range <= 0) return false;

        ref var unit = ref frame.Get<CharacterData>(owner);
        bool isTank = unit is { Type: UnitType.Minion, MinionType: MinionType.Tank };
        var building = EntityRef.None;
        var units = frame.Scratch.EntityRefs;
        var heroes = frame.Scratch.HeroRefs;
        units.Clear();
        heroes.Clear();
        foreach (ref readonly var hit in Ability.FindAround(frame, owner, range))
        {
            if (!Ability.ValidateTarget(frame, unit.TeamID, BehaviorConditions.EnemyTeam, hit.Entity)) continue;
            var type = frame.Get<CharacterData>(hit.Entity).Type;
            if (type == UnitType.Hero) heroes.Add(hit.Entity);
            else if (isTank && type is UnitType.Tower or UnitType.Base) building = hit.Entity;
            else units.Add(hit.Entity);
        }
        if (!building.IsNone)
        {
            target = building;
            return true;
        }
        var candidates = units.Count > 0 ? units : heroes;
        Ability.SortByDistance(frame, frame.Get<Transform2D>(owner).Position, candidates);
        if (candidates.Count == 0) return false;
        target = candidates[0];
        return true;
    }

    /// <summary>Sets the current target, if the ability can attack it.</summary>
    public void SetInputData(Frame frame, EntityRef target, int teamID)
    {
        if (Ability.ValidateTarget(frame, teamID, Conditions, target)) Target = target;
    }

    public readonly bool HasAttackTarget(Frame frame, out EntityRef target)
    {
        bool exists = frame.Exists(Target);
        target = exists ? Target : EntityRef.None;
        return exists;
    }
}
