using Velmora.Screen.Motion;

namespace Velmora.Client.Rewards;

/// <summary>
/// Animates chests and gifts that open: they shake, the lid flies off, and they fade away while the contents appear.
/// </summary>
static class ChestOpening
{
    public const float ShakeTime = .4f, FlyTime = .5f;

    public static void Shake(Node box, Action onEnd)
    {
        var (start, distance) = (box.Position, box.Size.X / 26);
        box.Scene!.App.Tweens.Run(box, ShakeTime, t =>
        {
            box.Position = start + new Vector2(MathF.Sin(t * 8 * MathF.PI) * distance * t, 0);
            box.Scale = 1 + .1f * t;
        }, Ease.Linear, onEnd: onEnd);
    }

    /// <summary>Lets the lid fly off, and fades out the box.</summary>
    public static void FlyOpen(Node box, Widget lid, Action onEnd)
    {
        var (start, distance) = (lid.Position, box.Size.X);
        box.Scene!.App.Tweens.Run(box, FlyTime, t =>
        {
            lid.Position = start + new Vector2(t, -1.8f * t + .6f * t * t) * distance;
            lid.Rotation = 200 * t;
            lid.Alpha = Math.Min(1, 3 - 3 * t);
            box.Alpha = Math.Min(1, 2 - 2 * t);
        }, Ease.Linear, onEnd: onEnd);
    }
}
