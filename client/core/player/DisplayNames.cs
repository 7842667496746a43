namespace Velmora.Client;

public sealed partial class UserManager
{
    /// <summary>The part of a rank's name that is translated, and the key of its short form.</summary>
    static readonly (string Word, string Code)[] tiers =
        [("传奇", "CQ"), ("钻石", "ZS"), ("铂金", "BJ"), ("黄金", "HJ"), ("白银", "BY"), ("青铜", "QT"), ("黑铁", "HT")];

    /// <summary>The parts of skins' names that are translated.</summary>
    static readonly string[] skinWords = ["原力武士", "僵尸猫", "霸天机甲", "钢铁之心", "丽丽", "天师钟馗", "雪猿大圣", "水冰月", "福虎女郎", "地狱玄甲"];

    /// <summary>
    /// Returns the name of a rank in the player's language, or "" if the ranks haven't been loaded yet. The home page
    /// shows a short form.
    /// </summary>
    public string GetQualifyingLevelName(int index, bool isHomePage)
    {
        if (Math.Max(index, 0) >= qualifyingConfigData.Count) return "";
        string name = qualifyingConfigData[Math.Max(index, 0)].levelName;
        var (word, code) = tiers.FirstOrDefault(t => name.Contains(t.Word));
        if (word == null) return name;
        string translation = MenuManager.Localization(isHomePage ? code : word);
        bool needsSpace = !isHomePage && !name.EndsWith(word)
            && translation is [.., < 'Ā'];     // "Gold II", but "黄金II"
        return name.Replace(word, needsSpace ? translation + " " : translation);
    }

    /// <summary>Returns the name of a skin in the player's language.</summary>
    [PartnerApi] public string GetLocalizationSkinName(string skinName) =>
        skinWords.FirstOrDefault(skinName.Contains) is { } word
            ? skinName.Replace(word, MenuManager.Localization(word)) : skinName;
}
