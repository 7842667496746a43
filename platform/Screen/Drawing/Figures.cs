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

    static readonly BlendState subtractFromFigure = new()
    {
        ColorBlendFunction = BlendFunction.ReverseSubtract, AlphaBlendFunction = BlendFunction.ReverseSubtract,
        ColorSourceBlend = Blend.One, ColorDestinationBlend = Blend.One,
        AlphaSourceBlend = Blend.One, AlphaDestinationBlend = Blend.One
    };

    static readonly BlendState doubleFigure = new()
    {
        ColorSourceBlend = Blend.DestinationColor, ColorDestinationBlend = Blend.One,
        AlphaSourceBlend = Blend.DestinationAlpha, AlphaDestinationBlend = Blend.One
    };

    static readonly BlendState eraseFigure = new()
    {
        ColorSourceBlend = Blend.Zero, ColorDestinationBlend = Blend.InverseSourceAlpha,
        AlphaSourceBlend = Blend.Zero, AlphaDestinationBlend = Blend.InverseSourceAlpha
    };

    RenderTarget2D? sheet, outline;
    RenderTargetBinding[] previousTargets = [];     // restored after the figures have been drawn
    int cellSize, figureCount;

    /// <summary>Begins to draw figures to the texture, until <see cref="EndFigures"/> is called.</summary>
    /// <param name="size">the size of one figure, in canvas units</param>
    public void BeginFigures(float size)
    {
        Flush();
        cellSize = (int)MathF.Ceiling(size * PixelsPerUnit);
        if (previousTargets.Length != device.RenderTargetCount)
            previousTargets = new RenderTargetBinding[device.RenderTargetCount];
        device.GetRenderTargets(previousTargets);
        clips.Push(clip);
        clips.Push(window);
        DrawTo(ref sheet, cellSize * Columns, cellSize * (MaxFigures / Columns));
        figureCount = 0;
    }

    /// <summary>Draws to an empty texture of this size from now on.</summary>
    void DrawTo(ref RenderTarget2D? target, int width, int height)
    {
        if (target?.Width != width || target.Height != height)
        {
            target?.Dispose();
            target = new RenderTarget2D(device, width, height, false, SurfaceFormat.Color, DepthFormat.None).UseBgra();
        }
        device.SetRenderTarget(target);
        device.Clear(Color.Transparent);
        clip = window = new(0, 0, width, height);
        SetDeviceState();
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
    public void TintFigure(Vector2 corner, Color colour) => BlendFigure(corner, colour, tintFigure);

    /// <summary>
    /// Turns the figure that was drawn last into a white silhouette. What is less than half opaque disappears, such as
    /// the glow of a weapon.
    /// </summary>
    /// <param name="corner">the upper left corner of the figure's cell</param>
    public void MakeSilhouette(Vector2 corner)
    {
        BlendFigure(corner, Color.White, tintFigure);
        // Subtracts half of the full opacity, and doubles the rest.
        BlendFigure(corner, new(127, 127, 127, 127), subtractFromFigure);
        BlendFigure(corner, Color.White, doubleFigure);
    }

    void BlendFigure(Vector2 corner, Color colour, BlendState blendState)
    {
        Flush();
        device.BlendState = blendState;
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

    /// <summary>
    /// Composes the outline of a figure from rings around it, the outermost one first. Call this after all figures, and
    /// before <see cref="EndFigures"/>. The figures can't change any more then.
    /// </summary>
    /// <param name="number">a figure that <see cref="MakeSilhouette"/> has changed</param>
    /// <param name="area">
    /// the part of the figure's cell that contains the figure; the whole cell is (0, 0, 1, 1)
    /// </param>
    /// <param name="isHollow">whether the outline ends at the figure's edge, so that it can't show through</param>
    public void ComposeOutline(int number, Box area, ReadOnlySpan<(float Width, Color Colour)> rings, bool isHollow)
    {
        Flush();
        int margin = GetOutlineMargin(rings[0].Width);
        DrawTo(ref outline, cellSize + margin * 2, cellSize + margin * 2);
        foreach (var (width, colour) in rings)
            foreach (var direction in ringDirections) DrawSilhouette(direction * width * PixelsPerUnit, colour);
        if (!isHollow) return;
        Flush();
        device.BlendState = eraseFigure;
        DrawSilhouette(Vector2.Zero, Color.White);
        Flush();
        device.BlendState = BlendState.AlphaBlend;

        void DrawSilhouette(Vector2 offset, Color colour)
        {
            Vector2 cells = new(Columns, MaxFigures / Columns), cell = new(number % Columns, number / Columns);
            var start = new Vector2(margin) + offset;
            var (from, to) = (start + area.Position * cellSize, start + (area.Position + area.Size) * cellSize);
            var (uv, uvEnd) = ((cell + area.Position) / cells, (cell + area.Position + area.Size) / cells);
            DrawQuad(sheet!, from.X, from.Y, to.X, to.Y, new(uv.X, uv.Y, uvEnd.X, uvEnd.Y), colour, colour);
        }
    }

    /// <summary>Four directions aren't enough: the outlines of thin parts, such as hairs, would fall apart.</summary>
    static readonly Vector2[] ringDirections =
    [
        new(-.9f, 0), new(.9f, 0), new(0, -.9f), new(0, .9f),
        new(-.64f, -.64f), new(.64f, -.64f), new(-.64f, .64f), new(.64f, .64f),
    ];

    int GetOutlineMargin(float width) => (int)MathF.Ceiling(width * PixelsPerUnit);

    /// <summary>Draws the outline that was composed for this rendered frame.</summary>
    /// <param name="position">upper left corner of the figure's cell</param>
    /// <param name="area">the part of the cell that contains the figure</param>
    /// <param name="width">width of the outermost ring</param>
    /// <param name="size">scale, relative to the size in which the figure was drawn</param>
    public void DrawOutline(Vector2 position, Box area, float width, float alpha, float size)
    {
        if (outline == null) return;
        int margin = GetOutlineMargin(width);
        var corner = new Vector2(MathF.Round(position.X * PixelsPerUnit), MathF.Round(position.Y * PixelsPerUnit));
        // The rings extend beyond the area on all sides.
        var from = area.Position * cellSize;
        var to = (area.Position + area.Size) * cellSize + new Vector2(margin * 2);
        var (start, end) = (corner + (from - new Vector2(margin)) * size, corner + (to - new Vector2(margin)) * size);
        DrawQuad(outline, start.X, start.Y, end.X, end.Y,
            new(from.X / outline.Width, from.Y / outline.Height, to.X / outline.Width, to.Y / outline.Height),
            Color.White * alpha, Color.White * alpha);
    }

    /// <summary>Draws a figure. Its head can be more opaque than the rest.</summary>
    /// <param name="neck">distance from the upper edge of the cell to the end of the head, in canvas units</param>
    /// <param name="size">scale, relative to the size in which the figure was drawn</param>
    public void DrawFigure(int number, Vector2 position, float alpha, float head, float neck, float size = 1)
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

        void DrawPart(float from, float to, float top, float low) =>
            DrawQuad(sheet, x, y + from * size, x + cellSize * size, y + to * size,
                new(column / Columns, (row + from / cellSize) / rows, (column + 1) / Columns,
                    (row + to / cellSize) / rows),
                Color.White * top, Color.White * low);
    }
}
