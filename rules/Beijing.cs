using System.Globalization;

namespace Velmora.Rules;

/// <summary>Days and weeks of the game are counted by the clock there.</summary>
public static class Beijing
{
    static readonly TimeSpan ahead = TimeSpan.FromHours(8);

    public static DateTime Time(DateTime utc) => utc + ahead;
    public static DateTime Utc(DateTime time) => time - ahead;

    /// <summary>Since 1970, on that clock.</summary>
    public static long Seconds(DateTime time) => (long)Math.Round((time - DateTime.UnixEpoch).TotalSeconds);

    const string Format = "yyyy/MM/dd";

    /// <summary>A day as records keep it.</summary>
    public static string Day(DateTime time) => time.ToString(Format, CultureInfo.InvariantCulture);

    public static DateTime Date(string day) => DateTime.ParseExact(day, Format, CultureInfo.InvariantCulture);
}
