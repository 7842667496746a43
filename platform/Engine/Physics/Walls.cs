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
        walls = [.. outlines.SelectMany((outline, number) => Trace(number, WithGroundOnLeft(outline, outlines)))];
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
                squares[x, y] = IsGround(new(left + x, bottom + y)) && !AnyWall(left + x - 1, bottom + y - 1, 3);
        openGround = squares;
    }

    bool AnyWall(Fp x, Fp y, Fp size) => boxes.Overlapping(x.Raw, y.Raw, (x + size).Raw, (y + size).Raw, 0).MoveNext();

    bool IsOpen(FpVec2 point)
    {
        int x = point.X.FloorToInt - left, y = point.Y.FloorToInt - bottom;
        return (uint)x < (uint)openGround.GetLength(0) && (uint)y < (uint)openGround.GetLength(1) && openGround[x, y];
    }

    static IEnumerable<Wall> Trace(int number, FpVec2[] points)
    {
        for (int i = 0, n = points.Length; i < n; i++)
        {
            var from = points[i];
            var before = points[(i + n - 1) % n];
            var edge = points[(i + 1) % n] - from;
            yield return new(number, from, edge, from - before, new FpVec2(-edge.Y, edge.X).Normalized);
        }
    }

    /// <summary>Returns the outline's points in the order that has the ground on the left.</summary>
    static FpVec2[] WithGroundOnLeft(FpVec2[] outline, FpVec2[][] outlines)
    {
        Fp area = 0;
        for (int i = 0; i < outline.Length; i++) area += FpVec2.Cross(outline[i], outline[(i + 1) % outline.Length]);
        int enclosingOutlines = outlines.Count(other => other != outline && Encloses(other, outline[0]));
        return area > 0 == (enclosingOutlines % 2 == 0) ? outline : [.. outline.Reverse()];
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
        var to = point - from;
        return to.X >= 0 != to.X >= edge.X && edge.X > 0 == FpVec2.FullCross(edge, to) < 0;
    }

    public bool IsGround(FpVec2 point)
    {
        if (walls.Length == 0 || IsOpen(point)) return true;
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
        if (reach <= Fp.One && IsOpen(point)) return;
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
            var to = point - wall.From;
            long along = FpVec2.FullDot(to, wall.Edge);
            if (along >= FpVec2.FullDot(wall.Edge, wall.Edge)) continue;             // the next wall is nearer
            if (along > 0)
            {
                var distance = FpVec2.Dot(to, wall.Normal);
                if (distance >= 0 && distance <= reach) hits.Add(new(wall.Outline, distance.Raw, point, -wall.Normal));
            }
            else if (FpVec2.FullDot(to, wall.PreviousEdge) >= 0 && to.Length <= reach)  // a corner that sticks out
            {
                var offset = to.Length.Raw < Hit2D.InsideOffset ? -wall.Normal : -to;
                hits.Add(new(wall.Outline, to.Length.Raw, point, offset));
            }
        }
    }

    Hit2D FindWayOut(FpVec2 point)
    {
        Hit2D best = default;
        var shortest = Fp.Max;
        foreach (ref readonly var wall in walls.AsSpan())
        {
            FpVec2 to = point - wall.From, edge = wall.Edge;
            long along = Math.Clamp(FpVec2.FullDot(to, edge), 0, FpVec2.FullDot(edge, edge));
            var nearest = along == 0 ? FpVec2.Zero
                : edge * new Fp(FpMath.Ratio(along, FpVec2.FullDot(edge, edge)) >> FpMath.Fine - Fp.Bits);
            var distance = (to - nearest).Length;
            if (distance >= shortest) continue;
            shortest = distance;
            best = new(wall.Outline, 0, point, distance.Raw < Hit2D.InsideOffset ? -wall.Normal : to - nearest);
        }
        return best;
    }

    /// <summary>Adds the points where a line runs from the ground into something solid to the hits.</summary>
    internal void FindOnLine(FpVec2 from, FpVec2 direction, Fp length, HitList hits)
    {
        if (!IsGround(from))
        {
            hits.Add(FindWayOut(from));
            return;
        }
        var to = from + direction * length;
        var candidates = boxes.Overlapping(FpMath.Min(from.X, to.X).Raw, FpMath.Min(from.Y, to.Y).Raw,
            FpMath.Max(from.X, to.X).Raw, FpMath.Max(from.Y, to.Y).Raw, 0);
        foreach (int i in candidates)
        {
            ref readonly var wall = ref walls[i];
            Fp toward = -FpVec2.Dot(direction, wall.Normal);
            Fp height = FpVec2.Dot(from - wall.From, wall.Normal);
            if (toward <= 0 || height < 0) continue;
            var distance = height / toward;
            long along = FpVec2.FullDot(from + direction * distance - wall.From, wall.Edge);
            if (distance <= length && along >= 0 && along <= FpVec2.FullDot(wall.Edge, wall.Edge))
                hits.Add(new(wall.Outline, distance.Raw, from, direction));
        }
    }
}
