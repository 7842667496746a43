/*
 * Applies effects on contact, but only in the tick after a countdown has passed zero: TimedApply
 * runs down once, and LoopApplyTimed restarts if IsLoopApply is set. Init clears the state,
 * OnTrigger checks the countdowns and applies the effects, and Update moves the countdowns on.
 * IsApply links them: OnTrigger sets it, Update requires it before it destroys the object, and in
 * a loop it blocks further units until Update restarts the round.
 */
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Applies the effects to all units that touch the object at a certain time, once or repeatedly.</summary>
public unsafe partial struct ApplyOnTimeBehavior
{
    public void Init(Frame frame, ref ItemData item)
    {
        IsApply = false;
        frame.Open(item.LoopApplyTargets).Clear();
    }

    public void Update(Frame frame, EntityRef entity, ref ItemData item)
    {
        var dt = frame.DeltaTime;
        // Waiting for -dt keeps the object alive while contacts can still count. If nothing has
        // been applied, the object stays.
        if ((Conditions & BehaviorConditions.DestroyAfterApply) != 0 && TimedApply <= -dt && IsApply)
        {
            item.Destroy(frame, entity);
            return;
        }
        TimedApply -= dt;
        if (!IsLoopApply) return;
        if (LoopApplyTimed > -dt)
        {
            LoopApplyTimed -= dt;
        }
        else
        {
            IsApply = false;
            LoopApplyTimed = LoopApplyTime;
        }
    }

    public void OnTrigger(Frame frame, EntityRef entity, ref ItemData item, EntityRef other, CollisionType type)
    {
        var unit = frame.Find<CharacterData>(other);
        if (type != TouchType || unit == null || item.IsLockedOnAnother(Conditions, other)
            || item.IsReservedForOwner(Conditions, other)) return;

        var dt = frame.DeltaTime;
        // With dt 0.1, a TimedApply of 0.25 goes through 0.15, 0.05, -0.05 and -0.15, and only
        // -0.05 is due.
        bool isDue = HasJustEnded(TimedApply, dt) || IsLoopApply && HasJustEnded(LoopApplyTimed, dt);
        if (!isDue || !item.AffectsTeam(Conditions, *unit) || !item.AffectsType(Conditions, *unit)) return;

        // A loop affects at most one unit per round. The list gets an entry per application, so
        // with a LoopApplyCount of 2, a unit listed twice is refused. Without a loop, IsApply
        // doesn't stop further units.
        if (IsLoopApply)
        {
            var affectedUnits = frame.Open(item.LoopApplyTargets);
            if (IsApply || GetApplyCount(affectedUnits, other) >= LoopApplyCount) return;
            affectedUnits.Add(other);
        }
        item.Apply(frame, other, entity);
        IsApply = true;
        foreach (ref var data in frame.Open(ProjectileDatas))
            TryInstantiateProjectile(frame, entity, ref item, other, data);
        if ((Conditions & BehaviorConditions.Destroy) != 0) item.Destroy(frame, entity);
    }

    // Each countdown is between -dt and 0 in exactly one tick. The physics reports contacts before the countdowns are
    // updated.
    static bool HasJustEnded(Fp countdown, Fp dt) => countdown < 0 && countdown >= -dt;

    static int GetApplyCount(ListView<EntityRef> affectedUnits, EntityRef target)
    {
        int count = 0;
        foreach (var entry in affectedUnits)
            if (entry == target) count++;
        return count;
    }

    /// <summary>Spawns an object on an affected unit.</summary>
    static void TryInstantiateProjectile(Frame frame, EntityRef entity, ref ItemData item, EntityRef target,
        in ProjectileData data)
    {
        if (!frame.Exists(target)) return;
        var skillObject = item.CreateSpawnSettings(frame, entity, target, data.IsOwnerAsTarget);
        skillObject.Position = frame.Get<Transform2D>(skillObject.Target).Position;
        skillObject.Spawn(frame, data.ProjectilePrototype);
    }
}
