using Velmora.Client.Match;
using Velmora.Client.Rewards;
using Velmora.Client.Tests.Core;
using Velmora.Client.Tests.Match;
using Velmora.Sim;

namespace Velmora.Client.Tests.Rewards;

[Trait("Needs", "server")]
public sealed class TaskTests : IDisposable
{
    readonly DirectoryInfo folder = Directory.CreateTempSubdirectory("velmora");

    static UserManager Player => UserManager.Instance;
    static List<DailyChallenge> Tasks => Player.todaysChallenges!.challenges;

    /// <summary>A new day would have new tasks.</summary>
    public TaskTests() => DateTimeUtil.Clock = new DateTimeTests.Fixed($"{DateTime.UtcNow:O}");

    public void Dispose() => folder.Delete(true);

    /// <summary>The game starts, and its player comes home.</summary>
    void Begin(Device device)
    {
        _ = new DailyChallenges(new(), folder.FullName, device.Screen.App.Preferences);
        DailyChallenges.instance!.CheckRefresh();
    }

    static DailyChallenge Of(string action) => Tasks.Single(task => task.actionId == action);

    [Fact]
    public void Tasks_are_kept_through_restarts_and_new_at_midnight_in_Beijing() => Device.Run(async device =>
    {
        DateTimeUtil.Clock = new DateTimeTests.Fixed("2026-12-23T15:59:00Z");
        Begin(device);
        DailyChallenges.Action(TaskConstants.DAILY_KILL_ASSIST_30, 24);
        Begin(device);
        DailyChallenges.Action(TaskConstants.DAILY_KILL_ASSIST_30, 12);
        Assert.Equal((6, 36, true), (Tasks.Count, Of("killAssist30").progress, Of("killAssist30").completed));
        DailyChallenges.Action("purr", 1);

        DateTimeUtil.Clock = new DateTimeTests.Fixed("2026-12-23T16:00:00Z");
        DailyChallenges.instance!.CheckRefresh();
        Assert.All(Tasks, task => Assert.Equal((0, false), (task.progress, task.completed)));
        // Whatever a crash has left of the file, there are tasks.
        File.WriteAllText(Path.Combine(folder.FullName, "TodaysChallenges.txt"), "{\"challen");
        Begin(device);
        Assert.Equal(6, Tasks.Count);
        await Task.CompletedTask;
    });

    [Fact]
    public void Homes_that_have_gone_hear_nothing_any_more() => Device.Run(async device =>
    {
        Begin(device);
        int heard = 0;
        for (int visit = 0; visit < 10; visit++)
        {
            var home = device.Screen.Root.Add(new Node());
            DailyChallenges.AddOnChallengeActionDoneListener(home.Attach(new Listener("nothing", static _ => { })), (_, _) => heard++);
            if (visit < 9) home.Destroy();
        }
        DailyChallenges.Action(TaskConstants.DAILY_START_MATCH_3, 1);
        Assert.Equal(1, heard);
        await Task.CompletedTask;
    });

    [Theory]
    [InlineData(false)]
    [InlineData(true)]
    public void Each_task_pays_once_however_often_one_presses_and_a_failed_claim_gives_nothing(bool isBadRoad) => Device.Play(async device =>
    {
        Begin(device);
        foreach (var (action, count) in ((string, int)[])[("startMatch3", 3), ("winMatch2", 2), ("teamMatch1", 1)]) DailyChallenges.Action(action, count);
        DailyChallenge[] done = [.. Tasks.Where(task => task.IsWaiting)];
        device.Loses = "taskRewards";
        var gain = await TaskRewards.Take(done);                          // the first one's way is broken
        Assert.Equal((130, 200, 2, 1), (gain.Coins, gain.Xp, gain.Claimed, gain.Failed));

        device.EndsAt = "taskRewards";                                     // it is paid, and the game ends before it knows
        await TaskRewards.Take(done);
        await device.SignIn.Out();
        Assert.True(await device.Enter());
        Begin(device);
        var again = await Task.WhenAll(TaskRewards.Take(Of("startMatch3")), TaskRewards.Take([.. Tasks]), TaskRewards.Take(Of("startMatch3")));
        Assert.Equal((0, 0, 1), (again.Sum(g => g.Coins), again.Sum(g => g.Xp), again.Sum(g => g.Claimed)));
        Assert.DoesNotContain(Tasks, task => task.IsWaiting);
        await TapDataStorage.Instance.Settled();
        await device.SignIn.Out();
        Assert.True(await device.Enter());
        Assert.Equal((50 + 70 + 60, 2, 200), (Player.Coin, Player.PlayerLevel, Player.PlayerXP));
    }, isBadRoad);

