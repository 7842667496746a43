using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Moves a unit along walls and round towers: first look what stands in the way, then take the step.</summary>
public sealed unsafe class KCCSettings : Asset
{
    /// <summary>Of the circle in which the controller looks for contacts.</summary>
    public Fp Radius = Fp.Half;

    /// <summary>How many contacts count in one step.</summary>
    public int MaxContacts = 2;

    /// <summary>Up to this depth a unit may stand in something; twice as deep, it is pushed out at once.</summary>
    public Fp AllowedPenetration = (Fp)0.1;

    public Fp CorrectionSpeed = 10;

    // The controller goes by the unit's own values.
    [Unread] public Fp BaseSpeed = 2, Acceleration = 10;
    [Unread] public bool Debug;

    static readonly Fp RightAngle = Fp.FromRaw(102943), NoTangent = Fp.FromRaw(7), Grazing = (Fp)0.05;

    /// <summary>Layers of units that nobody runs into.</summary>
    const int Heroes = 9, Blocking = 10, Minions = 11, Creatures = 12;

    /// <param name="direction">of any length; zero = stand still</param>
    /// <param name="targetPosition">where a dash ends; only an obstacle on the way there counts. Zero = none</param>
    public KCCMovementData ComputeRawMovement(Frame frame, EntityRef entity, FpVec2 direction, in FpVec2 targetPosition = default)
    {
        var controller = frame.Find<KCC>(entity);
        var body = frame.Find<Transform2D>(entity);
        if (controller == null || body == null) return default;
        bool isPushed = controller->Force != FpVec2.Zero;
        if (isPushed) direction = controller->Force;
        // Whoever stands still touches things without running into them.
        if (direction == FpVec2.Zero) return default;

        var movement = new KCCMovementData { Type = KCCMovementType.Free, Direction = direction, OriginDirection = direction, IsPushed = isPushed };
        var position = body->Position;
        if (targetPosition == FpVec2.Zero)
        {
            int resolved = 0;
            foreach (ref readonly var contact in frame.Physics.OverlapCircle(position, Radius))
            {
                if (resolved >= MaxContacts) break;
                if (Resolve(frame, entity, position, contact, resolved == 0, false, ref movement)) resolved++;
            }
            return movement;
        }

        if (IsFree(frame, entity, targetPosition)) return movement;
        var step = direction * controller->Acceleration * (frame.DeltaTime * frame.DeltaTime);
        Fp distance = FpVec2.Distance(position, targetPosition);
        foreach (ref readonly var contact in frame.Physics.Line(position, position + step))
            if (contact.Distance > distance || Resolve(frame, entity, position, contact, true, true, ref movement)) break;
        return movement;
    }

    /// <summary>Somebody can stand there, and walk on: behind the hedge the ways may still be closed.</summary>
    bool IsFree(Frame frame, EntityRef entity, in FpVec2 position)
    {
        if (FpVec2.Distance(frame.Navigation.Nearest(position), position) > Fp.Half) return false;
        foreach (ref readonly var hit in frame.Physics.OverlapCircle(position, Radius))
            if (!filterHitEntity(frame, hit, entity)) return false;
        return true;
    }

    /// <summary>False for a contact that doesn't matter. The nearest one turns the unit aside, all push it out.</summary>
    bool Resolve(Frame frame, EntityRef entity, in FpVec2 position, in Hit2D hit, bool isFirst, bool isDash, ref KCCMovementData movement)
    {
        if (filterHitEntity(frame, hit, entity)) return false;
        Fp penetration = FpVec2.Distance(position, hit.Point) - Radius;
        var normal = (position - hit.Point).Normalized;
        if (frame.Has<KCC>(hit.Entity) && !MeetUnit(frame, entity, position, hit.Entity, ref penetration, ref normal)) return false;

        var wish = movement.OriginDirection;
        if (isFirst && FpVec2.Angle(wish, normal) >= RightAngle)
        {
            var tangent = Along(wish, normal);
            if (tangent.SqrLength >= NoTangent) (movement.Type, movement.Direction, movement.Normal) = (KCCMovementType.Tangent, tangent.Normalized, normal);
            else (movement.Type, movement.Direction) = (KCCMovementType.None, isDash ? FpVec2.Zero : wish);
            movement.MaxPenetration = FpMath.Abs(penetration);
        }
        else
        {
            if (movement.Type == KCCMovementType.Tangent && FpVec2.Dot(movement.Direction, normal) < -Grazing) TurnInCorner(normal, ref movement);
            // Whoever is carried into a thin gate while he already turns away would come out behind it.
            if (FpMath.Abs(penetration) > 2 * AllowedPenetration) movement.MaxPenetration = FpMath.Max(movement.MaxPenetration, FpMath.Abs(penetration));
        }
        movement.Correction -= normal * penetration;
        if (!isDash)
        {
            // Neither his own speed nor a push carries him into what he touches, only to be moved out again.
            ref var controller = ref frame.Get<KCC>(entity);
            var velocity = NotInto(controller.Velocity, normal);
            // Where two walls meet, each would send him back to the other with all his speed.
            if (FpVec2.Dot(controller.Velocity, wish) > 0 && FpVec2.Dot(velocity, wish) < 0) velocity = FpVec2.Zero;
            (controller.Velocity, controller.Force) = (velocity, NotInto(controller.Force, normal));
        }
        return true;
    }

