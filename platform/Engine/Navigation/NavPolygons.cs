namespace Velmora.Engine;

/// <summary>
/// The walkable ground as convex polygons. Their edges keep a distance of an agent's radius from all obstacles. A
/// polygon with a gate belongs to a region that a match opens and closes. Regions with a negative gate are open at the
/// start, and regions with a positive gate are closed.
/// </summary>
public sealed class NavPolygons
{
    /// <summary>
    /// A portal to another polygon: the common part of both edges. Left and right are as seen when walking through it.
    /// </summary>
    internal readonly record struct Portal(int To, FpVec2 Left, FpVec2 Right);

    internal sealed record Polygon(FpVec2[] Points, int Gate, Portal[] Doors)
    {
        public bool IsOpen(ulong regions) => Gate == 0 || (regions >> Gate & 1) != 0 == Gate > 0;
    }

    readonly Polygon[] polygons;
    readonly Boxes boxes = new();

    /// <param name="gates">the region of each polygon, -31 to 31; 0 is always open</param>
    public NavPolygons(FpVec2[] vertices, int[][] polygons, int[] gates)
    {
        var outlines = polygons.Select(corners => CounterClockwise([.. corners.Select(v => vertices[v])])).ToArray();
        this.polygons = [.. outlines.Select((points, i) => new Polygon(points, gates[i], [.. DoorsOf(i, outlines)]))];
        foreach (var points in outlines)
            boxes.Add(points.Min(p => p.X).Raw, points.Min(p => p.Y).Raw, points.Max(p => p.X).Raw,
                points.Max(p => p.Y).Raw, 0);
    }

    internal int Count => polygons.Length;
    internal Polygon this[int index] => polygons[index];

    static FpVec2[] CounterClockwise(FpVec2[] points) =>
        FpVec2.FullCross(points[1] - points[0], points[2] - points[0]) > 0 ? points : [.. points.Reverse()];

    static IEnumerable<Portal> DoorsOf(int from, FpVec2[][] outlines)
    {
        for (int to = 0; to < outlines.Length; to++)
            if (to != from)
                for (int i = 0; i < outlines[from].Length; i++)
                    for (int j = 0; j < outlines[to].Length; j++)
                        if (FindDoor(to, Edge(outlines[from], i), Edge(outlines[to], j)) is { } door)
                            yield return door;
    }

    static (FpVec2 From, FpVec2 To) Edge(FpVec2[] points, int i) => (points[i], points[(i + 1) % points.Length]);

    static Portal? FindDoor(int to, (FpVec2 From, FpVec2 To) here, (FpVec2 From, FpVec2 To) there)
    {
        var edge = here.To - here.From;
        if (FpVec2.FullCross(edge, there.From - here.From) != 0 || FpVec2.FullCross(edge, there.To - here.From) != 0)
            return null;
        // The edges of neighbouring polygons run in opposite directions.
        var right = FpVec2.FullDot(edge, there.To - here.From) > 0 ? there.To : here.From;
        var left = FpVec2.FullDot(edge, there.From - here.To) < 0 ? there.From : here.To;
        return FpVec2.FullDot(edge, left - right) > 0 ? new(to, left, right) : null;
    }

    /// <summary>
    /// Returns the open polygon that contains a point or is nearest to it, and moves the point into the polygon.
    /// Returns -1 if no polygon is open.
    /// </summary>
    internal int Find(ref FpVec2 point, ulong regions)
    {
        var at = new FpVec2(Clamp(point.X), Clamp(point.Y));
        for (Fp around = Fp.One; ; around = Fp.Max)
        {
            int best = -1;
            var shortest = around;
            var near = boxes.Overlapping((at.X - around).Raw, (at.Y - around).Raw, (at.X + around).Raw,
                (at.Y + around).Raw, 0);
            foreach (int i in near)
            {
                if (!polygons[i].IsOpen(regions)) continue;
                var nearest = Nearest(polygons[i].Points, at);
                var distance = FpVec2.Distance(nearest, at);
                if (distance >= shortest) continue;
                best = i;
                shortest = distance;
                point = nearest;
                if (distance == 0) return best;
            }
            if (best >= 0 || around == Fp.Max) return best;
        }
    }

    /// <summary>
    /// Largest coordinate for which a path is searched. Clients can send any
    /// target, and larger distances would overflow. No map is that large.
    /// </summary>
    static readonly Fp farthest = 10_000;

    static Fp Clamp(Fp value) => FpMath.Min(FpMath.Max(value, -farthest), farthest);

    static FpVec2 Nearest(FpVec2[] points, FpVec2 at)
    {
        bool inside = true;
        for (int i = 0; i < points.Length; i++)
        {
            var from = points[i];
            var edge = points[(i + 1) % points.Length] - from;
            var to = at - from;
            if (FpVec2.FullCross(edge, to) >= 0) continue;           // on the inner side of this edge
            inside = false;
            long along = FpVec2.FullDot(edge, to), whole = FpVec2.FullDot(edge, edge);
            if (along >= 0 && along <= whole) return from + Part(edge, along, whole);
        }
        if (inside) return at;
        var corner = points[0];
        foreach (var point in points)
            if (FpVec2.SqrDistance(point, at) < FpVec2.SqrDistance(corner, at)) corner = point;
        return corner;
    }

    internal static FpVec2 Part(FpVec2 offset, long part, long whole)
    {
        long ratio = FpMath.Ratio(part, whole);
        return new(new(offset.X.Raw * ratio >> FpMath.Fine), new(offset.Y.Raw * ratio >> FpMath.Fine));
    }
}
