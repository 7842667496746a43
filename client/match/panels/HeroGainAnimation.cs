using Velmora.Screen.Motion;

namespace Velmora.Client.Match;

/// <summary>Shows new levels and purchases of the local hero as pictures that fly across the screen.</summary>
static class HeroGainAnimation
{
    /// <summary>
    /// Duration in seconds, height of the curve in canvas units, and size of the picture at the hero.
    /// </summary>
    const float Duration = .5f, CurveHeight = 90, ScaleAtHero = .4f;

    /// <summary>
    /// Shows a new level: a picture of the button that has become available flies from the hero to the button's place.
    /// </summary>
    public static void FlyFromHero(Widget button)
    {
        var scene = button.Scene!;
        if (FindHeroChest(scene) is not { } hero) return;
        button.Alpha = 0;
        Fly(scene, button.Look, button.Size, hero, () => button.Bounds.Middle, static t => t, () => button.Alpha = 1);
    }

    /// <summary>Shows a purchase: the picture of the equipment flies from the pressed button to the hero.</summary>
    public static void FlyToHero(string look, Node button)
    {
        var scene = button.Scene!;
        var start = button.Bounds.Middle;
        if (FindHeroChest(scene) is { } firstPosition)
            Fly(scene, look, new(64), start, () => FindHeroChest(scene) ?? firstPosition, static t => 1 - t, null);
    }

    static Vector2? FindHeroChest(Scene scene)
    {
        if (GameManager.GetEntityTransform(GameManager.GetLocalPlayer()) is not { } hero) return null;
        return hero.World.Bounds.Position + hero.World.ToCanvas(hero.Ground, hero.Height + 1);
    }

    static void Fly(Scene scene, string look, Vector2 size, Vector2 start, Func<Vector2> getTarget,
        Func<float, float> getGrowth, Action? onArrival)
    {
        var canvas = scene.Root.Find("Canvas");
        var picture = canvas.Add(new Widget { Look = look, Size = size, Anchor = Vector2.Zero, Alpha = 0 });
        scene.App.Tweens.Run(picture, Duration, t =>
        {
            picture.Alpha = Math.Min(1, t * 8);
            picture.Scale = ScaleAtHero + (1 - ScaleAtHero) * getGrowth(t);
            picture.Position = Vector2.Lerp(start, getTarget(), t) - new Vector2(0, CurveHeight * 4 * t * (1 - t));
        }, Ease.InOut, onEnd: () =>
        {
            picture.Destroy();
            onArrival?.Invoke();
        });
    }
}
