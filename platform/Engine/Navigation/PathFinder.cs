namespace Velmora.Engine;

/// <summary>
/// Finds the next corner of the shortest path between two points. It reuses its buffers from one search to the next.
/// </summary>
sealed class PathFinder(NavPolygons polygons)
{
    /// <summary>Distance at which a corner counts as reached.</summary>
    public static readonly Fp ArrivalDistance = (Fp)0.125;

    // If an agent is farther off the mesh than this distance, it first returns to the mesh.
    static readonly Fp MaxDistanceOffMesh = Fp.Half;

    struct Step
    {
        public int SearchNumber;               // the search that wrote this step; steps of earlier searches are invalid
        public bool IsClosed;
        public Fp Cost;                     // path length from the goal to Entry
        public Fp EstimatedTotal;           // Cost, plus the straight distance from Entry to the start
        public FpVec2 Entry;                // where the path enters the polygon, coming from the goal
        public int NextPolygon;             // the next polygon towards the goal
        public NavPolygons.Portal Portal;   // to NextPolygon; left and right are as seen when coming from the goal
    }

    readonly Step[] steps = new Step[polygons.Count];
    readonly int[] openPolygons = new int[polygons.Count];
    // Ends of the portals on the path, as seen in walking direction: first all right ones, then all left ones.
    readonly FpVec2[][] portalEnds = [new FpVec2[polygons.Count + 1], new FpVec2[polygons.Count + 1]];
    int searchNumber, openCount;

    /// <summary>
    /// Returns the next corner on the way to a goal. For an agent that is off the mesh, returns the nearest point of
    /// the mesh. If no path leads to the goal, returns the goal itself.
    /// </summary>
    /// <param name="goal">is moved onto the mesh</param>
    /// <param name="toggledRegions">the regions that aren't in their initial state, one bit each</param>
    public FpVec2 NextCorner(FpVec2 from, ref FpVec2 goal, ulong toggledRegions)
    {
        var start = from;
        int startPolygon = polygons.Find(ref start, toggledRegions);
        int goalPolygon = polygons.Find(ref goal, toggledRegions);
        if (startPolygon >= 0 && FpVec2.Distance(from, start) > MaxDistanceOffMesh) return start;
        if (startPolygon == goalPolygon || !FindPath(goalPolygon, goal, startPolygon, start, toggledRegions))
            return goal;
        return FindFirstBend(startPolygon, goalPolygon, start, goal);
    }

    // An A* search from the goal to the start, so that the steps lead in walking direction.
    bool FindPath(int goalPolygon, FpVec2 goal, int startPolygon, FpVec2 start, ulong toggledRegions)
    {
        searchNumber++;
        openCount = 0;
        AddStep(goalPolygon, new() { Entry = goal, EstimatedTotal = FpVec2.Distance(goal, start) });
        while (openCount > 0)
        {
            int polygon = RemoveBest();
            if (polygon == startPolygon) return true;
            ref var step = ref steps[polygon];
            foreach (ref readonly var portal in polygons[polygon].Portals.AsSpan())
            {
                if (!polygons[portal.TargetPolygon].IsOpen(toggledRegions)) continue;
                var entry = GetCrossing(portal, step.Entry, start);
                var cost = step.Cost + FpVec2.Distance(step.Entry, entry);
                AddStep(portal.TargetPolygon, new()
                {
                    Entry = entry, Cost = cost, EstimatedTotal = cost + FpVec2.Distance(entry, start),
                    NextPolygon = polygon, Portal = portal,
                });
            }
        }
        return false;
    }

    void AddStep(int polygon, Step step)
    {
        ref var existingStep = ref steps[polygon];
        bool isNew = existingStep.SearchNumber != searchNumber;
        // Keep the existing step if its path is at least as short.
        if (!isNew && (existingStep.IsClosed || existingStep.EstimatedTotal <= step.EstimatedTotal)) return;
        if (isNew)
        {
            openPolygons[openCount] = polygon;
            openCount++;
        }
        existingStep = step;
        existingStep.SearchNumber = searchNumber;
    }

    int RemoveBest()
    {
        int best = 0;
        for (int i = 1; i < openCount; i++)
            if (steps[openPolygons[i]].EstimatedTotal < steps[openPolygons[best]].EstimatedTotal) best = i;
        int polygon = openPolygons[best];
        openCount--;
        openPolygons[best] = openPolygons[openCount];
        steps[polygon].IsClosed = true;
        return polygon;
    }

