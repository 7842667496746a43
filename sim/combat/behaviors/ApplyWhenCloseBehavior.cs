/*
 * Waits until the target chosen in Init is within Distance, then applies the item's effects, once
 * if Destroy is set and otherwise again in each tick spent in range.
 */
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Applies the effects to the object's target in every tick in which the target is near.</summary>
public unsafe partial struct ApplyWhenCloseBehavior
{
    public void Init(EntityRef target, EntityRef owner) =>
        Target = (Conditions & BehaviorConditions.InitOwnerAsTarget) != 0 ? owner : target;

    public readonly void Update(Frame frame, EntityRef entity, ref ItemData item)
    {
        var targetBody = frame.Find<Transform2D>(Target);
        // Without a position the target can't be approached, so the object ends here instead of
        // waiting on.
        if (targetBody == null)
        {
            item.Destroy(frame, entity);
            return;
        }
        if (FpVec2.Distance(targetBody->Position, frame.Get<Transform2D>(entity).Position) > Distance) return;
        bool isOnce = (Conditions & BehaviorConditions.Destroy) != 0;
        var unit = frame.Find<CharacterData>(Target);
        // A character type that CanReach rejects suppresses only this event; Apply below still
        // runs.
        if (isOnce && frame.Has<View>(entity) && (unit == null || item.CanReach(unit->Type)))
            frame.Events.ItemHit(entity, Target, frame.Get<View>(entity).Prototype);
        item.Apply(frame, Target, entity);
        if (isOnce) item.Destroy(frame, entity);
    }
}
