using System.Buffers;
using System.Diagnostics;
using Microsoft.Xna.Framework.Graphics;
using SkiaSharp;

namespace Velmora.Screen.Pictures;

/// <summary>Large textures that hold many small pictures, so that a whole screen is drawn in a few calls.</summary>
public sealed class Atlas(GraphicsDevice device) : IDisposable
{
    const int Side = 2048;

    /// <summary>To make a large page takes longer than a picture may, so one is got ready in a calm moment. Who can't wait for that gets a small one.</summary>
    const int SmallSide = 1024;

    /// <summary>So many pictures of the screen without a new one are a calm moment.</summary>
    const int Calm = 30;

    /// <summary>96 MB: home with some screens, and a match.</summary>
    const int MostPixels = 24 << 20;

    readonly List<Page> pages = [], large = [];
    readonly Stack<Page> spare = new([new(device, Side, Side)]);
    readonly Queue<Picture> coming = new();
    readonly List<Picture> promised = [];

    /// <summary>A picture that is no larger, as a letter, is painted at once: to hand it over would take longer.</summary>
    readonly uint[] small = new uint[48 * 48];
    int calm;

    /// <summary>So much is kept that a new scene had better start anew.</summary>
    public bool IsFull => pages.Concat(large).Sum(static page => (int)(page.Size.X * page.Size.Y)) > MostPixels;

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
        if (!IsAhead && wide * high <= small.Length)
        {
            Paint(small, wide, high, canvas => Frame(canvas, wide, high, draw));
            Place(picture);
            picture.Texture.Fill(picture.Corner.X, picture.Corner.Y, wide, high, small);
            return picture;
        }
        using var recorder = new SKPictureRecorder();
        Frame(recorder.BeginRecording(new(0, 0, wide, high)), wide, high, draw);
        picture.Sketch = new(recorder.EndRecording(), wide, high);
        if (IsAhead) coming.Enqueue(picture);
        else Promise(picture);
        return picture;
    }

    static void Frame(SKCanvas canvas, int wide, int high, Action<SKCanvas> draw)
    {
        canvas.Translate(1, 1);
        canvas.ClipRect(new(0, 0, wide - 2, high - 2));
        draw(canvas);
    }

    internal static unsafe void Paint(Span<uint> pixels, int wide, int high, Action<SKCanvas> draw)
    {
        pixels[..(wide * high)].Clear();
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
        for (long start = Stopwatch.GetTimestamp(); coming.TryPeek(out var next)
            && next.Sketch is not { IsPainted: false } && Stopwatch.GetElapsedTime(start).TotalSeconds < seconds; coming.Dequeue())
        {
            if (next.Sketch == null) continue;
            Place(next);
            Fill(next);
        }
        Reserve();
    }

    /// <summary>Somebody needs a picture that is on its way. Who draws ahead does not: he gets an empty one.</summary>
    internal void Settle(Picture picture)
    {
        if (!IsAhead) Promise(picture);
    }

    /// <summary>It has its place at once, and its pixels before the card hears of it.</summary>
    void Promise(Picture picture)
    {
        Place(picture);
        promised.Add(picture);
    }

    /// <summary>The card is going to draw: whatever it needs is painted now. What the others haven't begun is done here, from the end.</summary>
    internal void Keep()
    {
        for (int i = promised.Count - 1; i >= 0; i--) Fill(promised[i]);
        promised.Clear();
    }

    static void Fill(Picture picture)
    {
        var sketch = picture.Sketch!;
        var painted = sketch.Paint();
        picture.Texture.Fill(picture.Corner.X, picture.Corner.Y, sketch.Wide, sketch.High, painted);
        ArrayPool<uint>.Shared.Return(painted);
        picture.Sketch = null;
    }

    void Place(Picture picture)
    {
        int wide = (int)picture.Size.X + 2, high = (int)picture.Size.Y + 2;
        var page = Room(picture.IsApart || wide > Side / 2 || high > Side / 2, wide, high, out var corner);
        picture.Put(page.Texture, new Vector4(corner.X + 1, corner.Y + 1, corner.X + wide - 1, corner.Y + high - 1) / page.Size, corner);
        calm = 0;
    }

    // Only on the last pages: what is shown together shall lie together, or the card has to be called more often.
    Page Room(bool isApart, int wide, int high, out (int X, int Y) corner)
    {
        if (!isApart)
            foreach (bool isTight in (ReadOnlySpan<bool>)[false, true])
                for (int i = pages.Count - 1; i >= Math.Max(0, pages.Count - 2); i--)
                    if (pages[i].Take(wide, high, isTight, out corner)) return pages[i];
        bool hasSpare = spare.TryPeek(out var next) && next.Size.X >= Math.Max(wide, high);
        isApart |= !hasSpare && Math.Max(wide, high) > SmallSide / 2;
        var page = isApart ? new(device, wide, high) : hasSpare ? spare.Pop() : new(device, SmallSide, SmallSide);
        (isApart ? large : pages).Add(page);
        page.Take(wide, high, false, out corner);
        return page;
    }

    /// <summary>Sees to it that the next screen finds an empty page.</summary>
    void Reserve()
    {
        if (++calm > Calm && spare.Count == 0) spare.Push(new(device, Side, Side));
    }

    /// <summary>Forgets all pictures; large pages are used again.</summary>
    public void Clear()
    {
        coming.Clear();
        promised.Clear();
        foreach (var p in pages.Concat(large))
        {
            p.Clear();
            if (p.Size.X == Side && p.Size.Y == Side) spare.Push(p);
            else p.Texture.Dispose();
        }
        pages.Clear();
        large.Clear();
    }

    public void Dispose()
    {
        foreach (var p in pages.Concat(large).Concat(spare)) p.Texture.Dispose();
    }
}