    /// <summary>
    /// Returns the point of the portal through which the path between two places is shortest. The places may lie on the
    /// same side of the portal.
    /// </summary>
    static FpVec2 GetCrossing(in NavPolygons.Portal portal, FpVec2 from, FpVec2 to)
    {
        var width = portal.Right - portal.Left;
        var fromOffset = from - portal.Left;
        var toOffset = to - portal.Left;
        // Distances from the portal's line, and positions along it. All are multiplied by the portal's width.
        long fromDistance = Math.Abs(FpVec2.FullCross(width, fromOffset));
        long toDistance = Math.Abs(FpVec2.FullCross(width, toOffset));
        long fromPosition = FpVec2.FullDot(width, fromOffset);
        long toPosition = FpVec2.FullDot(width, toOffset);
        long end = FpVec2.FullDot(width, width);
        // If both places are on the same side, the path meets the line as light meets a mirror.
        long crossing = fromPosition;
        if (fromDistance > 0)
        {
            long share = FpMath.Ratio(fromDistance, fromDistance + toDistance);
            crossing += (long)(((Int128)(toPosition - fromPosition) * share) >> FpMath.FineBits);
        }
        if (crossing <= 0) return portal.Left;
        return crossing >= end ? portal.Right : portal.Left + NavPolygons.Scale(width, crossing, end);
    }

    /// <summary>
    /// Whether a place is on the portal itself. A path that starts on a portal doesn't bend at the portal's ends.
    /// </summary>
    static bool IsOnPortal(in NavPolygons.Portal portal, FpVec2 place) =>
        FpVec2.FullCross(portal.Left - place, portal.Right - place) == 0
            && FpVec2.FullDot(portal.Left - place, portal.Right - place) <= 0;

    /// <summary>
    /// Whether a point lies on the inner side of one edge of the funnel. The edge runs from the apex to edgeEnd. A
    /// point on the edge itself counts if it is nearer to the apex than edgeEnd. Both points are relative to the apex.
    /// </summary>
    /// <param name="outwardSign">1 for the left edge of the funnel, -1 for the right one</param>
    static bool IsInsideEdge(FpVec2 edgeEnd, FpVec2 point, int outwardSign)
    {
        long turn = outwardSign * FpVec2.FullCross(edgeEnd, point);
        return turn < 0 || turn == 0 && FpVec2.FullDot(point, point) < FpVec2.FullDot(edgeEnd, edgeEnd);
    }

    /// <summary>
    /// Returns the next corner on the shortest path through the portals (funnel algorithm). Corners that the agent has
    /// reached are skipped.
    /// </summary>
    FpVec2 FindFirstBend(int startPolygon, int goalPolygon, FpVec2 from, FpVec2 goal)
    {
        int count = 0;
        for (int polygon = startPolygon; polygon != goalPolygon; polygon = steps[polygon].NextPolygon)
        {
            ref var portal = ref steps[polygon].Portal;
            if (count == 0 && IsOnPortal(portal, from)) continue;
            // Portals are seen from the goal, so their left end is on the agent's right.
            portalEnds[0][count] = portal.Left;
            portalEnds[1][count] = portal.Right;
            count++;
        }
        portalEnds[0][count] = goal;
        portalEnds[1][count] = goal;
        count++;

        // The funnel is the area between the two tips, as seen from the apex. The agent can walk straight from the apex
        // to any point in it. Side 0 is the right side, side 1 the left one.
        var apex = from;
        Span<FpVec2> tips = [from, from];
        Span<int> tipIndexes = [0, 0];
        for (int i = 0; i < count; i++)
            for (int side = 0; side < 2; side++)
            {
                int otherSide = 1 - side, inwardSign = 1 - 2 * side;
                var nextEnd = portalEnds[side][i] - apex;
                if (inwardSign * FpVec2.FullCross(tips[side] - apex, nextEnd) < 0) continue;
                // For the edge on the other side, this sign points outwards.
                if (tips[side] == apex || IsInsideEdge(tips[otherSide] - apex, nextEnd, inwardSign))
                {
                    tips[side] = portalEnds[side][i];
                    tipIndexes[side] = i;
                    continue;
                }
                apex = tips[otherSide];                                     // the path bends here
                if (FpVec2.Distance(from, apex) > ArrivalDistance) return apex;
                tipIndexes[side] = tipIndexes[otherSide];
                i = tipIndexes[otherSide];
                tips.Fill(apex);
                break;
            }
        return goal;
    }
}
