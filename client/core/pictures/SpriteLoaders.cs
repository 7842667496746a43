using Velmora.Screen.Pictures;

namespace Velmora.Client.Core;

/// <summary>Loads built-in images by their path. Each is read once.</summary>
[PartnerApi]
public sealed class SpriteLoader(ArtFiles art)
{
    /// <summary>Returns null if there is no such image.</summary>
    public Artwork? LoadSprite(string path) => art.Exists(path) ? art.ReadPicture(path) : null;
}

/// <summary>
/// Loads images that were added after the installation. There are none yet, so callers keep their current image.
/// </summary>
[PartnerApi]
public static class AddressableSpriteLoader
{
    public static Task<Artwork?> LoadSpriteAsync(string path) => Task.FromResult<Artwork?>(null);
}
