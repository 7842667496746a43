using Velmora.Engine;

namespace Velmora.Sim;

// Finds and validates targets, for abilities, skill objects, passives and bots.
public unsafe partial struct Ability
{
    /// <summary>Whether a unit is alive, visible and in a team that the conditions allow.</summary>
    public static bool ValidateTarget(Frame frame, int teamID, BehaviorConditions conditions, EntityRef target)
    {
        var unit = frame.Find<CharacterData>(target);
        if (unit == null || unit->IsDead || unit->PlayerState == PlayerState.Disappear) return false;
        return unit->TeamID == teamID
            ? (conditions & BehaviorConditions.SameTeam) != 0
            : !unit->Invisible.IsInvisible && (conditions & BehaviorConditions.EnemyTeam) != 0;
    }

    /// <summary>
    /// Returns all bodies that touch the circle around an entity, nearest first, without walls and triggers.
    /// </summary>
    public static ReadOnlySpan<Hit2D> FindAround(Frame frame, EntityRef entity, Fp range) =>
        frame.Physics.OverlapCircle(frame.Get<Transform2D>(entity).Position, range, -1,
            QueryKinds.Kinematic | QueryKinds.Dynamic);

    /// <summary>
    /// Fills <see cref="MatchScratch.EntityRefs"/> with the units in range, and <see cref="MatchScratch.HeroRefs"/>
    /// with the heroes among them.
    /// </summary>
    /// <param name="includeBaseTower">whether to include towers and palaces</param>
    public static void SearchInRange(Frame frame, EntityRef owner, Fp range, bool includeBaseTower,
        BehaviorConditions conditions)
    {
        var units = frame.Scratch.EntityRefs;
        var heroes = frame.Scratch.HeroRefs;
        units.Clear();
        heroes.Clear();
        int team = frame.Get<CharacterData>(owner).TeamID;
        foreach (ref readonly var hit in FindAround(frame, owner, range))
        {
            if (!ValidateTarget(frame, team, conditions, hit.Entity)) continue;
            var type = frame.Get<CharacterData>(hit.Entity).Type;
            if (frame.IsInactiveCreature(type)) continue;
            if (type == UnitType.Hero) heroes.Add(hit.Entity);
            if (includeBaseTower || type is not (UnitType.Tower or UnitType.Base)) units.Add(hit.Entity);
        }
    }

    public static void SortByHealthPercentOrValue(Frame frame, in FpVec2 origin, int autoAttackMode,
        List<EntityRef> units)
    {
        if (autoAttackMode == (int)AutoAttackPriority.HealthValue) units.HealthValueSort(frame, origin);
        else units.HealthPercentSort(frame, origin);
    }

    public static void SortByDistance(Frame frame, in FpVec2 origin, List<EntityRef> units) =>
        units.DistanceSort(frame, origin);

    /// <summary>Returns the first unit that still exists, or none.</summary>
    internal static EntityRef FindFirstExisting(Frame frame, List<EntityRef> units)
    {
        foreach (var unit in units)
            if (frame.Exists(unit)) return unit;
        return EntityRef.None;
    }

    /// <summary>Distance up to which the ability can be aimed.</summary>
    internal readonly Fp Reach => Data.Field switch
    {
        AbilityData.SKILLSHOT => Data.SkillShot.AttackRange,
        AbilityData.RANGESKILL => Data.RangeSkill.AttackRange,
        _ => 0,
    };

    /// <summary>Passes the player's aim on to the ability's targeting.</summary>
    public void SetInputData(Frame frame, in FpVec2 direction, EntityRef owner, EntityRef target, int teamID,
        in FpVec2 abilityPosition)
    {
        switch (Data.Field)
        {
            case AbilityData.AUTOABILITY: Data.AutoAbility.SetInputData(frame, target, teamID); break;
            case AbilityData.SKILLSHOT: Data.SkillShot.SetInputData(direction, target, abilityPosition); break;
            case AbilityData.RANGESKILL: Data.RangeSkill.SetInputData(direction, abilityPosition); break;
        }
    }

    /// <summary>Calculates where the ability would act if it were cast now, for display.</summary>
    public void GetTargetPos(Frame frame, EntityRef owner, out FpVec2 position)
    {
        position = default;
        switch (Data.Field)
        {
            case AbilityData.SKILLSHOT:
                Data.SkillShot.GetClosestTargetPos(frame, owner, out position, Drift.Distance);
                break;
            case AbilityData.RANGESKILL:
                Data.RangeSkill.GetClosestTargetPos(frame, owner, out position);
                break;
        }
    }

    /// <summary>Whether the ability needs a target and wouldn't find one if it were cast now. For display.</summary>
    /// <param name="aim">
    /// offset from the hero to the point that the player aims at; zero if the player doesn't aim
    /// </param>
    public readonly bool HasNoTarget(Frame frame, EntityRef owner, in FpVec2 aim)
    {
        // Use copies, because this method must not change the ability.
        var data = Data;
        var abilities = frame.Get<Abilities>(owner);
        var sameTeam = SameTeamProjectile;
        switch (data.Field)
        {
            case AbilityData.RANGESKILL:
                data.RangeSkill.SetInputData(aim.Normalized, aim);
                return !data.RangeSkill.Update(frame, owner, abilities, out _);
            case AbilityData.SKILLSHOT when Type.IsAttack || data.SkillShot.IsAutoFind:
                data.SkillShot.SetInputData(aim, EntityRef.None, aim);
                data.SkillShot.Update(frame, owner, ref abilities, out var target, Type.IsAttack, Type, ref sameTeam,
                    Drift);
                return target.IsNone;
            default: return false;
        }
    }

    public bool HasAttackTarget(Frame frame, out EntityRef target)
    {
        target = EntityRef.None;
        return Data.Field == AbilityData.AUTOABILITY && Data.AutoAbility.HasAttackTarget(frame, out target);
    }
}
