/*
 * Keeps one player's season progress: level, experience, claimed rewards and weekly tasks. Of
 * builds the object from a stored row through Read, which either resumes that season or starts a
 * new one, and Write puts the fields back. Read must run before anything touches the weekly tasks,
 * because the task list starts empty. Finished tasks flow from Action through Gain, which applies
 * the weekly limit, to AddExp, which turns experience into levels.
 */
using System.Globalization;

namespace Velmora.Rules;

/// <summary>A player's season: its level, what was claimed, and twelve weeks of tasks.</summary>
public class SeasonPass
{
    public const string Class = "BattlePassForm";
    /// <summary>
    /// Levels cost 2000 experience each, so the weekly limit of 16000 lets tasks bring at most 8
    /// levels a week.
    /// </summary>
    public const int maxLevel = 120, maxExp = 2000, weeklyTaskExpValue = 2000, dailyTaskExpValue = 300, canGainedMaxExp = 16000;
    public const int EliteExtraLevels = 30, SigninExp = 1000, EliteSigninExp = 3000, unitPrice = 20, ElitePrice = 488, EliteLevelsPrice = 988;

    public int seasonId = 1, level = 1, exp, cycle = 1;
    public bool isBuyElite;

    /// <summary>The day of the last login that counted; empty: none in this season.</summary>
    public string signinDate = "";
    public DateTime seasonStartTime, seasonEndTime, thisWeekEndTime;
    public List<int> receivedLevels = [], eliteReceivedLevels = [];
    public List<WeeklyBattlePassTask> currentSeasonAllTasks = [];

    public string seasonName => string.Format(CultureInfo.InvariantCulture, "S{0}赛季", seasonId);
    public WeeklyBattlePassTask currentWeeklyTasks => GetWeeklyTasks(cycle);
    /// <summary>
    /// Weeks count from 1. A number outside the season is moved to the first or last week instead
    /// of failing.
    /// </summary>
    public WeeklyBattlePassTask GetWeeklyTasks(int week) => currentSeasonAllTasks[Math.Clamp(week, 1, BattlePassTasks.Weeks) - 1];

    /// <summary>Takes up the season of a row. When that is over a new one begins, with new tasks.</summary>
    public void Read(Row row, DateTime now, Random chance)
    {
        var season = Season.At(now);
        // Written as a negation so that a row without an end time also starts a new season:
        // comparing null with >= gives false.
        if (!(row.Time("seasonEndTime") >= season.End))
        {
            (seasonId, seasonStartTime, seasonEndTime) = season;
            (level, exp) = (1, 0);
            (isBuyElite, signinDate) = (false, "");
            (receivedLevels, eliteReceivedLevels) = ([], []);
            currentSeasonAllTasks = BattlePassTasks.GetCurrentSeasonAllTasks(chance);
        }
        else
        {
            (level, exp) = (Math.Clamp(row.Int("level", 1), 1, maxLevel), Math.Max(row.Int("exp"), 0));
            (isBuyElite, signinDate) = (row.Flag("isBuyElite"), row.Text("signinDate"));
            (seasonId, seasonStartTime, seasonEndTime) = Season.Ending(row.Time("seasonEndTime")!.Value);
            (receivedLevels, eliteReceivedLevels) = (row.As<List<int>>("receivedLevels") ?? [], row.As<List<int>>("eliteReceivedLevels") ?? []);
            var tasks = row.As<List<WeeklyBattlePassTask>>("tasks");
            // A list of the wrong length would break the lookup by week, so all weeks are drawn
            // anew; level and claimed rewards stay.
            currentSeasonAllTasks = tasks?.Count == BattlePassTasks.Weeks ? tasks : BattlePassTasks.GetCurrentSeasonAllTasks(chance);
        }
        cycle = new Season(seasonId, seasonStartTime, seasonEndTime).WeekAt(now);
        thisWeekEndTime = seasonStartTime.AddDays(7 * cycle);
    }

    /// <summary>The player's, to be changed and then written.</summary>
    public static SeasonPass Of(Books books)
    {
        var pass = new SeasonPass();
        pass.Read(books[Class], books.Now, books.Chance);
        return pass;
    }

    /// <summary>
    /// The season's number, cycle and thisWeekEndTime aren't stored, because Read derives them from
    /// seasonEndTime and the current time.
    /// </summary>
    public void Write(Row row)
    {
        (string, object)[] fields =
        [
            ("level", level), ("exp", exp), ("isBuyElite", isBuyElite), ("seasonName", seasonName), ("signinDate", signinDate), ("seasonStartTime", seasonStartTime), ("seasonEndTime", seasonEndTime),
            ("receivedLevels", receivedLevels), ("eliteReceivedLevels", eliteReceivedLevels), ("tasks", currentSeasonAllTasks)
        ];
        foreach (var (name, value) in fields) row.Set(name, value);
    }

    // ---- tasks

    /// <summary>One login a day counts, by world time.</summary>
    public void LogIn(DateTime now)
    {
        string today = Beijing.Day(now);
        if (signinDate == today) return;
        Action(BattlePassTaskConst.LOGIN_5, 1);
        signinDate = today;
    }

    /// <summary>Something was done that this week's tasks may wait for.</summary>
    public void Action(string actionId, int increment)
    {
        var week = currentWeeklyTasks;
        // At the weekly limit, progress stops too, not just experience.
        if (week.exp >= canGainedMaxExp) return;
        foreach (var task in week.taskInfos)
        {
            if (task.id != actionId || BattlePassTasks.GetBattlePassTask(actionId, out bool isWeekly) is not { } rules) continue;
            if (isWeekly && task.progress >= rules.maxProgress) return;
            task.progress += increment;
            // One large increment can finish a daily task repeatedly: with maxProgress 3, progress
            // 2 and increment 5, it pays twice and keeps 1. A weekly task pays once and keeps its
            // full progress, which marks it as done.
            while (task.progress >= rules.maxProgress)
            {
                Gain(week, isWeekly ? weeklyTaskExpValue : dailyTaskExpValue);
                task.count++;
                if (isWeekly) break;
                task.progress -= rules.maxProgress;
            }
        }
    }

    void Gain(WeeklyBattlePassTask week, int value)
    {
        // Pays only what the week has left: at 15900, a daily task's 300 becomes 100.
        int gained = Math.Min(value, canGainedMaxExp - week.exp);
        AddExp(gained);
        week.exp += gained;
    }

    /// <summary>
    /// Doesn't touch the week's total, so the sign-in experience, which comes straight here, isn't
    /// held to the weekly limit.
    /// </summary>
    public void AddExp(int gained) => (level, exp) = After(gained);

    /// <summary>Level and experience after some more of it. Above the last level the rest goes on from the start.</summary>
    public (int Level, int Exp) After(int gained) => (Math.Min(level + (exp + gained) / maxExp, maxLevel), (exp + gained) % maxExp);

    // ---- rewards

    public List<int> Received(bool isElite) => isElite ? eliteReceivedLevels : receivedLevels;

    public bool IsClaimable(int of, bool isElite) => of >= 1 && of <= level && (!isElite || isBuyElite) && !Received(isElite).Contains(of);
}

/// <summary>A week of the season pass.</summary>
public sealed class WeeklyBattlePassTask
{
    public List<BattlePassTaskInfo> taskInfos = [];
    /// <summary>
    /// Experience from this week's tasks, at most canGainedMaxExp.
    /// </summary>
    public int exp;
    public bool isSignin;
}

public sealed class BattlePassTaskInfo
{
    public string id = "";
    /// <summary>
    /// count is how often the task has paid.
    /// </summary>
    public int progress, count;
}
