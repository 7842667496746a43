using Velmora.Screen.Pictures;

namespace Velmora.Screen.Puppets;

/// <summary>
/// The pictures of puppets' parts. They are drawn when first needed. Those of figures are drawn larger than they are
/// shown, so that rotation doesn't blur them.
/// </summary>
public sealed class PartPictures(Atlas atlas)
{
    /// <summary>
    /// A part with more pixels per unit of the drawing gets a texture of its own. Otherwise a hero that fills the
    /// screen would need a new page of the atlas, and creating a page delays the rendered frame.
    /// </summary>
    const float MaxAtlasScale = .6f;

    const float StepFactor = 1.25f;         // from one size of a picture to the next

    readonly Dictionary<(Puppet, int), Picture?[]> picturesByPuppet = [];

    /// <summary>
    /// While the camera zooms in: the factor by which everything will be larger at the end. Parts are drawn for that
    /// size, because redrawing them for each step of the zoom would take too long.
    /// </summary>
    public float Zoom { get; set; } = 1;

    /// <param name="pixels">pixels on the screen per unit of the drawing</param>
    internal Picture?[] Get(Puppet puppet, float pixels)
    {
        int step = GetSizeStep(puppet, pixels);
        if (picturesByPuppet.TryGetValue((puppet, step), out var pictures)) return pictures;
        return picturesByPuppet[(puppet, step)] = new Picture?[puppet.Parts.Length];
    }

    internal Picture Draw(Puppet puppet, in PlacedPart placed, float pixels)
    {
        var box = placed.Part.Bounds;
        float density = MathF.Pow(StepFactor, GetSizeStep(puppet, pixels));
        var picture = placed.Part.Picture;
        int width = (int)MathF.Ceiling(box.Width * density), height = (int)MathF.Ceiling(box.Height * density);
        return Get(puppet, pixels)[placed.Index] = atlas.Draw(width, height, canvas =>
        {
            canvas.Scale(width / box.Width, height / box.Height);
            canvas.Translate(-box.X, -box.Y);
            canvas.DrawPicture(picture);
        }, hasOwnTexture: pixels > MaxAtlasScale);
    }

    internal void Prepare(Puppet puppet, int part, float pixels)
    {
        if (Get(puppet, pixels)[part] == null && !puppet.Parts[part].Bounds.IsEmpty)
            Draw(puppet, new() { Part = puppet.Parts[part], Index = part }, pixels);
    }

    // The parts of small figures are drawn at twice their size, everything else a little larger than needed. Effects
    // look the same without that, and some are so large that a match would need hundreds of megabytes more. Sizes are
    // rounded up in steps, so that similar sizes share a picture.
    int GetSizeStep(Puppet puppet, float pixels)
    {
        pixels *= Zoom;
        float enlargement = pixels switch { _ when !puppet.HasBody => 1.1f, < .5f => 2, < 1 => 1.5f, _ => 1.1f };
        const float tolerance = .01f;       // for rounding
        return (int)MathF.Ceiling(MathF.Log(pixels * enlargement, StepFactor) - tolerance);
    }

    internal void Clear() => picturesByPuppet.Clear();
}
