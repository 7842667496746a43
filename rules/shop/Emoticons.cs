using System.Text.Json;

namespace Velmora.Rules;

/// <summary>An emote: a small animated cat that players can show above their hero.</summary>
/// <param name="name">key of its name in the texts</param>
/// <param name="index">its number in matches, on devices and in accounts; unique, and never changed</param>
/// <param name="icon">its animation, and the frame that buttons show, such as "cat/cat_1:cheers:13"</param>
/// <param name="vouchers">its price in vouchers if it is bought alone</param>
public sealed record EmoticonInfo(string name, int index, string icon, int vouchers = Prices.Emoticon)
{
    /// <summary>The key under which the account stores that the player owns it.</summary>
    public string Key { get; } = $"{name}_{index}";
}

/// <summary>A pack of emotes.</summary>
/// <param name="name">key of its name in the texts</param>
/// <param name="emoticons">in the order in which they are shown</param>
public sealed record EmoticonPack(string name, EmoticonInfo[] emoticons)
{
    /// <param name="data">the data folder</param>
    public static EmoticonPack[] ReadAll(string data) =>
        JsonSerializer.Deserialize<EmoticonPack[]>(
            File.ReadAllText(Path.Combine(data, "emoticons.json")), Edition.JsonOptions)!;
}
