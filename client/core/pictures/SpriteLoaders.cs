using Velmora.Screen.Pictures;

namespace Velmora.Client.Core;

/// <summary>Pictures that come with the game, by their place in the art. Each is read once.</summary>
[ForPartners]
public sealed class SpriteLoader(ArtFiles art)
{
    /// <summary>Null: there is none.</summary>
    public Artwork? LoadSprite(string path) => art.Exists(path) ? art.Whole(path) : null;
}

/// <summary>Pictures that could be added after the game was installed. There are none yet, so whoever asks keeps what he has.</summary>
[ForPartners]
public static class AddressableSpriteLoader
{
    public static Task<Artwork?> LoadSpriteAsync(string path) => Task.FromResult<Artwork?>(null);
}
