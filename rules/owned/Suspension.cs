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

    /// <summary>
    /// So long he then meets only others who have spoilt a match: the first time for hardly more than one, from the third time on until he is forgiven.
    /// </summary>
    static readonly int[] apart = [600, 3600, ForgivenAfter];

    public string userName = "";

    /// <summary>Seconds on Beijing's clock.</summary>
    public string endSuspensionTime = "";
    public int suspensionCount;

    /// <summary>Seconds; 0 or less: he may look for a match. One that would be longer than it was at first comes from a wrong clock.</summary>
    /// <param name="today">in Beijing</param>
    public long Left(DateTime today) => Until(today) is var left && IsRight(left) ? left : 0;

    long Until(DateTime today) =>
        (long.TryParse(endSuspensionTime, NumberStyles.None, CultureInfo.InvariantCulture, out long end) ? end : 0) - Beijing.Seconds(today);

    bool IsRight(long left) => left <= Length(suspensionCount - 1) + Tolerance;

    /// <summary>He has spoilt matches lately, and meets his like.</summary>
    public bool IsApart(DateTime today) =>
        suspensionCount > 0 && Until(today) is var left && IsRight(left) && -left < apart[Math.Min(suspensionCount, apart.Length) - 1];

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
