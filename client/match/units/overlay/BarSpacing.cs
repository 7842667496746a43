using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>
/// A bar belongs to the head right below it. The own one never leaves its place. Where heroes stand so close that their bars would cover each
/// other, the others give way, by half a bar at most, and who finds no room so near has but the line of his life over him. They keep off faces
/// where they can. So it is in every picture: a bar that would have to pass over another one vanishes on this side of it and comes again on
/// the other.
/// </summary>
public sealed class BarSpacing : Component
{
    /// <summary>Canvas units between two bars, how quickly they make room, and how far one may be pushed at once without vanishing.</summary>
    const float Gap = 4, Haste = 18, Push = 24;

    /// <summary>Half a bar: farther from its head it would be taken for somebody else's. What lies on the screen's edge may push it so far.</summary>
    internal const float Reach = 75;
    const float FromRoof = 180;

    /// <summary>Nobody gets out over a roof.</summary>
    const float High = 1e4f;

    /// <summary>So much room they leave at each side of a face.</summary>
    const float Cheek = 8;

    /// <summary>So much farther a line goes rather than hang nearer to a head than that one's own bar. A whole bar never does.</summary>
    const float Strange = 200;

    /// <summary>Seconds for which a bar stays a line when there is room again, and what is seen of one that lies on others all the same.</summary>
    const float Calm = .5f, Pale = .5f;

    /// <summary>How quickly the bar of a mouse comes and goes.</summary>
    const float Fading = 8;

    /// <summary>The bars of heroes and buildings as they would hang if nobody stood near, with the names that are wider.</summary>
    readonly List<(CharacterEntityView View, CharacterUIMain Over, Box Home)> bars = [];

    /// <summary>What lies on the upper edge of the screen: bars would vanish below it.</summary>
    Node[] roofs = [];

    /// <summary>Where no bar may hang: below a roof, over the faces, and the bars that have their places already.</summary>
    readonly List<Box> taken = [];
    int roofCount, faceCount;

    /// <summary>The heads of heroes, and the middle of the bar over each, in the order of the bars; whose bar is being placed.</summary>
    readonly List<(Vector2 Head, Vector2 Bar)> heads = [];
    int placed;

    /// <summary>What of that is near enough to be in somebody's way.</summary>
    readonly List<Box> near = [];

    protected override void OnStart() =>
        roofs = [.. ((string[])["minimap", "top", "own", "shopBtn", "tipsObj", "skipTutorialObj"]).Select(id => Scene.Root.Seek(id)).OfType<Node>()];

    protected override void OnLateUpdate(float time)
    {
        Gather();
        for (placed = 0; placed < bars.Count; placed++)
        {
            var (view, over, rest) = bars[placed];
            var (bar, now, isOwn) = (over.Bar!, new Vector2(view.BarRoom.X, -view.BarRoom.Y), Rank(view) == 0);
            var home = LeaveRoofs(rest, view);
            var aim = isOwn ? home : FindRoom(rest, home, now, 0, float.MaxValue);
            over.Squeezed = aim == null ? Calm : over.Squeezed - time;
            if (over.IsLine)
            {
                rest = Moved(over.Line, new Vector2(bar.At.X, bar.At.Y - bar.Size.Y) - now);
                aim = FindRoom(rest, home, now, 0, Strange) ?? FindRoom(rest, home, now, faceCount, Strange);
            }
            if (aim == null) bar.Alpha = Math.Min(bar.Alpha, Pale);
            var room = Vector2.Lerp(now, aim ?? home, isOwn ? 1 : Math.Min(1, time * Haste));
            if (aim is { } free && IsTaken(Moved(rest, room)))
            {
                if (Way(free, now) > Push) bar.Alpha = 0;
                room = free;
            }
            taken.Add(Moved(rest, room));
            if (placed < heads.Count) heads[placed] = heads[placed] with { Bar = taken[^1].Middle };
            bar.At += room - now;
            view.BarRoom = room * new Vector2(1, -1);
        }
        if (EntityViews.Instance is not { } views) return;
        float fade = views.HasJumped ? 1 : time * Fading;
        for (int i = 0; i < views.Count; i++)
            if (views[i] is CharacterEntityView { Type: UnitType.Minion or UnitType.NPC } view
                && view.Component<CharacterUIMain>()?.Bar is { Visible: true } small)
                small.Alpha = Math.Clamp(small.Alpha + (CrossesFace(small.Place) ? -fade : fade), 0, 1);
    }

    bool CrossesFace(Box bar)
    {
        foreach (var (view, _, _) in bars)
            if (view.Type == UnitType.Hero && Covers(bar, view.Face)) return true;
        return false;
    }

    /// <summary>By another bar.</summary>
    bool IsTaken(Box bar)
    {
        for (int i = faceCount; i < taken.Count; i++)
            if (Covers(bar, taken[i])) return true;
        return false;
    }

    /// <summary>
    /// How far it must hang from where it belongs to be seen beside or below what lies on the screen's edge. The own one stays over its cat.
    /// </summary>
    Vector2 LeaveRoofs(Box bar, CharacterEntityView view)
    {
        float below = bar.Y;
        for (int i = 0; i < roofCount; i++)
            if (Covers(bar with { Y = below }, taken[i])) below = taken[i].Bottom + Gap;
        if (below == bar.Y) return default;
        near.Clear();
        near.AddRange(taken.GetRange(0, roofCount));
        if (view.Type == UnitType.Hero) near.Add(FaceOf(view));
        return (Rank(view) == 0 ? null : FindNearest(bar, default, default, FromRoof, 0)) ?? new(0, below - bar.Y);
    }

