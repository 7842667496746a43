/*
 * Maps a region code to a Chinese term, which LocalizationUtil translates; unknown codes give an
 * empty text.
 */
namespace Velmora.Client.Core;

/// <summary>The names of server regions for players.</summary>
public static class ServerUtil
{
    public static string ConvertRegionCodeToText(string regionCode)
    {
        // Invariant casing lets "ASIA" match under Turkish settings too.
        var name = regionCode.ToLowerInvariant() switch
        {
            "eu" => "欧洲区",
            "asia" => "亚洲区",
            "us" => "北美区",
            "sa" => "南美区",
            _ => ""
        };
        return name == "" ? "" : LocalizationUtil.Localization(name);
    }
}
