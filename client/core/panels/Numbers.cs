using System.Globalization;

namespace Velmora.Client.Core;

/// <summary>
/// Formats numbers for players. The texts of small whole numbers are cached, so that countdowns don't allocate.
/// </summary>
public static class Numbers
{
    static readonly string[] texts = [.. Enumerable.Range(0, 1000)
        .Select(i => i.ToString(CultureInfo.InvariantCulture))];

    /// <summary>Returns the text for a notification dot, which has room for two digits.</summary>
    public static string FormatForDot(int number) => number > 99 ? "99+" : Format(number);

    public static string FormatLevel(int level) => MenuManager.Localization("Lv") + Format(level);

    /// <summary>
    /// Formats a number with decimals for the player's language. Use it for all decimals that players read.
    /// </summary>
    /// <param name="format">"0.0" shows a decimal even if it is zero</param>
    public static string FormatDecimal(double number, string format = "0.#") =>
        number.ToString(format, LocalizationUtil.Table?.NumberFormat ?? NumberFormatInfo.InvariantInfo);

    public static string Format(int number) =>
        (uint)number < texts.Length ? texts[number] : number.ToString(CultureInfo.InvariantCulture);
}
