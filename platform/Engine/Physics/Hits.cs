namespace Velmora.Engine;

/// <summary>A body or wall that a search has found.</summary>
public readonly struct Hit2D
{
    /// <summary>
    /// If a search starts inside something solid, the hit point lies at this raw distance from the start, opposite to
    /// the nearest way out. An entity that is pushed away from the hit point therefore gets out.
    /// </summary>
    internal const int InsideOffset = 1 << 10;

    /// <summary>
    /// The number of a hit on the map's first outline. Hits on bodies have lower numbers: the indexes of the entities.
    /// </summary>
    const int FirstWall = Frame.MaxEntities;

    readonly int distance, fromX, fromY, directionX, directionY, number;

    internal Hit2D(in BodySnapshot body, long distance, long fromX, long fromY, long directionX, long directionY)
        : this(body.Entity.Index, distance, fromX, fromY, directionX, directionY) => Entity = body.Entity;

    internal Hit2D(int outline, long distance, FpVec2 from, FpVec2 direction)
        : this(FirstWall + outline, distance, from.X.Raw, from.Y.Raw, direction.X.Raw, direction.Y.Raw) { }

    Hit2D(int number, long distance, long fromX, long fromY, long directionX, long directionY)
    {
        this.number = number;
        this.distance = (int)distance;
        (this.fromX, this.fromY) = ((int)fromX, (int)fromY);
        (this.directionX, this.directionY) = ((int)directionX, (int)directionY);
    }

    /// <summary>The entity that was hit; none for a wall.</summary>
    public EntityRef Entity { get; }

    /// <summary>Index of the map's outline that was hit, or -1 for a body.</summary>
    public int OutlineIndex => number < FirstWall ? -1 : number - FirstWall;

    /// <summary>
    /// Distance to the hit point from the centre of the circle or the start of the line. It is 0 if the search starts
    /// inside the body or wall.
    /// </summary>
    public Fp Distance => new(distance);

    /// <summary>The nearest point of the body or wall. For a line, the point where the line enters it.</summary>
    public FpVec2 Point => new FpVec2(new(fromX), new(fromY)) - Normal * new Fp(Math.Max(distance, InsideOffset));

    /// <summary>The direction from the hit point to the start of the search, with length 1.</summary>
    public FpVec2 Normal => -new FpVec2(new(directionX), new(directionY)).Normalized;

    internal bool IsBefore(in Hit2D other) =>
        distance < other.distance || distance == other.distance && number < other.number;
}

/// <summary>The hits of all searches in a tick. The hits of one search are sorted by distance.</summary>
sealed class HitList
{
    Hit2D[] hits = new Hit2D[4096];
    int start, end;

    public void Clear()
    {
        start = 0;
        end = 0;
    }

    public void BeginSearch() => start = end;

    public void Add(in Hit2D hit)
    {
        if (end == hits.Length) Grow();
        int index = end;
        end++;
        for (; index > start && hit.IsBefore(hits[index - 1]); index--) hits[index] = hits[index - 1];
        hits[index] = hit;
    }

    /// <summary>The hits of the last search.</summary>
    public ReadOnlySpan<Hit2D> SearchResults => hits.AsSpan(start, end - start);

    // The results of earlier searches stay in the old array, because callers may be reading them.
    void Grow()
    {
        var larger = new Hit2D[hits.Length * 2];
        SearchResults.CopyTo(larger);
        hits = larger;
        end -= start;
        start = 0;
    }
}