    /// <summary>What is left of a way beside all that he touches: nothing in a corner.</summary>
    public FpVec2 Along(Frame frame, EntityRef entity, FpVec2 way)
    {
        var position = frame.Get<Transform2D>(entity).Position;
        var contacts = frame.Physics.OverlapCircle(position, Radius);
        for (int round = 0; round < 2; round++)
            foreach (ref readonly var contact in contacts)
            {
                if (filterHitEntity(frame, contact, entity)) continue;
                var normal = (position - contact.Point).Normalized;
                if (round > 0 && FpVec2.Dot(way, normal) < -Grazing) return FpVec2.Zero;
                way = NotInto(way, normal);
            }
        return way;
    }

    static FpVec2 Along(in FpVec2 wish, in FpVec2 normal) => wish - normal * FpVec2.Dot(wish, normal);

    static FpVec2 NotInto(in FpVec2 way, in FpVec2 normal) => FpVec2.Dot(way, normal) < 0 ? Along(way, normal) : way;

    /// <summary>Turned aside by one thing, the unit runs into another: it goes along that one, or no farther.</summary>
    static void TurnInCorner(in FpVec2 normal, ref KCCMovementData movement)
    {
        var wish = movement.OriginDirection;
        var tangent = Along(wish, normal);
        if (FpVec2.Dot(wish, normal) < 0 && FpVec2.Dot(tangent, movement.Normal) >= 0) movement.Direction = tangent.Normalized;
        else (movement.Type, movement.Direction) = (KCCMovementType.None, wish);
    }

    /// <summary>Two that move by controllers are pushed apart sideways; false for those who pass through each other.</summary>
    bool MeetUnit(Frame frame, EntityRef entity, in FpVec2 position, EntityRef other, ref Fp penetration, ref FpVec2 normal)
    {
        var mine = frame.Find<PhysicsCollider2D>(entity);
        var theirs = frame.Find<PhysicsCollider2D>(other);
        if (mine == null || theirs == null) return true;
        if (theirs->Layer == Heroes || theirs->Layer is Minions or Creatures && mine->Layer == Heroes) return false;
        var unit = frame.Find<CharacterData>(other);
        if (unit != null && unit->IsDead) return false;

        Fp reach = FpMath.Max(Radius, theirs->Radius);
        if (FpVec2.Distance(frame.Get<Transform2D>(other).Position, position) > reach) return true;
        penetration = -reach;
        normal = new(entity.Index > other.Index ? 1 : -1, 0);
        return true;
    }

    /// <summary>True for what doesn't stand in the way: only walls, buildings and skill objects made for it do.</summary>
    public static bool filterHitEntity(Frame frame, in Hit2D hit, EntityRef owner)
    {
        if (hit.Entity.IsNone) return false;
        if (hit.Entity == owner) return true;
        var item = frame.Find<ItemData>(hit.Entity);
        if (item != null)
        {
            if (item->Owner == owner) return true;
            var collider = frame.Find<PhysicsCollider2D>(hit.Entity);
            if (collider != null && collider->Layer != Blocking) return true;
        }
        var unit = frame.Find<CharacterData>(hit.Entity);
        return unit != null && unit->Type is not (UnitType.Tower or UnitType.Base);
    }

    /// <param name="maxSpeed">0 = the controller's own</param>
    /// <param name="forcedDirection">the side to face; 0 = where the unit goes</param>
    public void SteerAndMove(Frame frame, EntityRef entity, in KCCMovementData movement, Fp maxSpeed = default, Fp forcedDirection = default)
    {
        var controller = frame.Find<KCC>(entity);
        var body = frame.Find<Transform2D>(entity);
        if (controller == null || body == null) return;
        if (maxSpeed != 0) controller->MaxSpeed = maxSpeed;
        if (controller->MaxSpeed < 0) controller->MaxSpeed = 0;

        ref var velocity = ref controller->Velocity;
        if (movement.Type == KCCMovementType.None || movement.IsPushed)
        {
            velocity = FpVec2.Zero;
        }
        else
        {
            var unit = frame.Find<CharacterData>(entity);
            if (unit == null || unit->Type == UnitType.Hero)
            {
                // What carried him against the wall would carry him into it.
                if (movement.Type == KCCMovementType.Tangent) velocity = movement.Direction * FpVec2.Dot(velocity, movement.Direction);
                velocity += movement.Direction * controller->Acceleration * frame.DeltaTime;
            }
            else velocity = movement.Direction.Normalized * controller->MaxSpeed;
        }
        if (velocity.SqrLength > controller->MaxSpeed * controller->MaxSpeed) velocity = velocity.Normalized * controller->MaxSpeed;

        if (movement.MaxPenetration > AllowedPenetration)
            body->Position += movement.MaxPenetration > 2 * AllowedPenetration
                ? movement.Correction
                : movement.Correction * frame.DeltaTime * CorrectionSpeed;
        body->Position += (velocity + controller->Force) * frame.DeltaTime;

        if (forcedDirection != 0) controller->FaceRight = forcedDirection > 0;
        else if (movement.Direction != FpVec2.Zero && !movement.IsPushed)
            controller->FaceRight = (movement.Type == KCCMovementType.Tangent ? movement.OriginDirection : movement.Direction).X >= 0;
        controller->Force = FpVec2.Zero;
    }
}
