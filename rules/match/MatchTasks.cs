using Velmora.Sim;

namespace Velmora.Rules;

/// <summary>What tasks and the season hear of a match: kills and assists of every one, the rest when he was really there.</summary>
static class MatchTasks
{
    /// <summary>The season's task for who plays heroes of a role.</summary>
    static readonly Dictionary<HeroType, string> roles = new()
    {
        [HeroType.Tank] = BattlePassTaskConst.TANK_5, [HeroType.Warriors] = BattlePassTaskConst.WARRIOR_5, [HeroType.Assassins] = BattlePassTaskConst.ASSASSIN_5,
        [HeroType.Mage] = BattlePassTaskConst.MAGE_5, [HeroType.Shooter] = BattlePassTaskConst.SHOOTER_5
    };

    public static void Tell(Books books, MatchScores scores, Seat? seat)
    {
        var (own, tasks, season) = (scores.Own!, DailyTasks.Of(books), SeasonPass.Of(books));
        int helped = own.Did.HeroKills + own.Did.HeroAssists;
        tasks.Act(TaskConstants.DAILY_KILL_ASSIST_30, helped);
        season.Action(BattlePassTaskConst.KILL_ASSIST_100, helped);
        if ((MatchMode.Of(scores.Mode).Gains & (Gains.Tickets | Gains.Stakes)) != 0) season.Action(BattlePassTaskConst.RANKED_LADDER_10, 1);
        if (seat?.CameWithFriends == true) tasks.Act(TaskConstants.DAILY_TEAM_MATCH_1, 1);
        if (Prizes.IsCounted(scores.GameTime, own.Did.HangUpTime))
        {
            tasks.Act(TaskConstants.DAILY_START_MATCH_3, 1);
            if (scores.IsWin)
            {
                tasks.Act(TaskConstants.DAILY_WIN_MATCH_2, 1);
                if (scores.GetLocalScoreRanking() == 1) tasks.Act(TaskConstants.DAILY_WINNER_MVP_1, 1);
                season.Action(BattlePassTaskConst.WIN_5, 1);
            }
            if (roles.TryGetValue(own.Role, out var role)) season.Action(role, 1);
            season.Action(BattlePassTaskConst.GAME_1, 1);
            season.Action(BattlePassTaskConst.OUTPUT_DAMAGE_60000, own.Did.TotalDamage.FloorToInt);
            season.Action(BattlePassTaskConst.DAMAGE_RECEIVED_60000, own.Did.TotalSufferDamage.FloorToInt);
        }
        DailyTasks.Write(books, tasks);
        season.Write(books[SeasonPass.Class]);
    }
}