    /// <summary>The nearest place to its home, and to where it hangs: it moves elsewhere only for a much better one. Null: there is none.</summary>
    /// <param name="from">where those begin that are in the way; roofs always are</param>
    /// <param name="strange">how much farther it goes for each head that would have somebody else's bar nearer than its own</param>
    Vector2? FindRoom(Box bar, Vector2 home, Vector2 now, int from, float strange)
    {
        var around = Moved(bar, home).Inside(-Reach - Gap, -Reach - Gap, -Reach - Gap, -Reach - Gap);
        near.Clear();
        for (int i = 0; i < taken.Count; i++)
            if ((i < roofCount || i >= from) && Covers(around, taken[i])) near.Add(taken[i]);
        return FindNearest(bar, home, now, Reach, strange);
    }

    Vector2? FindNearest(Box bar, Vector2 home, Vector2 now, float reach, float strange)
    {
        var (best, least) = ((Vector2?)null, float.MaxValue);
        for (int i = -1; i < 2 * near.Count; i++)
        {
            float x = i < 0 ? home.X : (i % 2 == 0 ? near[i / 2].X - bar.Width - Gap : near[i / 2].Right + Gap) - bar.X;
            for (int k = -1; k < 2 * near.Count; k++)
            {
                float y = k < 0 ? home.Y : (k % 2 == 0 ? near[k / 2].Y - bar.Height - Gap : near[k / 2].Bottom + Gap) - bar.Y;
                var to = new Vector2(x, y);
                float way = Way(to, home) + Way(to, now) / 2;
                if (way >= least || Vector2.Distance(to, home) > reach || !IsFree(Moved(bar, to))) continue;
                if (strange > 0) way += Strangers(Moved(bar, to).Middle) * strange;
                if (way < least) (best, least) = (to, way);
            }
        }
        return best;
    }

    bool IsFree(Box bar)
    {
        foreach (var other in near) if (Covers(bar, other)) return false;
        return true;
    }

    /// <summary>How many heads would have somebody else's bar nearer than their own. Those of buildings are high above all heads.</summary>
    int Strangers(Vector2 bar)
    {
        if (placed >= heads.Count) return 0;
        int strangers = 0;
        var own = heads[placed].Head;
        for (int i = 0; i < heads.Count; i++)
            if (i != placed && (IsNearer(bar, heads[i].Bar, heads[i].Head) || IsNearer(heads[i].Bar, bar, own))) strangers++;
        return strangers;
    }

    static bool IsNearer(Vector2 bar, Vector2 other, Vector2 head) => Vector2.DistanceSquared(bar, head) < Vector2.DistanceSquared(other, head);

    static Box Moved(Box bar, Vector2 by) => new(bar.At + by, bar.Size);

    /// <summary>Higher up it would soon hang over somebody else: rather a way to the side that is twice as long.</summary>
    static float Way(Vector2 from, Vector2 to) => Math.Abs(to.X - from.X) + 2 * Math.Abs(to.Y - from.Y);

    /// <summary>The own bar first, then those of heroes, the lowest first, and then those of buildings.</summary>
    void Gather()
    {
        bars.Clear();
        taken.Clear();
        foreach (var roof in roofs)
            if (roof.IsShown) taken.Add(new(roof.Place.X, -High, roof.Place.Width, roof.Place.Bottom + High));
        roofCount = taken.Count;
        if (EntityViews.Instance is not { } views) return;
        for (int i = 0; i < views.Count; i++) views[i].Component<CharacterUIMain>()?.Hang();
        for (int i = 0; i < views.Count; i++)
        {
            if (views[i] is not CharacterEntityView { Type: UnitType.Hero or UnitType.Tower or UnitType.Base } view
                || view.Component<CharacterUIMain>() is not { Bar: { Visible: true } bar } over) continue;
            var (left, right) = over.BarEdges;
            bars.Add((view, over, new(bar.At.X - view.BarRoom.X + left, bar.At.Y + view.BarRoom.Y - bar.Size.Y, right - left, bar.Size.Y)));
            if (view.Type == UnitType.Hero) taken.Add(FaceOf(view));
        }
        faceCount = taken.Count;
        bars.Sort(static (a, b) => Rank(a.View) != Rank(b.View) ? Rank(a.View) - Rank(b.View) : b.Home.Y.CompareTo(a.Home.Y));
        heads.Clear();
        foreach (var (view, _, rest) in bars)
            if (view.Type == UnitType.Hero && FaceOf(view) is var face) heads.Add((new(face.Middle.X, face.Y), rest.Middle));
    }

    static Box FaceOf(CharacterEntityView view) => new Box(view.Face.At - view.World.Place.At, view.Face.Size).Inside(-Cheek, 0, -Cheek, 0);

    static int Rank(CharacterEntityView view) => view.Type != UnitType.Hero ? 2 : GameManager.IsLocalPlayer(view.Entity, true) ? 0 : 1;

    static bool Covers(Box a, Box b) => a.X < b.Right && b.X < a.Right && a.Y < b.Bottom && b.Y < a.Bottom;
}
