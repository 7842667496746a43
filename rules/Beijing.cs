using System.Globalization;

namespace Velmora.Rules;

/// <summary>Days and weeks of the game are counted by the clock there.</summary>
public static class Beijing
{
    public static DateTime Time(DateTime utc) => utc.AddHours(8);

    /// <summary>A day as records keep it.</summary>
    public static string Day(DateTime time) => time.ToString("yyyy/MM/dd", CultureInfo.InvariantCulture);
}
