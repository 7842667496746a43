using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>
/// Moves units along walls and around towers. <see cref="ComputeRawMovement"/> checks for obstacles, then
/// <see cref="SteerAndMove"/> moves the unit.
/// </summary>
public sealed unsafe class KCCSettings : Asset
{
    /// <summary>Radius of the circle in which the controller looks for contacts.</summary>
    public Fp Radius = Fp.Half;

    /// <summary>Maximum number of contacts handled per step.</summary>
    public int MaxContacts = 2;

    /// <summary>
    /// Overlap with an obstacle that isn't corrected. If the overlap is larger, the unit is pushed out gradually. If it
    /// is more than twice as large, the unit is pushed out at once.
    /// </summary>
    public Fp AllowedPenetration = (Fp)0.1;

    /// <summary>How fast a unit is pushed out gradually: share of the overlap per second.</summary>
    public Fp CorrectionSpeed = 10;

    // Unused, because each unit has its own speed and acceleration.
    [Unread] public Fp BaseSpeed = 2, Acceleration = 10;
    [Unread] public bool Debug;

    static readonly Fp RightAngle = Fp.FromRaw(102943);   // 90 degrees in radians, rounded down

    /// <summary>
    /// If the squared length of the movement along an obstacle is below this value, the unit walks straight at the
    /// obstacle and stops.
    /// </summary>
    static readonly Fp NoTangent = Fp.FromRaw(7);   // 0.0001

    /// <summary>
    /// If the part of a movement that points at an obstacle is at most this long, the unit passes the obstacle without
    /// turning.
    /// </summary>
    static readonly Fp Grazing = (Fp)0.05;

    /// <summary>
    /// Physics layers of units that others can walk through, and of skill objects that block the way.
    /// </summary>
    const int HeroLayer = 9, BlockingLayer = 10, MinionLayer = 11, CreatureLayer = 12;

    /// <summary>Returns how far obstacles allow a movement.</summary>
    /// <param name="direction">of any length; zero: the unit stands still</param>
    /// <param name="targetPosition">end of a dash, which only obstacles on the way can stop; zero: no dash</param>
    public KCCMovementData ComputeRawMovement(Frame frame, EntityRef entity, FpVec2 direction,
        in FpVec2 targetPosition = default)
    {
        var controller = frame.Find<KCC>(entity);
        var body = frame.Find<Transform2D>(entity);
        if (controller == null || body == null) return default;
        bool isPushed = controller->Force != FpVec2.Zero;
        if (isPushed) direction = controller->Force;
        // A unit that stands still needs no collision response.
        if (direction == FpVec2.Zero) return default;

        var movement = new KCCMovementData
        {
            Type = KCCMovementType.Free, Direction = direction, OriginDirection = direction, IsPushed = isPushed
        };
        var position = body->Position;
        if (targetPosition == FpVec2.Zero)
        {
            int resolved = 0;
            foreach (ref readonly var contact in frame.Physics.OverlapCircle(position, Radius))
            {
                if (resolved >= MaxContacts) break;
                if (HandleContact(frame, entity, position, contact, isFirst: resolved == 0, isDash: false,
                    ref movement)) resolved++;
            }
            return movement;
        }

        if (IsFree(frame, entity, targetPosition)) return movement;
        var step = direction * controller->Acceleration * (frame.DeltaTime * frame.DeltaTime);
        Fp distance = FpVec2.Distance(position, targetPosition);
        foreach (ref readonly var contact in frame.Physics.Linecast(position, position + step))
        {
            if (contact.Distance > distance) break;
            if (HandleContact(frame, entity, position, contact, isFirst: true, isDash: true, ref movement)) break;
        }
        return movement;
    }

    /// <summary>
    /// Whether a unit can stand at a position and walk on from there. Places behind a closed gate aren't free.
    /// </summary>
    bool IsFree(Frame frame, EntityRef entity, in FpVec2 position)
    {
        if (FpVec2.Distance(frame.Navigation.Nearest(position), position) > Fp.Half) return false;
        foreach (ref readonly var hit in frame.Physics.OverlapCircle(position, Radius))
            if (!filterHitEntity(frame, hit, entity)) return false;
        return true;
    }

