namespace Velmora.Rules;

/// <summary>A task of the season pass. All seasons use the same tasks.</summary>
/// <param name="content">key of its text</param>
public sealed record BattlePassTaskConfigInfo(string id, string content, int maxProgress);

/// <summary>IDs of the season pass's tasks. Each is also the ID of the action that the task counts.</summary>
public static class BattlePassTaskConst
{
    public const string
        WIN_5 = "bpt001", KILL_ASSIST_100 = "bpt002", LOGIN_5 = "bpt003", RANKED_LADDER_10 = "bpt004",
        SHOOTER_5 = "bpt0051", MAGE_5 = "bpt0052", TANK_5 = "bpt0053", WARRIOR_5 = "bpt0054", ASSASSIN_5 = "bpt0055",
        GAME_1 = "bpt101", OUTPUT_DAMAGE_60000 = "bpt102", DAMAGE_RECEIVED_60000 = "bpt103";
}

/// <summary>All tasks that a week can have, and the random choice for the weeks of a season.</summary>
public static class BattlePassTasks
{
    public const int Weeks = 12;
    const int TasksPerWeek = 3;

    /// <summary>Placeholder: if it is drawn, the week gets one of the role tasks.</summary>
    const string AnyRole = "bpt005";

    /// <summary>The tasks that can be drawn for a week.</summary>
    public static readonly IReadOnlyList<BattlePassTaskConfigInfo> weeklyTasks =
    [
        new(BattlePassTaskConst.WIN_5, "胜利{0}场对战", 5),
        new(BattlePassTaskConst.KILL_ASSIST_100, "达成{0}次击杀或助攻", 100),
        new(BattlePassTaskConst.LOGIN_5, "累计登录{0}天", 5),
        new(BattlePassTaskConst.RANKED_LADDER_10, "参加{0}场排位或天梯赛", 10),
        new(AnyRole, "使用{0}次射手/法师/坦克/战士/刺客", 5)
    ];

    /// <summary>The tasks for each role.</summary>
    public static readonly IReadOnlyList<BattlePassTaskConfigInfo> professionTasks =
    [
        new(BattlePassTaskConst.SHOOTER_5, "使用{0}次射手", 5),
        new(BattlePassTaskConst.MAGE_5, "使用{0}次法师", 5),
        new(BattlePassTaskConst.TANK_5, "使用{0}次坦克", 5),
        new(BattlePassTaskConst.WARRIOR_5, "使用{0}次战士", 5),
        new(BattlePassTaskConst.ASSASSIN_5, "使用{0}次刺客", 5)
    ];

    /// <summary>The tasks that can be repeated in every week.</summary>
    public static readonly IReadOnlyList<BattlePassTaskConfigInfo> residentTasks =
    [
        new(BattlePassTaskConst.GAME_1, "每参加1场对战", 1),
        new(BattlePassTaskConst.OUTPUT_DAMAGE_60000, "每对英雄输出{0}点伤害", 60000),
        new(BattlePassTaskConst.DAMAGE_RECEIVED_60000, "每承受英雄{0}点伤害", 60000)
    ];

    /// <summary>Returns a task, or null if the ID is unknown.</summary>
    /// <param name="isWeekly">whether the task can be done once a week; the others can be repeated</param>
    public static BattlePassTaskConfigInfo? GetBattlePassTask(string id, out bool isWeekly)
    {
        var weeklyTask = weeklyTasks.Concat(professionTasks).FirstOrDefault(task => task.id == id);
        isWeekly = weeklyTask != null;
        return weeklyTask ?? residentTasks.FirstOrDefault(task => task.id == id);
    }

    /// <summary>
    /// Returns the tasks of a new season. Each week has three random tasks, and those that can be repeated.
    /// </summary>
    public static List<WeeklyBattlePassTask> GetCurrentSeasonAllTasks(Random random) =>
        [.. Enumerable.Range(0, Weeks).Select(_ => CreateWeek(random))];

    static WeeklyBattlePassTask CreateWeek(Random random)
    {
        var drawnTasks = GetRandomSelection(weeklyTasks, TasksPerWeek, random);
        if (drawnTasks.RemoveAll(static task => task.id == AnyRole) > 0)
            drawnTasks.AddRange(GetRandomSelection(professionTasks, 1, random));
        return new() { taskInfos = [.. drawnTasks, .. GetRandomSelection(residentTasks, residentTasks.Count, random)] };
    }

    static List<BattlePassTaskInfo> GetRandomSelection(IEnumerable<BattlePassTaskConfigInfo> tasks,
        int count, Random random)
    {
        var shuffled = tasks.ToArray();
        random.Shuffle(shuffled);
        return [.. shuffled[..count].Select(static task => new BattlePassTaskInfo { id = task.id })];
    }
}
