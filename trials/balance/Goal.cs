using System.Globalization;

namespace Velmora.Trials;

/// <summary>Prints balance goals with their results, and calculates the values for them.</summary>
static class Goal
{
    /// <summary>Prints whether a goal is met, and returns <paramref name="isMet"/>.</summary>
    public static bool Print(bool isMet, string text)
    {
        Console.Write(isMet ? "ok      " : "missed  ");
        Console.WriteLine(text);
        return isMet;
    }

    /// <summary>
    /// Returns the value below which a share of all values lies. For example, a share of 0.5 returns the median.
    /// </summary>
    public static double Quantile(this IEnumerable<double> values, double share)
    {
        double[] sorted = [.. values.Order()];
        return sorted.Length == 0 ? double.NaN : sorted[(int)(share * (sorted.Length - 1))];
    }

    public static double Median(this IEnumerable<double> values) => values.Quantile(0.5);

    /// <summary>Returns the percentage of items that meet a condition.</summary>
    public static double Percent<T>(this IEnumerable<T> items, Func<T, bool> condition) =>
        100 * items.Select(item => condition(item) ? 1.0 : 0).DefaultIfEmpty().Average();

    /// <summary>
    /// Returns by how many percentage points a measured win rate can differ from the true one by chance, in 19 of 20
    /// cases.
    /// </summary>
    public static double GetMargin(double percent, int count) => 2 * Math.Sqrt(percent * (100 - percent) / count);

    /// <summary>Formats seconds as minutes and seconds.</summary>
    public static string FormatTime(double seconds)
    {
        if (!double.IsFinite(seconds)) return "never";
        return string.Create(CultureInfo.InvariantCulture, $"{(int)seconds / 60}:{(int)seconds % 60:00}");
    }
}
