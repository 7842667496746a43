using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>
/// Heroes who fight each other stand so close that their bars would cover each other, and their faces. The own bar has the first choice,
/// the others give way to the side or upwards, whatever is nearer to their heads: each can be read, and each face be seen. So it is in
/// every picture: a bar that would have to pass over another one vanishes on this side of it and comes again on the other.
/// </summary>
public sealed class BarSpacing : Component
{
    /// <summary>Canvas units between two bars, how quickly they make room, and how far one may be pushed at once without vanishing.</summary>
    const float Gap = 4, Haste = 18, Push = 24;

    /// <summary>Nobody gets out over a roof.</summary>
    const float High = 1e4f;

    /// <summary>So much room they leave at each side of a face.</summary>
    const float Cheek = 8;

    /// <summary>How quickly the bar of a mouse comes and goes.</summary>
    const float Fading = 8;

    /// <summary>The bars of heroes and buildings as they would hang if nobody stood near, with the names that are wider.</summary>
    readonly List<(CharacterEntityView View, Node Node, Box Home)> bars = [];

    /// <summary>What lies on the upper edge of the screen: bars would vanish below it.</summary>
    Node[] roofs = [];

    /// <summary>Where no bar may hang: below a roof, over the faces, and the bars that have their places already.</summary>
    readonly List<Box> taken = [];
    int roofCount, faceCount;

    protected override void OnStart() =>
        roofs = [.. ((string[])["minimap", "top", "own", "shopBtn"]).Select(id => Scene.Root.Seek(id)).OfType<Node>()];

    protected override void OnLateUpdate(float time)
    {
        Gather();
        foreach (var (view, bar, rest) in bars)
        {
            var now = new Vector2(rest.X + view.BarRoom.X, rest.Y - view.BarRoom.Y);
            var aim = FindRoom(rest, now);
            var next = new Box(Vector2.Lerp(now, aim.At, Math.Min(1, time * Haste)), rest.Size);
            if (CrossesBar(next))
            {
                next = aim;
                if (Way(aim.At, now) > Push) bar.Alpha = 0;
            }
            taken.Add(next);
            var room = new Vector2(next.X - rest.X, rest.Y - next.Y);
            bar.At += (room - view.BarRoom) * new Vector2(1, -1);
            view.BarRoom = room;
        }
        if (EntityViews.Instance is not { } views) return;
        for (int i = 0; i < views.Count; i++)
            if (views[i] is CharacterEntityView { Type: UnitType.Minion or UnitType.NPC } view
                && view.Component<CharacterUIMain>()?.Bar is { Visible: true } small)
                small.Alpha = Math.Clamp(small.Alpha + (CrossesFace(small.Place) ? -time : time) * Fading, 0, 1);
    }

    bool CrossesFace(Box bar)
    {
        foreach (var (view, _, _) in bars)
            if (view.Type == UnitType.Hero && Covers(bar, view.Face)) return true;
        return false;
    }

    bool CrossesBar(Box bar)
    {
        for (int i = faceCount; i < taken.Count; i++)
            if (Covers(bar, taken[i])) return true;
        return false;
    }

    /// <summary>The nearest free place beside or above the one where it belongs.</summary>
    /// <param name="now">where it hangs: it moves elsewhere only for a much better place</param>
    Box FindRoom(Box rest, Vector2 now)
    {
        var (best, least) = (rest, float.PositiveInfinity);
        for (var row = BelowRoofs(rest); ; )
        {
            for (int k = -1; k < 2 * taken.Count; k++)
            {
                float x = k < 0 ? rest.X : k % 2 == 0 ? taken[k / 2].X - rest.Width - Gap : taken[k / 2].Right + Gap;
                float way = Way(new(x, row.Y), rest.At) + Way(new(x, row.Y), now) / 2;
                if (way < least && Blocker(row with { X = x }) < 0) (best, least) = (row with { X = x }, way);
            }
            int first = Blocker(row);
            if (first < 0 || first < roofCount) return best;
            row = row with { Y = taken[first].Y - row.Height - Gap };
        }
    }

    Box BelowRoofs(Box bar)
    {
        for (int k = 0; k < roofCount; k++)
            if (Covers(bar, taken[k])) bar = bar with { Y = taken[k].Bottom + Gap };
        return bar;
    }

    /// <summary>Higher up it would soon hang over somebody else: rather a way to the side that is twice as long.</summary>
    static float Way(Vector2 from, Vector2 to) => Math.Abs(to.X - from.X) + 2 * Math.Abs(to.Y - from.Y);

    /// <summary>The lowest of those that are in the way; -1 for none.</summary>
    int Blocker(Box bar)
    {
        int first = -1;
        for (int k = 0; k < taken.Count; k++)
            if (Covers(bar, taken[k]) && (first < 0 || taken[k].Y > taken[first].Y)) first = k;
        return first;
    }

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
            bars.Add((view, bar, new(bar.At.X - view.BarRoom.X + left, bar.At.Y + view.BarRoom.Y - bar.Size.Y, right - left, bar.Size.Y)));
            if (view.Type == UnitType.Hero) taken.Add(new Box(view.Face.At - view.World.Place.At, view.Face.Size).Inside(-Cheek, 0, -Cheek, 0));
        }
        faceCount = taken.Count;
        bars.Sort(static (a, b) => Rank(a.View) != Rank(b.View) ? Rank(a.View) - Rank(b.View) : b.Home.Y.CompareTo(a.Home.Y));
    }

    static int Rank(CharacterEntityView view) => view.Type != UnitType.Hero ? 2 : GameManager.IsLocalPlayer(view.Entity, true) ? 0 : 1;

    static bool Covers(Box a, Box b) => a.X < b.Right && b.X < a.Right && a.Y < b.Bottom && b.Y < a.Bottom;
}
