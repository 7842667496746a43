using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>
/// The fog of war: the map cells that the viewer's team sees, recomputed for every rendered frame. The misspelt name
/// can't be changed.
/// </summary>
public sealed class ForOfWar : Component
{
    /// <summary>Number of columns and rows of map cells.</summary>
    public const int VisibleWidthNum = 86, VisibleHeightNum = 22;

    /// <summary>How many cells a unit sees in each direction.</summary>
    const int SightRange = 7;

    static readonly SingletonComponent<ForOfWar> instance = new();
    public static ForOfWar? Instance { get => instance.Value; private set => instance.Value = value; }

    /// <summary>Whether the viewer's team sees each cell, row by row.</summary>
    public readonly bool[] Visible = new bool[VisibleWidthNum * VisibleHeightNum];

    /// <summary>The viewer's team.</summary>
    public int teamID;
    public EntityRef localHero;

    /// <summary>The hero that the camera follows in replays and when spectating.</summary>
    public EntityRef replayLocalHero;
    bool hasWarned;

    protected override void OnCreate() => Instance = this;

    protected override void OnUpdate(float time) => UpdateTeamVisibility();

    public void UpdateTeamVisibility()
    {
        Array.Clear(Visible);
        if (MatchSimulation.Predicted is not { } frame) return;
        foreach (var entity in frame.With<Transform2D, CharacterData>())
        {
            ref readonly var unit = ref frame.Get<CharacterData>(entity);
            if (!MatchSimulation.IsWatching)
            {
                if (unit.Type == UnitType.Hero && GameManager.IsLocalPlayer(entity, true))
                {
                    teamID = unit.TeamID;
                    localHero = entity;
                }
            }
            else if (replayLocalHero.IsNone && unit.Type == UnitType.Hero) ChooseFollowedHero(frame);
            // Dead units still see for one second.
            if (unit.TeamID != teamID || unit.IsDead && unit.TimeSinceCooldown > 1) continue;
            var position = frame.Get<Transform2D>(entity).Position;
            VecToXY(position.X, position.Y, out int column, out int row);
            Reveal(column, row);
        }
    }

    /// <summary>
    /// Follows the viewer's own hero if they played in this match, otherwise the first hero of team 0.
    /// </summary>
    void ChooseFollowedHero(Frame frame)
    {
        foreach (var hero in frame.With<PlayerData, CharacterData>())
        {
            int team = frame.Get<CharacterData>(hero).TeamID;
            bool isViewersHero = UserManager.Instance.ObjectId.Length > 0
                && frame.Get<PlayerData>(hero).UserId.ToString() == UserManager.Instance.ObjectId;
            if (isViewersHero || replayLocalHero.IsNone && team == 0)
            {
                replayLocalHero = hero;
                teamID = team;
            }
            if (isViewersHero) return;
        }
    }

    void Reveal(int column, int row)
    {
        int left = column - SightRange, right = column + SightRange + 1;
        if ((left < 0 || right > VisibleWidthNum) && !hasWarned)
        {
            hasWarned = true;
            // Harmless: a unit near the end of the map sees cells beyond the map. The text can't be changed.
            Log.Warning("Index was outside the bounds of the array");
        }
        (left, right) = (Math.Max(left, 0), Math.Min(right, VisibleWidthNum));
        if (left >= right) return;
        for (int y = Math.Max(row - SightRange, 0); y <= Math.Min(row + SightRange, VisibleHeightNum - 1); y++)
            Visible.AsSpan(y * VisibleWidthNum + left, right - left).Fill(true);
    }

    /// <summary>Returns whether the viewer's team sees a unit or object at a position.</summary>
    public bool IsVisibleForLocals(Fp x, Fp y, int team, bool invisible) =>
        team == teamID || MatchSimulation.IsWatching || !invisible && IsVisibleForLocals(VecToIndex(x, y));

    /// <summary>Returns whether the viewer's team sees a cell.</summary>
    public bool IsVisibleForLocals(int index) => (uint)index < Visible.Length && Visible[index];

    /// <summary>Returns the index in <see cref="Visible"/> of the cell at a position; −1 outside the map.</summary>
    public static int VecToIndex(Fp x, Fp y)
    {
        VecToXY(x, y, out int column, out int row);
        return (uint)column < VisibleWidthNum && (uint)row < VisibleHeightNum ? row * VisibleWidthNum + column : -1;
    }

    /// <summary>Returns the column and row of the cell at a position.</summary>
    public static void VecToXY(Fp x, Fp y, out int column, out int row)
    {
        var map = GameData.Map;
        column = (int)((x - map.FirstCell.X) / map.Cell);
        row = (int)((y - map.FirstCell.Y) / map.Cell);
    }
}
