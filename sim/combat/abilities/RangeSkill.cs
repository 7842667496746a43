using Velmora.Engine;

namespace Velmora.Sim;

// Finds the target and the place of an ability that affects an area.
public partial struct RangeSkill
{
    /// <summary>Returns whether the ability has been requested since the last call, and can be cast.</summary>
    public bool Update(Frame frame, EntityRef owner, in Abilities abilities, out EntityRef target)
    {
        target = EntityRef.None;
        if (!Enabled) return false;
        Enabled = false;

        GetClosestTarget(frame, owner, abilities.AutoAttackMode, out target);
        bool needsTarget = IsCancelIfSkillRangeNoHero || IsCancelIfNoTarget && Direction == FpVec2.Zero;
        if (target.IsNone) return !needsTarget;

        var offset = frame.Get<Transform2D>(target).Position - frame.Get<Transform2D>(owner).Position;
        if (Direction == FpVec2.Zero)
        {
            Direction = offset.Normalized;
            Position = ClampToRange(offset);
        }
        if (IsCancelIfSkillRangeNoHero)
        {
            Direction = offset.Normalized;
            Position = offset;
        }
        return true;
    }

    /// <summary>Shortens an offset to the range of the ability.</summary>
    readonly FpVec2 ClampToRange(in FpVec2 offset) =>
        offset.Length > AttackRange ? offset.Normalized * AttackRange : offset;

    /// <summary>
    /// Finds the target: the weakest unit in range or, if there is none, the nearest one beyond. Heroes prefer heroes
    /// as targets. With IsCancelIfSkillRangeNoHero, only a hero in the area at which the player aims counts.
    /// </summary>
    public readonly void GetClosestTarget(Frame frame, EntityRef owner, int autoAttackMode, out EntityRef target)
    {
        target = EntityRef.None;
        if (AttackRange <= 0) return;
        Ability.SearchInRange(frame, owner, AttackRange + SkillRange / 2, false,
            IsSameTeam ? BehaviorConditions.SameTeam : BehaviorConditions.EnemyTeam);

        var scratch = frame.Scratch;
        var position = frame.Get<Transform2D>(owner).Position;
        List<EntityRef> sortedUnits = scratch.AttackRangeRefs, sortedHeroes = scratch.AttackRangeHeroes;
        Sort(frame, position, autoAttackMode, scratch.EntityRefs, sortedUnits, scratch.OutAttackRangeRefs);
        Sort(frame, position, autoAttackMode, scratch.HeroRefs, sortedHeroes, scratch.OutAttackRangeHeroes);

        if (IsCancelIfSkillRangeNoHero) target = FindHeroInArea(frame, position, sortedHeroes);
        else if (frame.Get<CharacterData>(owner).Type == UnitType.Hero && sortedHeroes.Count > 0)
            target = Ability.FindFirstExisting(frame, sortedHeroes);
        else target = Ability.FindFirstExisting(frame, sortedUnits);
    }

    /// <summary>
    /// Sorts units into the list <paramref name="sortedUnits"/>: first the units in range by health, then the others by
    /// distance. With IsSortTargetAllInView, sorts all units by health.
    /// </summary>
    readonly void Sort(Frame frame, in FpVec2 position, int autoAttackMode, List<EntityRef> units,
        List<EntityRef> sortedUnits, List<EntityRef> distantUnits)
    {
        sortedUnits.Clear();
        distantUnits.Clear();
        foreach (var unit in units)
        {
            bool isNear = FpVec2.Distance(frame.Get<Transform2D>(unit).Position, position) < AttackRange;
            (isNear ? sortedUnits : distantUnits).Add(unit);
        }
        if (!IsSortTargetAllInView)
        {
            Ability.SortByHealthPercentOrValue(frame, position, autoAttackMode, sortedUnits);
            Ability.SortByDistance(frame, position, distantUnits);
        }
        sortedUnits.AddRange(distantUnits);
        if (IsSortTargetAllInView) Ability.SortByHealthPercentOrValue(frame, position, autoAttackMode, sortedUnits);
    }

    readonly EntityRef FindHeroInArea(Frame frame, in FpVec2 position, List<EntityRef> sortedHeroes)
    {
        var center = position + Position;
        foreach (var hero in sortedHeroes)
        {
            if (Position == FpVec2.Zero) return hero;       // the player doesn't aim: the first hero counts
            if (FpVec2.Distance(frame.Get<Transform2D>(hero).Position, center) < SkillRange / 2) return hero;
        }
        return EntityRef.None;
    }

    /// <summary>Requests a cast.</summary>
    /// <param name="abilityPosition">offset from the caster to the point at which the player aims</param>
    public void SetInputData(in FpVec2 direction, in FpVec2 abilityPosition)
    {
        Position = abilityPosition;
        Direction = direction;
        Enabled = true;
    }

    /// <summary>Calculates where the area would be placed if the player didn't aim. Zero: there is no target.</summary>
    public readonly void GetClosestTargetPos(Frame frame, EntityRef owner, out FpVec2 position)
    {
        position = FpVec2.Zero;
        GetClosestTarget(frame, owner, frame.Get<Abilities>(owner).AutoAttackMode, out var target);
        if (target.IsNone) return;
        var origin = frame.Get<Transform2D>(owner).Position;
        position = origin + ClampToRange(frame.Get<Transform2D>(target).Position - origin);
    }
}
