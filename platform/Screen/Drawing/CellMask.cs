using Velmora.Screen.Pictures;

namespace Velmora.Screen.Drawing;

/// <summary>The visible cells of a picture, such as the lit part of a map. Row 0 is at the top.</summary>
public sealed class CellMask(int columns, int rows, Vector2 origin, Vector2 cell)
{
    readonly bool[] seen = new bool[columns * rows];

    public int Columns => columns;
    public int Rows => rows;

    /// <summary>
    /// Upper left corner of the first cell in the widget, and the size of each cell, in canvas units.
    /// </summary>
    public Vector2 Origin => origin;
    public Vector2 Cell => cell;

    public bool this[int column, int row]
    {
        get => seen[row * columns + column];
        set => seen[row * columns + column] = value;
    }

    public void Clear() => Array.Clear(seen);

    /// <summary>Makes the cells of a rectangle visible. Parts outside of the mask are ignored.</summary>
    public void Show(int left, int top, int right, int bottom)
    {
        left = Math.Max(left, 0);
        right = Math.Min(right, columns);
        if (right <= left) return;
        for (int row = Math.Max(top, 0); row < Math.Min(bottom, rows); row++)
            seen.AsSpan(row * columns + left, right - left).Fill(true);
    }

    internal ReadOnlySpan<bool> Row(int row) => seen.AsSpan(row * columns, columns);
}

public sealed partial class Painter
{
    /// <summary>Draws the visible cells of a picture. Adjacent cells in a row are drawn as one rectangle.</summary>
    public void Cells(Picture picture, Box box, CellMask mask, float scale, Color colour)
    {
        float x = MathF.Round(box.X * PixelsPerUnit), y = MathF.Round(box.Y * PixelsPerUnit);
        float wide = MathF.Round(box.Right * PixelsPerUnit) - x, high = MathF.Round(box.Bottom * PixelsPerUnit) - y;
        var uv = picture.Uv;
        Vector2 origin = mask.Origin * scale * PixelsPerUnit, cell = mask.Cell * scale * PixelsPerUnit;
        for (int row = 0; row < mask.Rows; row++)
        {
            float top = Math.Clamp(origin.Y + row * cell.Y, 0, high);
            float bottom = Math.Clamp(origin.Y + (row + 1) * cell.Y, 0, high);
            var seen = mask.Row(row);
            for (int from = 0; bottom > top && from < seen.Length;)
            {
                int start = seen[from..].IndexOf(true);
                if (start < 0) break;
                from += start;
                int length = seen[from..].IndexOf(false);
                int to = length < 0 ? seen.Length : from + length;
                float left = Math.Clamp(origin.X + from * cell.X, 0, wide);
                float right = Math.Clamp(origin.X + to * cell.X, 0, wide);
                if (right > left)
                {
                    var part = new Vector4(float.Lerp(uv.X, uv.Z, left / wide), float.Lerp(uv.Y, uv.W, top / high),
                        float.Lerp(uv.X, uv.Z, right / wide), float.Lerp(uv.Y, uv.W, bottom / high));
                    Quad(picture.Texture, x + left, y + top, x + right, y + bottom, part, colour, colour);
                }
                from = to;
            }
        }
    }
}
