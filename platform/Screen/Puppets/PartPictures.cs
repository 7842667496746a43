using Velmora.Screen.Pictures;

namespace Velmora.Screen.Puppets;

/// <summary>
/// The pictures of puppets' parts. They are drawn when first needed,
/// and larger than they are shown, so that rotation doesn't blur them.
/// </summary>
public sealed class PartPictures(Atlas atlas)
{
    /// <summary>
    /// A part with more pixels per unit of the drawing gets a texture of its own. Otherwise a hero that fills the
    /// screen would need a new page of the atlas, and creating a page delays the rendered frame.
    /// </summary>
    const float MaxAtlasScale = .6f;

    const float StepFactor = 1.25f;         // from one size of a picture to the next

    /// <summary>
    /// Maximum side in pixels of pictures that are larger than they are shown. Otherwise the effects of a match would
    /// need hundreds of megabytes more. Nobody sees the difference in a picture of this size.
    /// </summary>
    const float MaxEnlargedSide = 320;

    readonly Dictionary<(Puppet, int), Picture?[]> picturesByPuppet = [];

    /// <summary>
    /// While the camera zooms in: the factor by which everything will be larger at the end. Parts are drawn for that
    /// size, because redrawing them for each step of the zoom would take too long.
    /// </summary>
    public float Zoom { get; set; } = 1;

    /// <param name="pixels">pixels on the screen per unit of the drawing</param>
    internal Picture?[] Get(Puppet puppet, float pixels)
    {
        int step = GetSizeStep(pixels);
        if (picturesByPuppet.TryGetValue((puppet, step), out var pictures)) return pictures;
        pictures = new Picture?[puppet.Parts.Length];
        picturesByPuppet[(puppet, step)] = pictures;
        return pictures;
    }

    internal Picture Draw(Picture?[] pictures, in PlacedPart placed, float pixels)
    {
        var box = placed.Part.Bounds;
        float density = GetDensity(GetSizeStep(pixels), Math.Max(box.Width, box.Height));
        var picture = placed.Part.Picture;
        int width = (int)MathF.Ceiling(box.Width * density), height = (int)MathF.Ceiling(box.Height * density);
        return pictures[placed.Index] = atlas.Draw(width, height, canvas =>
        {
            canvas.Scale(width / box.Width, height / box.Height);
            canvas.Translate(-box.X, -box.Y);
            canvas.DrawPicture(picture);
        }, hasOwnTexture: pixels > MaxAtlasScale);
    }

    internal void Prepare(Puppet puppet, int part, float pixels)
    {
        var pictures = Get(puppet, pixels);
        if (pictures[part] == null && !puppet.Parts[part].Bounds.IsEmpty)
            Draw(pictures, new() { Part = puppet.Parts[part], Index = part }, pixels);
    }

    // Sizes are rounded up in steps, so that similar sizes share a picture.
    int GetSizeStep(float pixels)
    {
        const float tolerance = .01f;       // for rounding
        return (int)MathF.Ceiling(MathF.Log(pixels * Zoom, StepFactor) - tolerance);
    }

    /// <summary>
    /// Returns the pixels per unit of the drawing in which a part is drawn. Small parts are drawn at twice their size,
    /// large parts a little larger than needed. This depends only on the size step: parts are drawn once for each step,
    /// and the first scale that needs them must not make them too small for the next one.
    /// </summary>
    /// <param name="side">the longer side of the part, in units of the drawing</param>
    static float GetDensity(int sizeStep, float side)
    {
        float shownDensity = MathF.Pow(StepFactor, sizeStep);
        float enlargement = shownDensity switch { < .5f => 2, < 1 => 1.5f, _ => 1.1f };
        return Math.Clamp(MaxEnlargedSide / side, shownDensity, shownDensity * enlargement);
    }

    internal void Clear() => picturesByPuppet.Clear();
}
