using Velmora.Screen.Pictures;

namespace Velmora.Screen.Drawing;

/// <summary>The visible cells of a picture, such as the lit part of a map. Row 0 is at the top.</summary>
public sealed class CellMask(int columns, int rows, Vector2 origin, Vector2 cell)
{
    readonly bool[] visibleCells = new bool[columns * rows];

    public int Columns => columns;
    public int Rows => rows;

    /// <summary>Position of the first cell's upper left corner in the widget, in canvas units.</summary>
    public Vector2 Origin => origin;

    /// <summary>Size of a cell in canvas units.</summary>
    public Vector2 Cell => cell;

    public bool this[int column, int row]
    {
        get => visibleCells[row * columns + column];
        set => visibleCells[row * columns + column] = value;
    }

    public void Clear() => Array.Clear(visibleCells);

    /// <summary>Makes the cells of a rectangle visible. Parts outside of the mask are ignored.</summary>
    public void Show(int left, int top, int right, int bottom)
    {
        left = Math.Max(left, 0);
        right = Math.Min(right, columns);
        if (right <= left) return;
        for (int row = Math.Max(top, 0); row < Math.Min(bottom, rows); row++)
            visibleCells.AsSpan(row * columns + left, right - left).Fill(true);
    }

    internal ReadOnlySpan<bool> GetRow(int row) => visibleCells.AsSpan(row * columns, columns);
}

public sealed partial class Painter
{
    /// <summary>Draws the visible cells of a picture. Adjacent cells in a row are drawn as one rectangle.</summary>
    public void DrawCells(Picture picture, Box box, CellMask mask, float scale, Color colour)
    {
        float x = MathF.Round(box.X * PixelsPerUnit), y = MathF.Round(box.Y * PixelsPerUnit);
        float width = MathF.Round(box.Right * PixelsPerUnit) - x, height = MathF.Round(box.Bottom * PixelsPerUnit) - y;
        var uv = picture.Uv;
        Vector2 origin = mask.Origin * scale * PixelsPerUnit, cell = mask.Cell * scale * PixelsPerUnit;
        for (int row = 0; row < mask.Rows; row++)
        {
            float top = Math.Clamp(origin.Y + row * cell.Y, 0, height);
            float bottom = Math.Clamp(origin.Y + (row + 1) * cell.Y, 0, height);
            var cells = mask.GetRow(row);
            for (int column = 0; bottom > top && column < cells.Length;)
            {
                int start = cells[column..].IndexOf(true);
                if (start < 0) break;
                column += start;
                int length = cells[column..].IndexOf(false);
                int end = length < 0 ? cells.Length : column + length;
                float left = Math.Clamp(origin.X + column * cell.X, 0, width);
                float right = Math.Clamp(origin.X + end * cell.X, 0, width);
                if (right > left)
                {
                    var part = new Vector4(float.Lerp(uv.X, uv.Z, left / width), float.Lerp(uv.Y, uv.W, top / height),
                        float.Lerp(uv.X, uv.Z, right / width), float.Lerp(uv.Y, uv.W, bottom / height));
                    DrawQuad(picture.Texture, x + left, y + top, x + right, y + bottom, part, colour, colour);
                }
                column = end;
            }
        }
    }
}
