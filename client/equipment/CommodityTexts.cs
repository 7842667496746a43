using System.Text;
using Velmora.Sim;

namespace Velmora.Client.Equipment;

/// <summary>Formats the descriptions of equipment for the shop.</summary>
public static class CommodityTexts
{
    const string PassiveWord = "被动", SizeEnd = "</size>";

    /// <summary>The effects that descriptions contain and that are translated one by one.</summary>
    static readonly string[] equipmentEffect =
        ["物理攻击", "法术攻击", "物理吸血", "法术吸血", "攻击速度", "暴击率", "冷却缩减", "最大生命", "物理防御", "法术防御", "每秒回血", "移动速度"];

    static string Localize(string term) => MenuManager.Localization(term);

    /// <summary>Returns the number in a line such as "移动速度+60", or an empty text if there is none.</summary>
    static string GetAmount(string line) => line.Contains('+') ? line.Split('+')[1].Replace(SizeEnd, "") : "";

    static bool IsHeading(string line) => line.Contains(PassiveWord) && line.Contains('-');

    /// <summary>Returns the complete description, with the name in the first line.</summary>
    public static string FormatDescription(CommodityInfo info, bool isChinese)
    {
        var text =
            new StringBuilder($"<color=#FFD79A><size={(isChinese ? 50 : 35)}>{Localize(info.Name)}{SizeEnd}</color>");
        string passiveName = "";
        foreach (string line in info.Detailed.Split('\\'))
        {
            text.Append('\n');
            if (IsHeading(line))
            {
                passiveName = line.Split('-')[1].Replace("：", "");
                string heading = line;
                if (!isChinese)
                    heading = line.Replace("<size=30>", "<size=29>").Replace(PassiveWord + "-", PassiveWord + " · ");
                heading = heading.Replace("：", "").Replace(passiveName, Localize(passiveName))
                    .Replace(PassiveWord, Localize(PassiveWord));
                text.Append(heading);
            }
            else if (passiveName != "")
            {
                // Several items may have the same passive effect. Some of them have a special description for it.
                string description = LocalizationUtil.FindTranslation(info.Name + passiveName + "描述")
                    ?? Localize(passiveName + "描述");
                text.Append(description.Replace("{0}", GetAmount(line)));
                if (line.Contains(SizeEnd)) text.Append(SizeEnd);
                passiveName = "";
            }
            else text.Append(TranslateEffects(line, isChinese, out _));
        }
        return text.ToString();
    }

    /// <summary>Returns the name and the first two effects, for a quick-buy button.</summary>
    public static string GetEquipDetails(CommodityInfo info, bool isChinese)
    {
        var text = new StringBuilder($"<color=#F2E7C5><size=40>{Localize(info.Name)}</size></color>");
        int count = 0;
        foreach (string line in info.Detailed.Split('\\'))
        {
            if (IsHeading(line) || count > 1) break;
            string translation = TranslateEffects(line, isChinese, out int effectCount);
            text.Append('\n', effectCount).Append(translation);
            count += effectCount;
        }
        return text.ToString();
    }

    static string TranslateEffects(string line, bool isChinese, out int effectCount)
    {
        effectCount = 0;
        foreach (string effect in equipmentEffect)
        {
            if (!line.Contains(effect)) continue;
            effectCount++;
            line = line.Replace(effect, isChinese ? Localize(effect) : Localize(effect) + " ");
        }
        return line;
    }
}
