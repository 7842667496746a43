using Velmora.Client.Rewards;

namespace Velmora.Client.Gallery;

/// <summary>Some weeks into a season, with tasks that are done, half done and not begun.</summary>
static class SampleRewards
{
    public static async Task Give()
    {
        await TapDataStorage.Instance.UpdateFirstWeekRewardsSignInData(isfirstWeekRewards: false, 7, "");
        await TapDataStorage.Instance.UpdateSignInData(2, "");

        DailyChallenges.instance!.CheckRefresh();
        foreach (var (action, count) in ((string, int)[])[(TaskConstants.DAILY_START_MATCH_3, 3), (TaskConstants.DAILY_KILL_ASSIST_30, 21), (TaskConstants.DAILY_WIN_MATCH_2, 1), (TaskConstants.DAILY_TEAM_MATCH_1, 1)]) DailyChallenges.Action(action, count);

        var pass = BattlePassManager.Instance;
        pass.AddExp(11 * BattlePassManager.maxExp + 920);
        pass.receivedLevels = [.. Enumerable.Range(1, 10)];
        foreach (var (action, count) in ((string, int)[])[(BattlePassTaskConst.GAME_1, 12), (BattlePassTaskConst.WIN_5, 3), (BattlePassTaskConst.OUTPUT_DAMAGE_60000, 441480), (BattlePassTaskConst.KILL_ASSIST_100, 64)]) pass.Action(action, count);
        await pass.UpdateBattlePassData();
    }
}
