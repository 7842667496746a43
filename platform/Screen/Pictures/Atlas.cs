using System.Buffers;
using System.Diagnostics;
using Microsoft.Xna.Framework.Graphics;
using SkiaSharp;

namespace Velmora.Screen.Pictures;

/// <summary>Large textures that hold many small pictures, so that a whole screen is drawn in a few calls.</summary>
public sealed class Atlas(GraphicsDevice device) : IDisposable
{
    const int PageSize = 2048;

    /// <summary>
    /// Side of a small page in pixels. Creating a large page delays a rendered frame. Large pages are therefore created
    /// in advance: while pictures are being prepared, as before a match, or in quiet moments. If no large page is
    /// ready, a small page is created.
    /// </summary>
    const int SmallPageSize = 1024;

    /// <summary>Number of rendered frames without a new picture that count as a quiet moment.</summary>
    const int QuietFrames = 30;

    /// <summary>
    /// Maximum pixels of all pages when a scene begins: 96 MB, enough for the main menu and some other screens.
    /// </summary>
    const int MaxPixels = 24 << 20;

    readonly List<AtlasPage> pages = [], separatePages = [];
    readonly Stack<AtlasPage> emptyPages = new([new(device, PageSize, PageSize)]);
    readonly Queue<Picture> preparedPictures = new();
    readonly List<Picture> unpaintedPictures = [];

    /// <summary>
    /// Buffer for small pictures, such as characters. They are painted at
    /// once, because passing them to another thread would take longer.
    /// </summary>
    readonly uint[] smallBuffer = new uint[48 * 48];
    int quietFrames;

    /// <summary>Whether the atlas holds so much that it should be emptied before a new scene.</summary>
    public bool IsFull => pages.Concat(separatePages).Sum(static page => (int)(page.Size.X * page.Size.Y)) > MaxPixels;

    /// <summary>Whether pictures are requested before they are needed. Other threads paint such pictures.</summary>
    internal bool IsPreparing { get; set; }

    /// <summary>Number of pictures that were requested ahead of time and have no place on a page yet.</summary>
    internal int PreparedCount => preparedPictures.Count;

    /// <summary>
    /// Draws a picture of this size in pixels and keeps it. Each picture has an empty border. Otherwise the
    /// neighbouring pictures on the page would be visible at its edge.
    /// </summary>
    /// <param name="drawnArea">see <see cref="Picture.DrawnArea"/></param>
    /// <param name="hasOwnTexture">whether the picture gets a texture of its own</param>
    public Picture Draw(int width, int height, Action<SKCanvas> draw, Box? drawnArea = null, bool hasOwnTexture = false)
    {
        width = Math.Max(1, width);
        height = Math.Max(1, height);
        int fullWidth = width + 2, fullHeight = height + 2;
        var picture = new Picture(this, new(width, height), drawnArea ?? new(0, 0, 1, 1))
        {
            HasOwnTexture = hasOwnTexture
        };
        if (!IsPreparing && fullWidth * fullHeight <= smallBuffer.Length)
        {
            Paint(smallBuffer, fullWidth, fullHeight, canvas => DrawInsideBorder(canvas, fullWidth, fullHeight, draw));
            Place(picture);
            picture.Texture.Fill(picture.Corner.X, picture.Corner.Y, fullWidth, fullHeight, smallBuffer);
            return picture;
        }
        using var recorder = new SKPictureRecorder();
        DrawInsideBorder(recorder.BeginRecording(new(0, 0, fullWidth, fullHeight)), fullWidth, fullHeight, draw);
        picture.PaintJob = new(recorder.EndRecording(), fullWidth, fullHeight);
        if (IsPreparing) preparedPictures.Enqueue(picture);
        else PlaceNow(picture);
        return picture;
    }

    static void DrawInsideBorder(SKCanvas canvas, int fullWidth, int fullHeight, Action<SKCanvas> draw)
    {
        canvas.Translate(1, 1);
        canvas.ClipRect(new(0, 0, fullWidth - 2, fullHeight - 2));
        draw(canvas);
    }

    internal static unsafe void Paint(Span<uint> pixels, int width, int height, Action<SKCanvas> draw)
    {
        pixels[..(width * height)].Clear();
        fixed (uint* p = pixels)
        {
            var format = new SKImageInfo(width, height, SKColorType.Bgra8888, SKAlphaType.Premul);
            using var surface = SKSurface.Create(format, (nint)p, width * 4);
            draw(surface.Canvas);
            surface.Canvas.Flush();
        }
    }