    /// <summary>
    /// Handles a contact. The first contact deflects the unit, and every contact pushes it out. Returns false if the
    /// contact can be ignored.
    /// </summary>
    bool HandleContact(Frame frame, EntityRef entity, in FpVec2 position, in Hit2D hit, bool isFirst, bool isDash,
        ref KCCMovementData movement)
    {
        if (filterHitEntity(frame, hit, entity)) return false;
        Fp penetration = FpVec2.Distance(position, hit.Point) - Radius;         // negative: the overlap
        var normal = (position - hit.Point).Normalized;
        // Units with a KCC that aren't filtered out are blocking objects and buildings. Today's data has none.
        if (frame.Has<KCC>(hit.Entity) && !PushApart(frame, entity, position, hit.Entity, ref penetration, ref normal))
            return false;

        var direction = movement.OriginDirection;
        if (isFirst && FpVec2.Angle(direction, normal) >= RightAngle)
        {
            var tangent = SlideAlong(direction, normal);
            if (tangent.SqrLength >= NoTangent)
            {
                movement.Type = KCCMovementType.Tangent;
                movement.Direction = tangent.Normalized;
                movement.Normal = normal;
            }
            else
            {
                movement.Type = KCCMovementType.None;
                movement.Direction = isDash ? FpVec2.Zero : direction;
            }
            movement.MaxPenetration = FpMath.Abs(penetration);
        }
        else
        {
            if (movement.Type == KCCMovementType.Tangent && FpVec2.Dot(movement.Direction, normal) < -Grazing)
                TurnInCorner(normal, ref movement);
            // If the unit is deep in an obstacle, push it out even if it turns away. It could otherwise come out on the
            // other side of a thin gate.
            if (FpMath.Abs(penetration) > 2 * AllowedPenetration)
                movement.MaxPenetration = FpMath.Max(movement.MaxPenetration, FpMath.Abs(penetration));
        }
        movement.Correction -= normal * penetration;
        if (!isDash)
        {
            // Remove the speed and force towards the contact. They would only push the unit into the obstacle.
            ref var controller = ref frame.Get<KCC>(entity);
            controller.Velocity = StopAt(controller.Velocity, normal, direction);
            controller.Force = StopAt(controller.Force, normal, direction);
        }
        return true;
    }

    /// <summary>Returns the part of a movement that no obstacle blocks. Zero: the unit is in a corner.</summary>
    public FpVec2 SlideAlong(Frame frame, EntityRef entity, FpVec2 movement)
    {
        var position = frame.Get<Transform2D>(entity).Position;
        var contacts = frame.Physics.OverlapCircle(position, Radius);
        // If the movement still points at an obstacle in the second round, the unit is in a corner.
        for (int round = 0; round < 2; round++)
            foreach (ref readonly var contact in contacts)
            {
                if (filterHitEntity(frame, contact, entity)) continue;
                var normal = (position - contact.Point).Normalized;
                if (round > 0 && FpVec2.Dot(movement, normal) < -Grazing) return FpVec2.Zero;
                movement = RemoveInwardPart(movement, normal);
            }
        return movement;
    }

    static FpVec2 SlideAlong(in FpVec2 direction, in FpVec2 normal) =>
        direction - normal * FpVec2.Dot(direction, normal);

    /// <summary>
    /// Returns the part of a speed that leads along an obstacle. In a corner, it is zero. Otherwise, each of the two
    /// walls would push the unit back into the other one, and the unit would tremble.
    /// </summary>
    static FpVec2 StopAt(in FpVec2 speed, in FpVec2 normal, in FpVec2 direction)
    {
        var remainingSpeed = RemoveInwardPart(speed, normal);
        bool isReversed = FpVec2.Dot(speed, direction) > 0 && FpVec2.Dot(remainingSpeed, direction) < 0;
        return isReversed ? FpVec2.Zero : remainingSpeed;
    }

    static FpVec2 RemoveInwardPart(in FpVec2 movement, in FpVec2 normal) =>
        FpVec2.Dot(movement, normal) < 0 ? SlideAlong(movement, normal) : movement;

