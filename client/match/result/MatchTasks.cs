/*
 * Turns the player's own figures from a finished match into progress on daily challenges and
 * battle pass tasks. Kills with assists and the ranked task advance in every match told here, the
 * rest only if it counts. The season's data is updated once, after all its actions.
 */
using Velmora.Client.Rewards;
using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>What tasks and the season hear of a match.</summary>
public sealed partial class MatchEnd
{
    /// <summary>The season's task for who plays heroes of a role.</summary>
    static readonly IReadOnlyDictionary<HeroType, string> roles = new Dictionary<HeroType, string>
    {
        [HeroType.Tank] = BattlePassTaskConst.TANK_5, [HeroType.Warriors] = BattlePassTaskConst.WARRIOR_5, [HeroType.Assassins] = BattlePassTaskConst.ASSASSIN_5,
        [HeroType.Mage] = BattlePassTaskConst.MAGE_5, [HeroType.Shooter] = BattlePassTaskConst.SHOOTER_5
    };

    partial void TellTasks()
    {
        var (own, season) = (scores.Own!, BattlePassManager.Instance);
        // Kills and assists weigh the same: 7 and 9 advance both tasks by 16.
        int helped = own.Did.HeroKills + own.Did.HeroAssists;
        DailyChallenges.Action(TaskConstants.DAILY_KILL_ASSIST_30, helped);
        season.Action(BattlePassTaskConst.KILL_ASSIST_100, helped);
        // Either flag is enough, and a match with both still adds 1.
        if (Rules.Gains.HasFlag(Sim.Gains.Tickets) || Rules.Gains.HasFlag(Sim.Gains.Stakes)) season.Action(BattlePassTaskConst.RANKED_LADDER_10, 1);
        if (IsCounted)
        {
            DailyChallenges.Action(TaskConstants.DAILY_START_MATCH_3, 1);
            if (scores.IsWin)
            {
                DailyChallenges.Action(TaskConstants.DAILY_WIN_MATCH_2, 1);
                // Nested in the win, so ranking first in a defeat brings nothing.
                if (scores.GetLocalScoreRanking() == 1) DailyChallenges.Action(TaskConstants.DAILY_WINNER_MVP_1, 1);
                season.Action(BattlePassTaskConst.WIN_5, 1);
            }
            // An unknown hero, or a role missing from the table, skips only this task.
            if (GameData.HeroOf(own.Info) is { } hero && roles.TryGetValue(hero.Role, out var role)) season.Action(role, 1);
            season.Action(BattlePassTaskConst.GAME_1, 1);
            // Fractions are dropped per match: 1234.9 adds 1234.
            season.Action(BattlePassTaskConst.OUTPUT_DAMAGE_60000, own.Did.TotalDamage.FloorToInt);
            season.Action(BattlePassTaskConst.DAMAGE_RECEIVED_60000, own.Did.TotalSufferDamage.FloorToInt);
        }
        _ = season.UpdateBattlePassData();
    }

    partial void TellTeam() => DailyChallenges.Action(TaskConstants.DAILY_TEAM_MATCH_1, 1);
}
