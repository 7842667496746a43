using System.Globalization;

namespace Velmora.Rules;

/// <summary>
/// Who isn't ready for a match that was found for him waits before he looks for the next one: longer each time, until he has been
/// good for a while.
/// </summary>
public sealed class Suspension : IRow
{
    public static string Class => "SuspensionForm";

    const int First = 60, LongerEachTime = 120, ForgivenAfter = 6 * 3600, Tolerance = 60;

    public string userName = "";

    /// <summary>Seconds on Beijing's clock.</summary>
    public string endSuspensionTime = "";
    public int suspensionCount;

    /// <summary>Seconds; 0 or less: he may look for a match. One that would be longer than it was at first comes from a wrong clock.</summary>
    /// <param name="today">in Beijing</param>
    public long Left(DateTime today)
    {
        long left = (long.TryParse(endSuspensionTime, NumberStyles.None, CultureInfo.InvariantCulture, out long end) ? end : 0) - Beijing.Seconds(today);
        return left <= Length(suspensionCount - 1) + Tolerance ? left : 0;
    }

    static int Length(int before) => First + Math.Max(before, 0) * LongerEachTime;

    /// <summary>He wasn't ready.</summary>
    /// <returns>for how many seconds he has to wait</returns>
    public static int Begin(Books books)
    {
        var own = books.Own<Suspension>();
        int before = own.Left(books.Today) < -ForgivenAfter ? 0 : own.suspensionCount, seconds = Length(before);
        own.userName = books.Account.userName;
        own.endSuspensionTime = (Beijing.Seconds(books.Today) + seconds).ToString(CultureInfo.InvariantCulture);
        own.suspensionCount = before + 1;
        return seconds;
    }
}
