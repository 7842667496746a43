using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>
/// Heroes who fight each other stand so close that their bars would cover each other. The own one stays where it is, the
/// others give way to the side or upwards, whatever is nearer to their heads: each can be read.
/// </summary>
public sealed class BarSpacing : Component
{
    /// <summary>Canvas units between two bars, and how quickly they make room.</summary>
    const float Gap = 2, Haste = 10;

    /// <summary>So far below the own bar is the own face: no other bar hangs over that, either.</summary>
    const float Face = 80;

    /// <summary>How quickly the bar of a mouse comes and goes.</summary>
    const float Fading = 8;

    readonly List<(CharacterEntityView View, Box Bar)> heroes = [];

    protected override void OnLateUpdate(float time)
    {
        Gather();
        for (int i = 0; i < heroes.Count; i++)
        {
            var (view, rest) = heroes[i];
            var bar = FindRoom(rest, new(rest.X + view.BarRoom.X, rest.Y - view.BarRoom.Y), i);
            heroes[i] = (view, bar);
            view.BarRoom += (new Vector2(bar.X - rest.X, rest.Y - bar.Y) - view.BarRoom) * Math.Min(1, time * Haste);
        }
        if (EntityViews.Instance is not { } views) return;
        for (int i = 0; i < views.Count; i++)
            if (views[i] is CharacterEntityView { Type: UnitType.Minion or UnitType.NPC } view
                && view.Component<CharacterUIMain>()?.Bar is { Visible: true } small)
                small.Alpha = Math.Clamp(small.Alpha + (CrossesFace(small.Place) ? -time : time) * Fading, 0, 1);
    }

    bool CrossesFace(Box bar)
    {
        foreach (var (view, _) in heroes)
            if (Covers(bar, view.Face)) return true;
        return false;
    }

    /// <summary>The nearest free place beside or above the one where it belongs.</summary>
    /// <param name="now">where it hangs: it moves elsewhere only for a much better place</param>
    /// <param name="placed">so many have their places already</param>
    Box FindRoom(Box rest, Vector2 now, int placed)
    {
        var (best, least) = (rest, float.PositiveInfinity);
        for (var row = rest; ; )
        {
            for (int k = -1; k < 2 * placed; k++)
            {
                float x = k < 0 ? rest.X : k % 2 == 0 ? heroes[k / 2].Bar.X - rest.Width - Gap : heroes[k / 2].Bar.Right + Gap;
                float way = Way(new(x, row.Y), rest.At) + Way(new(x, row.Y), now) / 2;
                if (way < least && Blocker(row with { X = x }, placed) < 0) (best, least) = (row with { X = x }, way);
            }
            int first = Blocker(row, placed);
            if (first < 0) return best;
            row = row with { Y = heroes[first].Bar.Y - row.Height - Gap };
        }
    }

    static float Way(Vector2 from, Vector2 to) => Math.Abs(to.X - from.X) + Math.Abs(to.Y - from.Y);

    /// <summary>The lowest of those that are in the way; -1 for none.</summary>
    int Blocker(Box bar, int placed)
    {
        int first = -1;
        for (int k = 0; k < placed; k++)
            if (Covers(bar, heroes[k].Bar) && (first < 0 || heroes[k].Bar.Y > heroes[first].Bar.Y)) first = k;
        return first;
    }

    /// <summary>The bars as they would hang if nobody stood near, the own one first, then the lowest.</summary>
    void Gather()
    {
        heroes.Clear();
        if (EntityViews.Instance is not { } views) return;
        for (int i = 0; i < views.Count; i++)
            if (views[i] is CharacterEntityView { Type: UnitType.Hero } view && view.Component<CharacterUIMain>() is { Bar: { Visible: true } bar } over)
                heroes.Add((view, new(bar.At.X - view.BarRoom.X, bar.At.Y + view.BarRoom.Y - bar.Size.Y,
                    over.BarWidth, bar.Size.Y + (IsOwn(view) ? Face : 0))));
        heroes.Sort(static (a, b) => IsOwn(a.View) != IsOwn(b.View) ? IsOwn(b.View).CompareTo(IsOwn(a.View)) : b.Bar.Y.CompareTo(a.Bar.Y));
    }

    static bool IsOwn(EntityView view) => GameManager.IsLocalPlayer(view.Entity, true);

    static bool Covers(Box a, Box b) => a.X < b.Right && b.X < a.Right && a.Y < b.Bottom && b.Y < a.Bottom;
}
