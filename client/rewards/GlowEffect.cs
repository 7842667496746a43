using Velmora.Screen.Motion;

namespace Velmora.Client.Rewards;

/// <summary>
/// Highlights a widget whose content has just improved: the widget grows quickly in front of a light.
/// </summary>
static class GlowEffect
{
    const float LeapTime = .4f, LightTime = 1.4f, LightScale = 2.2f;

    /// <param name="core">the part of the widget that has the light behind it</param>
    public static void Highlight(Node widget, Node core, float delay = 0)
    {
        Shine(core, delay);
        widget.Scene!.App.Tweens.Run(widget, LeapTime, t => widget.Scale = .4f + .6f * t, Ease.OutBack, delay);
    }

    /// <summary>Shows a rotating light behind a widget for a moment.</summary>
    public static void Shine(Node core, float delay = 0)
    {
        var light = core.AddBehind(new Widget { Look = "rays", Anchor = core.Anchor, Alpha = 0,
            Position = core.Position + core.Size * (new Vector2(.5f) - core.Pivot),
            Size = new(core.Size.X * LightScale) });
        light.Attach(new SlowRotation());
        core.Scene!.App.Tweens.Run(light, LightTime,
            t => (light.Alpha, light.Scale) = (Math.Min(1, 4 * (1 - t)), Math.Min(1, .2f + 5 * t)),
            Ease.Linear, delay, light.Destroy);
    }
}
