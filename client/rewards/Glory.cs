using Velmora.Screen.Motion;

namespace Velmora.Client.Rewards;

/// <summary>What is better than a moment ago leaps out of a light.</summary>
static class Glory
{
    const float Leaping = .4f, Lasts = 1.4f, Wide = 2.2f;

    /// <param name="core">of the thing: the light stands behind it</param>
    public static void On(Node thing, Node core, float wait = 0)
    {
        Shine(core, wait);
        thing.Scene!.App.Tweens.Run(thing, Leaping, t => thing.Scale = .4f + .6f * t, Ease.OutBack, wait);
    }

    public static void Shine(Node core, float wait = 0)
    {
        var light = core.AddBehind(new Widget { Look = "rays", Anchor = core.Anchor, Alpha = 0,
            At = core.At + core.Size * (new Vector2(.5f) - core.Pivot), Size = new(core.Size.X * Wide) });
        light.Attach(new Turning());
        core.Scene!.App.Tweens.Run(light, Lasts, t => (light.Alpha, light.Scale) = (Math.Min(1, 4 * (1 - t)), Math.Min(1, .2f + 5 * t)),
            Ease.Linear, wait, light.Destroy);
    }
}
