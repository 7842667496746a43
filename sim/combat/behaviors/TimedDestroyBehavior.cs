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
        if (unit != null && IsNegativeState(frame, ref item)) Timeout *= 1 - unit->BaseStats.Toughness.ModifiedValue;
    }

    public void Update(Frame frame, EntityRef entity, ref ItemData item)
    {
        Timeout -= frame.DeltaTime;
        var unit = frame.Find<CharacterData>(item.Target);
        if (unit != null && unit->IsReleaseControl && IsNegativeState(frame, ref item)) Timeout = 0;
        if (Timeout > 0) return;

        foreach (ref var order in frame.Open(ProjectileDatas))
            TryInstantiateProjectile(frame, entity, ref item, item.Target, order.ProjectilePrototype,
                order.IsOwnerAsTarget);
        item.Destroy(frame, entity);
    }

    /// <summary>
    /// Whether the object follows a unit only to slow it. If the object also deals damage, this method removes the
    /// slows and returns false.
    /// </summary>
    static bool IsNegativeState(Frame frame, ref ItemData item)
    {
        bool homes = false, hurts = false;
        foreach (ref var behavior in frame.Open(item.BehaviorData)) homes |= behavior.Field == BehaviorData.FOLLOW;
        if (!homes) return false;

        foreach (ref var effect in frame.Open(item.Active))
            hurts |= effect.Field == EffectData.STATS && effect.Stats.Type == StatsType.Health
                && effect.Stats.Value < 0;
        foreach (ref var effect in frame.Open(item.Active))
        {
            if (effect.Field != EffectData.STATS) continue;
            ref var stats = ref effect.Stats;
            if (stats.Type is not (StatsType.Speed or StatsType.AttackSpeedAddition) || stats.Value >= 0) continue;
            if (!hurts) return true;
            stats.Value = 0;
        }
        return false;
    }

    readonly void TryInstantiateProjectile(Frame frame, EntityRef entity, ref ItemData item, EntityRef target,
        AssetRefEntityPrototype prototype, bool isOwnerAsTarget)
    {
        if (prototype.IsNone) return;
        var created = frame.Create(prototype);
        frame.Events.ProjectileDirection(created, Direction);
        var order = item.CreateSpawnSettings(frame, entity, target, isOwnerAsTarget);
        order.Direction = Direction;
        order.Position = frame.Get<Transform2D>(isOwnerAsTarget ? order.Owner : entity).Position;
        order.SetUp(frame, created);
    }
}
