using System.Text.Json;
using System.Text.Json.Serialization;
using Velmora.Screen.Storage;

namespace Velmora.Client.Core;

/// <summary>A feeling that players can show.</summary>
/// <param name="name">a term of the texts</param>
/// <param name="index">by which the match knows it; no two packs share one</param>
/// <param name="icon">a look of the screens' tables</param>
public sealed record EmoticonInfo(string name, int index, string icon)
{
    /// <summary>Under this name the account says whether the player owns it.</summary>
    public string Key { get; } = $"{name}_{index}";

    public bool IsUnlocked => UserManager.Instance.unlockEmoticon.GetValueOrDefault(Key);
}

/// <summary>Feelings that belong together.</summary>
/// <param name="name">a term of the texts</param>
/// <param name="emoticonInfos">in the order in which they are shown</param>
public sealed record EmoticonPack(string name, [property: JsonPropertyName("emoticons")] EmoticonInfo[] emoticonInfos);

/// <summary>All feelings that players can show over their heroes.</summary>
public static class EmoticonList
{
    static readonly JsonSerializerOptions loose = new() { ReadCommentHandling = JsonCommentHandling.Skip, AllowTrailingCommas = true };

    static readonly Lazy<EmoticonPack[]> packs =
        new(static () => JsonSerializer.Deserialize<EmoticonPack[]>(File.ReadAllText(DataPath.Of("emoticons.json")), loose)!);

    public static IReadOnlyList<EmoticonPack> emoticonPacks => packs.Value;

    public static EmoticonInfo? GetEmoticonInfo(int id)
    {
        foreach (var pack in emoticonPacks)
            foreach (var info in pack.emoticonInfos)
                if (info.index == id) return info;
        return null;
    }
}
