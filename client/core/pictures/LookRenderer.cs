/*
 * Turns a look, a category plus a value such as a file name or a pose, into drawing calls on a
 * Skia canvas. CanDraw tells whether the file or photo behind a look exists, GetDrawnArea tells
 * how much room it takes, and Draw picks the drawing by category. Flat pictures go through
 * DrawFitted, puppets through DrawPose, and scenes through DrawScene, which can blur them. The
 * helpers pass their placement on through the canvas's matrix and clip, so the order of
 * translating, scaling, clipping and drawing matters.
 */
using System.Globalization;
using SkiaSharp;
using Velmora.Screen.Looks;
using Velmora.Screen.Pictures;
using Velmora.Screen.Puppets;

namespace Velmora.Client.Core;

/// <summary>Draws looks that aren't widgets: heroes as still images, portraits, items, skills and scenes.</summary>
sealed class LookRenderer(ArtFiles files, PuppetFiles puppets) : ILookRenderer
{
    const float EyeHeight = 285, FaceRadius = 127, FaceDrop = 20;       // in units of the drawings

    /// <summary>
    /// The rows give red, green, blue and alpha. Blue gets slightly more weight than the others, so
    /// greys turn out a little bluish: a medium grey of .5 becomes .5, .5, .525. Alpha stays as it
    /// was.
    /// </summary>
    static readonly SKColorFilter grey = SKColorFilter.CreateColorMatrix(
    [
        .3f, .5f, .2f, 0, 0,
        .3f, .5f, .2f, 0, 0,
        .3f, .5f, .25f, 0, 0,
        0, 0, 0, 1, 0
    ]);

    /// <summary>
    /// A category listed here needs a case in Draw, which draws nothing for an unknown one. The
    /// paths must match those in Draw, too. Of a pose, only the part before the first colon names a
    /// file.
    /// </summary>
    public bool CanDraw(Look look) => look.Category switch
    {
        "item" => files.Exists("items/" + look.Value),
        "rank" => files.Exists("ranks/rank_" + look.Value),
        "skill" => files.Exists("icons/" + look.Value),
        "scene" => files.Exists("scenes/" + look.Value),
        "cat" or "face" or "bust" or "avatar" => puppets.Exists("puppets/" + look.Value.Split(':')[0]),
        "fx" => puppets.Exists("fx/" + look.Value.Split(':')[0]),
        "photo" => files.Photos.Has(look.Value),
        _ => false
    };

    /// <summary>
    /// A pose can reach beyond its box, so its bounds are scaled and moved here. Scale and origin
    /// must stay the same as in Draw, or the area no longer matches the drawing.
    /// </summary>
    public Box GetDrawnArea(Look look, Box box, LookDetail detail)
    {
        if (look.Category is not ("cat" or "fx")) return box;
        var (name, sequence, frame) = ParsePose(look, detail);
        float scale = ScaleOf(look, box.Height, detail);
        var drawnArea = puppets.Get(name).GetPose(sequence).GetBounds(frame) * scale;
        float ground = look.Category == "cat" ? box.Bottom : box.Middle.Y;
        return drawnArea with { X = drawnArea.X + box.Middle.X, Y = drawnArea.Y + ground };
    }

    /// <summary>
    /// In the category "cat", the value "cat:walk:12" gives "puppets/cat", "walk" and frame 12,
    /// while "cat" alone gives "idle" and frame 0. Only effects have a variant for foes, marked by
    /// "!" at the end of the name. A frame that isn't a number throws.
    /// </summary>
    static (string Name, string Sequence, float Frame) ParsePose(Look look, LookDetail detail)
    {
        var words = look.Value.Split(':');
        string suffix = detail.Foe ? "!" : "";
        string name = look.Category == "cat" ? "puppets/" + words[0] : $"fx/{words[0]}{suffix}";
        string sequence = words.Length > 1 ? words[1] : "idle";
        float frame = words.Length > 2 ? ParseNumber(words[2]) : 0;
        return (name, sequence, frame);
    }

    /// <summary>Returns the scale of an effect, or the scale at which a hero is as high as its box.</summary>
    static float ScaleOf(Look look, float height, LookDetail detail)
    {
        // Heroes ignore the zoom, and effects ignore the height of the box.
        if (look.Category == "cat") return height / PuppetNode.DesignHeight;
        return detail.Zoom > 0 ? detail.Zoom : .5f;
    }

