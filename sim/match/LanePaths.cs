using Velmora.Engine;

namespace Velmora.Sim;

public sealed partial class LanePaths
{
    int Columns => CellTargetsNPCs.Length;

    /// <summary>Returns the column of the map for a position, counted from the team's own side.</summary>
    /// <param name="y">unused: columns reach over the whole height</param>
    public int VecToIndex(Fp x, Fp y, int team)
    {
        int lastColumn = Columns - 1;
        int column = Math.Clamp(((x + MinDetectionRadius - FirstColumn) / ColumnWidth).FloorToInt, 0, lastColumn);
        return team == 0 ? column : lastColumn - column;
    }

    /// <summary>
    /// Returns a unit's next goal on its lane. In a column with an enemy tower, the goal lies beside the tower.
    /// </summary>
    public FpVec2 GetTarget(Fp x, Fp y, int team, int towers0, int towers1, LaneType lane)
    {
        int column = VecToIndex(x, y, team);
        if (team is not (0 or 1)) return CellTargetsNPCs[column];
        var target = Sides[team].GetCellTargets(lane)[column];
        for (int tower = team == 0 ? towers1 : towers0; tower > 0; tower--)
            if (ColumnOfTower(Globals.GetOpposingTeam(team), tower) == column)
                target.Y = lane == LaneType.Down ? DownTowerY : UpTowerY;
        return target;
    }

    /// <summary>Returns the column of a tower, counted from the attackers' side.</summary>
    internal int ColumnOfTower(int team, int tower)
    {
        var position = Sides[team].TowerPoints[tower];
        return VecToIndex(position.X, position.Y, Globals.GetOpposingTeam(team));
    }

    /// <summary>
    /// Returns the position of a tower. Towers are counted from home to the front, and 0 is the palace.
    /// </summary>
    public FpVec2 GetTowerPoint(int team, int tower) => Sides[team == 1 ? 1 : 0].TowerPoints[tower];

    /// <summary>Returns a hero's spawn point. Seats beyond the last spawn point get that one, too.</summary>
    public FpVec2 GetHeroSpawnPoint(int team, int seat)
    {
        var points = Sides[team == 0 ? 0 : 1].SpawnPoints;
        return points[Math.Clamp(seat, 0, points.Length - 1)];
    }
}
