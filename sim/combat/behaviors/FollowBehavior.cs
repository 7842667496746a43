using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>
/// Homes in on a unit, straight or in an arc. Without a target the object flies straight ahead for Distance.
/// </summary>
public unsafe partial struct FollowBehavior
{
    public void Init(Frame frame, EntityRef entity, ref ItemData item, EntityRef target, EntityRef owner,
        FpVec2 direction)
    {
        ref var body = ref frame.Get<Transform2D>(entity);
        var ownerBody = frame.Find<Transform2D>(owner);
        if (ownerBody != null) body.Position = ownerBody->Position;

        Target = (Conditions & BehaviorConditions.InitOwnerAsTarget) != 0 ? owner : target;
        var goal = frame.Find<Transform2D>(Target);
        if (goal == null)
        {
            Direction = direction;
            return;
        }
        if (!BezierCurve.IsEnabled) return;

        // Objects next to each other in a volley fly in different arcs.
        var randomBend = frame.Random.Next(0, 2) * Fp.Half;
        bool isOdd = item.EntityIndex % 2 != 0;
        Fp bendPosition = isOdd ? BezierCurveData.ThreeQuarters : Fp.Half;
        Fp bulge = isOdd ? BezierCurve.MaxRandomHeight + randomBend : BezierCurve.MinRandomHeight - randomBend;
        BezierCurve.Start(frame, body.Position, goal->Position, bendPosition, bulge, Speed);
    }

    public void Update(Frame frame, EntityRef entity, ref ItemData item)
    {
        ref var body = ref frame.Get<Transform2D>(entity);
        var goal = frame.Find<Transform2D>(Target);
        if (goal == null)
        {
            FlyAhead(frame, entity, ref item, ref body);
            return;
        }

        var place = goal->Position;
        var unit = frame.Find<CharacterData>(Target);
        if (unit != null)
        {
            // If a hero disappears, objects of team mates and skills of creatures continue to follow it. All other
            // objects lose their target.
            bool isHostile = item.TeamID != unit->TeamID && (item.TeamID is 0 or 1 || item.IsOrdinaryAttack);
            bool isLost = unit->PlayerState == PlayerState.Disappear && isHostile;
            if (isLost || unit->IsDead && FpVec2.Distance(body.Position, place) < Fp.Half)
            {
                item.Destroy(frame, entity);
                return;
            }
        }
        if (BezierCurve.IsEnabled)
        {
            BezierCurve.Fly(frame, entity, place);
            return;
        }
        if ((Conditions & BehaviorConditions.Snap) != 0)
        {
            body.Position = place;
            return;
        }

        var offset = place - body.Position;
        if (unit != null && unit->Type is UnitType.Tower or UnitType.Base)
        {
            var collider = frame.Find<PhysicsCollider2D>(Target);
            // The object arrives at the building's edge, not at its centre.
            if (collider != null) offset = offset.Normalized * (offset.Length - collider->Radius);
        }
        var step = Speed * frame.DeltaTime;
        body.Position = step < offset.Length ? body.Position + offset.Normalized * step : place;
        frame.Events.SyncFollow(entity, place, offset, Speed, EntityRef.None);
    }

    void FlyAhead(Frame frame, EntityRef entity, ref ItemData item, ref Transform2D body)
    {
        if (Direction == FpVec2.Zero)
        {
            item.Destroy(frame, entity);
            return;
        }
        var step = Direction * Speed * frame.DeltaTime;
        body.Position += step;
        Distance -= step.Length;
        if (Distance <= 0) item.Destroy(frame, entity);
        else frame.Events.SyncFollow(entity, FpVec2.Zero, Direction, Speed, EntityRef.None);
    }
}
