using System.Globalization;

namespace Velmora.Rules;

/// <summary>
/// Keeps players who weren't ready for a match from searching for the next one. The suspension gets
/// longer each time, until the player has behaved well for a while.
/// </summary>
public sealed class Suspension : IRow
{
    public static string Class => "SuspensionForm";

    // in seconds
    const int First = 60, LongerEachTime = 120, ForgivenAfter = 6 * 3600, Tolerance = 60;

    /// <summary>
    /// Seconds for which the player then meets only others who have missed a match, while many players search. From the third time on it lasts until the
    /// player is forgiven.
    /// </summary>
    static readonly int[] apart = [600, 3600, ForgivenAfter];

    public string userName = "";

    /// <summary>End of the suspension: seconds since 1970 on Beijing's clock.</summary>
    public string endSuspensionTime = "";
    public int suspensionCount;

    /// <summary>
    /// Returns the remaining seconds; 0 or less if the player can search for a match. If more remains than the
    /// suspension had at first, a clock was wrong, and it doesn't count.
    /// </summary>
    /// <param name="today">the current time in Beijing</param>
    public long Left(DateTime today) => Until(today) is var left && IsPlausible(left) ? left : 0;

    long Until(DateTime today) =>
        (long.TryParse(endSuspensionTime, NumberStyles.None, CultureInfo.InvariantCulture, out long end) ? end : 0) - Beijing.Seconds(today);

    bool IsPlausible(long left) => left <= Length(suspensionCount - 1) + Tolerance;

    /// <summary>Returns whether the player has spoiled matches lately, and is only matched with others who have.</summary>
    public bool IsApart(DateTime today) =>
        suspensionCount > 0 && Until(today) is var left && IsPlausible(left) && -left < apart[Math.Min(suspensionCount, apart.Length) - 1];

    static int Length(int before) => First + Math.Max(before, 0) * LongerEachTime;

    /// <summary>Suspends a player who wasn't ready for a match.</summary>
    /// <returns>the length of the suspension in seconds</returns>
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
