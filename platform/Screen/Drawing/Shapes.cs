using SkiaSharp;
using Velmora.Screen.Pictures;

namespace Velmora.Screen.Drawing;

/// <summary>
/// Shapes that are made of pictures: nine-patches, sectors, and plain or shaded boxes with round corners.
/// </summary>
public sealed partial class Painter
{
    readonly Dictionary<int, Picture> discs = [];
    readonly Dictionary<(int, int), Picture> rings = [];

    /// <summary>
    /// Draws a nine-patch: a picture whose corners keep their size, while its edges and its middle are stretched.
    /// </summary>
    /// <param name="slice">width of the edges, in canvas units: left, top, right, bottom</param>
    /// <param name="density">pixels of the picture per canvas unit</param>
    public void DrawNinePatch(Picture picture, Box box, Vector4 slice, float density, Color colour)
    {
        float shrink = Math.Min(1, Math.Min(box.Width / (slice.X + slice.Z), box.Height / (slice.Y + slice.W)));
        Vector4 cut = slice * density, edge = slice * shrink * PixelsPerUnit;
        float x = MathF.Round(box.X * PixelsPerUnit), y = MathF.Round(box.Y * PixelsPerUnit);
        float right = MathF.Round(box.Right * PixelsPerUnit), bottom = MathF.Round(box.Bottom * PixelsPerUnit);
        Span<float> xs = [x, x + MathF.Round(edge.X), right - MathF.Round(edge.Z), right];
        Span<float> ys = [y, y + MathF.Round(edge.Y), bottom - MathF.Round(edge.W), bottom];
        var uv = picture.Uv;
        float uPerPixel = (uv.Z - uv.X) / picture.Size.X, vPerPixel = (uv.W - uv.Y) / picture.Size.Y;
        Span<float> us = [uv.X, uv.X + cut.X * uPerPixel, uv.Z - cut.Z * uPerPixel, uv.Z];
        Span<float> vs = [uv.Y, uv.Y + cut.Y * vPerPixel, uv.W - cut.W * vPerPixel, uv.W];
        for (int row = 0; row < 3; row++)
            for (int col = 0; col < 3; col++)
                if (xs[col + 1] > xs[col] && ys[row + 1] > ys[row])
                    DrawQuad(picture.Texture, xs[col], ys[row], xs[col + 1], ys[row + 1],
                        new(us[col], vs[row], us[col + 1], vs[row + 1]), colour, colour);
    }

    /// <summary>Draws a sector of a picture, between two angles in turns clockwise from the top.</summary>
    public void DrawSector(Picture picture, Box box, float startAngle, float endAngle, Color colour)
    {
        if (endAngle <= startAngle) return;
        var uv = picture.Uv;
        Vector2 middle = box.Middle * PixelsPerUnit, half = box.Size * PixelsPerUnit / 2;
        (Vector2 At, Vector2 Uv) GetRimPoint(float turn)
        {
            var d = new Vector2(MathF.Sin(turn * MathF.Tau), -MathF.Cos(turn * MathF.Tau));
            d /= Math.Max(Math.Abs(d.X), Math.Abs(d.Y));            // from the circle to the edge of the square
            return (middle + d * half,
                new(float.Lerp(uv.X, uv.Z, .5f + d.X / 2), float.Lerp(uv.Y, uv.W, .5f + d.Y / 2)));
        }
        var centre = new Vector2(uv.X + uv.Z, uv.Y + uv.W) / 2;
        SetClipping(isInside: false);
        for (float angle = startAngle; angle < endAngle;)
        {
            // Each triangle ends at the next corner of the box. The additional 0.0001 leads from one corner to the
            // next, in spite of rounding.
            float corner = MathF.Floor((angle - .125f) * 4 + 1.0001f) / 4 + .125f;
            float nextAngle = Math.Min(endAngle, corner);
            var (a, b) = (GetRimPoint(angle), GetRimPoint(nextAngle));
            var v = AddQuad(picture.Texture);
            SetVertex(ref v[0], middle.X, middle.Y, centre.X, centre.Y, colour);
            SetVertex(ref v[1], a.At.X, a.At.Y, a.Uv.X, a.Uv.Y, colour);
            SetVertex(ref v[2], b.At.X, b.At.Y, b.Uv.X, b.Uv.Y, colour);
            v[3] = v[1];                                   // the second triangle has no area
            angle = nextAngle;
        }
    }

