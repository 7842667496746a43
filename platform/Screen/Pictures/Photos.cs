using System.Collections.Concurrent;
using SkiaSharp;

namespace Velmora.Screen.Pictures;

/// <summary>Bitmaps from outside the game, such as players' portraits. The look "photo/NAME" shows one.</summary>
public sealed class Photos
{
    const int MaxPixelsPerSide = 2048;

    readonly ConcurrentDictionary<string, SKImage> photos = [];

    public bool Has(string name) => photos.ContainsKey(name);

    public void Add(string name, SKImage photo) => photos[name] = photo;

    public SKImage? Get(string name) => photos.GetValueOrDefault(name);

    /// <summary>
    /// Reads an image file. Returns null if the file isn't an image, or is so large that it could exhaust the memory.
    /// </summary>
    public static SKImage? Read(byte[] file)
    {
        using var data = SKData.CreateCopy(file);
        using var codec = SKCodec.Create(data);
        if (codec == null || codec.Info.Width > MaxPixelsPerSide || codec.Info.Height > MaxPixelsPerSide) return null;
        using var photo = SKImage.FromEncodedData(data);
        return photo?.ToRasterImage(ensurePixelData: true);
    }

    public static byte[] EncodeAsPng(SKImage photo)
    {
        using var data = photo.Encode(SKEncodedImageFormat.Png, 100);
        return data.ToArray();
    }
}
