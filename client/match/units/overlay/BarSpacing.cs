using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>
/// Places health bars so that they don't cover each other or the heroes' faces. The local hero's bar stays in place.
/// The other bars move by up to half their width. If that isn't enough, only a thin line with the hero's health is
/// shown. Bars never slide over each other: they disappear on one side and appear on the other.
/// </summary>
public sealed class BarSpacing : Component
{
    /// <summary>
    /// Canvas units between two bars; the share of a move that is done per second; and the longest move, in canvas
    /// units, for which a bar needn't disappear.
    /// </summary>
    const float Gap = 4, MoveRate = 18, Push = 24;

    /// <summary>
    /// Maximum distance between a bar and its usual place, in canvas units: half the width of a bar. Farther away,
    /// players would take it for another hero's bar. Only panels at the edge of the screen may push it farther.
    /// </summary>
    internal const float Reach = 75;
    const float PanelReach = 180;

    /// <summary>Canvas units by which panels are extended upwards, so that no bar is placed above them.</summary>
    const float BeyondScreen = 1e4f;

    /// <summary>Canvas units that bars keep free on both sides of a face.</summary>
    const float FaceMargin = 8;

    /// <summary>
    /// How much farther a line moves, in canvas units, to avoid a place that is nearer to another hero's head than that
    /// hero's own bar. Whole bars always avoid such places.
    /// </summary>
    const float MismatchPenalty = 200;

    /// <summary>
    /// Seconds for which a bar stays a line when there is enough room for the whole bar; and the opacity of a bar that
    /// covers others, because there is no free place.
    /// </summary>
    const float LineTime = .5f, Pale = .5f;

    /// <summary>Rate per second at which a minion's bar fades in and out.</summary>
    const float Fading = 8;

    /// <summary>
    /// The bars of heroes and buildings, with the areas that they would have if no other bar were near. Long names make
    /// these areas wider.
    /// </summary>
    readonly List<(CharacterEntityView View, CharacterUIMain Over, Box Home)> bars = [];

    /// <summary>Panels at the upper edge of the screen, which would cover bars.</summary>
    Node[] panels = [];

    /// <summary>Areas that bars avoid: panels, then faces, then the bars that have been placed.</summary>
    readonly List<Box> taken = [];
    int panelCount, faceCount;

    /// <summary>
    /// The head of each hero and the middle of its bar, in the order of <see cref="bars"/>.
    /// </summary>
    readonly List<(Vector2 Head, Vector2 Bar)> heads = [];

    /// <summary>Index of the bar that is being placed.</summary>
    int placed;

    /// <summary>The taken areas near the bar that is being placed.</summary>
    readonly List<Box> near = [];

    protected override void OnStart()
    {
        string[] ids = ["minimap", "top", "own", "shopBtn", "tipsObj", "skipTutorialObj"];
        panels = [.. ids.Select(id => Scene.Root.FindOrNull(id)).OfType<Node>()];
    }