    /// <summary>
    /// Several cases leave their translation, scale or clip on the canvas, so a caller that goes on
    /// drawing there must save and restore it.
    /// </summary>
    public void Draw(SKCanvas canvas, Look look, SKRect box, LookDetail detail, LookCache lookCache)
    {
        switch (look.Category)
        {
            case "item": DrawFitted(canvas, "items/" + look.Value, box, detail); break;
            case "rank": DrawFitted(canvas, "ranks/rank_" + look.Value, box, detail); break;
            case "skill":
                // Here the rounding is a fraction of the width: a box 100 wide gets a radius of 15
                // by default. For a bust it is the radius itself.
                ClipRounded(canvas, box, box.Width * (detail.Round ?? .15f));
                DrawFitted(canvas, "icons/" + look.Value, box, detail);
                break;
            // Heroes are 500 units high and stand on the lower edge. Effects touch the ground in the middle of the box.
            case "cat" or "fx":
                var (name, sequence, frame) = ParsePose(look, detail);
                canvas.Translate(box.MidX, look.Category == "cat" ? box.Bottom : box.MidY);
                DrawPose(canvas, name, sequence, frame, ScaleOf(look, box.Height, detail), !detail.NoShadow);
                break;
            case "face": DrawFace(canvas, look.Value, box, detail); break;
            case "avatar" or "photo":
                // The portrait is inset by 9% of the width on all four sides, which leaves room
                // for the ring: a box 100 wide leaves 82.
                var innerBox = SKRect.Inflate(box, -box.Width * .09f, -box.Width * .09f);
                if (look.Category == "avatar") DrawFace(canvas, look.Value, innerBox, detail);
                else DrawPhoto(canvas, files.Photos.Get(look.Value)!, innerBox);
                // The ring comes last so that it lies over the portrait's edge. It relies on
                // DrawFace and DrawPhoto having restored the canvas.
                if (lookCache.FindPart("portrait_ring") is { } ring)
                    LookCache.Draw(canvas, ring, box.Width, box.Height, 1);
                break;
            case "bust":                                                   // head and shoulders, clipped to the box
                ClipRounded(canvas, box, detail.Round ?? 16);
                if (detail.Back is { } back) FillBackground(canvas, box, back);
                float scale = box.Width / detail.Wide;
                // Poses are drawn from the ground up, so the origin goes below the eye line by the
                // scaled eye height. With a width of 100 and 200 drawing units across, the scale
                // is .5 and the origin lies 142.5 below the eyes.
                canvas.Translate(box.MidX + detail.Shift, box.Top + box.Height * detail.Eyes + EyeHeight * scale);
                DrawPose(canvas, "puppets/" + look.Value, "idle", 0, scale, false);
                break;
            case "scene": DrawScene(canvas, "scenes/" + look.Value, box, detail); break;
        }
    }

    void DrawFace(SKCanvas canvas, string cat, SKRect box, LookDetail detail)
    {
        float radius = box.Width / 2;
        canvas.Save();
        ClipRounded(canvas, box, radius);
        // Clip and background use the coordinates of the box, so they must come before the canvas
        // is moved and scaled.
        FillBackground(canvas, box, detail.Back ?? "#FFD98A #F0806A");
        float scale = radius / FaceRadius;
        var face = puppets.Get("puppets/" + cat).GetBounds(parts: "face").Middle;
        // The face is a little below the middle of the circle, which leaves room for ears and hat.
        canvas.Translate(box.MidX - face.X * scale, box.MidY + (FaceDrop - face.Y) * scale);
        DrawPose(canvas, "puppets/" + cat, "idle", 0, scale, false);
        canvas.Restore();
    }

    static void DrawPhoto(SKCanvas canvas, SKImage photo, SKRect box)
    {
        canvas.Save();
        ClipRounded(canvas, box, box.Width / 2);
        float side = Math.Min(photo.Width, photo.Height);
        // Cuts the largest centred square out of the photo, so that it isn't distorted: of 300 x
        // 200 pixels, columns 50 to 250 remain.
        canvas.DrawImage(photo, SKRect.Create((photo.Width - side) / 2, (photo.Height - side) / 2, side, side), box,
            new SKSamplingOptions(SKCubicResampler.Mitchell));
        canvas.Restore();
    }

    /// <summary>
    /// Expects the canvas's origin at the point where the pose touches the ground. The scale stays
    /// on the canvas afterwards.
    /// </summary>
    void DrawPose(SKCanvas canvas, string name, string sequence, float frame, float scale, bool hasShadow)
    {
        canvas.Scale(scale);
        foreach (ref readonly var part in puppets.Get(name).GetPose(sequence).PlaceParts(frame, hasShadow))
        {
            var m = part.Transform;
            canvas.Save();
            // SKMatrix takes its values row by row with the translation in the third column, so
            // the transform is passed transposed.
            canvas.Concat(new SKMatrix(m.M11, m.M21, m.M31, m.M12, m.M22, m.M32, 0, 0, 1));
            // A layer fades the part as a whole; otherwise its overlapping shapes would show
            // through each other. From .997 on, the alpha byte would be 254 or more, so the layer
            // is spared. The condition below must stay the same, because it removes this layer.
            if (part.Alpha < .997f)
            {
                using var alphaPaint = new SKPaint { Color = SKColors.White.WithAlpha((byte)(part.Alpha * 255)) };
                canvas.SaveLayer(alphaPaint);
            }
            canvas.DrawPicture(part.Part.Picture);
            if (part.Alpha < .997f) canvas.Restore();
            canvas.Restore();
        }
    }

