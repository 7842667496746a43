using System.Buffers;
using Microsoft.Xna.Framework.Graphics;
using SkiaSharp;

namespace Velmora.Screen.Pictures;

/// <summary>A picture on an atlas page. One that was drawn ahead of time gets its place when it is done, or when somebody asks.</summary>
public sealed class Picture(Atlas atlas, Vector2 size, Box reach)
{
    Texture2D? texture;
    Vector4 uv;

    /// <summary>In pixels.</summary>
    public Vector2 Size => size;

    /// <summary>What it covers, in shares of the box that it is drawn for: a cat's tail reaches beyond its widget.</summary>
    public Box Reach => reach;

    public Texture2D Texture
    {
        get
        {
            if (texture == null) atlas.Settle(this);
            return texture!;
        }
    }

    /// <summary>Left, top, right, bottom on the page, from 0 to 1.</summary>
    public Vector4 Uv
    {
        get
        {
            if (texture == null) atlas.Settle(this);
            return uv;
        }
    }

    internal bool IsApart { get; init; }

    /// <summary>What is still to be painted.</summary>
    internal Sketch? Sketch;

    /// <summary>Its upper left corner on the page, with the empty edge.</summary>
    internal (int X, int Y) Corner { get; private set; }

    internal void Put(Texture2D page, Vector4 place, (int, int) corner) => (texture, uv, Corner) = (page, place, corner);
}

/// <summary>
/// Lines that wait for their pixels. They are painted in bands, by as many threads as come: those beside the game's, and
/// whoever needs them now.
/// </summary>
sealed class Sketch : IThreadPoolWorkItem
{
    const int BandPixels = 1 << 16;

    readonly SKPicture lines;
    readonly int rows;
    readonly uint[] pixels;
    readonly CountdownEvent left;
    int begun;

    public Sketch(SKPicture lines, int wide, int high)
    {
        (this.lines, Wide, High) = (lines, wide, high);
        pixels = ArrayPool<uint>.Shared.Rent(wide * high);
        rows = Math.Max(1, BandPixels / wide);
        left = new((high + rows - 1) / rows);
        for (int i = 0; i < Math.Min(left.InitialCount, Environment.ProcessorCount); i++) ThreadPool.UnsafeQueueUserWorkItem(this, preferLocal: false);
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

    /// <summary>The pixels, row by row; give them back to the shared pool.</summary>
    public uint[] Paint()
    {
        Execute();
        left.Wait();
        lines.Dispose();
        return pixels;
    }
}
