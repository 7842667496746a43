namespace Velmora.Engine;

/// <summary>
/// A snapshot of an entity's body for the searches of one tick. All lengths are raw fixed-point numbers.
/// </summary>
readonly struct BodySnapshot
{
    public readonly EntityRef Entity;
    public readonly long X, Y;
    public readonly int Layer;
    public readonly bool IsTrigger, IsBox;
    public readonly ContactReports Reports;
    readonly long radius, halfX, halfY, cos, sin;

    public BodySnapshot(EntityRef entity, in Transform2D transform, in PhysicsCollider2D collider)
    {
        Entity = entity;
        Layer = collider.Layer;
        IsTrigger = collider.IsTrigger;
        Reports = collider.Reports;
        IsBox = collider.Shape == ShapeType.Box;
        var middle = transform.Position;
        if (collider.Offset != default) middle += collider.Offset.Rotate(transform.Rotation);
        (X, Y) = (middle.X.Raw, middle.Y.Raw);
        radius = collider.Radius.Raw;
        if (!IsBox) return;
        (halfX, halfY) = (collider.Extents.X.Raw, collider.Extents.Y.Raw);
        (cos, sin) = (FpMath.Cos(transform.Rotation).Raw, FpMath.Sin(transform.Rotation).Raw);
    }

    public void Bounds(out long width, out long height)
    {
        (width, height) = (radius, radius);
        if (!IsBox) return;
        width = (Math.Abs(halfX * cos) + Math.Abs(halfY * sin) >> Fp.Bits) + 1;
        height = (Math.Abs(halfX * sin) + Math.Abs(halfY * cos) >> Fp.Bits) + 1;
    }

    public long Radius => radius;

    /// <summary>Whether two bodies touch. Two boxes never do.</summary>
    public bool Touches(in BodySnapshot other) =>
        IsBox ? !other.IsBox && IsNear(other.X, other.Y, other.radius, out _, out _, out _)
        : other.IsNear(X, Y, radius, out _, out _, out _);

    /// <summary>Whether the body is within reach of a point. If so, returns its distance and direction, too.</summary>
    public bool IsNear(long x, long y, long reach, out long distance, out long wayX, out long wayY)
    {
        (wayX, wayY) = (X - x, Y - y);
        if (IsBox) return IsBoxNear(reach, out distance, ref wayX, ref wayY);
        long square = wayX * wayX + wayY * wayY, max = reach + radius;
        distance = 0;
        if (square > max * max) return false;
        distance = Math.Max(0, FpMath.Root(square) - radius);
        if (square == 0) wayY = Fp.RawOne;
        return true;
    }

    bool IsBoxNear(long reach, out long distance, ref long wayX, ref long wayY)
    {
        // Use the box's coordinates: in them, the box is upright and its centre is the origin.
        long x = -(wayX * cos + wayY * sin) >> Fp.Bits, y = wayX * sin - wayY * cos >> Fp.Bits;
        long gapX = Math.Abs(x) - halfX, gapY = Math.Abs(y) - halfY;
        bool inside = gapX < Hit2D.Behind && gapY < Hit2D.Behind;
        if (inside)                             // the nearest side is the way out
        {
            distance = 0;
            if (gapX > gapY) (x, y) = (x < 0 ? Fp.RawOne : -Fp.RawOne, 0);
            else (x, y) = (0, y < 0 ? Fp.RawOne : -Fp.RawOne);
        }
        else
        {
            x = Math.Clamp(x, -halfX, halfX) - x;
            y = Math.Clamp(y, -halfY, halfY) - y;
            long square = x * x + y * y;
            distance = 0;
            if (square > reach * reach) return false;
            distance = FpMath.Root(square);
        }
        (wayX, wayY) = (x * cos - y * sin >> Fp.Bits, x * sin + y * cos >> Fp.Bits);
        return true;
    }

    /// <summary>Whether a line that starts outside hits the body. The direction must have length 1.</summary>
    public bool IsOnLine(long x, long y, long directionX, long directionY, long length, out long distance)
    {
        long toX = X - x, toY = Y - y;
        if (IsBox)
        {
            long enter = 0, leave = length;
            distance = 0;
            if (!Cross(toX * cos + toY * sin, directionX * cos + directionY * sin, halfX, ref enter, ref leave))
                return false;
            if (!Cross(toY * cos - toX * sin, directionY * cos - directionX * sin, halfY, ref enter, ref leave))
                return false;
            distance = enter;
            return true;
        }
        long along = toX * directionX + toY * directionY >> Fp.Bits;
        long aside = toX * directionY - toY * directionX >> Fp.Bits;
        distance = 0;
        if (along < 0 || Math.Abs(aside) > radius) return false;
        distance = along - FpMath.Root(radius * radius - aside * aside);
        return distance <= length;
    }

    // Limits the line to the part between two opposite sides. Returns false if nothing is left.
    static bool Cross(long to, long direction, long half, ref long enter, ref long leave)
    {
        to >>= Fp.Bits;
        direction >>= Fp.Bits;
        if (direction == 0) return Math.Abs(to) <= half;
        long a = (to - half << Fp.Bits) / direction, b = (to + half << Fp.Bits) / direction;
        enter = Math.Max(enter, Math.Min(a, b));
        leave = Math.Min(leave, Math.Max(a, b));
        return enter <= leave;
    }
}
