using Velmora.Engine;

namespace Velmora.Sim;

// Ready state: the ability waits for a request, finds its target and starts the cast.
public unsafe partial struct Ability
{
    /// <summary>Speed from which a hero only attacks if there is a target.</summary>
    static readonly Fp MovingSpeed = (Fp)0.05;

    /// <summary>Distance from the target at which a dash ends.</summary>
    const int DashGap = 2;

    public void UpdateReady(Frame frame, EntityRef owner, ref Abilities abilities, bool isSkill, bool isRecovery)
    {
        bool isRequested = IsRequested;
        if (isRequested && !IsFree && Type != AbilityType.Skill_3_Strengthen
            && abilities.IsPlayAbilityAnim(frame, owner, OriginalType, isResetAnimationTime: false))
        {
            if (Type != AbilityType.Attack) abilities.AddList(frame, Type);
            ResetData();
        }
        // For a requested skill, this call also cuts other animations short, so it must run even if IsFree is set.
        bool isHeld = abilities.IsPlayAbilityAnim(frame, owner, OriginalType, isResetAnimationTime: isRequested);
        if (isHeld && !IsFree) return;
        if (isSkill && AnimationPlayTime > 0) return;   // the request waits until the last cast has ended

        FpVec2 direction = default, position = default;
        EntityRef target = default;
        bool isFound = Data.Field switch
        {
            AbilityData.RANGESKILL => AimArea(frame, owner, abilities, out target, out direction, out position),
            AbilityData.SKILLSHOT => AimShot(frame, owner, ref abilities, isSkill, isRecovery, out target,
                out direction),
            AbilityData.AUTOABILITY => AimAuto(frame, owner, abilities, out target, out direction),
            _ => false,
        };
        if (isFound && AnimationPlayTime <= 0)
            Release(frame, owner, ref abilities, isSkill, target, direction, position);
    }

    bool AimAuto(Frame frame, EntityRef owner, in Abilities abilities, out EntityRef target, out FpVec2 direction)
    {
        bool isFound = Data.AutoAbility.Update(frame, owner, abilities, out target);
        direction = isFound ? GetDirectionTo(frame, owner, target) : FpVec2.Zero;
        return isFound;
    }

    bool AimArea(Frame frame, EntityRef owner, in Abilities abilities, out EntityRef target, out FpVec2 direction,
        out FpVec2 position)
    {
        ref var area = ref Data.RangeSkill;
        bool isFound = area.Update(frame, owner, abilities, out target);
        position = area.Position;
        direction = area.Direction;
        if (!isFound) return false;
        if (area.IsAttackShift) Drift.Aim(position, DashTime(frame, position));
        else if (direction == FpVec2.Zero) Drift.Direction = FpVec2.Zero;
        return true;
    }

    bool AimShot(Frame frame, EntityRef owner, ref Abilities abilities, bool isSkill, bool isRecovery,
        out EntityRef target, out FpVec2 direction)
    {
        ref var shot = ref Data.SkillShot;
        direction = FpVec2.Zero;
        bool canCast = shot.Update(frame, owner, ref abilities, out target, !isSkill, Type, ref SameTeamProjectile,
            Drift);
        if (!target.IsNone)
        {
            abilities.ShotTarget = target;
            frame.Events.ShowSkillShotTarget(owner, target);
        }
        var controller = frame.Find<KCC>(owner);
        if (canCast && !isSkill && !isRecovery && target.IsNone && controller != null
            && controller->Velocity.Length >= MovingSpeed)
            return false;

        if (shot.Directional) direction = shot.Direction;
        if (shot.IsAttackFollow && canCast
            && (!IsFollowing(frame, owner, shot.ViewRange) || IsChosenInstead(frame, owner, abilities, target)))
            PathFindingTarget = target;
        if (frame.Exists(PathFindingTarget))
        {
            bool goesOn = Follow(frame, owner, ref abilities, ref canCast, ref target, ref direction);
            if (!goesOn) return false;
        }

        if (shot.IsAutoFind && canCast)
        {
            canCast = !target.IsNone;
            if (canCast) direction = GetDirectionTo(frame, owner, target);
            else ResetData();
        }
        if (shot.IsAttackShift && canCast) DashToward(frame, owner, ref abilities, target);
        else if (canCast) Drift.Direction = Drift.Distance * GetDashDirection(abilities, direction);
        if (direction == FpVec2.Zero) direction = new(abilities.MoveDirection, 0);
        return canCast;
    }

    /// <summary>
    /// Returns the direction in which the player aims. If the player doesn't aim, returns the direction in which the
    /// hero walks or looks.
    /// </summary>
    static FpVec2 GetDashDirection(in Abilities abilities, in FpVec2 aim)
    {
        if (aim != FpVec2.Zero) return aim.Normalized;
        if (abilities.Direction != FpVec2.Zero) return abilities.Direction.Normalized;
        return new(abilities.MoveDirection, 0);
    }

    readonly bool IsFollowing(Frame frame, EntityRef owner, Fp viewRange) =>
        frame.Exists(PathFindingTarget)
        && FpVec2.Distance(frame.Get<Transform2D>(PathFindingTarget).Position,
            frame.Get<Transform2D>(owner).Position) <= viewRange;

    /// <summary>
    /// Whether the player has chosen a new target while the hero follows another one. The player can tap an enemy's
    /// portrait, or use the buttons that attack towers or minions.
    /// </summary>
    readonly bool IsChosenInstead(Frame frame, EntityRef owner, in Abilities abilities, EntityRef target)
    {
        if (target.IsNone || target == PathFindingTarget) return false;
        ref readonly var input = ref frame.Get<CharacterData>(owner).InputInfo;
        if (!input.IsAttackTowerBase && !input.IsAttackMinion) return target == abilities.LockTarget;
        return frame.Get<CharacterData>(target).Type != frame.Get<CharacterData>(PathFindingTarget).Type;
    }

