using System.Globalization;

namespace Velmora.Rules;

/// <summary>
/// Prevents players who didn't accept a match from searching for another one. The suspension gets longer each time.
/// After some time without a suspension, it is short again.
/// </summary>
public sealed class Suspension : IRow
{
    public static string Class => "SuspensionForm";

    // in seconds
    const int BaseLength = 60, IncreasePerSuspension = 120, ForgivenAfterSeconds = 6 * 3600, Tolerance = 60;

    /// <summary>
    /// Seconds after a suspension in which the player is only matched with others who haven't accepted a match, if many
    /// players are searching. From the third suspension on, this lasts until the suspensions are forgiven.
    /// </summary>
    static readonly int[] lowPrioritySeconds = [600, 3600, ForgivenAfterSeconds];

    public string userName = "";

    /// <summary>End of the suspension: seconds since 1970 on Beijing's clock.</summary>
    public string endSuspensionTime = "";
    public int suspensionCount;

    /// <summary>
    /// Returns the remaining seconds; 0 or less if the player can search for a match. If more time remains than the
    /// suspension can last, a clock was wrong, and the suspension doesn't count.
    /// </summary>
    /// <param name="beijingTime">the current time in Beijing</param>
    public long SecondsLeft(DateTime beijingTime)
    {
        long remaining = GetSecondsUntilEnd(beijingTime);
        return IsPlausible(remaining) ? remaining : 0;
    }

    long GetSecondsUntilEnd(DateTime beijingTime)
    {
        bool isSet = long.TryParse(endSuspensionTime, NumberStyles.None, CultureInfo.InvariantCulture, out long end);
        return (isSet ? end : 0) - Beijing.ToSeconds(beijingTime);
    }

    bool IsPlausible(long remaining) => remaining <= GetLength(suspensionCount - 1) + Tolerance;

    /// <summary>
    /// Returns whether the player is only matched with others who haven't accepted matches lately.
    /// </summary>
    public bool IsLowPriority(DateTime beijingTime)
    {
        if (suspensionCount <= 0) return false;
        long remaining = GetSecondsUntilEnd(beijingTime);
        int length = lowPrioritySeconds[Math.Min(suspensionCount, lowPrioritySeconds.Length) - 1];
        return IsPlausible(remaining) && -remaining < length;
    }

    static int GetLength(int earlierCount) => BaseLength + Math.Max(earlierCount, 0) * IncreasePerSuspension;

    /// <summary>Suspends a player who didn't accept a match.</summary>
    /// <returns>the length of the suspension in seconds</returns>
    public static int Suspend(ActionContext context)
    {
        var suspension = context.Get<Suspension>();
        bool isForgiven = suspension.SecondsLeft(context.BeijingNow) < -ForgivenAfterSeconds;
        int earlierCount = isForgiven ? 0 : suspension.suspensionCount;
        int seconds = GetLength(earlierCount);
        long end = Beijing.ToSeconds(context.BeijingNow) + seconds;
        suspension.userName = context.Account.userName;
        suspension.endSuspensionTime = end.ToString(CultureInfo.InvariantCulture);
        suspension.suspensionCount = earlierCount + 1;
        return seconds;
    }
}
