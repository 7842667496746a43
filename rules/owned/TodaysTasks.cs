namespace Velmora.Rules;

/// <summary>How far a player has come with the tasks of a day: see <see cref="DailyTasks"/>.</summary>
public sealed class TodaysTasks : IRow
{
    public static string Class => "TaskForm";

    public string day = "";
    public List<DailyChallenge> challenges = [];
}
