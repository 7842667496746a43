using Microsoft.Xna.Framework.Graphics;
using Velmora.Screen.Pictures;

namespace Velmora.Screen.Drawing;

/// <summary>
/// Draws figures to a separate texture, and then copies each figure as a whole. Otherwise the parts
/// of a translucent figure would show through each other. The texture of one rendered frame is used
/// in the next frame. Players don't notice the delay, and the graphics card never has to wait.
/// </summary>
public sealed partial class Painter
{
    const int Across = 4, MaxGroups = 12;

    /// <summary>
    /// Length of the transition from an opaque head to a translucent body, as a share of the figure's height.
    /// </summary>
    const float Soft = .12f;

    static readonly BlendState onFigure = new()
    {
        ColorSourceBlend = Blend.DestinationAlpha, ColorDestinationBlend = Blend.InverseSourceAlpha,
        AlphaSourceBlend = Blend.Zero, AlphaDestinationBlend = Blend.One
    };

    readonly RenderTarget2D?[] groups = new RenderTarget2D?[2];
    RenderTargetBinding[] behind = [];
    int cell, grouped, turn;

    /// <param name="size">the size of one figure, in canvas units</param>
    public void BeginFigures(float size)
    {
        Flush();
        cell = (int)MathF.Ceiling(size * PixelsPerUnit);
        turn = 1 - turn;
        if (groups[turn]?.Width != cell * Across)
        {
            groups[turn]?.Dispose();
            groups[turn] = new RenderTarget2D(device, cell * Across, cell * (MaxGroups / Across),
                false, SurfaceFormat.Color, DepthFormat.None).UseBgra();
        }
        if (behind.Length != device.RenderTargetCount) behind = new RenderTargetBinding[device.RenderTargetCount];
        device.GetRenderTargets(behind);
        device.SetRenderTarget(groups[turn]);
        device.Clear(Color.Transparent);
        Open();
        grouped = 0;
    }

    /// <summary>
    /// Returns the number of the next figure's cell and its upper
    /// left corner in canvas units, or −1 if no cell is left.
    /// </summary>
    public int BeginFigure(out Vector2 at)
    {
        at = new Vector2(grouped % Across, grouped / Across) * cell / PixelsPerUnit;
        return grouped < MaxGroups ? grouped++ : -1;
    }

    /// <summary>Colours the figure that was drawn last, but not the area around it.</summary>
    /// <param name="at">the upper left corner of the figure's cell</param>
    public void TintFigure(Vector2 at, Color colour)
    {
        Flush();
        device.BlendState = onFigure;
        Fill(new(at, new(cell / PixelsPerUnit)), colour);
        Flush();
        device.BlendState = BlendState.AlphaBlend;
    }

    public void EndFigures()
    {
        Flush();
        device.SetRenderTargets(behind);
        Open();
    }

    /// <summary>Draws a figure from the previous rendered frame in another colour.</summary>
    /// <param name="part">the part of the figure's cell to draw; the whole cell is (0, 0, 1, 1)</param>
    /// <param name="size">scale, relative to the size in which the figure was drawn</param>
    public void DrawFigure(int number, Vector2 at, Color tint, Box part, float size)
    {
        if (groups[1 - turn] is not { } sheet) return;
        Vector2 cells = new(Across, MaxGroups / Across), first = new(number % Across, number / Across);
        var end = part.Position + part.Size;
        var corner = new Vector2(MathF.Round(at.X * PixelsPerUnit), MathF.Round(at.Y * PixelsPerUnit));
        var (from, to) = (corner + part.Position * cell * size, corner + end * cell * size);
        var (uv, uvEnd) = ((first + part.Position) / cells, (first + end) / cells);
        Quad(sheet, from.X, from.Y, to.X, to.Y, new(uv.X, uv.Y, uvEnd.X, uvEnd.Y), tint, tint);
    }

    /// <summary>Draws a figure from the previous rendered frame. Its head can be more opaque than the rest.</summary>
    /// <param name="neck">distance from the upper edge to the end of the head, in canvas units</param>
    public void DrawFigure(int number, Vector2 at, float alpha, float head, float neck)
    {
        if (groups[1 - turn] is not { } sheet) return;
        float x = MathF.Round(at.X * PixelsPerUnit), y = MathF.Round(at.Y * PixelsPerUnit);
        float column = number % Across, row = number / Across, rows = MaxGroups / Across;
        if (head <= alpha)
        {
            Part(0, cell, alpha, alpha);
            return;
        }
        float end = MathF.Round(neck * PixelsPerUnit), soft = MathF.Round(cell * Soft);
        Part(0, end, head, head);
        Part(end, end + soft, head, alpha);
        Part(end + soft, cell, alpha, alpha);

        void Part(float from, float to, float top, float low) => Quad(sheet, x, y + from, x + cell, y + to,
            new(column / Across, (row + from / cell) / rows, (column + 1) / Across, (row + to / cell) / rows),
            Color.White * top, Color.White * low);
    }
}
