using Velmora.Engine;

namespace Velmora.Sim;

// Finds the target of a shot.
public unsafe partial struct SkillShot
{
    /// <summary>
    /// Returns whether a shot has been requested since the last call, and finds its target. A shot can also be fired
    /// without a target.
    /// </summary>
    public bool Update(Frame frame, EntityRef owner, ref Abilities abilities, out EntityRef target,
        bool isOrdinaryAttack, AbilityType type, ref SameTeamProjectileData sameTeam, in DriftData drift)
    {
        target = EntityRef.None;
        if (!Enabled) return false;
        Enabled = false;
        IsOrdinaryAttack = isOrdinaryAttack;
        Type = type;
        sameTeam.IsSameTeam = false;   // after an interrupted cast, this can still be true

        if (IsAttackFollow || IsAutoFind)
        {
            // The chosen target may have died, hidden or moved away.
            if (!CanTarget(frame, owner, abilities, Target)) Target = EntityRef.None;
            if (!Target.IsNone)
            {
                target = Target;
                if (isOrdinaryAttack) abilities.LockTarget = Target;
                return true;
            }
            if (abilities.IsAttackLockFixed && CanTarget(frame, owner, abilities, abilities.LockTarget))
            {
                target = abilities.LockTarget;
                return true;
            }
            if (isOrdinaryAttack) abilities.LockTarget = EntityRef.None;
            Search(frame, owner, abilities.AutoAttackMode, true, out target, ref sameTeam);
        }
        else if (IsAttackShift)
        {
            Search(frame, owner, abilities.AutoAttackMode, false, out target, ref sameTeam);
        }
        else if (Direction == FpVec2.Zero && !(drift.Distance > 0 && Directional && !drift.HasEffect))
        {
            GetClosestTarget(frame, owner, abilities.AutoAttackMode, true, out var unit, BehaviorConditions.EnemyTeam);
            if (!unit.IsNone)
                Direction = (frame.Get<Transform2D>(unit).Position - frame.Get<Transform2D>(owner).Position).Normalized;
        }
        return true;
    }

    /// <summary>
    /// Whether a unit can be targeted: it must be alive, visible and within view. Allies are allowed, because only
    /// abilities that work on allies choose them.
    /// </summary>
    public readonly bool CanTarget(Frame frame, EntityRef owner, in Abilities abilities, EntityRef target)
    {
        const BehaviorConditions anyTeam = BehaviorConditions.EnemyTeam | BehaviorConditions.SameTeam;
        if (!Ability.ValidateTarget(frame, frame.Get<CharacterData>(owner).TeamID, anyTeam, target)) return false;
        Fp range = FpMath.Max(ViewRange, abilities.GetHeroSightRange(frame))
            + frame.Get<PhysicsCollider2D>(target).BoundingRadius;
        return FpVec2.Distance(frame.Get<Transform2D>(owner).Position,
            frame.Get<Transform2D>(target).Position) <= range;
    }

    /// <summary>Finds an enemy or, if the ability also works on allies and there is no enemy, an ally.</summary>
    void Search(Frame frame, EntityRef owner, int autoAttackMode, bool searchInViewRange, out EntityRef target,
        ref SameTeamProjectileData sameTeam)
    {
        GetClosestTarget(frame, owner, autoAttackMode, searchInViewRange, out target, BehaviorConditions.EnemyTeam);
        if (!target.IsNone || !sameTeam.IsEnabled) return;
        GetClosestTarget(frame, owner, autoAttackMode, true, out target, BehaviorConditions.SameTeam);
        if (!target.IsNone) sameTeam.IsSameTeam = true;
    }

    /// <summary>
    /// Finds the best target: the weakest unit in attack range or, if there is none, the nearest one beyond. Heroes
    /// come first.
    /// </summary>
    public readonly void GetClosestTarget(Frame frame, EntityRef owner, int autoAttackMode, bool searchInViewRange,
        out EntityRef target, BehaviorConditions conditions)
    {
        target = EntityRef.None;
        if (AttackRange <= 0 || ViewRange <= 0) return;
        Ability.SearchInRange(frame, owner, searchInViewRange ? ViewRange : AttackRange, IsOrdinaryAttack, conditions);
        var scratch = frame.Scratch;
        if (scratch.EntityRefs.Count == 0) return;

        var position = frame.Get<Transform2D>(owner).Position;
        var building = SplitByRange(frame, position, out bool isBuildingInRange);
        Ability.SortByHealthPercentOrValue(frame, position, autoAttackMode, scratch.AttackRangeRefs);
        Ability.SortByHealthPercentOrValue(frame, position, autoAttackMode, scratch.AttackRangeHeroes);
        Ability.SortByDistance(frame, position, scratch.OutAttackRangeRefs);
        Ability.SortByDistance(frame, position, scratch.OutAttackRangeHeroes);
        if (isBuildingInRange) scratch.AttackRangeRefs.Insert(0, building);

        ref var unit = ref frame.Get<CharacterData>(owner);
        if (unit.Type != UnitType.Hero)
        {
            scratch.AttackRangeRefs.AddRange(scratch.OutAttackRangeRefs);
            target = Ability.FindFirstExisting(frame, scratch.AttackRangeRefs);
            return;
        }
        if (IsOrdinaryAttack)
        {
            target = FindPreferredTarget(frame, unit.InputInfo, building);
            if (!target.IsNone) return;
        }
        if (IsViewLockTargetPrior || Type == AbilityType.Attack_Strengthen)
        {
            scratch.AttackRangeHeroes.AddRange(scratch.OutAttackRangeHeroes);
            scratch.AttackRangeRefs.AddRange(scratch.OutAttackRangeRefs);
        }
        var candidates = scratch switch
        {
            { AttackRangeHeroes.Count: > 0 } => scratch.AttackRangeHeroes,
            { AttackRangeRefs.Count: > 0 } => scratch.AttackRangeRefs,
            { OutAttackRangeHeroes.Count: > 0 } => scratch.OutAttackRangeHeroes,
            _ => scratch.OutAttackRangeRefs,
        };
        target = Ability.FindFirstExisting(frame, candidates);
    }

