namespace Velmora.Client.Core;

/// <summary>Asks the host of players' pictures for a small square one.</summary>
public static class ImageMogr2Util
{
    const string Plain = "http://";

    public enum ImageMogrSize { SIZE_60, SIZE_80, SIZE_270 }

    public static string ConvertImageUrl(string originUrl, ImageMogrSize size)
    {
        int side = size switch { ImageMogrSize.SIZE_60 => 60, ImageMogrSize.SIZE_80 => 80, ImageMogrSize.SIZE_270 => 270, _ => 0 };
        return Secure(originUrl) + "?" + (side == 0 ? ""
            : $"imageMogr2/auto-orient/strip/thumbnail/!{side}x{side}r/gravity/Center/crop/{side}x{side}/format/jpg/interlace/1/quality/80");
    }

    public static string Secure(string url) => url.StartsWith(Plain, StringComparison.Ordinal) ? "https://" + url[Plain.Length..] : url;
}
