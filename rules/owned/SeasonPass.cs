using System.Globalization;
using System.Text.Json.Serialization;
using Velmora.Running;

namespace Velmora.Rules;

/// <summary>A player's season pass: its level, the claimed rewards, and twelve weeks of tasks.</summary>
public sealed class SeasonPass : IRow
{
    public static string Class => "BattlePassForm";

    public const int maxLevel = 120;

    /// <summary>Experience from each level to the next.</summary>
    public const int maxExp = 2000;

    /// <summary>Experience for a task that can be done once a week, and for a task that can be repeated.</summary>
    public const int weeklyTaskExpValue = 2000, dailyTaskExpValue = 300;

    /// <summary>Maximum experience from tasks in a week.</summary>
    public const int canGainedMaxExp = 16000;

    /// <summary>Experience that players can claim once a week, without and with the elite pass.</summary>
    public const int SigninExp = 1000, EliteSigninExp = 3000;

    /// <summary>Price of a level in vouchers.</summary>
    public const int unitPrice = 20;

    /// <summary>Prices of the elite pass in vouchers, without and with additional levels.</summary>
    public const int ElitePrice = 488, EliteLevelsPrice = 988;

    /// <summary>Maximum number of levels that come with the more expensive elite pass.</summary>
    public const int EliteExtraLevels = 30;

    const int MaxFutureSeasons = 2;

    /// <summary>The level, and the experience towards the next one.</summary>
    public int level = 1, exp;

    /// <summary>Whether the player has the elite pass.</summary>
    public bool isBuyElite;
    [PartnerApi] public string seasonName => string.Format(CultureInfo.InvariantCulture, "S{0}赛季", seasonId);

    /// <summary>Day of the last login that counted in this season, in UTC.</summary>
    public LastDay signinDate;
    public DateTime seasonStartTime, seasonEndTime;

    /// <summary>The levels whose free or elite rewards the player has claimed.</summary>
    public List<int> receivedLevels = [], eliteReceivedLevels = [];

    /// <summary>The tasks of each week.</summary>
    [JsonPropertyName("tasks")] public List<WeeklyBattlePassTask> currentSeasonAllTasks = [];

    /// <summary>
    /// Other seasons of the player: the previous one, which may have unclaimed rewards, and those that have begun too
    /// early because of a wrong clock.
    /// </summary>
    public List<SeasonPass> others = [];

    // ---- derived values

    [JsonIgnore] public int seasonId => seasonEndTime == default ? 1 : Season.EndingAt(seasonEndTime).Id;

    /// <summary>The current week, from 1.</summary>
    [JsonIgnore] public int cycle = 1;

    /// <summary>The end of this week's tasks. Those of the last week stay until the season ends.</summary>
    [JsonIgnore] public DateTime thisWeekEndTime =>
        cycle >= BattlePassTasks.Weeks ? seasonEndTime : seasonStartTime.AddDays(7 * cycle);

    [JsonIgnore] public WeeklyBattlePassTask currentWeeklyTasks => GetWeeklyTasks(cycle);
    public WeeklyBattlePassTask GetWeeklyTasks(int week) =>
        currentSeasonAllTasks[Math.Clamp(week, 1, BattlePassTasks.Weeks) - 1];

    public static SeasonPass Of(ActionContext context) =>
        context.Get<SeasonPass>().UpdateTo(context.Now, context.Random);

    /// <summary>Returns the season that the request names, even if the next one has begun in the meantime.</summary>
    public static SeasonPass Of(ActionContext context, int season) =>
        Of(context).FindSeason(season) ?? throw new CloudException(CloudError.NotAvailable, "this season is over");

    /// <returns>null if the season is no longer stored</returns>
    public SeasonPass? FindSeason(int season) =>
        seasonId == season ? this : others.Find(other => other.seasonId == season);

    /// <summary>Brings the pass up to date. When a season is over, a new one begins with new tasks.</summary>
    public SeasonPass UpdateTo(DateTime currentTime, Random random)
    {
        var season = Season.At(currentTime);
        if (seasonEndTime != season.End) SwitchTo(season.End);
        seasonStartTime = season.Start;
        cycle = season.WeekAt(currentTime);
        foreach (var endedSeason in others.Where(other => other.seasonEndTime <= currentTime))
            endedSeason.cycle = Season.EndingAt(endedSeason.seasonEndTime)
                .WeekAt(endedSeason.seasonEndTime.AddTicks(-1));
        (level, exp) = (Math.Clamp(level, 1, maxLevel), Math.Max(exp, 0));
        if (currentSeasonAllTasks.Count != BattlePassTasks.Weeks)
            currentSeasonAllTasks = BattlePassTasks.GetCurrentSeasonAllTasks(random);
        return this;
    }

