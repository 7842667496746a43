namespace Velmora.Engine;

/// <summary>
/// The kinds of bodies that a search finds. Triggers are bodies of any kind that entities can walk through. Only
/// searches with the flag <see cref="QueryKinds.Triggers"/> find them.
/// </summary>
[Flags]
public enum QueryKinds { Static = 1, Kinematic = 2, Dynamic = 4, All = 7, Triggers = 8 }

/// <summary>
/// Searches among the bodies of a frame. All searches in a tick use the positions that the bodies had at the first
/// search. They don't find removed entities. Results stay valid until the tick ends.
/// </summary>
public sealed partial class Physics2D
{
    /// <summary>Number of layers. Layer 0 holds the walls.</summary>
    public const int Layers = 28;

    const int WallBits = 1 | (int)QueryKinds.Static << Layers;

    readonly Frame frame;
    readonly Boxes boxes = new(Frame.MaxEntities);
    readonly HitList hits = new();
    BodySnapshot[] bodies = new BodySnapshot[Frame.MaxEntities];
    bool hasSnapshot;

    internal Physics2D(Frame frame) => this.frame = frame;

    /// <summary>Returns the bodies and walls that touch a circle, sorted by distance from the centre.</summary>
    public ReadOnlySpan<Hit2D> OverlapCircle(FpVec2 center, Fp radius, int layerMask = -1,
        QueryKinds kinds = QueryKinds.All)
    {
        TakeSnapshot();
        hits.BeginSearch();
        int allowedBits = PackBits(layerMask, kinds);
        long x = center.X.Raw, y = center.Y.Raw, reach = radius.Raw;
        foreach (int i in boxes.Overlapping(x - reach, y - reach, x + reach, y + reach, allowedBits))
        {
            ref readonly var body = ref bodies[i];
            if (body.IsNear(x, y, reach, out long distance, out long directionX, out long directionY)
                && frame.Exists(body.Entity))
                hits.Add(new(body, distance, x, y, directionX, directionY));
        }
        if (AllowsWalls(allowedBits)) frame.Map.Walls.FindNear(center, radius, hits);
        return hits.SearchResults;
    }

    /// <summary>Returns the bodies and walls that a line hits, sorted by distance from the start.</summary>
    public ReadOnlySpan<Hit2D> Linecast(FpVec2 from, FpVec2 to, int layerMask = -1, QueryKinds kinds = QueryKinds.All)
    {
        TakeSnapshot();
        hits.BeginSearch();
        int allowedBits = PackBits(layerMask, kinds);
        long x = from.X.Raw, y = from.Y.Raw;
        var offset = to - from;
        var direction = offset.Normalized;
        long left = Math.Min(from.X.Raw, to.X.Raw);
        long bottom = Math.Min(from.Y.Raw, to.Y.Raw);
        var candidates = boxes.Overlapping(left, bottom, left + Math.Abs(offset.X.Raw), bottom + Math.Abs(offset.Y.Raw),
            allowedBits);
        foreach (int i in candidates)
        {
            ref readonly var body = ref bodies[i];
            if (!frame.Exists(body.Entity)) continue;
            if (body.IsNear(x, y, 0, out long distance, out long directionX, out long directionY))
                hits.Add(new(body, 0, x, y, directionX, directionY));
            else if (body.IsOnLine(x, y, direction.X.Raw, direction.Y.Raw, offset.Length.Raw, out distance))
                hits.Add(new(body, distance, x, y, direction.X.Raw, direction.Y.Raw));
        }
        if (AllowsWalls(allowedBits)) frame.Map.Walls.FindOnLine(from, direction, offset.Length, hits);
        return hits.SearchResults;
    }

    static int PackBits(int layers, QueryKinds kinds) => layers & ((1 << Layers) - 1) | (int)kinds << Layers;

    static bool AllowsWalls(int allowedBits) => (WallBits & ~allowedBits) == 0;

    // Takes a snapshot of all bodies, if this is the first search in the tick.
    void TakeSnapshot()
    {
        if (hasSnapshot) return;
        hasSnapshot = true;
        boxes.Clear();
        foreach (var entity in frame.With<Transform2D, PhysicsCollider2D>())
        {
            ref var collider = ref frame.Get<PhysicsCollider2D>(entity);
            if (!collider.Enabled) continue;
            if (boxes.Count == bodies.Length) Array.Resize(ref bodies, boxes.Count * 2);
            ref var body = ref bodies[boxes.Count];
            body = new(entity, frame.Get<Transform2D>(entity), collider);
            body.GetHalfSize(out long halfWidth, out long halfHeight);
            var kinds = (QueryKinds)(1 << (int)collider.Kind) | (collider.IsTrigger ? QueryKinds.Triggers : 0);
            boxes.Add(body.X - halfWidth, body.Y - halfHeight, body.X + halfWidth, body.Y + halfHeight,
                PackBits(1 << collider.Layer, kinds));
        }
    }

    /// <summary>Drops the snapshot and all results.</summary>
    internal void DropSnapshot()
    {
        hasSnapshot = false;
        hits.Clear();
    }

    internal void EndTick()
    {
        DropSnapshot();
        DropContactsOfRemovedEntities();
    }
}
