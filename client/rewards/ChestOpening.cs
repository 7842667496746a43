using Velmora.Screen.Motion;

namespace Velmora.Client.Rewards;

/// <summary>
/// Animates chests and gifts that open: they shake, the lid flies off, and they fade away while the contents appear.
/// </summary>
static class ChestOpening
{
    public const float Shaking = .4f, Flying = .5f;

    public static void Shake(Node box, Action then)
    {
        var (place, far) = (box.Position, box.Size.X / 26);
        box.Scene!.App.Tweens.Run(box, Shaking, t =>
        {
            box.Position = place + new Vector2(MathF.Sin(t * 8 * MathF.PI) * far * t, 0);
            box.Scale = 1 + .1f * t;
        }, Ease.Linear, then: then);
    }

    public static void Fly(Node box, Widget lid, Action then)
    {
        var (place, far) = (lid.Position, box.Size.X);
        box.Scene!.App.Tweens.Run(box, Flying, t =>
        {
            lid.Position = place + new Vector2(t, -1.8f * t + .6f * t * t) * far;
            lid.Rotation = 200 * t;
            lid.Alpha = Math.Min(1, 3 - 3 * t);
            box.Alpha = Math.Min(1, 2 - 2 * t);
        }, Ease.Linear, then: then);
    }
}
