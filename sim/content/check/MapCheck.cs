/*
 * Checks the garden file in the order in which its parts depend on each other: numbers first, then
 * the column and tower counts, then lanes and buildings, which use these counts. Wrong counts end
 * the run early, because later steps would compare points that don't belong together. The file
 * describes one side, so the checks use the first of the two sides and the towers of team 1 as the
 * enemy's.
 */
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Checks the garden. Match rules divide it into columns, counted from each team's side.</summary>
sealed class MapCheck(DataFolder data)
{
    public void Run()
    {
        var file = data.Read(MapReader.GardenName + ".json");
        foreach (var (name, value) in file.Fields)
            if (name is not ("Lanes" or "View")) CheckNumbers(value);
        // Matches just if there are exactly two sides, and takes the first.
        if (data.Assets.Find<LanePaths>("map/lanes") is not { Sides: [var side, _] } lanes
            || file["Side"] is not { } node) return;
        if (lanes.CellTargetsNPCs.Length == 0)
        {
            data.ReportError(file["Lanes"] ?? file,
                "the lanes need CellTargetsNPCs, a target for each column of the garden");
            return;
        }
        if (side.SpawnPoints.Length < 3)
            data.ReportError(node["SpawnPoints"] ?? node, "SpawnPoints needs a point for each of three heroes");
        // The palace has index 0, so two towers need three points, and tower 1 is at index 1.
        if (side.TowerPoints.Length != lanes.TowerCount + 1)
        {
            data.ReportError(node["TowerPoints"] ?? node,
                "TowerPoints must be the palace and then each tower, from home to the front");
            return;
        }
        CheckLane(lanes, side.CellTargetsUp, node["CellTargetsUp"] ?? node);
        CheckLane(lanes, side.CellTargetsDown, node["CellTargetsDown"] ?? node);
        string[] buildings = ["map/palace", "map/back_post", "map/front_post"];
        for (int i = 0; i < Math.Min(buildings.Length, side.TowerPoints.Length); i++)
        {
            var place = side.TowerPoints[i];
            string name = buildings[i];
            // The position must be equal, not just close, and the building must belong to team 0.
            bool hasBuilding = lanes.Entities.Any(entity => entity.Team == 0 && entity.Position == place
                && data.Assets.Find(entity.Prototype)?.Name == name);
            if (!hasBuilding)
                data.ReportError(node.Find("TowerPoints", i.ToString()) ?? node,
                    $"no {name} stands here; TowerPoints and Entities must agree");
        }
    }

    void CheckLane(LanePaths lanes, FpVec2[] targets, DataNode node)
    {
        int columns = lanes.CellTargetsNPCs.Length;
        if (targets.Length != columns)
        {
            data.ReportError(node, $"a lane needs {columns} targets, one for each column, like CellTargetsNPCs");
            return;
        }
        // The last column is left out, as no later column follows it.
        for (int column = 0; column < columns - 1; column++)
        {
            // In a column with an enemy tower, the tower is the target until it is destroyed.
            int tower = Enumerable.Range(1, lanes.TowerCount)
                .FirstOrDefault(tower => lanes.ColumnOfTower(1, tower) == column);
            Fp towerX = lanes.GetTowerPoint(1, tower).X;
            if (tower > 0 && targets[column].X != towerX)
                data.ReportError(node.Items[column],
                    $"in column {column} the lane must lead to the tower at x {towerX}, exactly");
            else if (tower == 0 && lanes.VecToIndex(targets[column].X, targets[column].Y, 0) <= column)
                data.ReportError(node.Items[column],
                    $"the target of column {column} must lie in a later column, or units stop there");
        }
    }

    /// <summary>
    /// Checks that coordinates are multiples of 1/16. Other coordinates would be rounded in the mirrored half.
    /// </summary>
    void CheckNumbers(DataNode node)
    {
        // Compares raw fixed-point values, so there is no rounding in the test: 0.3125 is 5/16 and
        // passes, 0.3 is reported.
        if (node.IsNumber && Fp.Parse(node.Text).Raw % (Fp.RawOne / 16) != 0)
            data.ReportError(node, $"{node.Text} must be a multiple of 1/16, or the two halves differ");
        // Goes down through lists and objects alike, so numbers at any depth are checked.
        foreach (var item in node.Items) CheckNumbers(item);
        foreach (var (_, value) in node.Fields) CheckNumbers(value);
    }
}
