using System.Buffers;
using System.Diagnostics;
using Microsoft.Xna.Framework.Graphics;
using SkiaSharp;

namespace Velmora.Screen.Pictures;

/// <summary>Large textures that hold many small pictures, so that a whole screen is drawn in a few calls.</summary>
public sealed class Atlas(GraphicsDevice device) : IDisposable
{
    // Nobody waits for a page that isn't on the screen yet: what is drawn ahead has pages of its own. They are small, for a
    // new one takes time in the middle of a running scene.
    const int Side = 2048, SideAhead = 1024;

    /// <summary>192 MB.</summary>
    const int MostPixels = 48 << 20;

    sealed class Page(GraphicsDevice device, int width, int height)
    {
        public readonly Texture2D Texture = TextureMemory.New(device, width, height);
        public readonly Vector4 Size = new(width, height, width, height);
        public int X, Y, Row;
    }

    readonly List<Page> pages = [], large = [];
    readonly Queue<Picture> coming = new();
    uint[] pixels = new uint[256 * 256];

    /// <summary>So much is kept that a new scene had better start anew.</summary>
    public bool IsFull => pages.Concat(large).Sum(p => p.Row > 0 ? (int)(p.Size.X * p.Size.Y) : 0) > MostPixels;

    /// <summary>Pictures asked for now are wanted later: they are painted beside the game's own thread.</summary>
    internal bool IsAhead { get; set; }

    /// <summary>How many of them have no place yet.</summary>
    internal int Coming => coming.Count;

    /// <summary>Draws a picture of this size in pixels and keeps it, with an empty edge around so that no neighbour shines in.</summary>
    /// <param name="isApart">with a texture of its own</param>
    public Picture Draw(int width, int height, Action<SKCanvas> draw, Box? reach = null, bool isApart = false)
    {
        width = Math.Max(1, width);
        height = Math.Max(1, height);
        int wide = width + 2, high = height + 2;
        var picture = new Picture(this, new(width, height), reach ?? new(0, 0, 1, 1)) { IsApart = isApart };
        if (IsAhead)
        {
            using var recorder = new SKPictureRecorder();
            Frame(recorder.BeginRecording(new(0, 0, wide, high)), wide, high, draw);
            picture.Sketch = new(recorder.EndRecording(), wide, high);
            coming.Enqueue(picture);
            ThreadPool.UnsafeQueueUserWorkItem(picture.Sketch, false);
            return picture;
        }
        if (pixels.Length < wide * high) pixels = new uint[Math.Max(wide * high, pixels.Length * 2)];
        Paint(pixels, wide, high, canvas => Frame(canvas, wide, high, draw));
        Put(picture, pixels, wide, high, false);
        return picture;
    }

    static void Frame(SKCanvas canvas, int wide, int high, Action<SKCanvas> draw)
    {
        canvas.Translate(1, 1);
        canvas.ClipRect(new(0, 0, wide - 2, high - 2));
        draw(canvas);
    }

    internal static unsafe void Paint(uint[] pixels, int wide, int high, Action<SKCanvas> draw)
    {
        Array.Clear(pixels, 0, wide * high);
        fixed (uint* p = pixels)
        {
            using var surface = SKSurface.Create(new SKImageInfo(wide, high, SKColorType.Bgra8888, SKAlphaType.Premul), (nint)p, wide * 4);
            draw(surface.Canvas);
            surface.Canvas.Flush();
        }
    }

    /// <summary>Places pictures that were drawn ahead and are done, for so many seconds.</summary>
    internal void Land(double seconds)
    {
        for (long start = Stopwatch.GetTimestamp(); coming.TryPeek(out var next) && next.Sketch is not { IsPainted: false } && Stopwatch.GetElapsedTime(start).TotalSeconds < seconds; coming.Dequeue())
            if (next.Sketch != null) Place(next, next.Sketch);
    }

    /// <summary>Somebody needs a picture that is on its way. Who draws ahead does not: he gets an empty one.</summary>
    internal void Settle(Picture picture)
    {
        if (IsAhead) return;
        if (picture.Sketch is { } sketch) Place(picture, sketch);
    }

    void Place(Picture picture, Sketch sketch)
    {
        var painted = sketch.Paint();
        Put(picture, painted, sketch.Wide, sketch.High, true);
        ArrayPool<uint>.Shared.Return(painted);
    }

    void Put(Picture picture, uint[] painted, int wide, int high, bool isAhead)
    {
        int side = isAhead ? SideAhead : Side;
        var page = picture.IsApart || wide > side / 2 || high > side / 2 ? Alone(wide, high) : Room(wide, high, side);
        int x = page.X, y = page.Y;
        page.X += wide;
        page.Texture.Fill(x, y, wide, high, painted);
        picture.Put(page.Texture, new Vector4(x + 1, y + 1, x + wide - 1, y + high - 1) / page.Size);
    }

    /// <summary>Forgets all pictures; their places are used again.</summary>
    public void Clear()
    {
        coming.Clear();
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
        large.Add(new(device, width, height) { Row = height });
        return large[^1];
    }

    // Pictures stand in rows, each as high as its highest.
    Page Room(int width, int height, int side)
    {
        foreach (var p in pages)
        {
            if (p.Size.X != side) continue;
            if (p.X + width <= side && p.Y + height <= side) { p.Row = Math.Max(p.Row, height); return p; }
            if (p.Y + p.Row + height <= side) { (p.X, p.Y, p.Row) = (0, p.Y + p.Row, height); return p; }
        }
        pages.Add(new(device, side, side) { Row = height });
        return pages[^1];
    }
}