    /// <summary>Draws the left part of a picture, or the right part if the share is negative.</summary>
    public void DrawPartial(Picture picture, Box box, float share, Color colour)
    {
        share = Math.Clamp(share, -1, 1);
        var (start, end) = share < 0 ? (1 + share, 1f) : (0f, share);
        float left = MathF.Round(box.X * PixelsPerUnit), width = MathF.Round(box.Right * PixelsPerUnit) - left;
        var uv = picture.Uv;
        float top = MathF.Round(box.Y * PixelsPerUnit), bottom = MathF.Round(box.Bottom * PixelsPerUnit);
        DrawQuad(picture.Texture, left + width * start, top, left + width * end, bottom,
            new(float.Lerp(uv.X, uv.Z, start), uv.Y, float.Lerp(uv.X, uv.Z, end), uv.W), colour, colour);
    }

    /// <summary>
    /// Fills a box except for a round hole, which has a rim if <paramref name="thickness"/> isn't 0. The edge is drawn
    /// for a hole of the size <paramref name="drawnSize"/> and stretched to the actual size.
    /// </summary>
    public void DrawAroundHole(Box box, Box hole, float drawnSize, Color colour, Color rim, float thickness)
    {
        if (hole.Width * PixelsPerUnit < 1 || hole.Height * PixelsPerUnit < 1)
        {
            Fill(box, colour);
            return;
        }
        Fill(box with { Height = hole.Y - box.Y }, colour);
        Fill(new(box.X, hole.Y, hole.X - box.X, hole.Height), colour);
        Fill(new(hole.Right, hole.Y, box.Right - hole.Right, hole.Height), colour);
        Fill(new(box.X, hole.Bottom, box.Width, box.Bottom - hole.Bottom), colour);
        int side = Math.Max(16, (int)MathF.Round(drawnSize * PixelsPerUnit));
        DrawPicture(GetHole(side / 2), hole, colour);
        if (thickness <= 0) return;
        var edge = hole.Size * (thickness / Math.Max(drawnSize, 1));
        int ringSide = (int)MathF.Round(side + thickness * 2 * PixelsPerUnit);
        int ringWidth = (int)MathF.Max(1, MathF.Round(thickness * PixelsPerUnit));
        DrawPicture(GetRing(ringSide, ringWidth), hole.Shrink(-edge.X, -edge.Y, -edge.X, -edge.Y), rim);
    }

    public void Fill(Box box, Color colour, float radius = 0) => Fill(box, [colour], radius);

    /// <summary>Fills a box with round corners. The colours run from top to bottom.</summary>
    public void Fill(Box box, ReadOnlySpan<Color> colours, float radius = 0)
    {
        float x = MathF.Round(box.X * PixelsPerUnit), y = MathF.Round(box.Y * PixelsPerUnit);
        float right = MathF.Round(box.Right * PixelsPerUnit), bottom = MathF.Round(box.Bottom * PixelsPerUnit);
        if (right <= x || bottom <= y) return;
        float r = MathF.Min(MathF.Round(radius * PixelsPerUnit), MathF.Floor(Math.Min(right - x, bottom - y) / 2));
        var disc = GetDisc((int)r);
        var uv = disc.Uv;
        // The middle of the disc is plain white, so it can be stretched.
        float um = (uv.X + uv.Z) / 2, vm = (uv.Y + uv.W) / 2, height = bottom - y;
        Span<float> ys = stackalloc float[colours.Length + 3];
        int rowCount = 0;
        ys[rowCount++] = y;
        if (r > 0) ys[rowCount++] = y + r;
        for (int i = 1; i < colours.Length - 1; i++)
        {
            float stop = y + height * i / (colours.Length - 1);
            if (stop > ys[rowCount - 1] && stop < bottom - r) ys[rowCount++] = stop;
        }
        if (r > 0) ys[rowCount++] = bottom - r;
        ys[rowCount] = bottom;
        for (int i = 0; i < rowCount; i++)
        {
            float rowTop = ys[i], rowBottom = ys[i + 1];
            if (rowBottom <= rowTop) continue;
            Color topColour = GetShade(colours, (rowTop - y) / height);
            Color bottomColour = GetShade(colours, (rowBottom - y) / height);
            bool isFirstRow = r > 0 && i == 0, isLastRow = r > 0 && i == rowCount - 1;
            float v0 = isFirstRow ? uv.Y : vm, v1 = isLastRow ? uv.W : vm;
            if (!isFirstRow && !isLastRow)
            {
                DrawQuad(disc.Texture, x, rowTop, right, rowBottom, new(um, vm, um, vm), topColour, bottomColour);
                continue;
            }
            DrawQuad(disc.Texture, x, rowTop, x + r, rowBottom, new(uv.X, v0, um, v1), topColour, bottomColour);
            if (right - r > x + r) DrawQuad(disc.Texture, x + r, rowTop, right - r, rowBottom, new(um, v0, um, v1),
                topColour, bottomColour);
            DrawQuad(disc.Texture, right - r, rowTop, right, rowBottom, new(um, v0, uv.Z, v1), topColour, bottomColour);
        }
    }