    protected override void OnLateUpdate(float time)
    {
        Gather();
        for (placed = 0; placed < bars.Count; placed++)
        {
            var (view, over, rest) = bars[placed];
            var bar = over.Bar!;
            var now = new Vector2(view.BarRoom.X, -view.BarRoom.Y);
            bool isOwn = Rank(view) == 0;
            var home = ClearPanels(rest, view);
            var aim = isOwn ? home : FindRoom(rest, home, now, 0, float.MaxValue);
            over.SecondsWithoutRoom = aim == null ? LineTime : over.SecondsWithoutRoom - time;
            if (over.IsLine)
            {
                rest = Moved(over.Line, new Vector2(bar.Position.X, bar.Position.Y - bar.Size.Y) - now);
                aim = FindRoom(rest, home, now, 0, MismatchPenalty)
                    ?? FindRoom(rest, home, now, faceCount, MismatchPenalty);
            }
            if (aim == null) bar.Alpha = Math.Min(bar.Alpha, Pale);
            var room = Vector2.Lerp(now, aim ?? home, isOwn ? 1 : Math.Min(1, time * MoveRate));
            if (aim is { } free && IsTaken(Moved(rest, room)))
            {
                if (GetMoveCost(free, now) > Push) bar.Alpha = 0;
                room = free;
            }
            taken.Add(Moved(rest, room));
            if (placed < heads.Count) heads[placed] = heads[placed] with { Bar = taken[^1].Middle };
            bar.Position += room - now;
            view.BarRoom = room * new Vector2(1, -1);
        }
        if (EntityViews.Instance is not { } views) return;
        float fade = views.HasJumped ? 1 : time * Fading;
        for (int i = 0; i < views.Count; i++)
        {
            if (views[i] is not CharacterEntityView { Type: UnitType.Minion or UnitType.NPC } view) continue;
            if (view.GetComponent<CharacterUIMain>()?.Bar is not { Visible: true } bar) continue;
            float change = CrossesFace(bar.Bounds) ? -fade : fade;
            bar.Alpha = Math.Clamp(bar.Alpha + change, 0, 1);
        }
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
        for (int i = faceCount; i < taken.Count; i++)
            if (Covers(bar, taken[i])) return true;
        return false;
    }

    /// <summary>
    /// Returns how far a bar must move so that the panels at the edge of the screen don't cover it. The local hero's
    /// bar only moves down.
    /// </summary>
    Vector2 ClearPanels(Box bar, CharacterEntityView view)
    {
        float below = bar.Y;
        for (int i = 0; i < panelCount; i++)
            if (Covers(bar with { Y = below }, taken[i])) below = taken[i].Bottom + Gap;
        if (below == bar.Y) return default;
        var down = new Vector2(0, below - bar.Y);
        if (Rank(view) == 0) return down;
        near.Clear();
        near.AddRange(taken.GetRange(0, panelCount));
        if (view.Type == UnitType.Hero) near.Add(FaceOf(view));
        return FindNearest(bar, default, default, PanelReach, 0) ?? down;
    }

    /// <summary>
    /// Returns the offset to the nearest free place, or null. Distances to the bar's usual place and to its current
    /// place both count, so that the bar only moves if that is much better.
    /// </summary>
    /// <param name="from">index of the first taken area to avoid; panels are always avoided</param>
    /// <param name="penalty">
    /// extra distance for each hero whose head would be nearer to another hero's bar than to its own bar
    /// </param>
    Vector2? FindRoom(Box bar, Vector2 home, Vector2 now, int from, float penalty)
    {
        var around = Moved(bar, home).Shrink(-Reach - Gap, -Reach - Gap, -Reach - Gap, -Reach - Gap);
        near.Clear();
        for (int i = 0; i < taken.Count; i++)
            if ((i < panelCount || i >= from) && Covers(around, taken[i])) near.Add(taken[i]);
        return FindNearest(bar, home, now, Reach, penalty);
    }

    Vector2? FindNearest(Box bar, Vector2 home, Vector2 now, float reach, float penalty)
    {
        Vector2? best = null;
        float min = float.MaxValue;
        for (int i = -1; i < 2 * near.Count; i++)
        {
            float x = home.X;
            if (i >= 0) x = (i % 2 == 0 ? near[i / 2].X - bar.Width - Gap : near[i / 2].Right + Gap) - bar.X;
            for (int k = -1; k < 2 * near.Count; k++)
            {
                float y = home.Y;
                if (k >= 0) y = (k % 2 == 0 ? near[k / 2].Y - bar.Height - Gap : near[k / 2].Bottom + Gap) - bar.Y;
                var to = new Vector2(x, y);
                float distance = GetMoveCost(to, home) + GetMoveCost(to, now) / 2;
                if (distance >= min || Vector2.Distance(to, home) > reach || !IsFree(Moved(bar, to))) continue;
                if (penalty > 0) distance += CountMismatches(Moved(bar, to).Middle) * penalty;
                if (distance >= min) continue;
                min = distance;
                best = to;
            }
        }
        return best;
    }

