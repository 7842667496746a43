using SkiaSharp;

namespace Velmora.Screen.Pictures;

/// <summary>One top-level group of a drawing, with what the art says about it.</summary>
public sealed class Part
{
    public required string Id { get; init; }
    public required SKPicture Picture { get; init; }

    /// <summary>Place of a widget or icon on its sheet, and its margins that do not stretch: left, top, right, bottom.</summary>
    public Box? Rect { get; init; }
    public Vector4? Slice { get; init; }

    /// <summary>What it covers of the drawing.</summary>
    public required Box Bounds { get; init; }

    /// <summary>The joint it turns about.</summary>
    public Vector2? Pivot { get; init; }

    /// <summary>Hidden until a clip shows it; lies flat on the ground.</summary>
    public bool Hidden { get; init; }
    public bool Flat { get; init; }

    /// <summary>Lies over the units, not under them.</summary>
    public bool IsAbove => Id is "motes" or "front" || Id.EndsWith("_front");
}

/// <summary>A drawing made of lines: drawn at any size without loss.</summary>
public sealed class Artwork
{
    public required Vector2 Size { get; init; }

    /// <summary>Where it stands or hits.</summary>
    public Vector2? Ground { get; init; }

    /// <summary>What else the file says, as its "metadata" element.</summary>
    public string Notes { get; init; } = "";
    public required Part[] Parts { get; init; }

    /// <summary>The drawing as one picture; only of files read by <see cref="ArtFiles.Whole(string)"/>.</summary>
    public SKPicture Picture => Parts[0].Picture;
}
