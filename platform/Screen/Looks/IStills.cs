using SkiaSharp;

namespace Velmora.Screen.Looks;

/// <summary>The game's own pictures, which are no widgets: it knows what a look such as "cat/dianmao:walk" means, see <see cref="Look.Family"/>.</summary>
public interface IStills
{
    bool Knows(Look look);

    /// <summary>What a look covers when it is drawn for this box.</summary>
    Box Reach(Look look, Box box, LookDetail detail);

    /// <param name="box">in canvas units</param>
    void Draw(SKCanvas canvas, Look look, SKRect box, LookDetail detail, LookBook book);
}
