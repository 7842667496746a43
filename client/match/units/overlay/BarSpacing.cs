using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>
/// Heroes who fight each other stand so close that their bars would cover each other. The own one stays where it is, the
/// others give way upwards: each can be read.
/// </summary>
public sealed class BarSpacing : Component
{
    /// <summary>Canvas units between two bars, and how quickly they make room.</summary>
    const float Gap = 2, Haste = 10;

    /// <summary>So far below the own bar is the own face: no other bar hangs over that, either.</summary>
    const float Face = 80;

    readonly List<(EntityView View, Box Bar)> heroes = [];

    protected override void OnLateUpdate(float time)
    {
        Gather();
        for (int i = 0; i < heroes.Count; i++)
        {
            var (view, rest) = heroes[i];
            var bar = rest;
            // Above one it may meet another, so it begins anew.
            for (int k = 0; k < i; k++)
                if (Covers(bar, heroes[k].Bar)) (bar, k) = (bar with { Y = heroes[k].Bar.Y - bar.Height - Gap }, -1);
            heroes[i] = (view, bar);
            view.BarRoom += (rest.Y - bar.Y - view.BarRoom) * Math.Min(1, time * Haste);
        }
    }

    /// <summary>The bars as they would hang if nobody stood near, the own one first, then the lowest.</summary>
    void Gather()
    {
        heroes.Clear();
        if (EntityViews.Instance is not { } views) return;
        for (int i = 0; i < views.Count; i++)
            if (views[i] is CharacterEntityView { Type: UnitType.Hero } view && view.Component<CharacterUIMain>() is { Bar: { Visible: true } bar } over)
                heroes.Add((view, new(bar.At.X, bar.At.Y + view.BarRoom - bar.Size.Y, over.BarWidth, bar.Size.Y + (IsOwn(view) ? Face : 0))));
        heroes.Sort(static (a, b) => IsOwn(a.View) != IsOwn(b.View) ? IsOwn(b.View).CompareTo(IsOwn(a.View)) : b.Bar.Y.CompareTo(a.Bar.Y));
    }

    static bool IsOwn(EntityView view) => GameManager.IsLocalPlayer(view.Entity, true);

    static bool Covers(Box a, Box b) => a.X < b.Right && b.X < a.Right && a.Y < b.Bottom && b.Y < a.Bottom;
}
