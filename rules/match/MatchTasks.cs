using System.Reflection;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Rules;

/// <summary>
/// Adds the progress of a match to the player's daily tasks and season pass. Most tasks only count if the match was
/// long enough and the player wasn't idle.
/// </summary>
public static class MatchTasks
{
    /// <summary>
    /// For each action that daily tasks can count, returns how often it happened in a match. The fields of <see
    /// cref="Score"/> are also such actions, and need no entry here.
    /// </summary>
    static readonly Dictionary<string, Func<MatchScores, MatchParticipant?, int>> dailyActions = new()
    {
        [TaskConstants.DAILY_KILL_ASSIST_30] = static (scores, _) => CountKillsAndAssists(scores),
        [TaskConstants.DAILY_TEAM_MATCH_1] = static (_, seat) => seat?.CameWithFriends == true ? 1 : 0,
        [TaskConstants.DAILY_TEAM_TOWERS] = static (scores, _) =>
            IsCounted(scores) ? scores.Towers[scores.LocalHero!.Team] : 0,
        [TaskConstants.DAILY_START_MATCH_3] = static (scores, _) => IsCounted(scores) ? 1 : 0,
        [TaskConstants.DAILY_WIN_MATCH_2] = static (scores, _) => IsCounted(scores) && scores.IsWin ? 1 : 0,
        [TaskConstants.DAILY_WINNER_MVP_1] = static (scores, _) =>
            IsCounted(scores) && scores.IsWin && scores.GetLocalScoreRanking() == 1 ? 1 : 0
    };

    static readonly Dictionary<string, FieldInfo> scoreFields =
        typeof(Score).GetFields().ToDictionary(static field => field.Name);

    /// <summary>The season's task for playing heroes of each role.</summary>
    static readonly Dictionary<HeroType, string> roleTasks = new()
    {
        [HeroType.Tank] = BattlePassTaskConst.TANK_5, [HeroType.Warriors] = BattlePassTaskConst.WARRIOR_5,
        [HeroType.Assassins] = BattlePassTaskConst.ASSASSIN_5,
        [HeroType.Mage] = BattlePassTaskConst.MAGE_5, [HeroType.Shooter] = BattlePassTaskConst.SHOOTER_5
    };

    /// <summary>All actions that daily tasks can count.</summary>
    public static IReadOnlyCollection<string> Actions => [.. dailyActions.Keys, .. scoreFields.Keys];

    static int Count(FieldInfo field, Score score) => field.GetValue(score) switch
    {
        Fp number => number.FloorToInt,
        var number => Convert.ToInt32(number)
    };

    static int CountKillsAndAssists(MatchScores scores) =>
        scores.LocalHero!.Did.HeroKills + scores.LocalHero.Did.HeroAssists;
    static bool IsCounted(MatchScores scores) =>
        RewardCalculator.IsCounted(scores.GameTime, scores.LocalHero!.Did.HangUpTime);

    internal static void AddMatch(ActionContext context, MatchScores scores, MatchParticipant? seat)
    {
        var hero = scores.LocalHero!;
        var tasks = DailyTasks.Get(context);
        var season = SeasonPass.Of(context);
        // These functions check for themselves whether the match counts.
        foreach (var (action, count) in dailyActions) tasks.AddProgress(action, count(scores, seat));
        season.CountAction(BattlePassTaskConst.KILL_ASSIST_100, CountKillsAndAssists(scores));
        if (MatchMode.Of(scores.Mode).IsRanked) season.CountAction(BattlePassTaskConst.RANKED_LADDER_10, 1);
        if (IsCounted(scores))
        {
            foreach (var (action, field) in scoreFields) tasks.AddProgress(action, Count(field, hero.Did));
            if (scores.IsWin) season.CountAction(BattlePassTaskConst.WIN_5, 1);
            if (roleTasks.TryGetValue(hero.Role, out var roleTask)) season.CountAction(roleTask, 1);
            season.CountAction(BattlePassTaskConst.GAME_1, 1);
            season.CountAction(BattlePassTaskConst.OUTPUT_DAMAGE_60000, hero.Did.TotalDamage.FloorToInt);
            season.CountAction(BattlePassTaskConst.DAMAGE_RECEIVED_60000, hero.Did.TotalSufferDamage.FloorToInt);
        }
        DailyTasks.Save(context, tasks);
    }
}
