using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>
/// Drags the first unit hit along with the object, until the unit is near the place where the owner stood at the time
/// of the hit.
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
        var targetBody = frame.Find<Transform2D>(Target);
        if (!IsApply || targetBody == null) return;
        if (FpVec2.Distance(OwnerPos, targetBody->Position) >= MinDistance)
        {
            targetBody->Position = frame.Get<Transform2D>(entity).Position + item.FireDirection;
        }
        else if (!IsEnd)
        {
            var skillObject = item.CreateSpawnSettings(frame, entity, Target);
            skillObject.Source = EntityRef.None;
            skillObject.Direction = item.FireDirection;
            skillObject.Position = targetBody->Position;
            skillObject.HasFeedback = false;
            var spawned = skillObject.Spawn(frame, ProjectilePrototype);
            IsEnd = frame.Has<ItemData>(spawned);
        }
    }
}
