/*
 * Builds the assets of the map from the data of its left half. Declare starts ReadGround in the
 * background and declares the map's prototypes; Read then waits for that result, so it has to run
 * after Declare. ReadGround prepares walls, navigation polygons and collision layers, while Read
 * adds the lanes, the entities and the client's view and joins everything in one MapAsset. Both
 * use GroundData.Mirror, so MirrorX alone decides where the right half lies.
 */
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>
/// Reads map/: the garden and everything in it. The data describes the left half, and the right half mirrors it.
/// </summary>
sealed class MapReader(DataFolder data, PrototypeReader prototypes)
{
    /// <summary>The left half of the ground, as in the data file.</summary>
    sealed class GroundData
    {
        public Fp MirrorX { get; set; }
        public FpVec2[] Edge { get; set; } = [];
        public Dictionary<string, FpVec2[][]> Blocks { get; set; } = [];
        public NavigationData Ways { get; set; } = new();
        public Dictionary<string, int[]> Layers { get; set; } = [];

        /// <summary>Returns the same place in the other half.</summary>
        public FpVec2 Mirror(FpVec2 point) => new(MirrorX * 2 - point.X, point.Y);
        /// <summary>
        /// Keeps the order, so point i of the result is the counterpart of point i. With MirrorX
        /// 50, x = 12 becomes 88.
        /// </summary>
        public FpVec2[] Mirror(FpVec2[] points) => [.. points.Select(Mirror)];
        /// <summary>
        /// The originals come first and the mirrored points after them. ReadWays relies on this to
        /// find the counterpart of a vertex.
        /// </summary>
        public FpVec2[] WithMirror(FpVec2[] points) => [.. points, .. Mirror(points)];
    }

    sealed class NavigationData
    {
        public FpVec2[] Vertices { get; set; } = [];
        public int[][] Polygons { get; set; } = [];

        /// <summary>Polygons that open with a gate, by the MovableType of the gate.</summary>
        public Dictionary<string, int[][]> Gates { get; set; } = [];

        /// <summary>Polygons that only one lane uses, by the LaneType of the lane.</summary>
        public Dictionary<string, int[][]> Lanes { get; set; } = [];
    }

    public const string GardenName = "map/garden", ViewName = "map/view";

    readonly DataNode file = data.Read(GardenName + ".json");
    /// <summary>
    /// Null until Declare runs. The task uses the same data object as the code that runs meanwhile.
    /// </summary>
    Task<(GroundData Half, Walls Walls, NavPolygons Ways, int[] TouchedLayers)>? ground;

    public void Declare()
    {
        ground = Task.Run(ReadGround);   // in the background, because nothing else needs it yet
        foreach (var (name, value) in data.Read("map/units.json").Fields) prototypes.Declare("map/" + name, value);
    }

    (GroundData, Walls, NavPolygons, int[]) ReadGround()
    {
        // The names listed here are the parts of the file that don't belong to GroundData; Read
        // handles lanes, side, entities and view.
        var half = AssetFill.Fill(data, new GroundData(), file, "Name", "Lanes", "Side", "Entities", "View");
        // The mirrored points are reversed so that the outline runs on around the right half and
        // back to its start. Without this, it would cross itself.
        FpVec2[] edge = [.. half.Edge, .. half.Mirror(half.Edge).Reverse()];
        FpVec2[][] blocks = [.. half.Blocks.Values.SelectMany(b => b)];
        var walls = new Walls([edge, .. blocks, .. blocks.Select(half.Mirror)]);
        return (half, walls, ReadWays(half), ReadLayers(half));
    }