    bool IsFree(Box bar)
    {
        foreach (var other in near)
            if (Covers(bar, other)) return false;
        return true;
    }

    /// <summary>
    /// Returns how many heads would be nearer to another hero's bar than to their own bar, if the current bar were
    /// placed here. Bars of buildings don't count, because they are far above all heads.
    /// </summary>
    int CountMismatches(Vector2 bar)
    {
        if (placed >= heads.Count) return 0;
        int mismatches = 0;
        var own = heads[placed].Head;
        for (int i = 0; i < heads.Count; i++)
        {
            if (i == placed) continue;
            if (IsNearer(bar, heads[i].Bar, heads[i].Head) || IsNearer(heads[i].Bar, bar, own)) mismatches++;
        }
        return mismatches;
    }

    static bool IsNearer(Vector2 bar, Vector2 other, Vector2 head) =>
        Vector2.DistanceSquared(bar, head) < Vector2.DistanceSquared(other, head);

    static Box Moved(Box bar, Vector2 by) => new(bar.Position + by, bar.Size);

    /// <summary>
    /// Returns the distance between two places. Vertical distance counts double, because a bar that moves up is soon
    /// above another unit.
    /// </summary>
    static float GetMoveCost(Vector2 from, Vector2 to) => Math.Abs(to.X - from.X) + 2 * Math.Abs(to.Y - from.Y);

    /// <summary>
    /// Collects the bars in the order in which they are placed: the local hero's bar, the bars of other heroes from
    /// bottom to top, and the bars of buildings.
    /// </summary>
    void Gather()
    {
        bars.Clear();
        taken.Clear();
        foreach (var panel in panels)
            if (panel.IsShown)
                taken.Add(new(panel.Bounds.X, -BeyondScreen, panel.Bounds.Width, panel.Bounds.Bottom + BeyondScreen));
        panelCount = taken.Count;
        if (EntityViews.Instance is not { } views) return;
        for (int i = 0; i < views.Count; i++) views[i].GetComponent<CharacterUIMain>()?.Hang();
        for (int i = 0; i < views.Count; i++)
        {
            if (views[i] is not CharacterEntityView { Type: UnitType.Hero or UnitType.Tower or UnitType.Base } view)
                continue;
            if (view.GetComponent<CharacterUIMain>() is not { Bar: { Visible: true } bar } over) continue;
            var (left, right) = over.BarEdges;
            float x = bar.Position.X - view.BarRoom.X;
            float y = bar.Position.Y + view.BarRoom.Y - bar.Size.Y;
            bars.Add((view, over, new(x + left, y, right - left, bar.Size.Y)));
            if (view.Type == UnitType.Hero) taken.Add(FaceOf(view));
        }
        faceCount = taken.Count;
        bars.Sort(static (a, b) =>
        {
            int byRank = Rank(a.View) - Rank(b.View);
            return byRank != 0 ? byRank : b.Home.Y.CompareTo(a.Home.Y);
        });
        heads.Clear();
        foreach (var (view, _, rest) in bars)
        {
            if (view.Type != UnitType.Hero) continue;
            var face = FaceOf(view);
            heads.Add((new(face.Middle.X, face.Y), rest.Middle));
        }
    }

    static Box FaceOf(CharacterEntityView view) =>
        new Box(view.Face.Position - view.World.Bounds.Position, view.Face.Size).Shrink(-FaceMargin, 0, -FaceMargin, 0);

    /// <summary>Returns 0 for the local hero, 1 for other heroes and 2 for buildings.</summary>
    static int Rank(CharacterEntityView view)
    {
        if (view.Type != UnitType.Hero) return 2;
        return GameManager.IsLocalPlayer(view.Entity, true) ? 0 : 1;
    }

    static bool Covers(Box a, Box b) => a.X < b.Right && b.X < a.Right && a.Y < b.Bottom && b.Y < a.Bottom;
}