    /// <summary>
    /// Splits the units found into those within attack range and those beyond it. Returns the last building found, or
    /// none.
    /// </summary>
    readonly EntityRef SplitByRange(Frame frame, in FpVec2 position, out bool isBuildingInRange)
    {
        var scratch = frame.Scratch;
        scratch.AttackRangeRefs.Clear();
        scratch.OutAttackRangeRefs.Clear();
        scratch.AttackRangeHeroes.Clear();
        scratch.OutAttackRangeHeroes.Clear();

        var building = EntityRef.None;
        isBuildingInRange = false;
        foreach (var unit in scratch.EntityRefs)
        {
            bool isBuilding = frame.Get<CharacterData>(unit).Type is UnitType.Tower or UnitType.Base;
            if (isBuilding) building = unit;
            if (FpVec2.Distance(frame.Get<Transform2D>(unit).Position, position) >= AttackRange)
                scratch.OutAttackRangeRefs.Add(unit);
            else if (isBuilding) isBuildingInRange = true;
            else scratch.AttackRangeRefs.Add(unit);
        }
        Fp heroRange = Type.IsAttack ? AttackRange + 1 : AttackRange;
        foreach (var hero in scratch.HeroRefs)
        {
            bool isInRange = FpVec2.Distance(frame.Get<Transform2D>(hero).Position, position) < heroRange;
            (isInRange ? scratch.AttackRangeHeroes : scratch.OutAttackRangeHeroes).Add(hero);
        }
        return building;
    }

    /// <summary>Returns the target requested by the attack-tower or attack-minion button, if there is one.</summary>
    static EntityRef FindPreferredTarget(Frame frame, in InputInfo input, EntityRef building)
    {
        if (input.IsAttackTowerBase && !building.IsNone) return building;
        if (!input.IsAttackTowerBase && !input.IsAttackMinion) return EntityRef.None;
        var minion = FirstMinion(frame, frame.Scratch.AttackRangeRefs);
        return minion.IsNone ? FirstMinion(frame, frame.Scratch.OutAttackRangeRefs) : minion;
    }

    static EntityRef FirstMinion(Frame frame, List<EntityRef> units)
    {
        foreach (var unit in units)
            if (frame.Get<CharacterData>(unit).Type == UnitType.Minion) return unit;
        return EntityRef.None;
    }

    public readonly bool HasAttackTarget(Frame frame, EntityRef owner, int autoAttackMode)
    {
        GetClosestTarget(frame, owner, autoAttackMode, true, out var target, BehaviorConditions.EnemyTeam);
        return !target.IsNone;
    }

    /// <summary>Requests a shot.</summary>
    public void SetInputData(in FpVec2 direction, EntityRef target, in FpVec2 abilityPosition)
    {
        Enabled = true;
        Target = target;
        Direction = direction.Normalized;
        StartPosition = abilityPosition;
    }

    /// <summary>Calculates where the shot would go if the player didn't aim.</summary>
    public readonly void GetClosestTargetPos(Frame frame, EntityRef owner, out FpVec2 position, Fp driftDistance)
    {
        position = FpVec2.Zero;
        ref var abilities = ref frame.Get<Abilities>(owner);
        var origin = frame.Get<Transform2D>(owner).Position;
        GetClosestTarget(frame, owner, abilities.AutoAttackMode, IsAttackFollow || !IsAutoFind, out var target,
            BehaviorConditions.EnemyTeam);
        if (!target.IsNone) position = frame.Get<Transform2D>(target).Position;
        else if (driftDistance > 0 && abilities.Direction != FpVec2.Zero) position = origin + abilities.Direction;
        if (position == FpVec2.Zero) position = origin + new FpVec2(abilities.MoveDirection, 0) * AttackRange;
    }
}
