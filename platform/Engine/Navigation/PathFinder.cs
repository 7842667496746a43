namespace Velmora.Engine;

/// <summary>
/// Finds the next corner of the shortest path between two points. It reuses its buffers from one search to the next.
/// </summary>
sealed class PathFinder(NavPolygons ways)
{
    /// <summary>Distance at which a corner counts as reached.</summary>
    public static readonly Fp ArrivalDistance = (Fp)0.125;

    // An agent that is farther off the mesh than this returns to it first.
    static readonly Fp OffTheWay = Fp.Half;

    struct Step
    {
        public int Search;                  // the search that wrote this entry; entries of earlier ones are invalid
        public bool IsClosed;
        public Fp Walked, Whole;         // distance from the goal to here; the same plus the straight line to the start
        public FpVec2 Entry;
        public int Next;                    // the next polygon towards the goal
        public NavPolygons.Portal Door;       // the portal to that polygon, as seen from its other side
    }

    readonly Step[] steps = new Step[ways.Count];
    readonly int[] open = new int[ways.Count];
    // Left and right ends of the portals on the path.
    readonly FpVec2[][] posts = [new FpVec2[ways.Count + 1], new FpVec2[ways.Count + 1]];
    int search, openCount;

    /// <param name="goal">is moved onto the mesh</param>
    public FpVec2 NextCorner(FpVec2 from, ref FpVec2 goal, ulong regions)
    {
        var start = from;
        int first = ways.Find(ref start, regions), last = ways.Find(ref goal, regions);
        if (first >= 0 && FpVec2.Distance(from, start) > OffTheWay) return start;
        return first == last || !Search(last, goal, first, start, regions) ? goal : Pull(first, last, start, goal);
    }

    // An A* search from the goal to the start, so that the steps lead in walking direction.
    bool Search(int last, FpVec2 goal, int first, FpVec2 start, ulong regions)
    {
        search++;
        openCount = 0;
        AddStep(last, new() { Entry = goal, Whole = FpVec2.Distance(goal, start) });
        while (openCount > 0)
        {
            int here = RemoveBest();
            if (here == first) return true;
            ref var step = ref steps[here];
            foreach (ref readonly var door in ways[here].Doors.AsSpan())
            {
                if (!ways[door.To].IsOpen(regions)) continue;
                var entry = Through(door, step.Entry, start);
                var walked = step.Walked + FpVec2.Distance(step.Entry, entry);
                AddStep(door.To, new()
                {
                    Entry = entry, Walked = walked, Whole = walked + FpVec2.Distance(entry, start), Next = here,
                    Door = door,
                });
            }
        }
        return false;
    }

    void AddStep(int polygon, Step step)
    {
        ref var known = ref steps[polygon];
        bool isNew = known.Search != search;
        // Already reached on a path that is at least as short.
        if (!isNew && (known.IsClosed || known.Whole <= step.Whole)) return;
        if (isNew) open[openCount++] = polygon;
        known = step;
        known.Search = search;
    }

    int RemoveBest()
    {
        int best = 0;
        for (int i = 1; i < openCount; i++)
            if (steps[open[i]].Whole < steps[open[best]].Whole) best = i;
        int polygon = open[best];
        open[best] = open[--openCount];
        steps[polygon].IsClosed = true;
        return polygon;
    }

    /// <summary>
    /// Returns the point where the shortest path between two places crosses a portal. If
    /// both lie on the same side, it is where the path touches the portal.
    /// </summary>
    static FpVec2 Through(in NavPolygons.Portal door, FpVec2 from, FpVec2 to)
    {
        FpVec2 width = door.Right - door.Left, a = from - door.Left, b = to - door.Left;
        long near = Math.Abs(FpVec2.FullCross(width, a)), far = Math.Abs(FpVec2.FullCross(width, b));
        long part = FpVec2.FullDot(width, a), whole = FpVec2.FullDot(width, width);
        if (near > 0)
            part += (long)((Int128)(FpVec2.FullDot(width, b) - part) * FpMath.Ratio(near, near + far) >> FpMath.Fine);
        return part <= 0 ? door.Left : part >= whole ? door.Right : door.Left + NavPolygons.Part(width, part, whole);
    }

    /// <summary>
    /// Whether a place lies in the portal itself. Seen from there, the ends lie in opposite directions, so neither is a
    /// corner of the path.
    /// </summary>
    static bool IsIn(in NavPolygons.Portal door, FpVec2 place) =>
        FpVec2.FullCross(door.Left - place, door.Right - place) == 0
            && FpVec2.FullDot(door.Left - place, door.Right - place) <= 0;

    /// <summary>
    /// Whether the path gets to a point without bending around the other side's post: it passes the post on the inside,
    /// or ends before it.
    /// </summary>
    static bool IsBefore(FpVec2 post, FpVec2 next, int inward) =>
        inward * FpVec2.FullCross(post, next) is var turn
            && (turn < 0 || turn == 0 && FpVec2.FullDot(next, next) < FpVec2.FullDot(post, post));

    /// <summary>Pulls the path tight through the portals and returns its first corner that isn't reached yet.</summary>
    FpVec2 Pull(int first, int last, FpVec2 from, FpVec2 goal)
    {
        int count = 0;
        for (int polygon = first; polygon != last; polygon = steps[polygon].Next)
            if (count > 0 || !IsIn(steps[polygon].Door, from))
                (posts[0][count], posts[1][count++]) = (steps[polygon].Door.Left, steps[polygon].Door.Right);
        posts[0][count] = posts[1][count++] = goal;

        // Everything between the two tips is visible from the apex. Side 0 is the right one, side 1 the left one.
        var apex = from;
        Span<FpVec2> tips = [from, from];
        Span<int> at = [0, 0];
        for (int i = 0; i < count; i++)
            for (int side = 0; side < 2; side++)
            {
                int other = 1 - side, inward = 1 - 2 * side;
                var next = posts[side][i] - apex;
                if (inward * FpVec2.FullCross(tips[side] - apex, next) < 0) continue;
                if (tips[side] == apex || IsBefore(tips[other] - apex, next, inward))
                {
                    (tips[side], at[side]) = (posts[side][i], i);
                    continue;
                }
                apex = tips[other];                                     // the path bends here
                if (FpVec2.Distance(from, apex) > ArrivalDistance) return apex;
                i = at[side] = at[other];
                tips.Fill(apex);
                break;
            }
        return goal;
    }
}
