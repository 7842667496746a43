using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Stretches the object like a leash from the place where the owner stood to the target.</summary>
public unsafe partial struct ChainBehavior
{
    public void Init(Frame frame, EntityRef entity, ref ItemData item, EntityRef target, EntityRef owner)
    {
        Item = entity;
        Owner = owner;
        Target = target;
        var from = frame.Find<Transform2D>(owner);
        if (from != null && frame.Has<Transform2D>(target))
            frame.Get<Transform2D>(entity).Position = from->Position;
        Update(frame, ref item);
    }

    public readonly void Update(Frame frame, ref ItemData item)
    {
        var to = frame.Find<Transform2D>(Target);
        if (to == null || !frame.Has<Transform2D>(Owner)) return;
        var offset = to->Position - item.InitPosition;
        frame.Get<Transform2D>(Item).Rotation = FpVec2.SignedAngle(FpVec2.Up, offset.Normalized);
        frame.Events.ChainLength(Item, offset.Length);
    }
}
