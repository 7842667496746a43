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
            || item.IsForOwnerOnly(Conditions, other)) return;

        var dt = frame.DeltaTime;
        bool isTime = IsOpen(TimedApply, dt) || IsLoopApply && IsOpen(LoopApplyTimed, dt);
        if (!isTime || !item.AcceptsSide(Conditions, *unit) || !item.AcceptsKind(Conditions, *unit)) return;

        if (IsLoopApply)
        {
            var reached = frame.Open(item.LoopApplyTargets);
            if (IsApply || GetApplyCount(reached, other) >= LoopApplyCount) return;
            reached.Add(other);
        }
        item.Apply(frame, other, entity);
        IsApply = true;
        foreach (ref var data in frame.Open(ProjectileDatas))
            TryInstantiateProjectile(frame, entity, ref item, other, data);
        if ((Conditions & BehaviorConditions.Destroy) != 0) item.Destroy(frame, entity);
    }

    // A countdown is in this range in exactly one tick. The physics reports contacts before the countdowns are updated.
    static bool IsOpen(Fp countdown, Fp dt) => countdown < 0 && countdown >= -dt;

    static int GetApplyCount(ListView<EntityRef> reached, EntityRef target)
    {
        int count = 0;
        foreach (var entry in reached)
            if (entry == target) count++;
        return count;
    }

    static void TryInstantiateProjectile(Frame frame, EntityRef entity, ref ItemData item, EntityRef target,
        in ProjectileData data)
    {
        if (!frame.Exists(target)) return;
        var order = item.CreateSpawnSettings(frame, entity, target, data.IsOwnerAsTarget);
        order.Position = frame.Get<Transform2D>(order.Target).Position;
        order.Spawn(frame, data.ProjectilePrototype);
    }
}
