namespace Velmora.Client.Core;

/// <summary>Builds URLs that ask the avatar host for a small square image.</summary>
public static class ImageMogr2Util
{
    const string Http = "http://";

    /// <summary>The width and height of the image in pixels.</summary>
    public enum ImageMogrSize { SIZE_60, SIZE_80, SIZE_270 }

    public static string ConvertImageUrl(string originUrl, ImageMogrSize size)
    {
        int side = size switch
        {
            ImageMogrSize.SIZE_60 => 60,
            ImageMogrSize.SIZE_80 => 80,
            ImageMogrSize.SIZE_270 => 270,
            _ => 0
        };
        string address = UseHttps(originUrl) + "?";
        if (side == 0) return address;
        return address + $"imageMogr2/auto-orient/strip/thumbnail/!{side}x{side}r/gravity/Center/crop/{side}x{side}"
            + "/format/jpg/interlace/1/quality/80";
    }

    public static string UseHttps(string url) =>
        url.StartsWith(Http, StringComparison.Ordinal) ? "https://" + url[Http.Length..] : url;
}
