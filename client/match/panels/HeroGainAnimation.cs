using Velmora.Screen.Motion;

namespace Velmora.Client.Match;

/// <summary>Shows new levels and purchases of the local hero as pictures that fly across the screen.</summary>
static class HeroGainAnimation
{
    /// <summary>
    /// Duration in seconds, height of the curve in canvas units, and size of the picture at the hero.
    /// </summary>
    const float Lasts = .5f, Bend = 90, Small = .4f;

    /// <summary>
    /// Shows a new level: the picture of a button that can now be used flies from the hero to its place.
    /// </summary>
    public static void FromHero(Widget place)
    {
        var scene = place.Scene!;
        if (FindHeroChest(scene) is not { } hero) return;
        place.Alpha = 0;
        Fly(scene, place.Look, place.Size, hero, () => place.Bounds.Middle, static t => t, () => place.Alpha = 1);
    }

    /// <summary>Shows a purchase: the picture of the equipment flies from the pressed button to the hero.</summary>
    public static void ToHero(string look, Node from)
    {
        var scene = from.Scene!;
        var start = from.Bounds.Middle;
        if (FindHeroChest(scene) is { } first)
            Fly(scene, look, new(64), start, () => FindHeroChest(scene) ?? first, static t => 1 - t, null);
    }

    static Vector2? FindHeroChest(Scene scene)
    {
        if (GameManager.GetEntityTransform(GameManager.GetLocalPlayer()) is not { } hero) return null;
        return hero.World.Bounds.Position + hero.World.ToCanvas(hero.Ground, hero.Height + 1);
    }

    static void Fly(Scene scene, string look, Vector2 size, Vector2 from, Func<Vector2> to, Func<float, float> grown,
        Action? then)
    {
        var canvas = scene.Root.Find("Canvas");
        var piece = canvas.Add(new Widget { Look = look, Size = size, Anchor = Vector2.Zero, Alpha = 0 });
        scene.App.Tweens.Run(piece, Lasts, t =>
        {
            piece.Alpha = Math.Min(1, t * 8);
            piece.Scale = Small + (1 - Small) * grown(t);
            piece.Position = Vector2.Lerp(from, to(), t) - new Vector2(0, Bend * 4 * t * (1 - t));
        }, Ease.InOut, then: () =>
        {
            piece.Destroy();
            then?.Invoke();
        });
    }
}
