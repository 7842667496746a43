using Microsoft.Xna.Framework.Graphics;
using Velmora.Screen.Pictures;

namespace Velmora.Screen.Drawing;

/// <summary>
/// Draws figures to a separate texture, and then copies each figure as a whole. Otherwise the parts
/// of a translucent figure would show through each other.
/// </summary>
public sealed partial class Painter
{
    const int Columns = 4, MaxFigures = 12;

    /// <summary>
    /// Length of the transition from an opaque head to a translucent body, as a share of the figure's height.
    /// </summary>
    const float FadeLength = .12f;

    static readonly BlendState tintFigure = new()
    {
        ColorSourceBlend = Blend.DestinationAlpha, ColorDestinationBlend = Blend.InverseSourceAlpha,
        AlphaSourceBlend = Blend.Zero, AlphaDestinationBlend = Blend.One
    };

    RenderTarget2D? sheet;
    RenderTargetBinding[] previousTargets = [];     // restored after the figures have been drawn
    int cellSize, figureCount;

    /// <summary>Begins to draw figures to the texture, until <see cref="EndFigures"/> is called.</summary>
    /// <param name="size">the size of one figure, in canvas units</param>
    public void BeginFigures(float size)
    {
        Flush();
        cellSize = (int)MathF.Ceiling(size * PixelsPerUnit);
        if (sheet?.Width != cellSize * Columns)
        {
            sheet?.Dispose();
            sheet = new RenderTarget2D(device, cellSize * Columns, cellSize * (MaxFigures / Columns),
                false, SurfaceFormat.Color, DepthFormat.None).UseBgra();
        }
        if (previousTargets.Length != device.RenderTargetCount)
            previousTargets = new RenderTargetBinding[device.RenderTargetCount];
        device.GetRenderTargets(previousTargets);
        device.SetRenderTarget(sheet);
        device.Clear(Color.Transparent);
        clips.Push(clip);
        clips.Push(window);
        clip = window = new(0, 0, sheet.Width, sheet.Height);
        SetDeviceState();
        figureCount = 0;
    }

    /// <summary>
    /// Returns the number of the next figure's cell and its upper left corner in canvas units, or −1 if no cell is
    /// left. What doesn't fit into the cell isn't drawn, because it would appear beside the next figure.
    /// </summary>
    public int BeginFigure(out Vector2 corner)
    {
        var cell = new Vector2(figureCount % Columns, figureCount / Columns) * cellSize;
        corner = cell / PixelsPerUnit;
        if (figureCount == MaxFigures) return -1;
        clip = new(cell, new(cellSize));
        figureCount++;
        return figureCount - 1;
    }

    /// <summary>Colours the figure that was drawn last, but not the area around it.</summary>
    /// <param name="corner">the upper left corner of the figure's cell</param>
    public void TintFigure(Vector2 corner, Color colour)
    {
        Flush();
        device.BlendState = tintFigure;
        Fill(new(corner, new(cellSize / PixelsPerUnit)), colour);
        Flush();
        device.BlendState = BlendState.AlphaBlend;
    }

    public void EndFigures()
    {
        Flush();
        window = clips.Pop();
        clip = clips.Pop();
        device.SetRenderTargets(previousTargets);
        SetDeviceState();
    }

    /// <summary>Draws a figure in another colour.</summary>
    /// <param name="part">the part of the figure's cell to draw; the whole cell is (0, 0, 1, 1)</param>
    /// <param name="size">scale, relative to the size in which the figure was drawn</param>
    public void DrawFigure(int number, Vector2 position, Color tint, Box part, float size)
    {
        if (sheet == null) return;
        Vector2 cells = new(Columns, MaxFigures / Columns), first = new(number % Columns, number / Columns);
        var end = part.Position + part.Size;
        var corner = new Vector2(MathF.Round(position.X * PixelsPerUnit), MathF.Round(position.Y * PixelsPerUnit));
        var (from, to) = (corner + part.Position * cellSize * size, corner + end * cellSize * size);
        var (uv, uvEnd) = ((first + part.Position) / cells, (first + end) / cells);
        DrawQuad(sheet, from.X, from.Y, to.X, to.Y, new(uv.X, uv.Y, uvEnd.X, uvEnd.Y), tint, tint);
    }

    /// <summary>Draws a figure. Its head can be more opaque than the rest.</summary>
    /// <param name="neck">distance from the upper edge to the end of the head, in canvas units</param>
    public void DrawFigure(int number, Vector2 position, float alpha, float head, float neck)
    {
        if (sheet == null) return;
        float x = MathF.Round(position.X * PixelsPerUnit), y = MathF.Round(position.Y * PixelsPerUnit);
        float column = number % Columns, row = number / Columns, rows = MaxFigures / Columns;
        if (head <= alpha)
        {
            DrawPart(0, cellSize, alpha, alpha);
            return;
        }
        float end = MathF.Round(neck * PixelsPerUnit), fadeHeight = MathF.Round(cellSize * FadeLength);
        DrawPart(0, end, head, head);
        DrawPart(end, end + fadeHeight, head, alpha);
        DrawPart(end + fadeHeight, cellSize, alpha, alpha);

        void DrawPart(float from, float to, float top, float low) => DrawQuad(sheet, x, y + from, x + cellSize, y + to,
            new(column / Columns, (row + from / cellSize) / rows, (column + 1) / Columns, (row + to / cellSize) / rows),
            Color.White * top, Color.White * low);
    }
}
