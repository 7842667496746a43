/*
 * Lets a skill object fire further ones on a timer. ItemData calls EntityCount, which hands Init
 * and Update on to MultiEntity if Field selects it. Update counts Time down, and once it has run
 * out, SpreadType decides which method picks the targets, sets Time again and fires through
 * TryInstantiateProjectile. CurIndex is the step reached so far: a slot number or a step of the
 * angle. Enemy searches fill lists in frame.Scratch, which hold only until the next search.
 */
using Velmora.Engine;

namespace Velmora.Sim;

public partial struct EntityCount
{
    public void Init(EntityRef target, bool isOrdinaryAttack, FpVec2 direction)
    {
        if (Field == MULTIENTITY) multiEntity.Init(target, isOrdinaryAttack, direction);
    }

    public void Update(Frame frame, EntityRef entity, ref ItemData item)
    {
        if (Field == MULTIENTITY) multiEntity.Update(frame, entity, ref item);
    }
}

// An emitter: a skill object that fires further skill objects, one at a time or in volleys.
public partial struct MultiEntity
{
    const int ByHealthValue = (int)AutoAttackPriority.HealthValue;
    static readonly Fp SearchRange = (Fp)8.5;

    public void Init(EntityRef target, bool isOrdinaryAttack, FpVec2 direction)
    {
        Direction = direction;
        Target = target;
        if (Datas.IsNone || ProjectilePrototype.IsNone) return;
        Time = StartInterval;
        IsOrdinaryAttack = isOrdinaryAttack;
    }

    public void Update(Frame frame, EntityRef entity, ref ItemData item)
    {
        // Time is set anew after a shot, not added to, so the overshoot is lost. With an Interval
        // of 0.5 and steps of 0.2, it goes 0.3, 0.1, -0.1, and shots come 0.6 apart.
        Time -= frame.DeltaTime;
        if (Time > 0 || Datas.IsNone || ProjectilePrototype.IsNone) return;
        switch (SpreadType)
        {
            case SpreadType.None: ShootNext(frame, entity, ref item); break;
            case SpreadType.Omni: ShootAround(frame, entity, ref item); break;
            case SpreadType.RocketBarrage: ShootRocket(frame, entity, ref item); break;
            case SpreadType.FirePouredOut: ShootAtAll(frame, entity, ref item); break;
        }
    }

    /// <summary>
    /// After the last slot, Time stays at or below zero and CurIndex goes on rising, but nothing
    /// more is fired. The emitter isn't destroyed here.
    /// </summary>
    void ShootNext(Frame frame, EntityRef entity, ref ItemData item)
    {
        if (CurIndex < frame.Open(Datas).Count)
        {
            ShootSlot(frame, entity, ref item, Target);
            Time = Interval;
        }
        CurIndex += 1;
    }

    void ShootAround(Frame frame, EntityRef entity, ref ItemData item)
    {
        if (CurIndex < ProjectileCount)
        {
            // The angle is measured from FireDirection, not from the last Direction, so it doesn't
            // add up: with a ProjectileCount of 8, step 3 fires at 135 degrees. A count of 0 never
            // gets here, so it can't divide by zero.
            Direction = item.FireDirection.Rotate(FpMath.Deg2Rad * (CurIndex * (360 / ProjectileCount)));
            var slots = frame.Open(Datas);
            var prototypes = frame.Open(ProjectilePrototype);
            // Slot i goes with prototype i; surplus entries of the longer list are ignored.
            for (int i = 0; i < Math.Min(prototypes.Count, slots.Count); i++)
                TryInstantiateProjectile(frame, prototypes[i], entity, ref item, Target, slots[i].pos, slots[i].size);
            Time = Interval;
        }
        CurIndex += 1;
    }

    /// <summary>
    /// Fires rockets in pairs, one at the weakest enemy and one at a random one, followed by a pause.
    /// </summary>
    void ShootRocket(Frame frame, EntityRef entity, ref ItemData item)
    {
        if (CurIndex < frame.Open(Datas).Count)
        {
            GetClosestTarget(frame, item.Owner);
            var scratch = frame.Scratch;
            // Other units are shot at only if no hero is in range. Without any enemy, both rockets
            // go to Target.
            var enemies = scratch.AttackRangeHeroes.Count > 0 ? scratch.AttackRangeHeroes : scratch.AttackRangeRefs;
            var weakestTarget = Target;
            var randomTarget = Target;
            if (enemies.Count > 0)
            {
                weakestTarget = enemies[0];
                // The last enemy is left out on purpose: the random rocket must never choose it, unless it is the only
                // one.
                randomTarget = enemies[frame.Random.Next(0, enemies.Count - 1)];
            }
            bool isSecond = CurIndex % 2 != 0;
            ShootSlot(frame, entity, ref item, isSecond ? randomTarget : weakestTarget);
            // After the first rocket, the next update leaves one time step and the one after it
            // reaches 0, which fires the second.
            Time = isSecond ? Interval : frame.DeltaTime * 2;
        }
        CurIndex += 1;
    }