    /// <summary>
    /// Switches to another season and keeps the current one. If a wrong clock is corrected, the right season is
    /// restored with its progress.
    /// </summary>
    void SwitchTo(DateTime end)
    {
        var previousSeason = (SeasonPass)MemberwiseClone();
        var newSeason = others.Find(other => other.seasonEndTime == end) ?? new();
        previousSeason.others = [];
        if (previousSeason.seasonEndTime != default) others.Add(previousSeason);
        SeasonPass[] otherSeasons =
            [.. others.Where(other => other != newSeason).OrderBy(static other => other.seasonEndTime)];
        var earlierSeasons = otherSeasons.Where(other => other.seasonEndTime < end);
        var laterSeasons = otherSeasons.Where(other => other.seasonEndTime >= end);
        others = [.. earlierSeasons.TakeLast(1), .. laterSeasons.Take(MaxFutureSeasons)];
        // Copy every stored field except others. A new field belongs here, too.
        seasonEndTime = end;
        level = newSeason.level;
        exp = newSeason.exp;
        isBuyElite = newSeason.isBuyElite;
        signinDate = newSeason.signinDate;
        receivedLevels = newSeason.receivedLevels;
        eliteReceivedLevels = newSeason.eliteReceivedLevels;
        currentSeasonAllTasks = newSeason.currentSeasonAllTasks;
    }

    /// <summary>Number of levels that come with the more expensive elite pass.</summary>
    [JsonIgnore] public int EliteLevels => Math.Min(EliteExtraLevels, maxLevel - level);

    // ---- tasks

    /// <summary>Counts one login per day, in UTC.</summary>
    public void CountLogin(DateTime currentTime)
    {
        if (signinDate.Includes(currentTime)) return;
        CountAction(BattlePassTaskConst.LOGIN_5, 1);
        signinDate = signinDate.With(currentTime);
    }

    /// <summary>Adds to the progress of those tasks of this week that count the action.</summary>
    public void CountAction(string actionId, int increment)
    {
        var week = currentWeeklyTasks;
        if (week.exp >= canGainedMaxExp) return;
        foreach (var task in week.taskInfos)
        {
            if (task.id != actionId) continue;
            if (BattlePassTasks.GetBattlePassTask(actionId, out bool isWeekly) is not { } rules) continue;
            if (isWeekly && task.progress >= rules.maxProgress) return;
            task.progress += increment;
            while (task.progress >= rules.maxProgress)
            {
                AddWeeklyExp(week, isWeekly ? weeklyTaskExpValue : dailyTaskExpValue);
                task.count++;
                if (isWeekly) break;
                task.progress -= rules.maxProgress;
            }
        }
    }

    void AddWeeklyExp(WeeklyBattlePassTask week, int value)
    {
        int gainedExp = Math.Min(value, canGainedMaxExp - week.exp);
        AddExp(gainedExp);
        week.exp += gainedExp;
    }

    public void AddExp(int gainedExp) => (level, exp) = GetLevelAfter(gainedExp);

    /// <summary>
    /// Returns the level and experience after a gain. At the last level, the bar starts again from 0 each time it is
    /// full.
    /// </summary>
    public (int Level, int Exp) GetLevelAfter(int gainedExp) =>
        (Math.Min(level + (exp + gainedExp) / maxExp, maxLevel), (exp + gainedExp) % maxExp);

    // ---- rewards

    /// <summary>Returns the levels whose rewards the player has claimed.</summary>
    public List<int> GetClaimedLevels(bool isElite) => isElite ? eliteReceivedLevels : receivedLevels;

    public bool IsClaimable(int rewardLevel, bool isElite) =>
        rewardLevel >= 1 && rewardLevel <= level && (!isElite || isBuyElite)
            && !GetClaimedLevels(isElite).Contains(rewardLevel);

    /// <summary>Number of levels with unclaimed rewards. A level with two unclaimed rewards counts once.</summary>
    [JsonIgnore] public int UnclaimedLevels =>
        Enumerable.Range(1, level).Count(rewardLevel =>
            IsClaimable(rewardLevel, isElite: false) || IsClaimable(rewardLevel, isElite: true));
}

/// <summary>The tasks of one week of the season pass.</summary>
public sealed class WeeklyBattlePassTask
{
    public List<BattlePassTaskInfo> taskInfos = [];

    /// <summary>Experience that the player has got from tasks in this week.</summary>
    public int exp;

    /// <summary>Whether the player has claimed the free experience of this week.</summary>
    public bool isSignin;
}

/// <summary>A player's progress with a task of the season pass.</summary>
public sealed class BattlePassTaskInfo
{
    public string id = "";

    /// <summary>The progress, and how often the player has completed the task.</summary>
    public int progress, count;
}
