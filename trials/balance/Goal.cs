using System.Globalization;

namespace Velmora.Trials;

/// <summary>One line of the balance: a promise, what was measured, and whether it holds.</summary>
static class Goal
{
    public static bool Print(bool isMet, string text)
    {
        Console.Write(isMet ? "ok      " : "missed  ");
        Console.WriteLine(text);
        return isMet;
    }

    /// <summary>Below which so large a share of the values lies.</summary>
    public static double At(this IEnumerable<double> values, double share)
    {
        double[] all = [.. values.Order()];
        return all.Length == 0 ? double.NaN : all[(int)(share * (all.Length - 1))];
    }

    public static double Half(this IEnumerable<double> values) => values.At(0.5);

    /// <summary>How many in a hundred are so.</summary>
    public static double Percent<T>(this IEnumerable<T> all, Func<T, bool> isSo) => 100 * all.Select(one => isSo(one) ? 1.0 : 0).DefaultIfEmpty().Average();

    /// <summary>Seconds as a clock shows them.</summary>
    public static string Clock(double seconds) =>
        double.IsFinite(seconds) ? string.Create(CultureInfo.InvariantCulture, $"{(int)seconds / 60}:{(int)seconds % 60:00}") : "never";
}
