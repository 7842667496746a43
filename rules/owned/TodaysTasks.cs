namespace Velmora.Rules;

/// <summary>How far a player has come with the tasks of a day: see <see cref="DailyTasks"/>.</summary>
public sealed class TodaysTasks : IRow
{
    public static string Class => "TaskForm";

    public string day = "";
    public List<DailyChallenge> challenges = [];

    /// <summary>The day on which he was here before: what he did there can still be taken.</summary>
    public string lastDay = "";
    public List<DailyChallenge> lastChallenges = [];

    /// <summary>It is this day now. Whoever's clock was wrong for a while finds each as he left it.</summary>
    public TodaysTasks At(string today)
    {
        if (day == today) return this;
        var left = (day, challenges);
        (day, challenges) = lastDay == today ? (lastDay, lastChallenges) : (today, []);
        (lastDay, lastChallenges) = left;
        return this;
    }
}