    void DrawFitted(SKCanvas canvas, string file, SKRect box, LookDetail detail)
    {
        var art = files.ReadPicture(file);
        // The smaller ratio keeps the whole picture inside the box. A picture of 200 x 100 in a
        // box of 100 x 100 is halved and starts 25 below the upper edge.
        float scale = Math.Min(box.Width / art.Size.X, box.Height / art.Size.Y);
        canvas.Translate(box.MidX - art.Size.X * scale / 2, box.MidY - art.Size.Y * scale / 2);
        canvas.Scale(scale);
        if (!detail.Grey)
        {
            canvas.DrawPicture(art.Picture);
            return;
        }
        using var greyPaint = new SKPaint { ColorFilter = grey };
        // The layer collects the finished picture, and the filter is applied once when Restore
        // merges it into the canvas.
        canvas.SaveLayer(greyPaint);
        canvas.DrawPicture(art.Picture);
        canvas.Restore();
    }

    // A scene fills its whole box. A blurred scene is first drawn at a smaller size, because blurring the full size
    // would take seconds.
    void DrawScene(SKCanvas canvas, string file, SKRect box, LookDetail detail)
    {
        var art = files.ReadParts(file);
        // The larger ratio leaves no gaps: a scene of 200 x 100 in a box of 100 x 100 keeps its
        // size and extends 50 beyond the left and right edges.
        float cover = Math.Max(box.Width / art.Size.X, box.Height / art.Size.Y);
        canvas.Translate(box.MidX - art.Size.X * cover / 2, box.MidY - art.Size.Y * cover / 2);
        canvas.Scale(cover);
        if (detail.Blur == 0)
        {
            DrawScene(canvas, art, detail);
            return;
        }
        // A blur of 4 draws at a quarter of the size; from 8 on, it stays at an eighth.
        float reducedScale = 1 / Math.Min(detail.Blur, 8);
        int width = (int)(art.Size.X * reducedScale);
        int height = (int)(art.Size.Y * reducedScale);
        using var sharpSurface = SKSurface.Create(new SKImageInfo(width, height, SKColorType.Rgba8888,
            SKAlphaType.Premul));
        sharpSurface.Canvas.Scale(reducedScale);
        DrawScene(sharpSurface.Canvas, art, detail);
        using var image = sharpSurface.Snapshot();
        // The blur shrinks along with the image. From 1 to 8 this gives .6, as the reduction does
        // the rest; a blur of 16 gives 1.2.
        float sigma = detail.Blur * reducedScale * .6f;
        using var blur = SKImageFilter.CreateBlur(sigma, sigma, SKShaderTileMode.Clamp);
        using var paint = new SKPaint { ImageFilter = blur };
        // The blur runs on a surface of its own, because the main canvas's matrix would scale it
        // up again. Clamp repeats the border pixels, which keeps the edges from fading.
        using var blurredSurface = SKSurface.Create(
            new SKImageInfo(image.Width, image.Height, SKColorType.Rgba8888, SKAlphaType.Premul));
        blurredSurface.Canvas.DrawImage(image, 0, 0, new SKSamplingOptions(SKFilterMode.Linear), paint);
        using var blurredImage = blurredSurface.Snapshot();
        // The canvas is already scaled to cover the box, so the target is the scene's own size.
        canvas.DrawImage(blurredImage, SKRect.Create(art.Size.X, art.Size.Y),
            new SKSamplingOptions(SKCubicResampler.Mitchell));
    }

    static void DrawScene(SKCanvas canvas, Artwork art, LookDetail detail)
    {
        foreach (var part in art.Parts)
            if (part.Id != detail.Without) canvas.DrawPicture(part.Picture);
    }

    static void ClipRounded(SKCanvas canvas, SKRect box, float radius)
    {
        // A radius of zero or less adds no clip at all, not even the plain box. Otherwise the clip
        // stays until the caller restores the canvas.
        if (radius <= 0) return;
        using var shape = new SKRoundRect(box, radius);
        canvas.ClipRoundRect(shape, antialias: true);
    }

    static void FillBackground(SKCanvas canvas, SKRect box, string colours)
    {
        // Colours are separated by single spaces and run evenly from top to bottom; one colour
        // gives a plain fill. Text that isn't a colour makes Parse throw.
        var list = colours.Split(' ').Select(SKColor.Parse).ToArray();
        using var paint = new SKPaint { Color = list[0] };
        using var shader = list.Length > 1
            ? SKShader.CreateLinearGradient(new(0, box.Top), new(0, box.Bottom), list, SKShaderTileMode.Clamp) : null;
        paint.Shader = shader;
        canvas.DrawRect(box, paint);
    }

    /// <summary>
    /// The invariant culture reads "2.5" alike on devices whose language uses a decimal comma.
    /// </summary>
    static float ParseNumber(string text) => float.Parse(text, CultureInfo.InvariantCulture);
}
