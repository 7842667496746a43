namespace Velmora.Rules;

/// <summary>A player's progress with the tasks of a day; see <see cref="DailyTasks"/>.</summary>
public sealed class DailyTaskProgress : IRow
{
    public static string Class => "TaskForm";

    public string day = "";
    public List<DailyChallenge> challenges = [];

    /// <summary>
    /// The last day before <see cref="day"/> on which the player signed in. The rewards of that day can be claimed,
    /// too.
    /// </summary>
    public string lastDay = "";
    public List<DailyChallenge> lastChallenges = [];

    /// <summary>
    /// Switches to another day. If a wrong clock was corrected, that can be the previous day, whose progress is
    /// restored.
    /// </summary>
    public DailyTaskProgress SwitchTo(string today)
    {
        if (day == today) return this;
        var previousDay = (day, challenges);
        (day, challenges) = lastDay == today ? (lastDay, lastChallenges) : (today, []);
        (lastDay, lastChallenges) = previousDay;
        return this;
    }
}
