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

    const string Format = "yyyy/MM/dd";

    /// <summary>Formats a day as rows store it, such as 2027/01/31.</summary>
    public static string FormatDay(DateTime time) => time.ToString(Format, CultureInfo.InvariantCulture);

    /// <summary>
    /// Returns whether the player has already done today what is possible once a day. Tomorrow counts as today, because
    /// the clock may have been ahead. Later days don't count, because the player would have to wait for them.
    /// </summary>
    /// <param name="lastDay">the day on which the player last did it, in the time zone of the other time</param>
    public static bool IsDoneToday(string lastDay, DateTime currentTime) =>
        lastDay == FormatDay(currentTime) || lastDay == FormatDay(currentTime.AddDays(1));

    public static DateTime ParseDay(string day) => DateTime.ParseExact(day, Format, CultureInfo.InvariantCulture);
}
