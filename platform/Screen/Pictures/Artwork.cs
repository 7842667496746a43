using SkiaSharp;

namespace Velmora.Screen.Pictures;

/// <summary>A top-level group of a drawing, with the attributes from its file.</summary>
public sealed class ArtworkPart
{
    public required string Id { get; init; }
    public required SKPicture Picture { get; init; }

    /// <summary>Position and size of a widget or icon on its sheet.</summary>
    public Box? Rect { get; init; }

    /// <summary>Margins of a widget that aren't stretched: left, top, right, bottom.</summary>
    public Vector4? Slice { get; init; }

    /// <summary>The area of the drawing that the part covers.</summary>
    public required Box Bounds { get; init; }

    /// <summary>The joint about which the part rotates.</summary>
    public Vector2? Pivot { get; init; }

    /// <summary>Whether the part is hidden until a clip shows it.</summary>
    public bool IsHidden { get; init; }

    /// <summary>Whether the part lies flat on the ground.</summary>
    public bool IsFlat { get; init; }

    /// <summary>Whether the part is drawn over the units instead of below them.</summary>
    public bool IsAbove => Id is "motes" or "front" || Id.EndsWith("_front");
}

/// <summary>A vector drawing.</summary>
public sealed class Artwork
{
    public required Vector2 Size { get; init; }

    /// <summary>The point on which a figure stands, or which an effect hits.</summary>
    public Vector2? Ground { get; init; }

    /// <summary>The text of the file's "metadata" element.</summary>
    public string Notes { get; init; } = "";
    public required ArtworkPart[] Parts { get; init; }

    /// <summary>
    /// The drawing as one picture. Only for files that were read by <see cref="ArtFiles.ReadPicture(string)"/>.
    /// </summary>
    public SKPicture Picture => Parts[0].Picture;
}
