using System.Text.Json;

namespace Velmora.Rules;

/// <summary>A cat who pops up over a hero and shows what his player feels.</summary>
/// <param name="name">a term of the texts</param>
/// <param name="index">by which matches, devices and accounts know it for ever; no two share one</param>
/// <param name="icon">the clip that it plays, and the picture of it that buttons show, as "cat/cat_1:cheers:13"</param>
/// <param name="vouchers">what it costs alone</param>
public sealed record EmoticonInfo(string name, int index, string icon, int vouchers = Prices.Emoticon)
{
    /// <summary>Under this name the account says whether the player owns it.</summary>
    public string Key { get; } = $"{name}_{index}";
}

/// <summary>Emoticons that belong together.</summary>
/// <param name="name">a term of the texts</param>
/// <param name="emoticons">in the order in which they are shown</param>
public sealed record EmoticonPack(string name, EmoticonInfo[] emoticons)
{
    /// <param name="data">the folder of all the game's data</param>
    public static EmoticonPack[] ReadAll(string data) =>
        JsonSerializer.Deserialize<EmoticonPack[]>(File.ReadAllText(Path.Combine(data, "emoticons.json")), Edition.Comments)!;
}
