using Microsoft.Xna.Framework.Graphics;
using SkiaSharp;

namespace Velmora.Screen.Pictures;

/// <summary>A picture on an atlas page. <see cref="Uv"/>: left, top, right, bottom on the page, from 0 to 1.</summary>
public sealed class Picture
{
    public required Texture2D Texture { get; init; }
    public required Vector4 Uv { get; init; }

    /// <summary>In pixels.</summary>
    public required Vector2 Size { get; init; }

    /// <summary>What it covers, in shares of the box that it is drawn for: a cat's tail reaches beyond its widget.</summary>
    public Box Reach { get; init; } = new(0, 0, 1, 1);
}

/// <summary>Large textures that hold many small pictures, so that a whole screen is drawn in a few calls.</summary>
public sealed class Atlas(GraphicsDevice device, int side = 2048) : IDisposable
{
    sealed class Page(Texture2D texture) { public readonly Texture2D Texture = texture; public int X, Y, Row; }

    readonly List<Page> pages = [], large = [];
    uint[] pixels = new uint[256 * 256];

    /// <summary>So much is kept that a new scene had better start anew.</summary>
    public bool IsFull => pages.Count > 6 || large.Count > 24;

    /// <summary>Draws a picture of this size in pixels and keeps it, with an empty edge around so that no neighbour shines in.</summary>
    public Picture Draw(int width, int height, Action<SKCanvas> draw, Box? reach = null)
    {
        width = Math.Max(1, width);
        height = Math.Max(1, height);
        int wide = width + 2, high = height + 2, count = wide * high;
        if (pixels.Length < count) pixels = new uint[Math.Max(count, pixels.Length * 2)];
        Array.Clear(pixels, 0, count);
        unsafe
        {
            fixed (uint* p = pixels)
            {
                using var surface = SKSurface.Create(new SKImageInfo(wide, high, SKColorType.Rgba8888, SKAlphaType.Premul), (nint)p, wide * 4);
                surface.Canvas.Translate(1, 1);
                surface.Canvas.ClipRect(new(0, 0, width, height));
                draw(surface.Canvas);
                surface.Canvas.Flush();
            }
        }
        bool alone = wide > side / 2 || high > side / 2;
        var page = alone ? Alone(wide, high) : Room(wide, high);
        int x = page.X, y = page.Y;
        page.X += wide;
        page.Texture.SetData(0, new(x, y, wide, high), pixels, 0, count);
        float w = page.Texture.Width, h = page.Texture.Height;
        return new() { Texture = page.Texture, Uv = new((x + 1) / w, (y + 1) / h, (x + 1 + width) / w, (y + 1 + height) / h), Size = new(width, height), Reach = reach ?? new(0, 0, 1, 1) };
    }

    /// <summary>Forgets all pictures; their places are used again.</summary>
    public void Clear()
    {
        foreach (var p in large) p.Texture.Dispose();
        large.Clear();
        foreach (var p in pages) (p.X, p.Y, p.Row) = (0, 0, 0);
    }

    public void Dispose()
    {
        foreach (var p in pages) p.Texture.Dispose();
        foreach (var p in large) p.Texture.Dispose();
    }

    Page Alone(int width, int height)
    {
        large.Add(new(new Texture2D(device, width, height, false, SurfaceFormat.Color)));
        return large[^1];
    }

    // Pictures stand in rows, each as high as its highest.
    Page Room(int width, int height)
    {
        foreach (var p in pages)
        {
            if (p.X + width <= side && p.Y + height <= side) { p.Row = Math.Max(p.Row, height); return p; }
            if (p.Y + p.Row + height <= side) { (p.X, p.Y, p.Row) = (0, p.Y + p.Row, height); return p; }
        }
        pages.Add(new(new Texture2D(device, side, side, false, SurfaceFormat.Color)));
        pages[^1].Row = height;
        return pages[^1];
    }
}
