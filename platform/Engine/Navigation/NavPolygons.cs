namespace Velmora.Engine;

/// <summary>
/// The walkable ground as convex polygons. Their edges keep a distance of an agent's radius from all obstacles.
/// Polygons with the same gate number form a region that can be opened and closed during a match. Regions with a
/// negative gate number are open at the start, and regions with a positive one are closed. Polygons with gate 0 are
/// always open.
/// </summary>
public sealed class NavPolygons
{
    /// <summary>
    /// A portal to another polygon: the common part of their edges. Left and right are as seen when walking to that
    /// polygon.
    /// </summary>
    internal readonly record struct Portal(int TargetPolygon, FpVec2 Left, FpVec2 Right);

    internal sealed record Polygon(FpVec2[] Points, int Gate, Portal[] Portals)
    {
        /// <param name="toggledRegions">the regions that aren't in their initial state, one bit each</param>
        public bool IsOpen(ulong toggledRegions)
        {
            if (Gate == 0) return true;
            bool startsOpen = Gate < 0;
            bool isToggled = (toggledRegions & RegionBit(Gate)) != 0;
            return startsOpen != isToggled;
        }
    }

    /// <summary>Returns the bit of a region. Shifts use only the lowest six bits, so gate -1 has bit 63.</summary>
    internal static ulong RegionBit(int gate) => 1UL << gate;

    readonly Polygon[] polygons;
    readonly Boxes boxes = new();

    /// <param name="gates">the gate number of each polygon, -31 to 31</param>
    public NavPolygons(FpVec2[] vertices, int[][] polygons, int[] gates)
    {
        var outlines = polygons.Select(corners => CounterClockwise([.. corners.Select(v => vertices[v])])).ToArray();
        this.polygons = [.. outlines.Select((points, i) => new Polygon(points, gates[i], [.. PortalsOf(i, outlines)]))];
        foreach (var points in outlines)
            boxes.Add(points.Min(p => p.X).Raw, points.Min(p => p.Y).Raw, points.Max(p => p.X).Raw,
                points.Max(p => p.Y).Raw, 0);
    }

    internal int Count => polygons.Length;
    internal Polygon this[int index] => polygons[index];

    static FpVec2[] CounterClockwise(FpVec2[] points) =>
        FpVec2.FullCross(points[1] - points[0], points[2] - points[0]) > 0 ? points : [.. points.Reverse()];

    static IEnumerable<Portal> PortalsOf(int polygon, FpVec2[][] outlines)
    {
        for (int neighbour = 0; neighbour < outlines.Length; neighbour++)
            if (neighbour != polygon)
                for (int i = 0; i < outlines[polygon].Length; i++)
                    for (int j = 0; j < outlines[neighbour].Length; j++)
                        if (FindPortal(neighbour, Edge(outlines[polygon], i),
                            Edge(outlines[neighbour], j)) is { } portal)
                            yield return portal;
    }

    static (FpVec2 From, FpVec2 To) Edge(FpVec2[] points, int i) => (points[i], points[(i + 1) % points.Length]);

    static Portal? FindPortal(int neighbour, (FpVec2 From, FpVec2 To) a, (FpVec2 From, FpVec2 To) b)
    {
        var edge = a.To - a.From;
        if (FpVec2.FullCross(edge, b.From - a.From) != 0 || FpVec2.FullCross(edge, b.To - a.From) != 0)
            return null;
        // The edges of neighbouring polygons run in opposite directions.
        var right = FpVec2.FullDot(edge, b.To - a.From) > 0 ? b.To : a.From;
        var left = FpVec2.FullDot(edge, b.From - a.To) < 0 ? b.From : a.To;
        return FpVec2.FullDot(edge, left - right) > 0 ? new(neighbour, left, right) : null;
    }

    /// <summary>
    /// Returns the open polygon that contains a point or is nearest to it, and moves the point into the polygon.
    /// Returns -1 if no polygon is open.
    /// </summary>
    internal int Find(ref FpVec2 point, ulong toggledRegions)
    {
        var place = new FpVec2(Clamp(point.X), Clamp(point.Y));
        for (Fp radius = Fp.One; ; radius = Fp.Max)         // first nearby, then everywhere
        {
            int best = -1;
            var shortestDistance = radius;
            var candidates = boxes.Overlapping((place.X - radius).Raw, (place.Y - radius).Raw, (place.X + radius).Raw,
                (place.Y + radius).Raw, 0);
            foreach (int i in candidates)
            {
                if (!polygons[i].IsOpen(toggledRegions)) continue;
                var nearest = Nearest(polygons[i].Points, place);
                var distance = FpVec2.Distance(nearest, place);
                if (distance >= shortestDistance) continue;
                best = i;
                shortestDistance = distance;
                point = nearest;
                if (distance == 0) return best;
            }
            if (best >= 0 || radius == Fp.Max) return best;
        }
    }

    /// <summary>
    /// Largest coordinate for which a path is searched. Clients can send any
    /// target, and larger distances would overflow. No map is that large.
    /// </summary>
    static readonly Fp maxCoordinate = 10_000;

    static Fp Clamp(Fp value) => FpMath.Min(FpMath.Max(value, -maxCoordinate), maxCoordinate);

    static FpVec2 Nearest(FpVec2[] points, FpVec2 place)
    {
        bool inside = true;
        for (int i = 0; i < points.Length; i++)
        {
            var from = points[i];
            var edge = points[(i + 1) % points.Length] - from;
            var offset = place - from;
            if (FpVec2.FullCross(edge, offset) >= 0) continue;           // on the inner side of this edge
            inside = false;
            long projection = FpVec2.FullDot(edge, offset), squaredLength = FpVec2.FullDot(edge, edge);
            // In a convex polygon, no other edge can be nearer.
            if (projection >= 0 && projection <= squaredLength) return from + Scale(edge, projection, squaredLength);
        }
        if (inside) return place;
        var corner = points[0];
        foreach (var point in points)
            if (FpVec2.SqrDistance(point, place) < FpVec2.SqrDistance(corner, place)) corner = point;
        return corner;
    }

    internal static FpVec2 Scale(FpVec2 offset, long part, long whole)
    {
        long ratio = FpMath.Ratio(part, whole);
        return new(new((offset.X.Raw * ratio) >> FpMath.FineBits), new((offset.Y.Raw * ratio) >> FpMath.FineBits));
    }
}
