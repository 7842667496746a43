using System.Buffers;
using Microsoft.Xna.Framework.Graphics;
using SkiaSharp;

namespace Velmora.Screen.Pictures;

/// <summary>
/// A picture on an atlas page. A picture that is requested ahead of time
/// gets its place when it has been painted, or when it is needed.
/// </summary>
public sealed class Picture(Atlas atlas, Vector2 size, Box reach)
{
    Texture2D? texture;
    Vector4 uv;

    /// <summary>The size in pixels.</summary>
    public Vector2 Size => size;

    /// <summary>
    /// The area that the picture covers, in shares of the box for which
    /// it is drawn. A cat's tail, for example, extends beyond its widget.
    /// </summary>
    public Box DrawnArea => reach;

    public Texture2D Texture
    {
        get
        {
            if (texture == null) atlas.EnsurePlaced(this);
            return texture!;
        }
    }

    /// <summary>Left, top, right, bottom on the page, from 0 to 1.</summary>
    public Vector4 Uv
    {
        get
        {
            if (texture == null) atlas.EnsurePlaced(this);
            return uv;
        }
    }

    internal bool IsPaintedInBackground { get; init; }

    /// <summary>The drawing, until it has been painted; then null.</summary>
    internal PaintJob? PaintJob;

    /// <summary>Upper left corner on the page, including the empty border.</summary>
    internal (int X, int Y) Corner { get; private set; }

    internal void MoveToAtlas(Texture2D page, Vector4 place, (int, int) corner)
    {
        texture = page;
        uv = place;
        Corner = corner;
    }
}

/// <summary>
/// A drawing that is being painted. It is divided into bands. Other threads paint
/// them, and so does the thread that needs the picture.
/// </summary>
sealed class PaintJob : IThreadPoolWorkItem
{
    const int BandPixels = 1 << 16;

    readonly SKPicture lines;
    readonly int rows;
    readonly uint[] pixels;
    readonly CountdownEvent left;
    int begun;

    public PaintJob(SKPicture lines, int wide, int high)
    {
        this.lines = lines;
        Wide = wide;
        High = high;
        pixels = ArrayPool<uint>.Shared.Rent(wide * high);
        rows = Math.Max(1, BandPixels / wide);
        left = new((high + rows - 1) / rows);
        for (int i = 0; i < Math.Min(left.InitialCount, Environment.ProcessorCount); i++)
            ThreadPool.UnsafeQueueUserWorkItem(this, preferLocal: false);
    }

    public int Wide { get; }
    public int High { get; }
    public bool IsPainted => left.IsSet;

    public void Execute()
    {
        while (Interlocked.Increment(ref begun) is var band && band <= left.InitialCount)
        {
            int top = (band - 1) * rows;
            Atlas.Paint(pixels.AsSpan(top * Wide), Wide, Math.Min(rows, High - top), canvas =>
            {
                canvas.Translate(0, -top);
                canvas.DrawPicture(lines);
            });
            left.Signal();
        }
    }

    /// <summary>Finishes the painting and returns the pixels, row by row. Return them to the shared pool.</summary>
    public uint[] Paint()
    {
        Execute();
        left.Wait();
        lines.Dispose();
        return pixels;
    }
}
