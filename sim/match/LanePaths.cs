using Velmora.Simulation;

namespace Velmora.Sim;

public sealed partial class LanePaths
{
    static readonly Fp UpTowerY = Fp.FromRaw(349525), DownTowerY = Fp.FromRaw(305835);

    /// <summary>The column of the map that a position lies in, as its team counts: 0 is at home.</summary>
    public int VecToIndex(Fp x, Fp y, int team)
    {
        int column = Math.Clamp(((x + MinDetectionRadius + 55) / 10).FloorToInt, 0, 8);
        return team == 0 ? column : 8 - column;
    }

    /// <summary>Where a unit goes next on its lane. While the foe's tower stands in its column, it is the tower.</summary>
    public FpVec2 GetTarget(Fp x, Fp y, int team, int towers0, int towers1, LaneType lane)
    {
        int column = VecToIndex(x, y, team);
        if (team is not (0 or 1)) return CellTargetsNPCs[column];
        bool isUp = lane != LaneType.Down;
        var target = (team == 0 ? isUp ? CellTargetsTeam0Up : CellTargetsTeam0Down : isUp ? CellTargetsTeam1Up : CellTargetsTeam1Down)[column];
        int towers = team == 0 ? towers1 : towers0;
        if (towers == 2 && column == 5 || towers >= 1 && column == 7) target.Y = isUp ? UpTowerY : DownTowerY;
        return target;
    }

    public FpVec2 GetTowerPoint(int team, int tower) => (team == 1 ? TowerPointsTeam1 : TowerPointsTeam0)[tower];

    /// <summary>Seats beyond the last spawn point share it.</summary>
    public FpVec2 GetHeroSpawnPoint(int team, int seat)
    {
        var points = team != 0 ? Team1SpawnPoints : Team0SpawnPoints;
        return points[Math.Clamp(seat, 0, points.Length - 1)];
    }
}
