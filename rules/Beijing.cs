using System.Globalization;

namespace Velmora.Rules;

/// <summary>
/// Converts between UTC and Beijing time. The daily content of the game changes at midnight in Beijing.
/// </summary>
public static class Beijing
{
    static readonly TimeSpan utcOffset = TimeSpan.FromHours(8);

    public static DateTime FromUtc(DateTime utc) => utc + utcOffset;
    public static DateTime ToUtc(DateTime time) => time - utcOffset;

    /// <summary>Returns the seconds since 1970 on Beijing's clock: Unix time plus eight hours.</summary>
    public static long ToSeconds(DateTime time) => (long)Math.Round((time - DateTime.UnixEpoch).TotalSeconds);

    internal const string Format = "yyyy/MM/dd";

    /// <summary>Formats a day as rows store it, such as 2027/01/31.</summary>
    public static string FormatDay(DateTime time) => time.ToString(Format, CultureInfo.InvariantCulture);

    public static DateTime ParseDay(string day) => DateTime.ParseExact(day, Format, CultureInfo.InvariantCulture);
}
