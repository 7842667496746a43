namespace Velmora.Engine;

/// <summary>
/// The edge of the map and the obstacles on it, as outlines. A point enclosed by an odd number of them is ground;
/// everything else is solid.
/// </summary>
public sealed class Walls
{
    /// <summary>One straight side of an outline. The ground lies on its left, where the normal points.</summary>
    readonly record struct Wall(int Outline, FpVec2 From, FpVec2 Way, FpVec2 WayBefore, FpVec2 Normal);

    readonly Wall[] walls;
    readonly Boxes boxes = new();

    // Squares of ground, one unit wide, that have no wall inside or in the squares next to them. Most entities stand on
    // such a square, and need no search for walls.
    readonly bool[,] open = new bool[0, 0];
    readonly int left, bottom;

    public Walls(FpVec2[][] outlines)
    {
        walls = [.. outlines.SelectMany((outline, number) => Trace(number, Directed(outline, outlines)))];
        foreach (var wall in walls)
        {
            FpVec2 a = wall.From, b = a + wall.Way;
            boxes.Add(FpMath.Min(a.X, b.X).Raw, FpMath.Min(a.Y, b.Y).Raw, FpMath.Max(a.X, b.X).Raw,
                FpMath.Max(a.Y, b.Y).Raw, 0);
        }
        if (walls.Length == 0) return;
        (left, bottom) = (walls.Min(w => w.From.X).FloorToInt, walls.Min(w => w.From.Y).FloorToInt);
        var squares = new bool[walls.Max(w => w.From.X).CeilToInt - left, walls.Max(w => w.From.Y).CeilToInt - bottom];
        for (int x = 0; x < squares.GetLength(0); x++)
            for (int y = 0; y < squares.GetLength(1); y++)
                squares[x, y] = IsGround(new(left + x, bottom + y)) && !AnyWall(left + x - 1, bottom + y - 1, 3);
        open = squares;
    }

    bool AnyWall(Fp x, Fp y, Fp size) => boxes.Overlapping(x.Raw, y.Raw, (x + size).Raw, (y + size).Raw, 0).MoveNext();

    bool IsOpen(FpVec2 point)
    {
        int x = point.X.FloorToInt - left, y = point.Y.FloorToInt - bottom;
        return (uint)x < (uint)open.GetLength(0) && (uint)y < (uint)open.GetLength(1) && open[x, y];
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
    static FpVec2[] Directed(FpVec2[] outline, FpVec2[][] all)
    {
        Fp area = 0;
        for (int i = 0; i < outline.Length; i++) area += FpVec2.Cross(outline[i], outline[(i + 1) % outline.Length]);
        int around = all.Count(other => other != outline && Encloses(other, outline[0]));
        return area > 0 == (around % 2 == 0) ? outline : [.. outline.Reverse()];
    }

    static bool Encloses(FpVec2[] outline, FpVec2 point)
    {
        bool inside = false;
        for (int i = 0; i < outline.Length; i++)
            inside ^= IsAbove(outline[i], outline[(i + 1) % outline.Length] - outline[i], point);
        return inside;
    }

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
            ground ^= IsAbove(walls[i].From, walls[i].Way, point);
        return ground;
    }

    /// <summary>
    /// Finds the walls within reach. For a point inside something solid, it finds the nearest way out.
    /// </summary>
    internal void Near(FpVec2 point, Fp reach, HitList hits)
    {
        if (reach <= Fp.One && IsOpen(point)) return;
        if (!IsGround(point))
        {
            hits.Add(WayOut(point));
            return;
        }
        var near = boxes.Overlapping((point.X - reach).Raw, (point.Y - reach).Raw, (point.X + reach).Raw,
            (point.Y + reach).Raw, 0);
        foreach (int i in near)
        {
            ref readonly var wall = ref walls[i];
            var to = point - wall.From;
            long along = FpVec2.FullDot(to, wall.Way);
            if (along >= FpVec2.FullDot(wall.Way, wall.Way)) continue;             // the next wall is nearer
            if (along > 0)
            {
                var distance = FpVec2.Dot(to, wall.Normal);
                if (distance >= 0 && distance <= reach) hits.Add(new(wall.Outline, distance.Raw, point, -wall.Normal));
            }
            else if (FpVec2.FullDot(to, wall.WayBefore) >= 0 && to.Length <= reach)  // a corner that sticks out
            {
                var offset = to.Length.Raw < Hit2D.Behind ? -wall.Normal : -to;
                hits.Add(new(wall.Outline, to.Length.Raw, point, offset));
            }
        }
    }

    Hit2D WayOut(FpVec2 point)
    {
        Hit2D best = default;
        var shortest = Fp.Max;
        foreach (ref readonly var wall in walls.AsSpan())
        {
            FpVec2 to = point - wall.From, edge = wall.Way;
            long along = Math.Clamp(FpVec2.FullDot(to, edge), 0, FpVec2.FullDot(edge, edge));
            var nearest = along == 0 ? FpVec2.Zero
                : edge * new Fp(FpMath.Ratio(along, FpVec2.FullDot(edge, edge)) >> FpMath.Fine - Fp.Bits);
            var distance = (to - nearest).Length;
            if (distance >= shortest) continue;
            shortest = distance;
            best = new(wall.Outline, 0, point, distance.Raw < Hit2D.Behind ? -wall.Normal : to - nearest);
        }
        return best;
    }

    /// <summary>Finds where a line runs from the ground into something solid.</summary>
    internal void OnLine(FpVec2 from, FpVec2 direction, Fp length, HitList hits)
    {
        if (!IsGround(from))
        {
            hits.Add(WayOut(from));
            return;
        }
        var to = from + direction * length;
        var near = boxes.Overlapping(FpMath.Min(from.X, to.X).Raw, FpMath.Min(from.Y, to.Y).Raw,
            FpMath.Max(from.X, to.X).Raw, FpMath.Max(from.Y, to.Y).Raw, 0);
        foreach (int i in near)
        {
            ref readonly var wall = ref walls[i];
            Fp toward = -FpVec2.Dot(direction, wall.Normal);
            Fp height = FpVec2.Dot(from - wall.From, wall.Normal);
            if (toward <= 0 || height < 0) continue;
            var distance = height / toward;
            long along = FpVec2.FullDot(from + direction * distance - wall.From, wall.Way);
            if (distance <= length && along >= 0 && along <= FpVec2.FullDot(wall.Way, wall.Way))
                hits.Add(new(wall.Outline, distance.Raw, from, direction));
        }
    }
}