    /// <summary>
    /// Handles a second obstacle while the unit slides along a first one. The unit continues along the second obstacle,
    /// or stops.
    /// </summary>
    static void TurnInCorner(in FpVec2 normal, ref KCCMovementData movement)
    {
        var direction = movement.OriginDirection;
        var tangent = SlideAlong(direction, normal);
        if (FpVec2.Dot(direction, normal) < 0 && FpVec2.Dot(tangent, movement.Normal) >= 0)
        {
            movement.Direction = tangent.Normalized;
            return;
        }
        movement.Type = KCCMovementType.None;
        movement.Direction = direction;
    }

    /// <summary>Pushes two units apart sideways. Returns false if they can walk through each other.</summary>
    bool PushApart(Frame frame, EntityRef entity, in FpVec2 position, EntityRef other, ref Fp penetration,
        ref FpVec2 normal)
    {
        var ownCollider = frame.Find<PhysicsCollider2D>(entity);
        var otherCollider = frame.Find<PhysicsCollider2D>(other);
        if (ownCollider == null || otherCollider == null) return true;
        if (otherCollider->Layer == HeroLayer
            || otherCollider->Layer is MinionLayer or CreatureLayer && ownCollider->Layer == HeroLayer) return false;
        var unit = frame.Find<CharacterData>(other);
        if (unit != null && unit->IsDead) return false;

        Fp reach = FpMath.Max(Radius, otherCollider->Radius);
        if (FpVec2.Distance(frame.Get<Transform2D>(other).Position, position) > reach) return true;
        penetration = -reach;
        normal = new(entity.Index > other.Index ? 1 : -1, 0);
        return true;
    }

    /// <summary>
    /// Whether a contact can be ignored. Only walls, buildings and skill objects made to block stand in the way.
    /// </summary>
    public static bool filterHitEntity(Frame frame, in Hit2D hit, EntityRef owner)
    {
        if (hit.Entity.IsNone) return false;
        if (hit.Entity == owner) return true;
        var item = frame.Find<ItemData>(hit.Entity);
        if (item != null)
        {
            if (item->Owner == owner) return true;
            var collider = frame.Find<PhysicsCollider2D>(hit.Entity);
            if (collider != null && collider->Layer != BlockingLayer) return true;
        }
        var unit = frame.Find<CharacterData>(hit.Entity);
        return unit != null && unit->Type is not (UnitType.Tower or UnitType.Base);
    }

    /// <summary>Moves a unit by one tick.</summary>
    /// <param name="maxSpeed">new maximum speed of the controller; 0 keeps the current one</param>
    /// <param name="forcedDirection">
    /// side to face: positive for right, negative for left, 0 for the direction of movement
    /// </param>
    public void SteerAndMove(Frame frame, EntityRef entity, in KCCMovementData movement, Fp maxSpeed = default,
        Fp forcedDirection = default)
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
                // Keep only the speed along the wall. The rest would move the unit into the wall.
                if (movement.Type == KCCMovementType.Tangent)
                    velocity = movement.Direction * FpVec2.Dot(velocity, movement.Direction);
                velocity += movement.Direction * controller->Acceleration * frame.DeltaTime;
            }
            else velocity = movement.Direction.Normalized * controller->MaxSpeed;
        }
        if (velocity.SqrLength > controller->MaxSpeed * controller->MaxSpeed)
            velocity = velocity.Normalized * controller->MaxSpeed;

        if (movement.MaxPenetration > AllowedPenetration)
            body->Position += movement.MaxPenetration > 2 * AllowedPenetration
                ? movement.Correction
                : movement.Correction * frame.DeltaTime * CorrectionSpeed;
        body->Position += (velocity + controller->Force) * frame.DeltaTime;

        if (forcedDirection != 0) controller->FaceRight = forcedDirection > 0;
        else if (movement.Direction != FpVec2.Zero && !movement.IsPushed)
        {
            bool slides = movement.Type == KCCMovementType.Tangent;
            controller->FaceRight = (slides ? movement.OriginDirection : movement.Direction).X >= 0;
        }
        controller->Force = FpVec2.Zero;
    }
}
