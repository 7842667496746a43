/*
 * Picks a unit by size, divides as float and leaves the formatting of the quotient to Numbers.
 */
namespace Velmora.Client.Core;

/// <summary>Formats large numbers in a short form: 1500 is 1.5K.</summary>
public static class NumberViewUtil
{
    /// <summary>
    /// Negative values match the first case, so -5000 gets no suffix.
    /// </summary>
    public static string FormatValue(int value) => value switch
    {
        < 1000 => Numbers.Format(value),
        < 1_000_000 => FormatDecimal(value / 1000f) + "K",
        < 1_000_000_000 => FormatDecimal(value / 1000000f) + "M",
        _ => FormatDecimal(value / 1000000000f) + "B"
    };

    static string FormatDecimal(float value) => Numbers.FormatDecimal(value);
}
