using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>
/// Keeps health bars off each other and off heroes' faces. The local hero's bar stays in place. The others move by
/// up to half their width; if that isn't enough, only a thin line with the hero's health is shown. Bars never slide
/// over each other: they vanish on one side and appear again on the other.
/// </summary>
public sealed class BarSpacing : Component
{
    /// <summary>
    /// Canvas units between two bars, the share of a move that is done per second, and the longest move without
    /// vanishing.
    /// </summary>
    const float Gap = 4, MoveRate = 18, Push = 24;

    /// <summary>
    /// Half the width of a bar, in canvas units. Farther from its head, players would take it for somebody
    /// else's. Only panels at the edge of the screen may push it farther.
    /// </summary>
    internal const float Reach = 75;
    const float PanelReach = 180;

    /// <summary>Extends the panels upwards, so that no bar escapes above them.</summary>
    const float BeyondScreen = 1e4f;

    /// <summary>Canvas units that bars keep free on both sides of a face.</summary>
    const float FaceMargin = 8;

    /// <summary>
    /// How much farther a line moves, in canvas units, rather than hang nearer to another hero's
    /// head than that hero's own bar. A whole bar never hangs there.
    /// </summary>
    const float MismatchPenalty = 200;

    /// <summary>
    /// Seconds for which a bar stays a line after there is room again, and the opacity of a bar that has to cover
    /// others.
    /// </summary>
    const float LineTime = .5f, Pale = .5f;

    /// <summary>Rate per second at which a minion's bar fades in and out.</summary>
    const float Fading = 8;

    /// <summary>
    /// The bars of heroes and buildings, where they would hang if nobody stood near. Names can make them wider.
    /// </summary>
    readonly List<(CharacterEntityView View, CharacterUIMain Over, Box Home)> bars = [];

    /// <summary>Panels at the upper edge of the screen, which would cover bars.</summary>
    Node[] panels = [];

    /// <summary>Areas where no bar may hang: behind panels, over faces, and on bars that are placed already.</summary>
    readonly List<Box> taken = [];
    int panelCount, faceCount;

    /// <summary>
    /// The head of each hero and the middle of its bar, in the order of the bars, and the index of the bar that is
    /// being placed.
    /// </summary>
    readonly List<(Vector2 Head, Vector2 Bar)> heads = [];
    int placed;

    /// <summary>The taken areas near the bar that is being placed.</summary>
    readonly List<Box> near = [];