    /// <summary>
    /// Has no last shot: CurIndex is neither checked nor raised, so volleys go on for as long as
    /// the emitter is updated.
    /// </summary>
    void ShootAtAll(Frame frame, EntityRef entity, ref ItemData item)
    {
        GetClosestTarget(frame, item.Owner);
        var prototype = frame.Open(ProjectilePrototype)[0];
        // Only the shot at the object's own target counts as a basic attack.
        IsOrdinaryAttack = true;
        TryInstantiateProjectile(frame, prototype, entity, ref item, Target, FpVec2.Zero, 0);
        // TryInstantiateProjectile reads this field, so it must be false before the shots at the
        // others.
        IsOrdinaryAttack = false;
        // Heroes are in both lists, so two shots hit each of them.
        ShootAt(frame, entity, ref item, prototype, frame.Scratch.AttackRangeHeroes);
        ShootAt(frame, entity, ref item, prototype, frame.Scratch.AttackRangeRefs);
        Time = Interval;
    }

    /// <summary>
    /// Leaves out Target, which has had its shot. The lists are the shared ones, so firing must not
    /// refill them during the loop.
    /// </summary>
    readonly void ShootAt(Frame frame, EntityRef entity, ref ItemData item, AssetRefEntityPrototype prototype,
        List<EntityRef> targets)
    {
        foreach (var target in targets)
            if (target != Target) TryInstantiateProjectile(frame, prototype, entity, ref item, target, FpVec2.Zero, 0);
    }

    /// <summary>
    /// Needs a CurIndex below the number of slots. Slots can share a prototype through slot.index;
    /// if that is too high, nothing is fired, but the step still counts.
    /// </summary>
    readonly void ShootSlot(Frame frame, EntityRef entity, ref ItemData item, EntityRef target)
    {
        var slot = frame.Open(Datas)[(int)CurIndex];
        var prototypes = frame.Open(ProjectilePrototype);
        int index = (int)slot.index;
        if (index >= prototypes.Count) return;
        TryInstantiateProjectile(frame, prototypes[index], entity, ref item, target, slot.pos, slot.size);
    }

    /// <summary>
    /// Fills AttackRangeRefs with the enemies around the owner, weakest first, and AttackRangeHeroes with the heroes
    /// among them.
    /// </summary>
    readonly void GetClosestTarget(Frame frame, EntityRef owner)
    {
        var scratch = frame.Scratch;
        // Cleared before the owner is checked, so that an early return leaves no targets of an
        // earlier search.
        scratch.AttackRangeRefs.Clear();
        scratch.AttackRangeHeroes.Clear();
        if (!frame.Has<CharacterData>(owner)) return;

        Ability.SearchInRange(frame, owner, SearchRange, IsOrdinaryAttack, BehaviorConditions.EnemyTeam);
        var origin = frame.Get<Transform2D>(owner).Position;
        AddNearUnits(frame, origin, scratch.EntityRefs, scratch.AttackRangeRefs);
        AddNearUnits(frame, origin, scratch.HeroRefs, scratch.AttackRangeHeroes);
        Ability.SortByHealthPercentOrValue(frame, origin, ByHealthValue, scratch.AttackRangeRefs);
        Ability.SortByHealthPercentOrValue(frame, origin, ByHealthValue, scratch.AttackRangeHeroes);
    }

    static void AddNearUnits(Frame frame, FpVec2 center, List<EntityRef> units, List<EntityRef> nearUnits)
    {
        // Existence is checked before the position is read. A distance of exactly 8.5 is out of
        // range.
        foreach (var entity in units)
            if (frame.Exists(entity) && FpVec2.Distance(frame.Get<Transform2D>(entity).Position, center) < SearchRange)
                nearUnits.Add(entity);
    }

    /// <summary>Fires an object.</summary>
    readonly void TryInstantiateProjectile(Frame frame, AssetRefEntityPrototype prototype, EntityRef entity,
        ref ItemData item, EntityRef target, FpVec2 offsetPos, Fp size)
    {
        if (prototype.IsNone) return;
        var shot = frame.Create(prototype);
        if ((int)size != 0) frame.Events.ProjectileSize(shot, size, Direction);

        // The data gives the positions for a flight to the right.
        bool isLeft = Direction.X <= 0;
        // If Direction points left, straight up or straight down, (2, 1) becomes (-2, 1).
        var offset = new FpVec2(isLeft ? -offsetPos.X : offsetPos.X, offsetPos.Y);
        // Keeps only the length: (3, 4) becomes 5 along Direction.
        if (IsDirectionOffset) offset = Direction.Normalized * offsetPos.Length;
        var skillObject = item.CreateSpawnSettings(frame, entity, target);
        skillObject.Source = EntityRef.None;
        skillObject.IsOrdinaryAttack = IsOrdinaryAttack;
        skillObject.AscriptionAbilityLevel = item.AscriptionAbilityLevel;
        skillObject.EntityIndex = CurIndex;
        skillObject.Direction = IsStraightAhead ? new(isLeft ? -1 : 1, 0) : Direction;
        // SetUp applies Position after Init, so it overrides the owner's position. Without
        // IsFixedPosition, the offset has no effect.
        if (IsFixedPosition) skillObject.Position = frame.Get<Transform2D>(entity).Position + offset;
        skillObject.SetUp(frame, shot);
    }
}