    static Color GetShade(ReadOnlySpan<Color> colours, float position)
    {
        float step = position * (colours.Length - 1);
        int i = Math.Min((int)step, colours.Length - 1);
        return i + 1 < colours.Length ? Color.Lerp(colours[i], colours[i + 1], step - i) : colours[i];
    }

    /// <summary>
    /// Draws the remaining part of a clock's face, clockwise up to the
    /// top. If <paramref name="thickness"/> isn't 0, draws only the rim.
    /// </summary>
    public void DrawClock(Box box, float share, Color colour, float thickness = 0)
    {
        int side = (int)MathF.Round(box.Width * PixelsPerUnit);
        if (thickness > 0)
        {
            int ringWidth = (int)MathF.Max(1, MathF.Round(thickness * PixelsPerUnit));
            DrawSector(GetRing(side, ringWidth), box, 0, share, colour);
        }
        else DrawSector(GetDisc(side / 2), box, 1 - share, 1, colour);
    }

    // Lookup and drawing are separate methods, because a method that contains a closure allocates memory on every call.

    /// <summary>Returns a white disc, or a white box for radius 0.</summary>
    Picture GetDisc(int radius) => discs.TryGetValue(radius, out var disc) ? disc : discs[radius] = DrawDisc(radius);

    Picture GetRing(int side, int width) =>
        rings.TryGetValue((side, width), out var ring) ? ring : rings[(side, width)] = DrawRing(side, width);

    /// <summary>Returns a white square with a round hole.</summary>
    Picture GetHole(int radius) =>                      // stored with the rings, under width -1
        rings.TryGetValue((radius, -1), out var hole) ? hole : rings[(radius, -1)] = DrawHole(radius);

    Picture DrawDisc(int radius) => Atlas.Draw(Math.Max(2, radius * 2), Math.Max(2, radius * 2), canvas =>
    {
        using var white = new SKPaint { IsAntialias = true, Color = SKColors.White };
        if (radius == 0) canvas.DrawRect(0, 0, 2, 2, white);
        else canvas.DrawCircle(radius, radius, radius, white);
    });

    Picture DrawRing(int side, int width) => Atlas.Draw(side, side, canvas =>
    {
        using var white = new SKPaint
        {
            IsAntialias = true,
            Color = SKColors.White,
            Style = SKPaintStyle.Stroke,
            StrokeWidth = width
        };
        canvas.DrawCircle(side / 2f, side / 2f, (side - width) / 2f, white);
    });

    Picture DrawHole(int radius) => Atlas.Draw(radius * 2, radius * 2, canvas =>
    {
        using var white = new SKPaint { IsAntialias = true, Color = SKColors.White };
        using var clear = new SKPaint { IsAntialias = true, BlendMode = SKBlendMode.DstOut };
        canvas.DrawRect(0, 0, radius * 2, radius * 2, white);
        canvas.DrawCircle(radius, radius, radius, clear);
    });

    /// <summary>Forgets all pictures. Call it when the atlas has been emptied.</summary>
    internal void ClearPictures()
    {
        discs.Clear();
        rings.Clear();
        LookCache.Clear();
        Glyphs.Clear();
        Parts.Clear();
    }
}
