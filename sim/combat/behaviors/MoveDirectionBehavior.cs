/*
 * Moves the object in one of three ways. Without MoveToFixedPos it flies along Direction at Speed
 * with no end of its own. With it, Init works out a flight time, by StartArc or StartFlight, and
 * makes this the item's lifetime, and Update then follows the arc or the line. BezierCurve is only
 * used together with MoveToFixedPos.
 */
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Flies straight ahead, or to a fixed point in a straight line or an arc.</summary>
public unsafe partial struct MoveDirectionBehavior
{
    public void Init(Frame frame, EntityRef entity, ref ItemData item, EntityRef owner, EntityRef sourceItemEntity,
        FpVec2 direction, FpVec2 skillPos)
    {
        ref var body = ref frame.Get<Transform2D>(entity);
        var ownerBody = frame.Find<Transform2D>(owner);
        // Without an owner's position the object stays where it is and gets no direction or flight
        // time.
        if (ownerBody == null) return;

        body.Position = ownerBody->Position;
        if (direction != FpVec2.Zero)
        {
            Direction = direction;
            body.Position += direction.Normalized * InitOffset;
            // AnchorOffset is given for flights to the right; its X is mirrored for the left and
            // for straight up or down.
            if (AnchorOffset.Length > 0)
                body.Position += new FpVec2(direction.X <= 0 ? -AnchorOffset.X : AnchorOffset.X, AnchorOffset.Y);
        }
        else
        {
            Direction = ownerBody->Up;
        }

        if (MoveToFixedPos.IsEnabled)
        {
            Fp lifetime = BezierCurve.IsEnabled
                ? StartArc(frame, body.Position, skillPos)
                : StartFlight(frame, ref body, ownerBody->Position, skillPos);
            item.SetLifetime(frame, lifetime);
        }
        frame.Events.SyncFollow(entity, FpVec2.Zero, direction, Speed, sourceItemEntity);
    }

    Fp StartArc(Frame frame, FpVec2 start, FpVec2 skillPos)
    {
        // skillPos is an offset from the start, not a place in the world.
        BezierCurve.EndPos = start + skillPos;
        BezierCurve.Start(frame, start, BezierCurve.EndPos, BezierCurveData.ThreeQuarters, BezierCurve.MinRandomHeight,
            MoveToFixedPos.Speed);
        return BezierCurve.Time;
    }

    Fp StartFlight(Frame frame, ref Transform2D body, FpVec2 start, FpVec2 skillPos)
    {
        // Drops the offsets that Init has added, so the line starts exactly at the owner.
        body.Position = start;
        ref var flight = ref MoveToFixedPos;
        flight.MoveDirection = skillPos.Normalized;
        var distance = skillPos.Length;
        if (SpeedAttenuation == 0)
        {
            flight.Time = Fp.SafeDiv(distance, flight.Speed);
        }
        else
        {
            // Solves distance = v·t + a·t²/2, where a is SpeedAttenuation and is negative for
            // braking. With v = 10, a = -2 and distance 16, the end speed is √(100 - 64) = 6 and t
            // = (6 - 10) / -2 = 2. Update takes a tick off Time before its first step, which the
            // added tick makes up for.
            var endSpeed = FpMath.Sqrt(2 * SpeedAttenuation * distance + flight.Speed * flight.Speed);
            flight.Time = (endSpeed - flight.Speed) / SpeedAttenuation + frame.DeltaTime;
        }
        return flight.Time;
    }

    public void Update(Frame frame, EntityRef entity)
    {
        var dt = frame.DeltaTime;
        StartAttenuationTime -= dt;
        if (StartAttenuationTime <= 0 && SpeedAttenuation != 0)
        {
            // The reference makes Attenuate change the speed that is in use for this kind of
            // flight.
            ref Fp speed = ref MoveToFixedPos.IsEnabled ? ref MoveToFixedPos.Speed : ref Speed;
            Attenuate(ref speed, dt);
        }

        ref var body = ref frame.Get<Transform2D>(entity);
        if (!MoveToFixedPos.IsEnabled)
        {
            body.Position += Direction * Speed * dt;
            return;
        }
        // Attenuation doesn't slow an arc, because Fly works with the duration that Start has set.
        if (BezierCurve.IsEnabled)
        {
            BezierCurve.Fly(frame, entity, BezierCurve.EndPos);
            return;
        }
        MoveToFixedPos.Time -= dt;
        var step = MoveToFixedPos.MoveDirection * MoveToFixedPos.Speed * dt;
        // Shortens the last step: with 0.02 s left of a 0.05 s tick, the object moves 40% of it.
        // The lower limit of 0 keeps it from flying back afterwards.
        if (MoveToFixedPos.Time < dt) step = step * FpMath.Max(MoveToFixedPos.Time, 0) / dt;
        body.Position += step;
    }

    void Attenuate(ref Fp speed, Fp dt)
    {
        speed += SpeedAttenuation * dt;
        if (speed >= 0) return;
        speed = 0;
        // Ends the braking for good, so a Speed that TrailBehavior sets later isn't reduced.
        SpeedAttenuation = 0;
    }
}
