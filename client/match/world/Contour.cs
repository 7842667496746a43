using Velmora.Screen.Drawing;

namespace Velmora.Client.Match;

/// <summary>The golden outline of the local hero, by which the player finds it in a crowd.</summary>
sealed class Contour(EntityView hero)
{
    /// <summary>
    /// Distances in canvas units from the edge of the hero to the edge of the gold, and to the edge of the dark line
    /// around the gold.
    /// </summary>
    const float GoldWidth = 5, InkWidth = 7.5f;
    static readonly Color goldColour = new(255, 214, 64), inkColour = new(44, 24, 56);
    static readonly Vector2[] directions = [new(-.8f, -.8f), new(.8f, -.8f), new(-.8f, .8f), new(.8f, .8f)];

    /// <summary>
    /// How far the hero may reach beyond its pose, for example when it leans after a hit, as a share of the picture.
    /// </summary>
    const float Margin = .12f;

    /// <summary>
    /// A hero that has grown by up to this factor fits into the picture. A larger hero is drawn smaller in the picture,
    /// and the picture is enlarged on the screen.
    /// </summary>
    const float MaxScale = 1.2f;

    int figureNumber = -1;
    Vector2 feetInFigure;

    /// <summary>
    /// The part of the picture that contains the hero, as shares of its size. Drawing the whole picture would cost
    /// twice as much.
    /// </summary>
    Box drawnArea;

    /// <summary>Factor by which the picture is enlarged on the screen.</summary>
    float Size => Math.Max(1, hero.LookScale / EntityView.HeroScale / MaxScale);

    /// <summary>Draws the hero's silhouette into a separate picture.</summary>
    internal void DrawSeparately(Painter painter)
    {
        figureNumber = painter.BeginFigure(out var corner);
        if (figureNumber < 0) return;
        float originalScale = hero.LookScale;
        hero.LookScale /= Size;
        feetInFigure = hero.PlaceInFigure(out var area);
        drawnArea = (area * (1 / EntityView.GetFigureSize(hero.World))).Enlarge(Margin).Intersect(new(0, 0, 1, 1));
        hero.DrawSolid(painter, corner + feetInFigure, hasShadow: false);
        hero.LookScale = originalScale;
        painter.TintFigure(corner, Color.White);
    }

    /// <summary>Draws the outline: the hero's silhouette, shifted in several directions, behind the hero.</summary>
    internal void Draw(Painter painter, Vector2 feet, float alpha)
    {
        if (figureNumber < 0) return;
        feet -= feetInFigure * Size;
        foreach (var direction in directions)
            painter.DrawFigure(figureNumber, feet + direction * InkWidth, inkColour * alpha, drawnArea, Size);
        foreach (var direction in directions)
            painter.DrawFigure(figureNumber, feet + direction * GoldWidth, goldColour * alpha, drawnArea, Size);
        // Otherwise the gold would show through a translucent hero and change its colours.
        if (alpha < 1) painter.DrawFigure(figureNumber, feet, Color.White * alpha, drawnArea, Size);
    }
}
