using SkiaSharp;
using Velmora.Screen.Pictures;

namespace Velmora.Screen.Looks;

/// <summary>
/// Finds the picture of a look in the size in which it is shown. If no such picture exists, draws it.
/// </summary>
public sealed class LookCache(ArtFiles files, Atlas atlas, ILookRenderer renderer)
{
    internal static readonly string[] Sheets =
        ["ui/ui", "ui/icons", "ui/pieces", "ui/match", "ui/pethome", "ui/petroom"];

    /// <summary>Blurred pictures are drawn so small that their blur is this many pixels wide.</summary>
    const float BlurPixels = 3;

    readonly Dictionary<(string, int, int, LookDetail), Picture> pictures = [];
    Dictionary<string, ArtworkPart>? pieces;

    /// <summary>Changes when all pictures have to be requested again.</summary>
    public int Version { get; private set; }
    public Atlas Atlas => atlas;

    /// <summary>Returns a widget or icon from the sheets, or null if there is none of this name.</summary>
    public ArtworkPart? FindPart(string name) => (pieces ??= ReadPieces()).GetValueOrDefault(name);

    Dictionary<string, ArtworkPart> ReadPieces()
    {
        var parts = new Dictionary<string, ArtworkPart>();
        foreach (var sheet in Sheets)
        {
            if (!files.Exists(sheet)) continue;
            foreach (var part in files.ReadParts(sheet).Parts)
                if (part.Rect != null) parts[part.Id] = part;
        }
        return parts;
    }

    /// <summary>Returns a look as one picture of this size in pixels, or null if there is no art for it.</summary>
    /// <param name="pixels">pixels per canvas unit</param>
    public Picture? Get(Look look, int width, int height, float pixels, LookDetail detail)
    {
        var key = (look.Text, width, height, detail);
        if (pictures.TryGetValue(key, out var picture)) return picture;
        if (look.Kind == LookKind.Piece)
        {
            if (FindPart(look.Value) is not { } piece) return null;
            return pictures[key] = atlas.Draw(width, height, canvas => Draw(canvas, piece, width, height, pixels));
        }
        if (!renderer.CanDraw(look)) return null;
        if (detail.Blur > 0) return pictures[key] = DrawBlurred(look, width, height, pixels, detail);
        var area = new Box(0, 0, width / pixels, height / pixels);
        var drawnArea = renderer.GetDrawnArea(look, area, detail);
        int drawnWidth = (int)MathF.Ceiling(drawnArea.Width * pixels);
        int drawnHeight = (int)MathF.Ceiling(drawnArea.Height * pixels);
        var drawnShare = new Box(drawnArea.X / area.Width, drawnArea.Y / area.Height, drawnArea.Width / area.Width,
            drawnArea.Height / area.Height);
        return pictures[key] = atlas.Draw(drawnWidth, drawnHeight, canvas =>
        {
            canvas.Scale(pixels);
            canvas.Translate(-drawnArea.X, -drawnArea.Y);
            renderer.Draw(canvas, look, SKRect.Create(area.Width, area.Height), detail, this);
        }, drawnShare);
    }

    // A blurred picture needs few pixels, because the graphics card enlarges it. The picture extends a little beyond
    // the box, because the enlarged pixels at its edge would be visible.
    Picture DrawBlurred(Look look, int width, int height, float pixels, LookDetail detail)
    {
        float scale = Math.Min(pixels, BlurPixels / detail.Blur);
        int drawnWidth = (int)MathF.Ceiling(width / pixels * scale);
        int drawnHeight = (int)MathF.Ceiling(height / pixels * scale);
        return atlas.Draw(drawnWidth, drawnHeight, canvas =>
        {
            canvas.Scale(scale);
            renderer.Draw(canvas, look, SKRect.Create(drawnWidth / scale, drawnHeight / scale), detail, this);
        }, new(-1f / drawnWidth, -1f / drawnHeight, 1 + 2f / drawnWidth, 1 + 2f / drawnHeight));
    }

    /// <summary>Returns a piece in its original size, to be stretched as a nine-patch.</summary>
    public Picture GetUnscaled(ArtworkPart piece, float pixels)
    {
        var size = piece.Rect!.Value.Size * pixels;
        int width = (int)MathF.Round(size.X), height = (int)MathF.Round(size.Y);
        // The same piece may also be stored as a look of this size. Negative sizes keep the two apart.
        var key = (piece.Id, -width, -height, LookDetail.None);
        if (pictures.TryGetValue(key, out var picture)) return picture;
        return pictures[key] = DrawUnscaled(piece, width, height);
    }

    // This is a separate method, because a method that contains a closure allocates memory on every call.
    Picture DrawUnscaled(ArtworkPart piece, int width, int height) =>
        atlas.Draw(width, height,
            canvas => DrawCell(canvas, piece.Picture, piece.Rect!.Value, new(0, 0, width, height)));

    public static void Draw(SKCanvas canvas, ArtworkPart piece, float width, float height, float pixels)
    {
        var rect = piece.Rect!.Value;
        if (piece.Slice is not { } s
            || Math.Abs(width - rect.Width * pixels) < 1 && Math.Abs(height - rect.Height * pixels) < 1)
        {
            DrawCell(canvas, piece.Picture, rect, new(0, 0, width, height));
            return;
        }
        float k = Math.Min(pixels, Math.Min(width / (s.X + s.Z), height / (s.Y + s.W)));
        Span<float> fromX = [rect.X, rect.X + s.X, rect.Right - s.Z, rect.Right];
        Span<float> fromY = [rect.Y, rect.Y + s.Y, rect.Bottom - s.W, rect.Bottom];
        Span<float> toX = [0, s.X * k, width - s.Z * k, width];
        Span<float> toY = [0, s.Y * k, height - s.W * k, height];
        for (int row = 0; row < 3; row++)
            for (int col = 0; col < 3; col++)
            {
                var source = new Box(fromX[col], fromY[row], fromX[col + 1] - fromX[col], fromY[row + 1] - fromY[row]);
                DrawCell(canvas, piece.Picture, source, new(toX[col], toY[row], toX[col + 1], toY[row + 1]));
            }
    }

    static void DrawCell(SKCanvas canvas, SKPicture picture, Box source, SKRect target)
    {
        if (source.IsEmpty || target.Width <= 0 || target.Height <= 0) return;
        canvas.Save();
        canvas.ClipRect(target);
        canvas.Translate(target.Left, target.Top);
        canvas.Scale(target.Width / source.Width, target.Height / source.Height);
        canvas.Translate(-source.X, -source.Y);
        canvas.DrawPicture(picture);
        canvas.Restore();
    }

    internal void Clear()
    {
        pictures.Clear();
        Version++;
    }
}
