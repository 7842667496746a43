/*
 * Turns an attribute's type and value into a translated name and a signed text, and writes both
 * into a row.
 */
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Heroes;

/// <summary>A line with an attribute of an heirloom or of a whole set: "Attack speed  +4%".</summary>
public static class InheritAttributeItem
{
    /// <summary>
    /// Indexed by the numeric value of AttributeType, so the order must follow the enum.
    /// </summary>
    static readonly string[] names =
        ["最大生命", "每秒回血", "物理攻击", "法术攻击", "物理防御", "法术防御", "移动速度", "攻击速度", "冷却缩减", "物理穿透", "法术穿透", "暴击率", "暴击效果", "物理吸血",
            "法术吸血"];

    public static void Show(Node row, AttributeInfo attribute) => Show(row, attribute.Type, attribute.Value);

    public static void Show(Node row, AttributeType type, Fp value)
    {
        row.Find<Widget>("attributeTxt").Text = MenuManager.Localization(names[(int)type]);
        row.Find<Widget>("valueTxt").Text = FormatValue(type, value);
    }

    public static string FormatValue(AttributeType type, Fp value)
    {
        // These types only gain a percent sign; the value isn't multiplied by 100, so 4 stands for
        // 4%.
        bool isPercentage = type is AttributeType.AttackSpeedAddition or AttributeType.CDReduction
            or AttributeType.CriticalHitProbability
            or AttributeType.PhysicalBloodSucking or AttributeType.MagicBloodSucking;
        // Rounds to one decimal, with exact halves going to the even digit: 0.25 becomes 0.2.
        return "+" + Numbers.FormatDecimal(Math.Round(value.ToDouble(), 1)) + (isPercentage ? "%" : "");
    }
}
