using Velmora.Screen.Motion;

namespace Velmora.Client.Match;

/// <summary>Shows what the local hero gains as a picture that flies to its place.</summary>
static class HeroGainAnimation
{
    /// <summary>
    /// Duration in seconds, height of the curve in canvas units, and size of the picture at the hero.
    /// </summary>
    const float Lasts = .5f, Bend = 90, Small = .4f;

    /// <summary>Shows a new level, which flies from the hero to the button that spends it.</summary>
    public static void FromHero(Widget place)
    {
        if (FindHeroChest(place.Scene!) is not { } hero) return;
        place.Alpha = 0;
        Fly(place.Scene!, place.Look, place.Size, hero, () => place.Bounds.Middle, static t => t,
            () => place.Alpha = 1);
    }

    /// <summary>Shows a purchase, which flies from its button to the hero.</summary>
    public static void ToHero(string look, Node from)
    {
        var (scene, start) = (from.Scene!, from.Bounds.Middle);
        if (FindHeroChest(scene) is { } first)
            Fly(scene, look, new(64), start, () => FindHeroChest(scene) ?? first, static t => 1 - t, null);
    }

    static Vector2? FindHeroChest(Scene scene) =>
        GameManager.GetEntityTransform(GameManager.GetLocalPlayer()) is { } hero
        ? hero.World.Bounds.Position + hero.World.ToCanvas(hero.Ground, hero.Height + 1) : null;

    static void Fly(Scene scene, string look, Vector2 size, Vector2 from, Func<Vector2> to, Func<float, float> grown,
        Action? then)
    {
        var piece = scene.Root.Find("Canvas").Add(new Widget { Look = look, Size = size, Anchor = Vector2.Zero,
            Alpha = 0 });
        scene.App.Tweens.Run(piece, Lasts, t =>
        {
            (piece.Alpha, piece.Scale) = (Math.Min(1, t * 8), Small + (1 - Small) * grown(t));
            piece.Position = Vector2.Lerp(from, to(), t) - new Vector2(0, Bend * 4 * t * (1 - t));
        }, Ease.InOut, then: () =>
        {
            piece.Destroy();
            then?.Invoke();
        });
    }
}
