using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>
/// Drags the first unit hit along with the object, until the unit is near the place where the owner stood.
/// </summary>
public unsafe partial struct ChainEffect
{
    public void Apply(Frame frame, EntityRef target, EntityRef owner)
    {
        var place = frame.Find<Transform2D>(owner);
        var abilities = frame.Find<Abilities>(target);
        if (IsApply || place == null || abilities != null && abilities->IsMagicExemptionControl(frame)) return;
        IsApply = true;
        Target = target;
        OwnerPos = place->Position;
    }

    public void Update(Frame frame, EntityRef entity, ref ItemData item)
    {
        var bound = frame.Find<Transform2D>(Target);
        if (!IsApply || bound == null) return;
        if (FpVec2.Distance(OwnerPos, bound->Position) >= MinDistance)
        {
            bound->Position = frame.Get<Transform2D>(entity).Position + item.FireDirection;
        }
        else if (!IsEnd)
        {
            var order = item.CreateSpawnSettings(frame, entity, Target);
            order.Source = EntityRef.None;
            order.Direction = item.FireDirection;
            order.Position = bound->Position;
            order.HasFeedback = false;
            var spawned = order.Spawn(frame, ProjectilePrototype);
            IsEnd = frame.Has<ItemData>(spawned);
        }
    }
}