    protected override void OnStart() =>
        panels = [.. ((string[])["minimap", "top", "own", "shopBtn", "tipsObj",
            "skipTutorialObj"]).Select(id => Scene.Root.FindOrNull(id)).OfType<Node>()];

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
            if (views[i] is CharacterEntityView { Type: UnitType.Minion or UnitType.NPC } view
                && view.GetComponent<CharacterUIMain>()?.Bar is { Visible: true } small)
                small.Alpha = Math.Clamp(small.Alpha + (CrossesFace(small.Bounds) ? -fade : fade), 0, 1);
    }

    bool CrossesFace(Box bar)
    {
        foreach (var (view, _, _) in bars)
            if (view.Type == UnitType.Hero && Covers(bar, view.Face)) return true;
        return false;
    }

    /// <summary>Returns whether another bar hangs there.</summary>
    bool IsTaken(Box bar)
    {
        for (int i = faceCount; i < taken.Count; i++)
            if (Covers(bar, taken[i])) return true;
        return false;
    }

    /// <summary>
    /// Returns how far a bar must move to be visible beside or below the panels at the screen's edge. The local hero's
    /// bar only moves down.
    /// </summary>
    Vector2 ClearPanels(Box bar, CharacterEntityView view)
    {
        float below = bar.Y;
        for (int i = 0; i < panelCount; i++)
            if (Covers(bar with { Y = below }, taken[i])) below = taken[i].Bottom + Gap;
        if (below == bar.Y) return default;
        near.Clear();
        near.AddRange(taken.GetRange(0, panelCount));
        if (view.Type == UnitType.Hero) near.Add(FaceOf(view));
        return (Rank(view) == 0 ? null : FindNearest(bar, default, default, PanelReach, 0)) ?? new(0, below - bar.Y);
    }

    /// <summary>
    /// Returns the free place nearest to the bar's home and to where it hangs now, so that it
    /// only moves for a much better one. Null if there is none.
    /// </summary>
    /// <param name="from">index of the first taken area to avoid; panels are always avoided</param>
    /// <param name="penalty">
    /// how much farther the bar moves for each head that would have another hero's bar nearer than its own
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
        var (best, min) = ((Vector2?)null, float.MaxValue);
        for (int i = -1; i < 2 * near.Count; i++)
        {
            float x = i < 0 ? home.X : (i % 2 == 0 ? near[i / 2].X - bar.Width - Gap : near[i / 2].Right + Gap) - bar.X;
            for (int k = -1; k < 2 * near.Count; k++)
            {
                float y = k < 0 ? home.Y
                    : (k % 2 == 0 ? near[k / 2].Y - bar.Height - Gap : near[k / 2].Bottom + Gap) - bar.Y;
                var to = new Vector2(x, y);
                float distance = GetMoveCost(to, home) + GetMoveCost(to, now) / 2;
                if (distance >= min || Vector2.Distance(to, home) > reach || !IsFree(Moved(bar, to))) continue;
                if (penalty > 0) distance += CountMismatches(Moved(bar, to).Middle) * penalty;
                if (distance < min) (best, min) = (to, distance);
            }
        }
        return best;
    }

    bool IsFree(Box bar)
    {
        foreach (var other in near) if (Covers(bar, other)) return false;
        return true;
    }

    /// <summary>
    /// Returns how many heads would have another hero's bar nearer than their own. The bars of buildings hang far above
    /// all heads.
    /// </summary>
    int CountMismatches(Vector2 bar)
    {
        if (placed >= heads.Count) return 0;
        int mismatches = 0;
        var own = heads[placed].Head;
        for (int i = 0; i < heads.Count; i++)
            if (i != placed && (IsNearer(bar, heads[i].Bar, heads[i].Head) || IsNearer(heads[i].Bar, bar, own)))
                mismatches++;
        return mismatches;
    }

    static bool IsNearer(Vector2 bar, Vector2 other, Vector2 head) =>
        Vector2.DistanceSquared(bar, head) < Vector2.DistanceSquared(other, head);

    static Box Moved(Box bar, Vector2 by) => new(bar.Position + by, bar.Size);

    /// <summary>
    /// Returns the distance between two places. Height counts double, because higher up a bar soon hangs over somebody
    /// else.
    /// </summary>
    static float GetMoveCost(Vector2 from, Vector2 to) => Math.Abs(to.X - from.X) + 2 * Math.Abs(to.Y - from.Y);

    /// <summary>
    /// Collects the bars in the order in which they are placed: the local hero's, those of other heroes from bottom to
    /// top, and those of buildings.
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
            if (views[i] is not CharacterEntityView { Type: UnitType.Hero or UnitType.Tower or UnitType.Base } view
                || view.GetComponent<CharacterUIMain>() is not { Bar: { Visible: true } bar } over) continue;
            var (left, right) = over.BarEdges;
            bars.Add((view, over, new(bar.Position.X - view.BarRoom.X + left,
                bar.Position.Y + view.BarRoom.Y - bar.Size.Y, right - left, bar.Size.Y)));
            if (view.Type == UnitType.Hero) taken.Add(FaceOf(view));
        }
        faceCount = taken.Count;
        bars.Sort(static (a, b) => Rank(a.View) != Rank(b.View) ? Rank(a.View) - Rank(b.View)
            : b.Home.Y.CompareTo(a.Home.Y));
        heads.Clear();
        foreach (var (view, _, rest) in bars)
            if (view.Type == UnitType.Hero && FaceOf(view) is var face)
                heads.Add((new(face.Middle.X, face.Y), rest.Middle));
    }

    static Box FaceOf(CharacterEntityView view) =>
        new Box(view.Face.Position - view.World.Bounds.Position, view.Face.Size).Shrink(-FaceMargin, 0, -FaceMargin, 0);

    static int Rank(CharacterEntityView view) =>
        view.Type != UnitType.Hero ? 2 : GameManager.IsLocalPlayer(view.Entity, true) ? 0 : 1;

    static bool Covers(Box a, Box b) => a.X < b.Right && b.X < a.Right && a.Y < b.Bottom && b.Y < a.Bottom;
}
