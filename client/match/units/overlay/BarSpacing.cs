using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>
/// Places health bars so that they don't cover each other or the heroes' faces. The local hero's bar stays in place.
/// The other bars move by up to half their width. If that isn't enough, only a thin line with the hero's health is
/// shown. Bars never slide over each other: they disappear on one side and appear on the other.
/// </summary>
public sealed class BarSpacing : Component
{
    /// <summary>Canvas units between two bars.</summary>
    const float Gap = 4;

    /// <summary>Rate per second at which a bar moves to its new place.</summary>
    const float MoveRate = 18;

    /// <summary>Longest jump over another bar, in canvas units, for which a bar needn't disappear.</summary>
    const float MaxVisibleMove = 24;

    /// <summary>
    /// Maximum distance between a bar and its usual place, in canvas units: half the width of a bar. At a greater
    /// distance, players would take the bar for another hero's. Only panels at the edge of the screen may push a bar
    /// farther.
    /// </summary>
    internal const float MaxDistance = 75;
    const float MaxDistanceFromPanel = 180;

    /// <summary>Canvas units by which panels are extended upwards, so that no bar is placed above them.</summary>
    const float PanelExtension = 1e4f;

    /// <summary>Canvas units that bars keep free on both sides of a face.</summary>
    const float FaceMargin = 8;

    /// <summary>
    /// Extra distance, in canvas units, of places at which players would take a thin line for another hero's. The line
    /// only moves there if all other places are much farther away. Whole bars never move to such a place.
    /// </summary>
    const float MismatchPenalty = 200;

    /// <summary>Seconds for which a bar stays a line when there is enough room for the whole bar.</summary>
    const float LineTime = .5f;

    /// <summary>Opacity of a bar that covers others, because there is no free place.</summary>
    const float CrowdedAlpha = .5f;

    /// <summary>Rate per second at which a minion's bar fades in and out.</summary>
    const float FadeRate = 8;

    /// <summary>
    /// The bars of heroes and buildings, with the areas that they would have if no other bar were near. Long names make
    /// these areas wider.
    /// </summary>
    readonly List<(CharacterEntityView View, CharacterUIMain Overlay, Box UsualArea)> bars = [];

    /// <summary>Panels at the upper edge of the screen, which would cover bars.</summary>
    Node[] panels = [];

    /// <summary>Areas that bars avoid: panels, then faces, then the bars that have been placed.</summary>
    readonly List<Box> takenAreas = [];
    int panelCount, faceCount;

    /// <summary>
    /// The head of each hero and the middle of its bar, in the order of <see cref="bars"/>.
    /// </summary>
    readonly List<(Vector2 Head, Vector2 Bar)> heads = [];

    /// <summary>Index of the bar that is being placed.</summary>
    int currentBar;

    /// <summary>The taken areas near the bar that is being placed.</summary>
    readonly List<Box> nearbyAreas = [];

    protected override void OnStart()
    {
        string[] ids = ["minimap", "top", "own", "shopBtn", "tipsObj", "skipTutorialObj"];
        panels = [.. ids.Select(id => Scene.Root.FindOrNull(id)).OfType<Node>()];
    }

    protected override void OnLateUpdate(float time)
    {
        CollectBars();
        for (currentBar = 0; currentBar < bars.Count; currentBar++)
        {
            var (view, overlay, area) = bars[currentBar];
            var bar = overlay.Bar!;
            var currentOffset = new Vector2(view.BarOffset.X, -view.BarOffset.Y);
            bool isLocalHero = GetRank(view) == 0;
            var usualOffset = AvoidPanels(area, view);
            var targetOffset = isLocalHero ? usualOffset
                : FindRoom(area, usualOffset, currentOffset, 0, float.MaxValue);
            overlay.SecondsWithoutRoom = targetOffset == null ? LineTime : overlay.SecondsWithoutRoom - time;
            if (overlay.IsLine)
            {
                area = Move(overlay.Line, new Vector2(bar.Position.X, bar.Position.Y - bar.Size.Y) - currentOffset);
                targetOffset = FindRoom(area, usualOffset, currentOffset, 0, MismatchPenalty)
                    ?? FindRoom(area, usualOffset, currentOffset, faceCount, MismatchPenalty);
            }
            if (targetOffset == null) bar.Alpha = Math.Min(bar.Alpha, CrowdedAlpha);
            var newOffset = Vector2.Lerp(currentOffset, targetOffset ?? usualOffset,
                isLocalHero ? 1 : Math.Min(1, time * MoveRate));
            if (targetOffset is { } freeOffset && IsTaken(Move(area, newOffset)))
            {
                if (GetMoveCost(freeOffset, currentOffset) > MaxVisibleMove) bar.Alpha = 0;
                newOffset = freeOffset;
            }
            takenAreas.Add(Move(area, newOffset));
            if (currentBar < heads.Count) heads[currentBar] = heads[currentBar] with { Bar = takenAreas[^1].Middle };
            bar.Position += newOffset - currentOffset;
            AlignToPixels(bar);
            view.BarOffset = newOffset * new Vector2(1, -1);
        }
        if (EntityViews.Instance is not { } views) return;
        float fadeStep = views.HasJumped ? 1 : time * FadeRate;
        for (int i = 0; i < views.Count; i++)
        {
            if (views[i] is not CharacterEntityView { Type: UnitType.Minion or UnitType.NPC } view) continue;
            if (view.GetComponent<CharacterUIMain>()?.Bar is not { Visible: true } bar) continue;
            float change = CrossesFace(bar.Bounds) ? -fadeStep : fadeStep;
            bar.Alpha = Math.Clamp(bar.Alpha + change, 0, 1);
            AlignToPixels(bar);
        }
    }

