using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Names that bots go by, so that they look like players.</summary>
public sealed class AIUserData : Asset
{
    public const string AssetName = "names/bots";

    public IReadOnlyList<string> aiName_en = [], aiName_es = [], aiName_pt = [];

    /// <summary>For matches in Chinese: nickname and address of the avatar.</summary>
    public IReadOnlyList<KeyValuePair<string, string>> data = [];

    /// <summary>A name that this fill hasn't given out yet.</summary>
    public static string GetNick(Frame frame)
    {
        if (frame.Assets.Find<AIUserData>(AssetName) is not { } names) return "";
        string? language = frame.Config.LanguagesCode;
        bool isChinese = language is "zh-CN" or "zh-TW";
        var table = language switch { "es" => names.aiName_es, "pt" => names.aiName_pt, _ => names.aiName_en };
        var used = frame.Scratch.UsedNames;
        int i;
        do i = frame.Random.Next(0, isChinese ? names.data.Count : table.Count);
        while (used.Contains(i));
        used.Add(i);
        return isChinese ? names.data[i].Key : table[i];
    }
}
