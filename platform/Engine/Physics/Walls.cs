namespace Velmora.Engine;

/// <summary>
/// The outlines of the map and of its obstacles. A point inside an odd number of outlines is ground. Everything else is
/// solid.
/// </summary>
public sealed class Walls
{
    /// <summary>One straight side of an outline. The normal points to the left, where the ground is.</summary>
    readonly record struct Wall(int Outline, FpVec2 From, FpVec2 Edge, FpVec2 PreviousEdge, FpVec2 Normal);

    readonly Wall[] walls;
    readonly Boxes boxes = new();

    // Squares of ground, one unit wide, that have no wall inside or in the squares next to them. Most entities stand on
    // such a square, and need no search for walls.
    readonly bool[,] openGround = new bool[0, 0];
    readonly int left, bottom;

    public Walls(FpVec2[][] outlines)
    {
        walls = [.. outlines.SelectMany((outline, outlineIndex) =>
            Trace(outlineIndex, WithGroundOnLeft(outline, outlines)))];
        foreach (var wall in walls)
        {
            FpVec2 a = wall.From, b = a + wall.Edge;
            boxes.Add(FpMath.Min(a.X, b.X).Raw, FpMath.Min(a.Y, b.Y).Raw, FpMath.Max(a.X, b.X).Raw,
                FpMath.Max(a.Y, b.Y).Raw, 0);
        }
        if (walls.Length == 0) return;
        (left, bottom) = (walls.Min(w => w.From.X).FloorToInt, walls.Min(w => w.From.Y).FloorToInt);
        var squares = new bool[walls.Max(w => w.From.X).CeilToInt - left, walls.Max(w => w.From.Y).CeilToInt - bottom];
        for (int x = 0; x < squares.GetLength(0); x++)
            for (int y = 0; y < squares.GetLength(1); y++)
                squares[x, y] = IsGround(new(left + x, bottom + y)) && !ContainsWall(left + x - 1, bottom + y - 1, 3);
        openGround = squares;
    }

    bool ContainsWall(Fp x, Fp y, Fp size) => boxes.Overlapping(x.Raw, y.Raw, (x + size).Raw, (y + size).Raw, 0)
        .MoveNext();

    bool IsOnOpenGround(FpVec2 point)
    {
        int x = point.X.FloorToInt - left, y = point.Y.FloorToInt - bottom;
        return (uint)x < (uint)openGround.GetLength(0) && (uint)y < (uint)openGround.GetLength(1) && openGround[x, y];
    }

    static IEnumerable<Wall> Trace(int outlineIndex, FpVec2[] points)
    {
        for (int i = 0, n = points.Length; i < n; i++)
        {
            var from = points[i];
            var previousPoint = points[(i + n - 1) % n];
            var edge = points[(i + 1) % n] - from;
            yield return new(outlineIndex, from, edge, from - previousPoint, new FpVec2(-edge.Y, edge.X).Normalized);
        }
    }

    /// <summary>Returns the outline's points in the order that has the ground on the left.</summary>
    static FpVec2[] WithGroundOnLeft(FpVec2[] outline, FpVec2[][] outlines)
    {
        Fp area = 0;
        for (int i = 0; i < outline.Length; i++) area += FpVec2.Cross(outline[i], outline[(i + 1) % outline.Length]);
        int enclosingOutlines = outlines.Count(other => other != outline && Encloses(other, outline[0]));
        bool isCounterClockwise = area > 0;
        bool hasGroundInside = enclosingOutlines % 2 == 0;      // false for obstacles, which have it around them
        return isCounterClockwise == hasGroundInside ? outline : [.. outline.Reverse()];
    }

    static bool Encloses(FpVec2[] outline, FpVec2 point)
    {
        bool inside = false;
        for (int i = 0; i < outline.Length; i++)
            inside ^= IsAbove(outline[i], outline[(i + 1) % outline.Length] - outline[i], point);
        return inside;
    }

    /// <summary>Returns whether an edge runs straight above a point.</summary>
    static bool IsAbove(FpVec2 from, FpVec2 edge, FpVec2 point)
    {
        var toPoint = point - from;
        bool isRightOfStart = toPoint.X >= 0;
        bool isRightOfEnd = toPoint.X >= edge.X;
        if (isRightOfStart == isRightOfEnd) return false;
        // A point below the edge is on its right hand if the edge runs to the right, and otherwise on its left hand.
        bool runsRight = edge.X > 0;
        bool isOnRightHand = FpVec2.FullCross(edge, toPoint) < 0;
        return runsRight == isOnRightHand;
    }