    /// <summary>
    /// Whether an automatic attack has chased its target too far. Without this limit, a target could lead the hero to
    /// an enemy tower.
    /// </summary>
    readonly bool IsTooFar(Frame frame, EntityRef owner, in Abilities abilities)
    {
        if (!abilities.IsAutoAttack || !Type.IsAttack) return false;
        var ownerPosition = frame.Get<Transform2D>(owner).Position;
        ref readonly var shot = ref Data.SkillShot;
        if (FpVec2.Distance(ownerPosition, shot.StartPosition) <= shot.ViewRange) return false;
        var targetPosition = frame.Get<Transform2D>(PathFindingTarget).Position;
        Fp targetRadius = frame.Get<PhysicsCollider2D>(PathFindingTarget).BoundingRadius;
        return FpVec2.Distance(ownerPosition, targetPosition) > shot.AttackRange + targetRadius;
    }

    /// <summary>
    /// Makes the hero walk until the target is in reach. Returns false if the hero gives up, because the target has
    /// died, hidden or escaped, or leads the hero too far away.
    /// </summary>
    bool Follow(Frame frame, EntityRef owner, ref Abilities abilities, ref bool canCast, ref EntityRef target,
        ref FpVec2 direction)
    {
        ref var followedUnit = ref frame.Get<CharacterData>(PathFindingTarget);
        var pathfinder = frame.Find<NavMeshPathfinder>(owner);
        bool isTooFar = IsTooFar(frame, owner, abilities);
        if (isTooFar || !Data.SkillShot.CanTarget(frame, owner, abilities, PathFindingTarget))
        {
            if (isTooFar) abilities.IsAutoAttack = false;
            if (pathfinder != null) pathfinder->Stop();
            abilities.EndOfPathFindingTime = 0;
            PathFindingTarget = EntityRef.None;
            ResetData();
            return false;
        }

        Fp range = Data.SkillShot.AttackRange;
        Fp reach = range;
        if (followedUnit.Type is UnitType.Tower or UnitType.Base)
            reach += frame.Get<PhysicsCollider2D>(PathFindingTarget).BoundingRadius;
        var ownerPosition = frame.Get<Transform2D>(owner).Position;
        var targetPosition = frame.Get<Transform2D>(PathFindingTarget).Position;
        direction = (targetPosition - ownerPosition).Normalized;
        if (FpVec2.Distance(ownerPosition, targetPosition) <= reach)
        {
            if (pathfinder != null) pathfinder->Stop();
            abilities.EndOfPathFindingTime = 0;
            target = PathFindingTarget;
            PathFindingTarget = EntityRef.None;
            canCast = true;
            return true;
        }

        int side = targetPosition.X < ownerPosition.X ? -1 : 1;
        ref var unit = ref frame.Get<CharacterData>(owner);
        if (unit.IsDead || unit.PlayerState is PlayerState.Airborne or PlayerState.Stunned or PlayerState.Unmovable)
            abilities.EndOfPathFinding(frame, owner);
        else if (pathfinder != null)                    // melee heroes walk to a place beside the target
            pathfinder->SetTarget(frame, range < 3 ? targetPosition - new FpVec2(side * range / 2, 0) : targetPosition);
        abilities.MoveDirection = side;
        canCast = false;
        return true;
    }

    void Release(Frame frame, EntityRef owner, ref Abilities abilities, bool isSkill,
        EntityRef target, in FpVec2 direction, in FpVec2 position)
    {
        ref var unit = ref frame.Get<CharacterData>(owner);
        frame.MarkAbilityLearnt(unit, Type);
        State = AbilityState.Warming;
        AbilityPosition = position;
        FireDirection = direction;
        Target = target;
        if (direction.X != 0)
        {
            abilities.MoveDirection = direction.X < 0 ? -1 : 1;
            var controller = frame.Find<KCC>(owner);
            if (controller != null) controller->FaceRight = direction.X > 0;
        }
        if (unit.Type == UnitType.Hero && abilities.IsPathFinding(frame, owner))
            abilities.EndOfPathFinding(frame, owner);
        if (unit.Type == UnitType.Minion && !isSkill) RandomizeMinionDelay(frame, unit.MinionType);

        DelayInstantiateProjectileTime = DelayInstantiateProjectile;
        StartAnimation(frame, owner, isSkill);
        StartDrift(unit);
        abilities.CurReleaseAbilityFrame = frame.Tick;
        if (IsJump) Drift.Start(position, Fp.SafeDiv(position.Length, Drift.JumpSpeed));
        if (!Drift.IsSnap) return;
        if (position == FpVec2.Zero) Drift.Direction = FpVec2.Zero;
        else Drift.Start(position, frame.DeltaTime);
    }

    /// <summary>Randomises the wind-up, so that the minions of a wave don't all attack at the same time.</summary>
    void RandomizeMinionDelay(Frame frame, MinionType type)
    {
        var (min, max) = type switch
        {
            MinionType.Soldier or MinionType.SuperSoldier => (16384, 32768),        // 0.25 to 0.5 seconds
            MinionType.Mage => (3275, 13107),                                       // 0.05 to 0.2 seconds
            MinionType.Tank => (6553, 21845),                                       // 0.1 to 0.33 seconds
            _ => default,
        };
        if (max > 0) DelayInstantiateProjectile = frame.Random.NextInclusive(Fp.FromRaw(min), Fp.FromRaw(max));
    }

    static FpVec2 GetDirectionTo(Frame frame, EntityRef owner, EntityRef target) =>
        (frame.Get<Transform2D>(target).Position - frame.Get<Transform2D>(owner).Position).Normalized;
}