    /// <summary>
    /// Moves a bar to whole pixels. Otherwise each of its parts would be rounded by itself, and they would shake
    /// against each other while the unit walks.
    /// </summary>
    void AlignToPixels(Node bar)
    {
        float pixels = App.Stage.PixelsPerUnit;
        bar.Position = Vector2.Round(bar.Position * pixels) / pixels;
    }

    bool CrossesFace(Box bar)
    {
        foreach (var (view, _, _) in bars)
            if (view.Type == UnitType.Hero && Covers(bar, view.Face)) return true;
        return false;
    }

    /// <summary>Returns whether the area overlaps a bar that has been placed.</summary>
    bool IsTaken(Box bar)
    {
        for (int i = faceCount; i < takenAreas.Count; i++)
            if (Covers(bar, takenAreas[i])) return true;
        return false;
    }

    /// <summary>
    /// Returns how far a bar must move so that the panels at the edge of the screen don't cover it. The local hero's
    /// bar only moves down.
    /// </summary>
    Vector2 AvoidPanels(Box bar, CharacterEntityView view)
    {
        float newY = bar.Y;
        for (int i = 0; i < panelCount; i++)
            if (Covers(bar with { Y = newY }, takenAreas[i])) newY = takenAreas[i].Bottom + Gap;
        if (newY == bar.Y) return default;
        var downwardOffset = new Vector2(0, newY - bar.Y);
        if (GetRank(view) == 0) return downwardOffset;
        nearbyAreas.Clear();
        nearbyAreas.AddRange(takenAreas.GetRange(0, panelCount));
        if (view.Type == UnitType.Hero) nearbyAreas.Add(GetFaceArea(view));
        return FindNearest(bar, default, default, MaxDistanceFromPanel, 0) ?? downwardOffset;
    }

    /// <summary>
    /// Returns the offset to the nearest free place, or null. Distances to the bar's usual place and to its current
    /// place both count, so that the bar only moves if that is much better.
    /// </summary>
    /// <param name="firstArea">index of the first taken area to avoid; panels are always avoided</param>
    /// <param name="penalty">
    /// extra distance for each hero whose head would be nearer to another hero's bar than to its own bar
    /// </param>
    Vector2? FindRoom(Box bar, Vector2 usualOffset, Vector2 currentOffset, int firstArea, float penalty)
    {
        var searchArea = Move(bar, usualOffset).Enlarge(MaxDistance + Gap);
        nearbyAreas.Clear();
        for (int i = 0; i < takenAreas.Count; i++)
            if ((i < panelCount || i >= firstArea) && Covers(searchArea, takenAreas[i])) nearbyAreas.Add(takenAreas[i]);
        return FindNearest(bar, usualOffset, currentOffset, MaxDistance, penalty);
    }

    Vector2? FindNearest(Box bar, Vector2 usualOffset, Vector2 currentOffset, float maxDistance, float penalty)
    {
        Vector2? bestOffset = null;
        float minDistance = float.MaxValue;
        for (int i = -1; i < 2 * nearbyAreas.Count; i++)
        {
            float x = usualOffset.X;
            if (i >= 0)
                x = (i % 2 == 0 ? nearbyAreas[i / 2].X - bar.Width - Gap : nearbyAreas[i / 2].Right + Gap) - bar.X;
            for (int k = -1; k < 2 * nearbyAreas.Count; k++)
            {
                float y = usualOffset.Y;
                if (k >= 0) y = (k % 2 == 0 ? nearbyAreas[k / 2].Y - bar.Height - Gap
                    : nearbyAreas[k / 2].Bottom + Gap) - bar.Y;
                var offset = new Vector2(x, y);
                float distance = GetMoveCost(offset, usualOffset) + GetMoveCost(offset, currentOffset) / 2;
                if (distance >= minDistance || Vector2.Distance(offset, usualOffset) > maxDistance
                    || !IsFree(Move(bar, offset)))
                    continue;
                if (penalty > 0) distance += CountMismatches(Move(bar, offset).Middle) * penalty;
                if (distance >= minDistance) continue;
                minDistance = distance;
                bestOffset = offset;
            }
        }
        return bestOffset;
    }

