using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>
/// Aims the flight of MOVEDIRECTION at the target, and sets its speed for a flight of one second. For a walking minion,
/// it aims at the place that the minion will have reached.
/// </summary>
public unsafe partial struct TankBehavior
{
    public readonly void Init(Frame frame, ref ItemData item, EntityRef target, EntityRef owner)
    {
        var ownerBody = frame.Find<Transform2D>(owner);
        var targetBody = frame.Find<Transform2D>(target);
        if (ownerBody == null || targetBody == null) return;

        var aim = targetBody->Position;
        var controller = frame.Find<KCC>(target);
        var unit = frame.Find<CharacterData>(target);
        if (controller != null && unit != null && unit->Type == UnitType.Minion) aim += controller->Velocity;

        var distance = FpVec2.Distance(aim, ownerBody->Position);
        if (distance == 0) return;
        foreach (ref var behavior in frame.Open(item.BehaviorData))
        {
            if (behavior.Field != BehaviorData.MOVEDIRECTION) continue;
            behavior.MoveDirection.Speed = distance;
            behavior.MoveDirection.Direction = (aim - ownerBody->Position).Normalized;
        }
    }
}
