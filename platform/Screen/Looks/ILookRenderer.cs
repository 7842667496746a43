using SkiaSharp;

namespace Velmora.Screen.Looks;

/// <summary>
/// Draws the looks that aren't pieces of the widget sheets. The game implements this, because
/// it knows what a look such as "cat/dianmao:walk" means. See <see cref="Look.Category"/>.
/// </summary>
public interface ILookRenderer
{
    bool CanDraw(Look look);

    /// <summary>Returns the area that a look covers when it is drawn for this box.</summary>
    Box GetDrawnArea(Look look, Box box, LookDetail detail);

    /// <param name="box">in canvas units</param>
    void Draw(SKCanvas canvas, Look look, SKRect box, LookDetail detail, LookCache lookCache);
}