    bool IsFree(Box bar)
    {
        foreach (var other in nearbyAreas)
            if (Covers(bar, other)) return false;
        return true;
    }

    /// <summary>
    /// Returns how many heads would be nearer to another hero's bar than to their own bar, if the middle of the current
    /// bar were at this point. Bars of buildings don't count, because they are far above all heads.
    /// </summary>
    int CountMismatches(Vector2 bar)
    {
        if (currentBar >= heads.Count) return 0;
        int mismatches = 0;
        var ownHead = heads[currentBar].Head;
        for (int i = 0; i < heads.Count; i++)
        {
            if (i == currentBar) continue;
            if (IsNearer(bar, heads[i].Bar, heads[i].Head) || IsNearer(heads[i].Bar, bar, ownHead)) mismatches++;
        }
        return mismatches;
    }

    static bool IsNearer(Vector2 bar, Vector2 other, Vector2 head) =>
        Vector2.DistanceSquared(bar, head) < Vector2.DistanceSquared(other, head);

    static Box Move(Box bar, Vector2 offset) => new(bar.Position + offset, bar.Size);

    /// <summary>
    /// Returns the distance between two places. Vertical distance counts double, because a bar that moves up is soon
    /// above another unit.
    /// </summary>
    static float GetMoveCost(Vector2 from, Vector2 to) => Math.Abs(to.X - from.X) + 2 * Math.Abs(to.Y - from.Y);

    /// <summary>
    /// Collects the bars in the order in which they are placed: the local hero's bar, the bars of other heroes from
    /// bottom to top, and the bars of buildings.
    /// </summary>
    void CollectBars()
    {
        bars.Clear();
        takenAreas.Clear();
        foreach (var panel in panels)
            if (panel.IsShown)
                takenAreas.Add(new(panel.Bounds.X, -PanelExtension, panel.Bounds.Width,
                    panel.Bounds.Bottom + PanelExtension));
        panelCount = takenAreas.Count;
        if (EntityViews.Instance is not { } views) return;
        for (int i = 0; i < views.Count; i++) views[i].GetComponent<CharacterUIMain>()?.PlaceBar();
        for (int i = 0; i < views.Count; i++)
        {
            if (views[i] is not CharacterEntityView { Type: UnitType.Hero or UnitType.Tower or UnitType.Base } view)
                continue;
            if (view.GetComponent<CharacterUIMain>() is not { Bar: { Visible: true } bar } overlay) continue;
            var (left, right) = overlay.BarEdges;
            float x = bar.Position.X - view.BarOffset.X;
            float y = bar.Position.Y + view.BarOffset.Y - bar.Size.Y;
            bars.Add((view, overlay, new(x + left, y, right - left, bar.Size.Y)));
            if (view.Type == UnitType.Hero) takenAreas.Add(GetFaceArea(view));
        }
        faceCount = takenAreas.Count;
        bars.Sort(static (a, b) =>
        {
            int byRank = GetRank(a.View) - GetRank(b.View);
            return byRank != 0 ? byRank : b.UsualArea.Y.CompareTo(a.UsualArea.Y);
        });
        heads.Clear();
        foreach (var (view, _, area) in bars)
        {
            if (view.Type != UnitType.Hero) continue;
            var face = GetFaceArea(view);
            heads.Add((new(face.Middle.X, face.Y), area.Middle));
        }
    }

    static Box GetFaceArea(CharacterEntityView view) =>
        new Box(view.Face.Position - view.World.Bounds.Position, view.Face.Size).Shrink(-FaceMargin, 0, -FaceMargin, 0);

    /// <summary>Returns 0 for the local hero, 1 for other heroes and 2 for buildings.</summary>
    static int GetRank(CharacterEntityView view)
    {
        if (view.Type != UnitType.Hero) return 2;
        return GameManager.IsLocalPlayer(view.Entity, true) ? 0 : 1;
    }

    static bool Covers(Box a, Box b) => a.X < b.Right && b.X < a.Right && a.Y < b.Bottom && b.Y < a.Bottom;
}