    public bool IsGround(FpVec2 point)
    {
        if (walls.Length == 0 || IsOnOpenGround(point)) return true;
        bool ground = false;
        foreach (int i in boxes.Overlapping(point.X.Raw, point.Y.Raw, point.X.Raw, long.MaxValue, 0))
            ground ^= IsAbove(walls[i].From, walls[i].Edge, point);
        return ground;
    }

    /// <summary>
    /// Adds the walls within reach of a point to the hits. If the point is inside something solid, adds only the
    /// nearest way out.
    /// </summary>
    internal void FindNear(FpVec2 point, Fp reach, HitList hits)
    {
        if (reach <= Fp.One && IsOnOpenGround(point)) return;
        if (!IsGround(point))
        {
            hits.Add(FindWayOut(point));
            return;
        }
        var candidates = boxes.Overlapping((point.X - reach).Raw, (point.Y - reach).Raw, (point.X + reach).Raw,
            (point.Y + reach).Raw, 0);
        foreach (int i in candidates)
        {
            ref readonly var wall = ref walls[i];
            var toPoint = point - wall.From;
            long projection = FpVec2.FullDot(toPoint, wall.Edge);
            if (projection >= FpVec2.FullDot(wall.Edge, wall.Edge)) continue;             // the next wall is nearer
            if (projection > 0)
            {
                var distance = FpVec2.Dot(toPoint, wall.Normal);
                if (distance >= 0 && distance <= reach) hits.Add(new(wall.Outline, distance.Raw, point, -wall.Normal));
            }
            else if (FpVec2.FullDot(toPoint, wall.PreviousEdge) >= 0
                && toPoint.Length <= reach)  // a corner that sticks out
            {
                var direction = toPoint.Length.Raw < Hit2D.InsideOffset ? -wall.Normal : -toPoint;
                hits.Add(new(wall.Outline, toPoint.Length.Raw, point, direction));
            }
        }
    }

    Hit2D FindWayOut(FpVec2 point)
    {
        Hit2D nearestHit = default;
        var shortestDistance = Fp.Max;
        foreach (ref readonly var wall in walls.AsSpan())
        {
            FpVec2 toPoint = point - wall.From, edge = wall.Edge;
            long projection = Math.Clamp(FpVec2.FullDot(toPoint, edge), 0, FpVec2.FullDot(edge, edge));
            var nearest = projection == 0 ? FpVec2.Zero
                : edge * new Fp(FpMath.Ratio(projection, FpVec2.FullDot(edge, edge)) >> FpMath.AdditionalBits);
            var distance = (toPoint - nearest).Length;
            if (distance >= shortestDistance) continue;
            shortestDistance = distance;
            nearestHit = new(wall.Outline, 0, point, distance.Raw < Hit2D.InsideOffset
                ? -wall.Normal : toPoint - nearest);
        }
        return nearestHit;
    }

    /// <summary>Adds the points where a line runs from the ground into something solid to the hits.</summary>
    internal void FindOnLine(FpVec2 from, FpVec2 direction, Fp length, HitList hits)
    {
        if (!IsGround(from))
        {
            hits.Add(FindWayOut(from));
            return;
        }
        var end = from + direction * length;
        var candidates = boxes.Overlapping(FpMath.Min(from.X, end.X).Raw, FpMath.Min(from.Y, end.Y).Raw,
            FpMath.Max(from.X, end.X).Raw, FpMath.Max(from.Y, end.Y).Raw, 0);
        foreach (int i in candidates)
        {
            ref readonly var wall = ref walls[i];
            Fp approachCosine = -FpVec2.Dot(direction, wall.Normal);
            Fp wallDistance = FpVec2.Dot(from - wall.From, wall.Normal);
            if (approachCosine <= 0 || wallDistance < 0) continue;
            var distance = wallDistance / approachCosine;
            long projection = FpVec2.FullDot(from + direction * distance - wall.From, wall.Edge);
            if (distance <= length && projection >= 0 && projection <= FpVec2.FullDot(wall.Edge, wall.Edge))
                hits.Add(new(wall.Outline, distance.Raw, from, direction));
        }
    }
}
