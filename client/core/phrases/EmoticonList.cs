using Velmora.Screen.Storage;

namespace Velmora.Client.Core;

/// <summary>All emoticons of the game.</summary>
public static class EmoticonList
{
    static readonly Lazy<EmoticonPack[]> packs = new(static () => EmoticonPack.ReadAll(DataPath.Root));

    public static IReadOnlyList<EmoticonPack> emoticonPacks => packs.Value;

    public static IEnumerable<EmoticonInfo> All => emoticonPacks.SelectMany(static pack => pack.emoticons);

    /// <summary>Returns an emoticon by its ID; null if this version of the client doesn't have it.</summary>
    public static EmoticonInfo? GetEmoticonInfo(int id) => All.FirstOrDefault(info => info.index == id);
}
