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

    internal void Put(Texture2D page, Vector4 place) => (texture, uv, Sketch) = (page, place, null);
}

/// <summary>Lines that wait for their pixels. Whoever comes first paints them: a thread beside the game's, or who needs them now.</summary>
sealed class Sketch(SKPicture lines, int wide, int high) : IThreadPoolWorkItem
{
    readonly Lock gate = new();
    uint[]? pixels;

    public int Wide => wide;
    public int High => high;
    public bool IsPainted { get; private set; }

    public void Execute() => Paint();

    /// <summary>The pixels, row by row; give them back to the shared pool.</summary>
    public uint[] Paint()
    {
        lock (gate)
        {
            if (pixels != null) return pixels;
            var fresh = ArrayPool<uint>.Shared.Rent(wide * high);
            Atlas.Paint(fresh, wide, high, canvas => canvas.DrawPicture(lines));
            lines.Dispose();
            (pixels, IsPainted) = (fresh, true);
            return fresh;
        }
    }
}
