using Velmora.Simulation;

namespace Velmora.Sim;

/// <summary>Rules for the garden: the match reckons with columns ten wide, counted from each side.</summary>
sealed class MapCheck(DataFolder data)
{
    const int Columns = 9;

    public void Run()
    {
        var file = data.Read(MapReader.Garden + ".json");
        CheckNumbers(file);
        if (data.Assets.Find<LanePaths>("map/lanes") is not { } lanes || file["Lanes"] is not { } at) return;
        CheckLane(lanes, lanes.CellTargetsTeam0Up, at["CellTargetsUp"] ?? at);
        CheckLane(lanes, lanes.CellTargetsTeam0Down, at["CellTargetsDown"] ?? at);
        if (lanes.CellTargetsNPCs.Length != Columns) data.Complain(at["CellTargetsNPCs"] ?? at, $"a lane has {Columns} targets, one for each column");
        if (lanes.Team0SpawnPoints.Length < 3) data.Complain(at["SpawnPoints"] ?? at, "three heroes need a place to start each");
        if (lanes.TowerPointsTeam0.Length != lanes.TowerCount + 1) data.Complain(at["TowerPoints"] ?? at, "TowerPoints are the palace and then each tower, from home to the front");
        string[] buildings = ["map/palace", "map/back_post", "map/front_post"];
        for (int i = 0; i < Math.Min(buildings.Length, lanes.TowerPointsTeam0.Length); i++)
            if (!lanes.Entities.Any(e => e.Team == 0 && e.Position == lanes.TowerPointsTeam0[i] && data.Assets.Find(e.Prototype)?.Name == buildings[i]))
                data.Complain(at.Find("TowerPoints", i.ToString()) ?? at, $"no {buildings[i]} stands here; TowerPoints and Entities must agree");
    }

    void CheckLane(LanePaths lanes, FpVec2[] targets, DataNode at)
    {
        if (targets.Length != Columns)
        {
            data.Complain(at, $"a lane has {Columns} targets, one for each column");
            return;
        }
        for (int column = 0; column < Columns - 1; column++)
        {
            // In the columns of the foe's towers the tower itself is the target, until it has fallen.
            int tower = column == 5 ? 2 : column == 7 ? 1 : 0;
            if (tower > 0 && targets[column].X != lanes.TowerPointsTeam1[tower].X)
                data.Complain(at.Items[column], $"in column {column} the lane must lead to the tower at x {lanes.TowerPointsTeam1[tower].X}, exactly");
            else if (tower == 0 && lanes.VecToIndex(targets[column].X, targets[column].Y, 0) <= column)
                data.Complain(at.Items[column], $"the target of column {column} must lie in a later column, or units stop there");
        }
    }

    /// <summary>Only sixteenths are the same on both halves to the last bit.</summary>
    void CheckNumbers(DataNode node)
    {
        if (node.IsNumber && Fp.Parse(node.Text).Raw % (Fp.RawOne / 16) != 0) data.Complain(node, $"{node.Text} is no multiple of 1/16, and the two halves would differ");
        foreach (var item in node.Items) CheckNumbers(item);
        foreach (var (_, value) in node.Fields) CheckNumbers(value);
    }
}