    /// <summary>
    /// Places finished pictures that were drawn ahead of time, for at most the given number of seconds.
    /// </summary>
    internal void PlaceFinished(double seconds)
    {
        long start = Stopwatch.GetTimestamp();
        while (preparedPictures.TryPeek(out var next) && Stopwatch.GetElapsedTime(start).TotalSeconds < seconds)
        {
            // Without a job, the picture was needed earlier, and already has its place.
            if (next.PaintJob is { } job)
            {
                if (!job.IsPainted) break;
                Place(next);
                PaintPixels(next);
            }
            preparedPictures.Dequeue();
        }
        PrepareEmptyPage();
    }

    /// <summary>
    /// Places a picture that was requested ahead of time and is needed now. While pictures
    /// are only being prepared, the picture needs no place, because nothing is shown.
    /// </summary>
    internal void EnsurePlaced(Picture picture)
    {
        if (!IsPreparing) PlaceNow(picture);
    }

    /// <summary>Gives the picture its place at once. Its pixels follow before the graphics card draws.</summary>
    void PlaceNow(Picture picture)
    {
        Place(picture);
        unpaintedPictures.Add(picture);
    }

    /// <summary>
    /// Paints everything that the graphics card is about to draw. This thread starts
    /// at the end of the list, because the other threads start at the beginning.
    /// </summary>
    internal void PaintPending()
    {
        for (int i = unpaintedPictures.Count - 1; i >= 0; i--) PaintPixels(unpaintedPictures[i]);
        unpaintedPictures.Clear();
    }

    static void PaintPixels(Picture picture)
    {
        var job = picture.PaintJob!;
        var pixels = job.Paint();
        picture.Texture.Fill(picture.Corner.X, picture.Corner.Y, job.Width, job.Height, pixels);
        ArrayPool<uint>.Shared.Return(pixels);
        picture.PaintJob = null;
    }

    void Place(Picture picture)
    {
        int fullWidth = (int)picture.Size.X + 2, fullHeight = (int)picture.Size.Y + 2;
        bool hasOwnTexture = picture.HasOwnTexture || fullWidth > PageSize / 2 || fullHeight > PageSize / 2;
        var page = FindPage(hasOwnTexture, fullWidth, fullHeight, out var corner);
        var area = new Vector4(corner.X + 1, corner.Y + 1, corner.X + fullWidth - 1, corner.Y + fullHeight - 1);
        picture.MoveToAtlas(page.Texture, area / page.Size, corner);
        quietFrames = 0;
    }

    // Only looks at the last pages: pictures that are shown together
    // should be on the same page, because that saves draw calls.
    AtlasPage FindPage(bool hasOwnTexture, int fullWidth, int fullHeight, out (int X, int Y) corner)
    {
        if (!hasOwnTexture)
            foreach (bool isTight in (ReadOnlySpan<bool>)[false, true])
                for (int i = pages.Count - 1; i >= Math.Max(0, pages.Count - 2); i--)
                    if (pages[i].Reserve(fullWidth, fullHeight, isTight, out corner)) return pages[i];
        bool hasSpare = emptyPages.TryPeek(out var next) && next.Size.X >= Math.Max(fullWidth, fullHeight);
        hasOwnTexture |= !hasSpare && Math.Max(fullWidth, fullHeight) > SmallPageSize / 2;
        AtlasPage page;
        if (hasOwnTexture) page = new(device, fullWidth, fullHeight);
        else if (hasSpare) page = emptyPages.Pop();
        else page = new(device, SmallPageSize, SmallPageSize);
        (hasOwnTexture ? separatePages : pages).Add(page);
        page.Reserve(fullWidth, fullHeight, false, out corner);
        return page;
    }

    void PrepareEmptyPage()
    {
        quietFrames++;
        bool isGoodMoment = preparedPictures.Count > 0 || quietFrames > QuietFrames;
        if (isGoodMoment && emptyPages.Count == 0) emptyPages.Push(new(device, PageSize, PageSize));
    }

    /// <summary>Forgets all pictures. Large pages are kept for new pictures.</summary>
    public void Clear()
    {
        preparedPictures.Clear();
        unpaintedPictures.Clear();
        foreach (var p in pages.Concat(separatePages))
        {
            p.Clear();
            if (p.Size.X == PageSize && p.Size.Y == PageSize) emptyPages.Push(p);
            else p.Texture.Dispose();
        }
        pages.Clear();
        separatePages.Clear();
    }

    public void Dispose()
    {
        foreach (var p in pages.Concat(separatePages).Concat(emptyPages)) p.Texture.Dispose();
    }
}
