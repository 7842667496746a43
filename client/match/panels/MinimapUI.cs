using Velmora.Screen.Drawing;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>
/// A map with the area that the viewer's team sees, the team's pins, and a dot for each visible hero. It is mirrored
/// for the second team, so that each team's own palace is on the left.
/// </summary>
public sealed class MinimapUI : Component
{
    const float PinTime = 5;

    /// <summary>Index of the column on the mirrored map that shows the first column of the garden.</summary>
    static readonly int mirroredColumn =
        (int)(2 * (GameData.Map.Middle - GameData.Map.FirstCell.X.ToFloat()) / GameData.Map.Cell.ToFloat()) - 1;

    readonly string screenName, dotPart;
    readonly List<Widget> heroDots = [];
    Widget? MapImage;
    Widget? Cells;                                      // the area that the viewer's team sees
    Widget leftPalace = null!, rightPalace = null!;

    public MapSheet Sheet = GameData.Map.Minimap;

    /// <summary>
    /// The place on the map that shows the point <see cref="MapSheet.Centre"/> of the garden, relative to the middle of
    /// the widget.
    /// </summary>
    public Vector2 Offset;

    /// <summary>The node with the marks of the palaces, if it isn't the map's own widget.</summary>
    public Node? Marks;

    /// <param name="screenName">the table that contains the widget of a dot</param>
    /// <param name="dotPart">name of that widget</param>
    public MinimapUI(string screenName = "hud", string dotPart = "mark") =>
        (this.screenName, this.dotPart) = (screenName, dotPart);

    protected override void OnCreate()
    {
        MapImage = Node.FindOrNull("MapImage") as Widget;
        Cells = Node.FindOrNull("Cells") as Widget;
        Marks ??= Node;
        leftPalace = Marks.Find<Widget>("leftPalace");
        rightPalace = Marks.Find<Widget>("rightPalace");
        foreach (string sample in (string[])["HeroDotPrefab", "heroMark", "AttackPinPrefab", "DefendPinPrefab"])
            foreach (var widget in Node.FindAll<Widget>(sample)) widget.Destroy();
        MatchSimulation.Session!.Events.Subscribe<EventPin>(this, e => OnPin(e));
    }

    protected override void OnDestroy() => MatchSimulation.Session?.Events.Unsubscribe(this);

    static bool IsMirrored => GameManager.Instance?.isMirrorFlip == true;

    /// <summary>Converts a point of the garden into a position on the map, relative to its middle.</summary>
    public Vector2 ToMap(FpVec2 position)
    {
        var fromCentre = new Vector2(position.X.ToFloat() - Sheet.Centre.X, Sheet.Centre.Y - position.Y.ToFloat());
        var point = fromCentre * Sheet.Scale + Offset;
        return IsMirrored ? point with { X = -point.X } : point;
    }

    protected override void OnUpdate(float time)
    {
        if (ForOfWar.Instance is not { } fog || MatchSimulation.Verified is not { } frame) return;
        if (Cells?.Mask is { } mask) ShowCells(fog, mask);
        var ownColour = UISettings.Default.HeroFriendTeamHealthColor;
        var opponentColour = UISettings.Default.HeroEnemyTeamHealthColor;
        bool isOwnPalaceLeft = fog.teamID == 0 || IsMirrored;
        leftPalace.Tint = isOwnPalaceLeft ? ownColour : opponentColour;
        rightPalace.Tint = isOwnPalaceLeft ? opponentColour : ownColour;
        UpdateDot(frame, fog);
        UpdateActiveState(frame);
    }

    static void ShowCells(ForOfWar fog, CellMask mask)
    {
        mask.Clear();
        bool isMirrored = IsMirrored;                   // read once: there are two thousand cells
        for (int row = 0; row < mask.Rows; row++)
            for (int column = 0; column < mask.Columns; column++)
            {
                int shownColumn = isMirrored ? mirroredColumn - column : column;
                if (shownColumn < mask.Columns && fog.IsVisibleForLocals(row * mask.Columns + column))
                    mask[shownColumn, mask.Rows - 1 - row] = true;
            }
    }

    void UpdateDot(Frame frame, ForOfWar fog)
    {
        int heroCount = 0;
        foreach (var hero in frame.With<Transform2D, PlayerData, CharacterData>())
        {
            if (heroCount == heroDots.Count) heroDots.Add(AddMark(screenName, this.dotPart));
            var dot = heroDots[heroCount];
            heroCount++;
            ref readonly var unit = ref frame.Get<CharacterData>(hero);
            var position = frame.Get<Transform2D>(hero).Position;
            dot.Tint = hero == fog.localHero ? UISettings.Default.LocalPlayerHealthColor
                : GetTeamColour(isOwnTeam: unit.TeamID == fog.teamID);
            dot.Visible = fog.IsVisibleForLocals(position.X, position.Y, unit.TeamID, unit.Invisible.IsInvisible);
            dot.Position = ToMap(position);
        }
        // There may be fewer heroes than before, because practice can replace a hero.
        for (; heroCount < heroDots.Count; heroCount++) heroDots[heroCount].Visible = false;
    }

    /// <summary>Returns the colour of the viewer's own team, or of the opposing team.</summary>
    static Color GetTeamColour(bool isOwnTeam) =>
        isOwnTeam ? UISettings.Default.HeroFriendTeamHealthColor : UISettings.Default.HeroEnemyTeamHealthColor;

    /// <summary>Shows the map only while the match is being played.</summary>
    void UpdateActiveState(Frame frame)
    {
        bool isPlaying = frame.Global.Status == GamePlayStatus.Game;
        if (MapImage != null) MapImage.Visible = isPlaying;
        if (Cells != null) Cells.Visible = isPlaying;
    }

    Widget AddMark(string screen, string part)
    {
        var mark = Node.Add((Widget)App.Screens.BuildPart(screen, part));
        mark.Anchor = mark.Pivot = new(.5f);
        return mark;
    }

    void OnPin(in EventPin e)
    {
        if (e.TeamID != ForOfWar.Instance?.teamID) return;
        if (e.Type == PinedMessageType.Attack) ShowPin("attackPin", e.Position);
        else if (e.Type == PinedMessageType.Defend) ShowPin("defendPin", e.Position);
    }

    public void ShowPin(string look, FpVec2 position)
    {
        var pin = AddMark("hud", look);
        pin.Pivot = new(.5f, 1);
        pin.Position = ToMap(position);
        pin.Find("warning").Attach(new WarningPin());
        App.Scheduler.After(pin, PinTime, pin.Destroy);
    }
}
