namespace Velmora.Engine;

/// <summary>Finds the next corner of the shortest way between two points. Keeps its working memory from one search to the next.</summary>
sealed class WayFinder(NavPolygons ways)
{
    /// <summary>Who is so near to a corner has reached it.</summary>
    public static readonly Fp Near = (Fp)0.125;

    // Whoever was thrown farther off the mesh than this goes back to it first.
    static readonly Fp OffTheWay = Fp.Half;

    struct Step
    {
        public int Search;                  // which search it belongs to; others count as unseen
        public bool IsClosed;
        public Fp Walked, Whole;            // from the goal to here, and on to the start as the crow flies
        public FpVec2 Entry;
        public int Next;                    // towards the goal
        public NavPolygons.Door Door;       // the one that leads there, seen from behind
    }

    readonly Step[] steps = new Step[ways.Count];
    readonly int[] open = new int[ways.Count];
    readonly FpVec2[][] posts = [new FpVec2[ways.Count + 1], new FpVec2[ways.Count + 1]];     // of the doors on the way
    int search, openCount;

    /// <param name="goal">Moves onto the mesh.</param>
    public FpVec2 NextCorner(FpVec2 from, ref FpVec2 goal, ulong regions)
    {
        var start = from;
        int first = ways.Find(ref start, regions), last = ways.Find(ref goal, regions);
        if (first >= 0 && FpVec2.Distance(from, start) > OffTheWay) return start;
        return first == last || !Search(last, goal, first, start, regions) ? goal : Pull(first, last, start, goal);
    }

    // From the goal to the start: the steps then lead the way that the agent goes.
    bool Search(int last, FpVec2 goal, int first, FpVec2 start, ulong regions)
    {
        search++;
        openCount = 0;
        Reach(last, new() { Entry = goal, Whole = FpVec2.Distance(goal, start) });
        while (openCount > 0)
        {
            int here = TakeBest();
            if (here == first) return true;
            ref var step = ref steps[here];
            foreach (ref readonly var door in ways[here].Doors.AsSpan())
            {
                if (!ways[door.To].IsOpen(regions)) continue;
                var entry = Through(door, step.Entry, start);
                var walked = step.Walked + FpVec2.Distance(step.Entry, entry);
                Reach(door.To, new()
                {
                    Entry = entry, Walked = walked, Whole = walked + FpVec2.Distance(entry, start), Next = here, Door = door,
                });
            }
        }
        return false;
    }

    void Reach(int polygon, Step step)
    {
        ref var known = ref steps[polygon];
        bool isNew = known.Search != search;
        if (!isNew && (known.IsClosed || known.Whole <= step.Whole)) return;         // by another door it may be farther from here
        if (isNew) open[openCount++] = polygon;
        known = step;
        known.Search = search;
    }

    int TakeBest()
    {
        int best = 0;
        for (int i = 1; i < openCount; i++)
            if (steps[open[i]].Whole < steps[open[best]].Whole) best = i;
        int polygon = open[best];
        open[best] = open[--openCount];
        steps[polygon].IsClosed = true;
        return polygon;
    }

    /// <summary>Where the shortest way from one place by a door to another one crosses or touches it: the other place may lie on this side, too.</summary>
    static FpVec2 Through(in NavPolygons.Door door, FpVec2 from, FpVec2 to)
    {
        FpVec2 width = door.Right - door.Left, a = from - door.Left, b = to - door.Left;
        long near = Math.Abs(FpVec2.FullCross(width, a)), far = Math.Abs(FpVec2.FullCross(width, b));
        long part = FpVec2.FullDot(width, a), whole = FpVec2.FullDot(width, width);
        if (near > 0) part += (long)((Int128)(FpVec2.FullDot(width, b) - part) * FpMath.Ratio(near, near + far) >> FpMath.Fine);
        return part <= 0 ? door.Left : part >= whole ? door.Right : door.Left + NavPolygons.Part(width, part, whole);
    }

    /// <summary>Who stands in a door is through: from there its posts lie in opposite directions, and neither is a corner for him.</summary>
    static bool IsIn(in NavPolygons.Door door, FpVec2 place) =>
        FpVec2.FullCross(door.Left - place, door.Right - place) == 0 && FpVec2.FullDot(door.Left - place, door.Right - place) <= 0;

    /// <summary>The string gets there without bending at the other side's post: it runs inside of it, or ends before it.</summary>
    static bool IsBefore(FpVec2 post, FpVec2 next, int inward) =>
        inward * FpVec2.FullCross(post, next) is var turn && (turn < 0 || turn == 0 && FpVec2.FullDot(next, next) < FpVec2.FullDot(post, post));

    /// <summary>Pulls a string tight through the doors, as far as the first corner that is not reached yet.</summary>
    FpVec2 Pull(int first, int last, FpVec2 from, FpVec2 goal)
    {
        int count = 0;
        for (int polygon = first; polygon != last; polygon = steps[polygon].Next)
            if (count > 0 || !IsIn(steps[polygon].Door, from))
                (posts[0][count], posts[1][count++]) = (steps[polygon].Door.Left, steps[polygon].Door.Right);
        posts[0][count] = posts[1][count++] = goal;

        // Between the two tips everything is in sight: side 0 is the right one, side 1 the left one.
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
                apex = tips[other];                                     // the string bends here
                if (FpVec2.Distance(from, apex) > Near) return apex;
                i = at[side] = at[other];
                tips.Fill(apex);
                break;
            }
        return goal;
    }
}
