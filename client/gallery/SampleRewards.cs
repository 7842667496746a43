using Velmora.Server;

namespace Velmora.Client.Gallery;

/// <summary>
/// The rewards of the sample account: some weeks into a season, with tasks that are complete, half done and not begun.
/// </summary>
static class SampleRewards
{
    public static async Task AddTo(VelmoraServer server)
    {
        var player = UserManager.Instance.ObjectId;
        var store = TapDataStorage.Instance;
        var today = DateTimeUtil.GetBeiJingTime();
        await server.OverwriteRow<Account>(player, static account =>
            (account.isfirstWeekRewards, account.firstWeekRewardsSignInDay, account.signInDay, account.signInTime) =
                (false, 7, 2, ""));
        var tasks = store.Tasks!;
        foreach (var (action, count) in ((string, int)[])[(TaskConstants.DAILY_START_MATCH_3, 3),
            (TaskConstants.DAILY_KILL_ASSIST_30, 21),
            (TaskConstants.DAILY_WIN_MATCH_2, 1), (TaskConstants.DAILY_TEAM_MATCH_1, 1)])
            tasks.AddProgress(action, count);
        await server.OverwriteRow<DailyTaskProgress>(player,
            progress => (progress.day, progress.challenges) = (Beijing.FormatDay(today), tasks.challenges));

        await server.OverwriteRow<SeasonPass>(player, static pass =>
        {
            pass.level = 1;
            pass.exp = 0;
            pass.isBuyElite = false;
            pass.UpdateTo(DateTimeUtil.GetWorldTime(), Random.Shared).AddExp(11 * SeasonPass.maxExp + 920);
            (pass.receivedLevels, pass.eliteReceivedLevels) = ([.. Enumerable.Range(1, 10)], []);
            foreach (var (action, count) in ((string, int)[])[(BattlePassTaskConst.GAME_1, 12),
                (BattlePassTaskConst.WIN_5, 3),
                (BattlePassTaskConst.OUTPUT_DAMAGE_60000, 441480), (BattlePassTaskConst.KILL_ASSIST_100, 64)])
                pass.Action(action, count);
        });
        await store.LoadAll();
    }
}
