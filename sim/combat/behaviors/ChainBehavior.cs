using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>
/// Stretches the object like a leash between its target and the place where the owner stood at the beginning.
/// </summary>
public unsafe partial struct ChainBehavior
{
    public void Init(Frame frame, EntityRef entity, ref ItemData item, EntityRef target, EntityRef owner)
    {
        Item = entity;
        Owner = owner;
        Target = target;
        var ownerBody = frame.Find<Transform2D>(owner);
        if (ownerBody != null && frame.Has<Transform2D>(target))
            frame.Get<Transform2D>(entity).Position = ownerBody->Position;
        Update(frame, ref item);
    }

    public readonly void Update(Frame frame, ref ItemData item)
    {
        var targetBody = frame.Find<Transform2D>(Target);
        if (targetBody == null || !frame.Has<Transform2D>(Owner)) return;
        var offset = targetBody->Position - item.InitPosition;
        frame.Get<Transform2D>(Item).Rotation = FpVec2.SignedAngle(FpVec2.Up, offset.Normalized);
        frame.Events.ChainLength(Item, offset.Length);
    }
}
