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
    static readonly int[] lowPrioritySeconds = [600, 3600, ForgivenAfter];

    public string userName = "";

    /// <summary>End of the suspension: seconds since 1970 on Beijing's clock.</summary>
    public string endSuspensionTime = "";
    public int suspensionCount;

    /// <summary>
    /// Returns the remaining seconds; 0 or less if the player can search for a match. If more remains than the
    /// suspension had at first, a clock was wrong, and it doesn't count.
    /// </summary>
    /// <param name="today">the current time in Beijing</param>
    public long SecondsLeft(DateTime today) => GetSecondsUntilEnd(today) is var left && IsPlausible(left) ? left : 0;

    long GetSecondsUntilEnd(DateTime today) =>
        (long.TryParse(endSuspensionTime, NumberStyles.None, CultureInfo.InvariantCulture, out long end) ? end : 0) - Beijing.ToSeconds(today);

    bool IsPlausible(long left) => left <= GetLength(suspensionCount - 1) + Tolerance;

    /// <summary>Returns whether the player has spoiled matches lately, and is only matched with others who have.</summary>
    public bool IsLowPriority(DateTime today) =>
        suspensionCount > 0 && GetSecondsUntilEnd(today) is var left && IsPlausible(left)
            && -left < lowPrioritySeconds[Math.Min(suspensionCount, lowPrioritySeconds.Length) - 1];

    static int GetLength(int before) => First + Math.Max(before, 0) * LongerEachTime;

    /// <summary>Suspends a player who wasn't ready for a match.</summary>
    /// <returns>the length of the suspension in seconds</returns>
    public static int Suspend(ActionContext context)
    {
        var own = context.Get<Suspension>();
        int before = own.SecondsLeft(context.BeijingNow) < -ForgivenAfter ? 0 : own.suspensionCount, seconds = GetLength(before);
        own.userName = context.Account.userName;
        own.endSuspensionTime = (Beijing.ToSeconds(context.BeijingNow) + seconds).ToString(CultureInfo.InvariantCulture);
        own.suspensionCount = before + 1;
        return seconds;
    }
}