    public void Read()
    {
        // Waits for the background work. If that failed, its exception is thrown here.
        var (half, walls, ways, touchedLayers) = ground!.GetAwaiter().GetResult();
        var leftSide = file["Side"] is { } side ? AssetFill.Fill(data, new MapSide(), side) : new();
        var lanes = data.Assets.Add("map/lanes", new LanePaths());
        if (file["Lanes"] is { } laneData) AssetFill.Fill(data, lanes, laneData);
        // The position is the team: 0 on the left, 1 on the right. LanePaths.Populate picks a side
        // by the entity's team.
        lanes.Sides = [leftSide, Mirror(half, leftSide)];
        var kinds = file["Entities"]?.Fields ?? [];
        lanes.Entities =
            [.. kinds.SelectMany(kind => kind.Value.Items.SelectMany(node => CreateEntities(half, kind.Name, node)))];
        var mapLook = data.Assets.Add(ViewName, new MapLook { Middle = half.MirrorX.ToFloat() });
        if (file["View"] is { } viewData) AssetFill.Fill(data, mapLook, viewData);
        data.Assets.Add(GardenName, new MapAsset { UserAsset = lanes, Walls = walls, Ground = ways,
            TouchedLayers = touchedLayers });
    }

    static MapSide Mirror(GroundData half, MapSide side) => new()
    {
        SpawnPoints = half.Mirror(side.SpawnPoints), TowerPoints = half.Mirror(side.TowerPoints),
        CellTargetsUp = half.Mirror(side.CellTargetsUp), CellTargetsDown = half.Mirror(side.CellTargetsDown),
        SuperMinions = side.SuperMinions
    };

    /// <summary>Returns an entity of the left half, and its counterpart in the right half.</summary>
    IEnumerable<MapEntity> CreateEntities(GroundData half, string name, DataNode node)
    {
        // A malformed place is reported and left out; the other places are still read.
        if (node.Items.Count is not (2 or 3) || !node.Items.All(n => n.IsNumber))
        {
            data.ReportError(node, "a place must be [x, y] or [x, y, angle]");
            yield break;
        }
        var prototype = new AssetRefEntityPrototype(data.Resolve(name, typeof(EntityPrototype), node));
        var position = new FpVec2(Fp.Parse(node.Items[0].Text), Fp.Parse(node.Items[1].Text));
        // The file has degrees, the entity gets radians: 90 becomes about 1.57.
        var angle = node.Items.Count == 3 ? Fp.Parse(node.Items[2].Text) * FpMath.Pi / 180 : Fp.Zero;
        yield return new(prototype, position, angle, 0);
        // An entity exactly on the middle line would coincide with its own mirror image, so it is
        // created once, for team 0.
        if (position.X != half.MirrorX) yield return new(prototype, half.Mirror(position), -angle, 1);
    }

    static NavPolygons ReadWays(GroundData half)
    {
        // Each polygon gets a region number: 0 is always open, gates use their MovableType, and
        // lanes the negative number from RegionOf. An unknown gate or lane name makes Enum.Parse
        // throw.
        var ways = half.Ways;
        var openPolygons = ways.Polygons.Select(corners => (corners, Gate: 0));
        var gatePolygons = ways.Gates.SelectMany(gate =>
            gate.Value.Select(corners => (corners, Gate: (int)Enum.Parse<MovableType>(gate.Key))));
        var lanePolygons = ways.Lanes.SelectMany(lane =>
            lane.Value.Select(corners => (corners, Gate: LanePaths.RegionOf(Enum.Parse<LaneType>(lane.Key)))));
        var polygons = openPolygons.Concat(gatePolygons).Concat(lanePolygons).ToArray();
        int count = ways.Vertices.Length;
        // Each polygon is followed by its mirror image, whose corners are shifted by the number of
        // left vertices: with 10 vertices, [0, 1, 2] is followed by [10, 11, 12]. The region
        // numbers are doubled in the same order, so a gate or lane opens and closes in both
        // halves.
        return new(half.WithMirror(ways.Vertices),
            [.. polygons.SelectMany(p => new[] { p.corners, [.. p.corners.Select(v => v + count)] })],
            [.. polygons.SelectMany(p => new[] { p.Gate, p.Gate })]);
    }

    static int[] ReadLayers(GroundData half)
    {
        var touchedLayers = new int[Physics2D.Layers];
        // Each layer gets a bit mask of the layers it lists: "3": [0, 2] sets entry 3 to 1 + 4 =
        // 5. Only the listed direction is set, and layers without an entry keep 0.
        foreach (var (layer, otherLayers) in half.Layers)
            foreach (int other in otherLayers) touchedLayers[int.Parse(layer)] |= 1 << other;
        return touchedLayers;
    }
}
