using Velmora.Screen.Drawing;
using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>
/// Shows a tower's range to a hero nearby. The circle is green while the tower has other targets, yellow if the hero is
/// only close to the range, and red if the tower may shoot at the hero.
/// </summary>
public sealed class RangeWarningUI : Component
{
    static readonly Color green = new(124, 255, 106), yellow = new(255, 235, 4), red = new(255, 58, 58);

    float radius;

    /// <summary>
    /// The colour of the circle; null while it is hidden. The match repeats <see cref="EventShowRangeCircle"/> several
    /// times a second, so a missed or mispredicted event is soon corrected.
    /// </summary>
    internal Color? CircleColour { get; private set; }

    EntityView View => (EntityView)Node;

    internal static void Subscribe(UnitEvents events)
    {
        events.Route<RangeWarningUI, EventShowRangeCircle>(e => e.Owner,
            (component, e) => component.OnShowRangeCircle(e));
        events.RouteToAll<RangeWarningUI, EventGameEnded>((component, _) => component.CircleColour = null);
    }

    void OnShowRangeCircle(in EventShowRangeCircle e)
    {
        if (!e.Player.IsNone && !GameManager.IsLocalPlayer(e.Player, true)) return;
        CircleColour = ColourOf(e);
        radius = e.Range.ToFloat();
    }

    static Color? ColourOf(in EventShowRangeCircle e)
    {
        if (!e.InRange && !e.NearRange) return null;
        if (e.SafeInRange) return green;
        return e.InRange ? red : yellow;
    }

    internal void Draw(Painter painter)
    {
        if (CircleColour is { } colour) View.World.DrawRing(painter, "reach", View.Ground, radius, colour);
    }
}
