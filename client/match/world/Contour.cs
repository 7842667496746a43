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
    static readonly (float, Color)[] rings = [(InkWidth, new(44, 24, 56)), (GoldWidth, new(255, 214, 64))];

    /// <summary>
    /// How far the hero may reach beyond its pose, for example when it leans after a hit, as a share of the picture.
    /// </summary>
    const float Margin = .12f;

    int figureNumber = -1;
    FigurePlace place;

    /// <summary>
    /// The part of the picture that contains the hero, as shares of its size. Drawing the whole picture would cost
    /// twice as much.
    /// </summary>
    Box drawnArea;

    /// <summary>Draws the hero's silhouette into a separate picture.</summary>
    internal void DrawSeparately(Painter painter)
    {
        figureNumber = painter.BeginFigure(out var corner);
        if (figureNumber < 0) return;
        place = hero.PlaceInFigure();
        drawnArea = (place.Area * (1 / EntityView.GetFigureSize(hero.World))).Enlarge(Margin)
            .Intersect(new(0, 0, 1, 1));
        hero.DrawSolid(painter, corner, place, hasShadow: false);
        painter.MakeSilhouette(corner);
    }

    /// <summary>Composes the outline from the silhouette.</summary>
    internal void Compose(Painter painter)
    {
        // Heroes that are drawn separately are translucent. The gold would show through and change their colours.
        if (figureNumber >= 0) painter.ComposeOutline(figureNumber, drawnArea, rings, hero.IsDrawnSeparately);
    }

    /// <summary>Draws the outline behind the hero.</summary>
    internal void Draw(Painter painter, Vector2 feet, float alpha)
    {
        if (figureNumber < 0) return;
        painter.DrawOutline(feet - place.Feet * place.Size, drawnArea, InkWidth, alpha, place.Size);
    }
}
