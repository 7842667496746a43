using System.Globalization;

namespace Velmora.Client.Core;

/// <summary>Ready texts of whole numbers, so that counting down makes no garbage.</summary>
public static class Numbers
{
    static readonly string[] texts = [.. Enumerable.Range(0, 1000).Select(i => i.ToString(CultureInfo.InvariantCulture))];

    /// <summary>On a dot, where there is room for two digits.</summary>
    public static string OnDot(int number) => number > 99 ? "99+" : Of(number);

    public static string Level(int level) => MenuManager.Localization("Lv") + Of(level);

    public static string Of(int number) => (uint)number < texts.Length ? texts[number] : number.ToString(CultureInfo.InvariantCulture);
}
