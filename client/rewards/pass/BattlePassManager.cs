using System.Globalization;

namespace Velmora.Client.Rewards;

/// <summary>
/// The player's season: its level, what was claimed, and twelve weeks of tasks. Matches tell it what was done
/// (<see cref="Action"/>) and then save it. Until his row has been read nothing is shown and nothing written.
/// </summary>
public sealed partial class BattlePassManager
{
    public const int maxLevel = 120, maxExp = 2000, weeklyTaskExpValue = 2000, dailyTaskExpValue = 300, canGainedMaxExp = 16000;

    static readonly Own<BattlePassManager> own = new(static () => new());

    public static BattlePassManager Instance => own.Value;

    public int seasonId = 1, level = 1, exp, cycle = 1;
    public bool isBuyElite;

    /// <summary>The day of the last login that counted; empty: none in this season.</summary>
    public string signinDate = "";
    public DateTime seasonStartTime, seasonEndTime, thisWeekEndTime;
    public List<int> receivedLevels = [], eliteReceivedLevels = [];
    public List<WeeklyBattlePassTask> currentSeasonAllTasks = [];

    readonly List<(string Id, int Increment)> early = [];
    string owner = "", earlyOwner = "";

    static UserManager Player => UserManager.Instance;
    static TapDataStorage Store => TapDataStorage.Instance;
    static DateTime Now => DateTimeUtil.GetWorldTime();

    /// <summary>The row of who is signed in has been read.</summary>
    public bool IsKnown => owner.Length > 0 && owner == Player.ObjectId;

    public string seasonName => string.Format(CultureInfo.InvariantCulture, "S{0}赛季", seasonId);
    public WeeklyBattlePassTask currentWeeklyTasks => GetWeeklyTasks(cycle);
    public WeeklyBattlePassTask GetWeeklyTasks(int week) => currentSeasonAllTasks[Math.Clamp(week, 1, BattlePassTasks.Weeks) - 1];

    // ---- from login to login

    /// <summary>Takes up the player's season, or begins a new one. The week counts until the next login.</summary>
    /// <param name="row">null: he has none</param>
    public async Task Init(Row? row)
    {
        owner = "";
        var (who, season) = (Player.ObjectId, Season.At(Now));
        if (row == null || row.Time("seasonEndTime") < season.End) row = await Begin(season, row);
        if (who != Player.ObjectId) return;                     // what was begun is no season of the next player's
        if (row != null) Take(row);
        (owner, cycle) = (who, new Season(seasonId, seasonStartTime, seasonEndTime).WeekAt(Now));
        thisWeekEndTime = seasonStartTime.AddDays(7 * cycle);
        if (earlyOwner == owner) foreach (var (id, increment) in early) Action(id, increment);
        early.Clear();
        LoginGame();
    }

    /// <summary>A device whose clock is wrong believes in seasons that haven't begun. The server doesn't: then the old one goes on.</summary>
    async Task<Row?> Begin(Season season, Row? old)
    {
        (seasonId, seasonStartTime, seasonEndTime) = season;
        (level, exp, isBuyElite, signinDate, receivedLevels, eliteReceivedLevels) = (1, 0, false, "", [], []);
        currentSeasonAllTasks = BattlePassTasks.GetCurrentSeasonAllTasks(Random.Shared);
        if (old == null) await Store.InitBattlePassData(level, exp, isBuyElite, seasonName, signinDate, seasonStartTime, seasonEndTime, receivedLevels, eliteReceivedLevels, currentSeasonAllTasks);
        else await Write();
        return await Store.GetBattlePassData() ?? old;
    }

    void Take(Row row)
    {
        (level, exp, isBuyElite, signinDate) = (Math.Clamp(row.Int("level", 1), 1, maxLevel), Math.Max(row.Int("exp"), 0), row.Flag("isBuyElite"), row.Text("signinDate"));
        (seasonId, seasonStartTime, seasonEndTime) = Season.Ending(row.Time("seasonEndTime") ?? Season.At(Now).End);
        (receivedLevels, eliteReceivedLevels) = (row.As<List<int>>("receivedLevels") ?? [], row.As<List<int>>("eliteReceivedLevels") ?? []);
        var tasks = row.As<List<WeeklyBattlePassTask>>("tasks");
        currentSeasonAllTasks = tasks?.Count == BattlePassTasks.Weeks ? tasks : BattlePassTasks.GetCurrentSeasonAllTasks(Random.Shared);
    }

    /// <summary>One login a day counts, by world time.</summary>
    void LoginGame()
    {
        string today = DateTimeUtil.ShortDate(Now);
        if (signinDate == today) return;
        Action(BattlePassTaskConst.LOGIN_5, 1);
        signinDate = today;
        _ = UpdateBattlePassData();
    }

    /// <summary>Writes all of it. Whoever changes something that has to last calls this after it.</summary>
    public Task UpdateBattlePassData() => IsKnown ? Write() : Task.CompletedTask;

    Task Write() => Store.UpdateBattlePassData(level, exp, isBuyElite, seasonName, signinDate, seasonStartTime, seasonEndTime, receivedLevels, eliteReceivedLevels, currentSeasonAllTasks);

    // ---- tasks

    /// <summary>Something was done that this week's tasks may wait for. Whoever tells it saves, too.</summary>
    public void Action(string actionId, int increment)
    {
        if (!IsKnown)
        {
            if (earlyOwner != Player.ObjectId) early.Clear();
            earlyOwner = Player.ObjectId;
            early.Add((actionId, increment));
            return;
        }
        var week = currentWeeklyTasks;
        if (week.exp >= canGainedMaxExp) return;
        foreach (var task in week.taskInfos)
        {
            if (task.id != actionId || BattlePassTasks.GetBattlePassTask(actionId, out bool isWeekly) is not { } rules) continue;
            if (isWeekly && task.progress >= rules.maxProgress) return;
            task.progress += increment;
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
        int gained = GetCanGainedExp(value, week.exp, canGainedMaxExp);
        AddExp(gained);
        week.exp += gained;
    }

    public static int GetCanGainedExp(int value, int gained, int most) => Math.Min(value, most - gained);

    public void AddExp(int gained) => (level, exp) = After(gained);

    /// <summary>Level and experience after some more of it. Above the last level the rest goes on from the start.</summary>
    public (int Level, int Exp) After(int gained) => (Math.Min(level + (exp + gained) / maxExp, maxLevel), (exp + gained) % maxExp);

    // ---- rewards

    public bool IsClaimable(int of, bool isElite) => of <= level && (!isElite || isBuyElite) && !(isElite ? eliteReceivedLevels : receivedLevels).Contains(of);

    public bool IsExistReward() => CanClaimLevelRewardsCount() > 0;

    /// <summary>A level with two open rewards counts once.</summary>
    public int CanClaimLevelRewardsCount()
    {
        if (!IsKnown) return 0;
        int count = 0;
        for (int of = 1; of <= level; of++) if (IsClaimable(of, isElite: false) || IsClaimable(of, isElite: true)) count++;
        return count;
    }
}
