using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Names for bots, which make them look like players.</summary>
public sealed class AIUserData : Asset
{
    public const string AssetName = "names/bots";

    /// <summary>Names for matches in English, Spanish and Portuguese. Other languages use the English names.</summary>
    public IReadOnlyList<string> aiName_en = [], aiName_es = [], aiName_pt = [];

    /// <summary>Names for matches in Chinese, each with the address of an avatar.</summary>
    public IReadOnlyList<KeyValuePair<string, string>> data = [];

    /// <summary>Returns a name that no other bot in the match has.</summary>
    public static string GetNick(Frame frame)
    {
        if (frame.Assets.Find<AIUserData>(AssetName) is not { } names) return "";
        string? language = frame.Config.LanguagesCode;
        bool isChinese = language is "zh-CN" or "zh-TW";
        var nicknames = language switch { "es" => names.aiName_es, "pt" => names.aiName_pt, _ => names.aiName_en };
        var usedIndices = frame.Scratch.UsedNames;
        int i;
        do i = frame.Random.Next(0, isChinese ? names.data.Count : nicknames.Count);
        while (usedIndices.Contains(i));
        usedIndices.Add(i);
        return isChinese ? names.data[i].Key : nicknames[i];
    }
}
