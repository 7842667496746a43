using System.Buffers;
using Microsoft.Xna.Framework.Graphics;
using SkiaSharp;

namespace Velmora.Screen.Pictures;

/// <summary>
/// A picture on an atlas page. A picture that is requested ahead of time
/// gets its place when it has been painted, or when it is needed.
/// </summary>
public sealed class Picture(Atlas atlas, Vector2 size, Box drawnArea)
{
    Texture2D? texture;
    Vector4 uv;

    /// <summary>The size in pixels.</summary>
    public Vector2 Size => size;

    /// <summary>
    /// The area that the picture covers, in shares of the box for which
    /// it is drawn. A cat's tail, for example, extends beyond its widget.
    /// </summary>
    public Box DrawnArea => drawnArea;

    /// <summary>The page. If the picture has no place yet, reading this gives it one.</summary>
    public Texture2D Texture
    {
        get
        {
            if (texture == null) atlas.EnsurePlaced(this);
            return texture!;
        }
    }

    /// <summary>
    /// Left, top, right, bottom on the page, from 0 to 1. If the picture has no place yet, reading this gives it one.
    /// </summary>
    public Vector4 Uv
    {
        get
        {
            if (texture == null) atlas.EnsurePlaced(this);
            return uv;
        }
    }

    internal bool HasOwnTexture { get; init; }

    /// <summary>The drawing, until it has been painted; then null.</summary>
    internal PaintJob? PaintJob;

    /// <summary>Upper left corner on the page, including the empty border.</summary>
    internal (int X, int Y) Corner { get; private set; }

    internal void MoveToAtlas(Texture2D page, Vector4 newUv, (int, int) corner)
    {
        texture = page;
        uv = newUv;
        Corner = corner;
    }
}

/// <summary>
/// A drawing that is being painted. It is divided into bands, which several threads paint. The thread that needs the
/// picture helps them.
/// </summary>
sealed class PaintJob : IThreadPoolWorkItem
{
    const int BandPixels = 1 << 16;

    readonly SKPicture drawing;
    readonly int rowsPerBand;
    readonly uint[] pixels;
    readonly CountdownEvent openBands;
    int startedBands;

    /// <summary>Begins to paint on other threads.</summary>
    public PaintJob(SKPicture drawing, int width, int height)
    {
        this.drawing = drawing;
        Width = width;
        Height = height;
        pixels = ArrayPool<uint>.Shared.Rent(width * height);
        rowsPerBand = Math.Max(1, BandPixels / width);
        openBands = new((height + rowsPerBand - 1) / rowsPerBand);
        for (int i = 0; i < Math.Min(openBands.InitialCount, Environment.ProcessorCount); i++)
            ThreadPool.UnsafeQueueUserWorkItem(this, preferLocal: false);
    }

    public int Width { get; }
    public int Height { get; }
    public bool IsPainted => openBands.IsSet;

    public void Execute()
    {
        while (Interlocked.Increment(ref startedBands) is var band && band <= openBands.InitialCount)
        {
            int top = (band - 1) * rowsPerBand;
            Atlas.Paint(pixels.AsSpan(top * Width), Width, Math.Min(rowsPerBand, Height - top), canvas =>
            {
                canvas.Translate(0, -top);
                canvas.DrawPicture(drawing);
            });
            openBands.Signal();
        }
    }

    /// <summary>Finishes the painting and returns the pixels, row by row. Return them to the shared pool.</summary>
    public uint[] Paint()
    {
        Execute();
        openBands.Wait();
        drawing.Dispose();
        return pixels;
    }
}
