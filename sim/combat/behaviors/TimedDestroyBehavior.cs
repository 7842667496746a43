using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Ends the object after a time, and can spawn further objects at that moment.</summary>
public unsafe partial struct TimedDestroyBehavior
{
    public void Init(Frame frame, ref ItemData item, EntityRef target, FpVec2 direction)
    {
        Time = Timeout;
        Direction = direction;
        var unit = frame.Find<CharacterData>(target);
        if (unit == null) return;
        // If the object also deals damage, this call removes its slow.
        bool onlySlows = IsNegativeState(frame, ref item);
        if (onlySlows) Timeout *= 1 - unit->BaseStats.Toughness.ModifiedViewValue;
    }

    public void Update(Frame frame, EntityRef entity, ref ItemData item)
    {
        Timeout -= frame.DeltaTime;
        var unit = frame.Find<CharacterData>(item.Target);
        if (unit != null && unit->IsReleaseControl)
        {
            bool onlySlows = IsNegativeState(frame, ref item);
            if (onlySlows) Timeout = 0;
        }
        if (Timeout > 0) return;

        foreach (ref var data in frame.Open(ProjectileDatas))
            TryInstantiateProjectile(frame, entity, ref item, item.Target, data.ProjectilePrototype,
                data.IsOwnerAsTarget);
        item.Destroy(frame, entity);
    }

    /// <summary>
    /// Whether the only purpose of the object is to follow a unit and slow it. If the object also deals damage, this
    /// method removes the slow effects and returns false.
    /// </summary>
    static bool IsNegativeState(Frame frame, ref ItemData item)
    {
        bool isHoming = false, dealsDamage = false;
        foreach (ref var behavior in frame.Open(item.BehaviorData)) isHoming |= behavior.Field == BehaviorData.FOLLOW;
        if (!isHoming) return false;

        foreach (ref var effect in frame.Open(item.Active))
            dealsDamage |= effect.Field == EffectData.STATS && effect.Stats.Type == StatsType.Health
                && effect.Stats.Value < 0;
        foreach (ref var effect in frame.Open(item.Active))
        {
            if (effect.Field != EffectData.STATS) continue;
            ref var stats = ref effect.Stats;
            if (stats.Type is not (StatsType.Speed or StatsType.AttackSpeedAddition) || stats.Value >= 0) continue;
            if (!dealsDamage) return true;
            stats.Value = 0;
        }
        return false;
    }

    /// <summary>Spawns an object at the end of this one.</summary>
    readonly void TryInstantiateProjectile(Frame frame, EntityRef entity, ref ItemData item, EntityRef target,
        AssetRefEntityPrototype prototype, bool isOwnerAsTarget)
    {
        if (prototype.IsNone) return;
        var created = frame.Create(prototype);
        frame.Events.ProjectileDirection(created, Direction);
        var skillObject = item.CreateSpawnSettings(frame, entity, target, isOwnerAsTarget);
        skillObject.Direction = Direction;
        skillObject.Position = frame.Get<Transform2D>(isOwnerAsTarget ? skillObject.Owner : entity).Position;
        skillObject.SetUp(frame, created);
    }
}