    [Fact]
    public void The_answer_about_one_task_leaves_the_question_about_the_next_open() => Device.Play(async device =>
    {
        Begin(device);
        DailyChallenges.Action("startMatch3", 3);
        DailyChallenges.Action("winMatch2", 2);
        var tasks = Panel.Of<TaskView>(device.Screen.Scene);
        tasks.Open();
        device.Screen.Run(.5f, .05f);
        Ask(0);
        device.Tap("confirmLabel");
        device.Tap("cancelLabel");
        Ask(1);
        await device.Until(() => Tasks.Exists(static task => task.rewardReceived));
        Assert.True(device.IsShown("taskPopUp"));

        void Ask(int row) => device.Screen.App.Stage.Tap(tasks.Widgets.FindAll<Widget>("receiveButton")[row]);
    });

    /// <summary>Ten minutes, won as the best of his team.</summary>
    [Theory]
    [InlineData(MatchModeType.Qualifying, 0, 1)]
    [InlineData(MatchModeType.Matching, 200, 0)]                           // stood around: only kills count
    [InlineData(MatchModeType.Practice, 0, null)]
    public void A_match_tells_tasks_and_the_season_what_was_done(MatchModeType mode, int idle, int? counted) => Device.Play(async device =>
    {
        Begin(device);
        var tank = GameData.Heroes.First(hero => hero.Role == HeroType.Tank);
        BattlePassManager.Instance.currentWeeklyTasks.taskInfos = [.. BattlePassTasks.weeklyTasks.Concat(BattlePassTasks.professionTasks).Concat(BattlePassTasks.residentTasks).Select(task => new BattlePassTaskInfo { id = task.id })];
        var heroes = Enumerable.Range(0, 6).Select(i => ScoreTests.Hero(i / 3, "abcdef"[i].ToString(), i > 0 ? default : new() { HeroKills = 5, HeroAssists = 4, TotalDamage = 70_000, TotalSufferDamage = 10_000, HangUpTime = idle }) with { Info = tank.Player.Id }).ToArray();
        new MatchEnd(new MatchScores(heroes, 0, heroes[0].Hero) { GameTime = 600, Kills = [15, 6], Mode = mode }, isWatching: false, device.Screen.App.Preferences).Settle();

        Assert.Equal([counted ?? 0, counted ?? 0, counted ?? 0, counted == null ? 0 : 9], ((string[])["startMatch3", "winMatch2", "winnerMvp1", "killAssist30"]).Select(action => (int)Of(action).progress));
        await TapDataStorage.Instance.Settled();
        var week = (await TapDataStorage.Instance.ReadBattlePassData())!.As<List<WeeklyBattlePassTask>>("tasks")![BattlePassManager.Instance.cycle - 1];
        int Done(string id) => week.taskInfos.Find(task => task.id == id) is { } task ? task.progress + 60_000 * (id == "bpt102" ? task.count : 0) : 0;
        if (counted != null) Assert.Equal([9, mode == MatchModeType.Qualifying ? 1 : 0, counted.Value, counted.Value, 70_000 * counted.Value], ((string[])["bpt002", "bpt004", "bpt001", "bpt0053", "bpt102"]).Select(Done));
    });

    [Fact]
    public void The_cards_vouchers_come_once_a_day_also_from_two_devices() => Device.Play(async device =>
    {
        await Cloud.Connection.Ask(new BuyOnTrial("MonthlyCard"));
        var today = DateTimeUtil.GetBeiJingTime().Date;
        await TapDataStorage.Instance.SetMonthlyCardInfo(today, today.AddDays(30));
        foreach (int vouchers in (int[])[30, 0])
        {
            (Player.monthlyCardCollectionDate, Player.PlayerXP) = ("", 0);
            folder.EnumerateFiles().ToList().ForEach(file => file.Delete());
            Begin(device);
            DailyChallenges.Action(TaskConstants.DAILY_MONTHLY_CARD, 1);
            var gain = await TaskRewards.Take(Of("monthlyCard"));
            Assert.Equal((vouchers, 100, 1, 0), (gain.Vouchers, gain.Xp, gain.Claimed, gain.Failed));
        }
        Assert.Equal(30, await TapDataStorage.Instance.GetVoucher());
    });
}
