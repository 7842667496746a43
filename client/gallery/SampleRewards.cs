/*
 * Writes prepared account, daily task and season pass rows for the current player on the given
 * server, then reloads the client's storage from it. Daily counts pass through the client's task
 * object first, because the stored row takes its challenges from there. Season counts are applied
 * directly to the pass while its row is written.
 */
using Velmora.Server;

namespace Velmora.Client.Gallery;

/// <summary>
/// The rewards of the sample account: some weeks into a season, with tasks that are complete, half done and not begun.
/// </summary>
static class SampleRewards
{
    static readonly (string Action, int Count)[] dailyProgress =
    [
        (TaskConstants.DAILY_START_MATCH_3, 3), (TaskConstants.DAILY_KILL_ASSIST_30, 21),
        (TaskConstants.DAILY_WIN_MATCH_2, 1), (TaskConstants.DAILY_TEAM_MATCH_1, 1),
    ];

    static readonly (string Action, int Count)[] seasonProgress =
    [
        (BattlePassTaskConst.GAME_1, 12), (BattlePassTaskConst.WIN_5, 3),
        (BattlePassTaskConst.OUTPUT_DAMAGE_60000, 441480), (BattlePassTaskConst.KILL_ASSIST_100, 64),
    ];

    public static async Task AddTo(VelmoraServer server)
    {
        var player = UserManager.Instance.ObjectId;
        var store = TapDataStorage.Instance;
        var today = DateTimeUtil.GetBeiJingTime();
        await server.OverwriteRow<Account>(player, static account =>
        {
            account.isfirstWeekRewards = false;
            account.firstWeekRewardsSignInDay = 7;
            account.signInDay = 2;
            account.signInTime = default;
        });
        var tasks = store.Tasks!;
        foreach (var (action, count) in dailyProgress) tasks.AddProgress(action, count);
        await server.OverwriteRow<DailyTaskProgress>(player, progress =>
        {
            // The row carries the day in Beijing time, taken from the same clock reading for the
            // whole call.
            progress.day = Beijing.FormatDay(today);
            progress.challenges = tasks.challenges;
        });

        await server.OverwriteRow<SeasonPass>(player, static pass =>
        {
            pass.level = 1;
            pass.exp = 0;
            pass.isBuyElite = false;
            // Level and experience are set above first, so what the row held before doesn't add to
            // these points.
            pass.UpdateTo(DateTimeUtil.GetWorldTime(), Random.Shared).AddExp(11 * SeasonPass.maxExp + 920);
            pass.receivedLevels = [.. Enumerable.Range(1, 10)];
            pass.eliteReceivedLevels = [];
            foreach (var (action, count) in seasonProgress) pass.CountAction(action, count);
        });
        // This comes last because the rows were changed on the server, not through the store.
        await store.LoadAll();
    }
}
