using System.Globalization;

namespace Velmora.Rules;

/// <summary>Who isn't ready for a match that was found for him waits before he looks for the next one: longer each time, until he has been good for a while.</summary>
public static class Suspension
{
    public const string Class = "SuspensionForm";

    const int First = 60, LongerEachTime = 120, ForgivenAfter = 6 * 3600, Tolerance = 60;

    /// <summary>Seconds; 0 or less: he may look for a match. One that would be longer than it was at first comes from a wrong clock.</summary>
    /// <param name="today">in Beijing</param>
    public static long Left(Row row, DateTime today)
    {
        long left = (long.TryParse(row.Text("endSuspensionTime"), NumberStyles.None, CultureInfo.InvariantCulture, out long end) ? end : 0) - Beijing.Seconds(today);
        return left <= Length(row.Int("suspensionCount") - 1) + Tolerance ? left : 0;
    }

    static int Length(int before) => First + Math.Max(before, 0) * LongerEachTime;

    /// <summary>He wasn't ready.</summary>
    /// <returns>for how many seconds he has to wait</returns>
    public static int Begin(Books books)
    {
        var row = books[Class];
        int before = Left(row, books.Today) < -ForgivenAfter ? 0 : row.Int("suspensionCount"), seconds = Length(before);
        row.Set("userName", books.Account.userName);
        row.Set("endSuspensionTime", (Beijing.Seconds(books.Today) + seconds).ToString(CultureInfo.InvariantCulture));
        row.Set("suspensionCount", before + 1);
        return seconds;
    }
}
