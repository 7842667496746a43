using System.Globalization;

namespace Velmora.Client.Core;

/// <summary>Numbers as players read them. Whole ones have ready texts, so that counting down makes no garbage.</summary>
public static class Numbers
{
    static readonly string[] texts = [.. Enumerable.Range(0, 1000).Select(i => i.ToString(CultureInfo.InvariantCulture))];

    /// <summary>On a dot, where there is room for two digits.</summary>
    public static string OnDot(int number) => number > 99 ? "99+" : Of(number);

    public static string Level(int level) => MenuManager.Localization("Lv") + Of(level);

    /// <summary>With a fraction, as it is written in the player's language: all that he reads come from here.</summary>
    /// <param name="format">"0.0" always has one</param>
    public static string Exact(double number, string format = "0.#") =>
        number.ToString(format, LocalizationUtil.Table?.Digits ?? NumberFormatInfo.InvariantInfo);

    public static string Of(int number) => (uint)number < texts.Length ? texts[number] : number.ToString(CultureInfo.InvariantCulture);
}
