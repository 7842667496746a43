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

    public void GetHalfSize(out long halfWidth, out long halfHeight)
    {
        (halfWidth, halfHeight) = (radius, radius);
        if (!IsBox) return;
        halfWidth = ((Math.Abs(halfX * cos) + Math.Abs(halfY * sin)) >> Fp.Bits) + 1;
        halfHeight = ((Math.Abs(halfX * sin) + Math.Abs(halfY * cos)) >> Fp.Bits) + 1;
    }

    public long Radius => radius;

    /// <summary>Whether two bodies touch. Two boxes never do.</summary>
    public bool Touches(in BodySnapshot other) =>
        IsBox ? !other.IsBox && IsNear(other.X, other.Y, other.radius, out _, out _, out _)
        : other.IsNear(X, Y, radius, out _, out _, out _);

    /// <summary>
    /// Whether the body is within reach of a point. If so, also returns the distance and direction from the point to
    /// the body.
    /// </summary>
    public bool IsNear(long x, long y, long reach, out long distance, out long directionX, out long directionY)
    {
        (directionX, directionY) = (X - x, Y - y);
        if (IsBox) return IsBoxNear(reach, out distance, ref directionX, ref directionY);
        long square = directionX * directionX + directionY * directionY, max = reach + radius;
        distance = 0;
        if (square > max * max) return false;
        distance = Math.Max(0, FpMath.IntegerSqrt(square) - radius);
        if (square == 0) directionY = Fp.RawOne;            // the same centre: any direction will do
        return true;
    }

    bool IsBoxNear(long reach, out long distance, ref long directionX, ref long directionY)
    {
        // Calculate in a coordinate system in which the box is upright and its centre is the origin.
        long x = -(directionX * cos + directionY * sin) >> Fp.Bits;
        long y = (directionX * sin - directionY * cos) >> Fp.Bits;
        long gapX = Math.Abs(x) - halfX, gapY = Math.Abs(y) - halfY;
        bool inside = gapX < Hit2D.InsideOffset && gapY < Hit2D.InsideOffset;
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
            distance = FpMath.IntegerSqrt(square);
        }
        (directionX, directionY) = ((x * cos - y * sin) >> Fp.Bits, (x * sin + y * cos) >> Fp.Bits);
        return true;
    }

    /// <summary>Whether a line that starts outside hits the body. The direction must have length 1.</summary>
    public bool IsOnLine(long x, long y, long directionX, long directionY, long length, out long distance)
    {
        long toX = X - x, toY = Y - y;
        if (IsBox)
        {
            long entryDistance = 0, exitDistance = length;
            distance = 0;
            if (!ClipLine(toX * cos + toY * sin, directionX * cos + directionY * sin, halfX, ref entryDistance,
                ref exitDistance))
                return false;
            if (!ClipLine(toY * cos - toX * sin, directionY * cos - directionX * sin, halfY, ref entryDistance,
                ref exitDistance))
                return false;
            distance = entryDistance;
            return true;
        }
        long projection = (toX * directionX + toY * directionY) >> Fp.Bits;
        long sideDistance = (toX * directionY - toY * directionX) >> Fp.Bits;
        distance = 0;
        if (projection < 0 || Math.Abs(sideDistance) > radius) return false;
        distance = projection - FpMath.IntegerSqrt(radius * radius - sideDistance * sideDistance);
        return distance <= length;
    }

    // Limits the line to the part between two opposite sides of the box. Returns false if nothing is left.
    static bool ClipLine(long offset, long direction, long halfSize, ref long entryDistance, ref long exitDistance)
    {
        offset >>= Fp.Bits;
        direction >>= Fp.Bits;
        if (direction == 0) return Math.Abs(offset) <= halfSize;
        long a = ((offset - halfSize) << Fp.Bits) / direction, b = ((offset + halfSize) << Fp.Bits) / direction;
        entryDistance = Math.Max(entryDistance, Math.Min(a, b));
        exitDistance = Math.Min(exitDistance, Math.Max(a, b));
        return entryDistance <= exitDistance;
    }
}
