/*
 * Checks the battle pass: when its seasons end, how experience turns into levels, and what is left
 * of a purchase, a claim or a whole season after the next login. The tests of dates and sums work
 * on plain values. The others run inside Device.Play, change the shared BattlePassManager, store
 * it with UpdateBattlePassData and then call Again, so that they compare what a new login brings.
 * The clock stands still from the constructor on, so a test that needs another day has to set it
 * itself.
 */
using Velmora.Client.Rewards;
using Velmora.Client.Tests.Core;

namespace Velmora.Client.Tests.Rewards;

[Trait("Needs", "server")]
public sealed class SeasonTests
{
    /// <summary>
    /// Read anew at each use, so the tests keep no reference of their own across a login.
    /// </summary>
    static BattlePassManager Pass => BattlePassManager.Instance;
    static UserManager Player => UserManager.Instance;

    /// <summary>A new day would count one more login.</summary>
    public SeasonTests() => DateTimeUtil.Clock = new DateTimeTests.Fixed($"{DateTime.UtcNow:O}");

    /// <summary>
    /// Lets the storage settle before signing out, then insists that the login succeeds.
    /// Comparisons after this call are about what the new login has loaded, not about what the test
    /// has just set.
    /// </summary>
    static async Task Again(Device device)
    {
        await TapDataStorage.Instance.Settled();
        await device.SignIn.Out();
        Assert.True(await device.Enter());
    }

    /// <summary>
    /// The end day already belongs to the next season: noon on 2024-11-15 is in season 2. Ends are
    /// three months apart, so season 10 ends 27 months after season 1, on 2027-02-15.
    /// </summary>
    [Theory]
    [InlineData("2024-08-01", 1, "2024-11-15")]
    [InlineData("2024-11-15T12:00", 2, "2025-02-15")]
    [InlineData("2025-02-16", 3, "2025-05-15")]
    [InlineData("2026-12-23", 10, "2027-02-15")]
    public void Seasons_last_three_months(string now, int id, string end) =>
        Assert.Equal((id, DateTime.Parse(end)), Season.At(DateTime.Parse(now)) is var season ? (season.Id, season.End) : default);

    /// <summary>
    /// A level costs 2000 in these rows. Level 119 with 1500 gains 3000 and has 4500: the first
    /// 2000 lead to level 120, the next 2000 bring no further level, and 500 stay.
    /// </summary>
    [Theory]
    [InlineData(95, 0, 2000, 96, 0)]
    [InlineData(119, 1500, 3000, 120, 500)]
    [InlineData(120, 1500, 2000, 120, 1500)]
    public void Above_the_last_level_only_the_rest_stays(int level, int exp, int gained, int then, int left)
    {
        var pass = new BattlePassManager { level = level, exp = exp };
        pass.AddExp(gained);
        Assert.Equal((then, left), (pass.level, pass.exp));
    }

    /// <summary>With more matches than a week counts, and its sign-in.</summary>
    [Theory]
    [InlineData(false, 103)]
    [InlineData(true, 115)]
    public void A_season_played_through_ends_where_it_should(bool isElite, int level) => Device.Play(async device =>
    {
        Pass.isBuyElite = isElite;
        await Pass.UpdateBattlePassData();
        // Cycles 13 and 14 lie behind the last week of the season. They show that playing on
        // brings no more sign-ins and no levels beyond the expected one.
        for (Pass.cycle = 1; Pass.cycle <= 14; Pass.cycle++)
        {
            for (int match = 0; match < 60; match++)
                foreach (string action in (string[])["bpt001", "bpt002", "bpt003", "bpt004", "bpt0051", "bpt0052", "bpt0053", "bpt0054", "bpt0055", "bpt101"]) Pass.Action(action, 5);
            await Pass.UpdateBattlePassData();
            // Both presses start before either is answered. Either may win, so the Done results
            // are counted: one in weeks 1 to 12, none afterwards.
            var presses = await Task.WhenAll(Pass.Signin(), Pass.Signin());
            Assert.Equal(Pass.cycle <= 12 ? 1 : 0, presses.Count(press => press == Payment.Done));
        }
        Assert.Equal((level, 0), (Pass.level, Pass.exp));
        await Again(device);
        // Each of the twelve weeks must have kept its sign-in and stopped at 16000, however much
        // more the 60 matches would bring.
        Assert.Equal((level, 12), (Pass.level, Pass.currentSeasonAllTasks.Count(week => week is { isSignin: true, exp: 16000 })));
    });

    [Theory]
    [InlineData(false)]
    [InlineData(true)]
    public void What_is_claimed_or_bought_is_there_after_the_next_login_and_only_once(bool isBadRoad) => Device.Play(async device =>
    {
        foreach (string paid in (string[])["Product4", "Product2"]) await Cloud.Connection.Ask(new BuyOnTrial(paid));
        await TapCloud.Instance.CollectPaid();
        Pass.level = 95;
        await Pass.UpdateBattlePassData();
        device.EndsAt = "isBuyElite";                                      // it is paid, and the game ends
        await Pass.BuyElite(BattlePassManager.ElitePrice + 500);
        await Again(device);
        // The purchase is paid once although the game ended during it: 1095 vouchers less 988
        // leave 107, and the level has risen by 25, from 95 to 120.
        Assert.Equal((true, 120, 845 + 250 - 988), (Pass.isBuyElite, Pass.level, Player.Voucher));
        Assert.Equal(Payment.Already, await Pass.BuyElite(BattlePassManager.ElitePrice));
        Assert.Equal(Payment.Done, await Pass.BuyLevels(5));               // none is left: nothing is paid

        // The failed claim must use nothing up: all 120 levels can still be claimed, which the two
        // presses below rely on.
        device.Loses = "receivedLevels\":[";
        Assert.Equal(Payment.Failed, (await Pass.ClaimRewards(Pass.Open)).Item1);
        Assert.Equal(120, Pass.CanClaimLevelRewardsCount());
        var presses = await Task.WhenAll(Pass.ClaimRewards(Pass.Open), Pass.ClaimRewards(Pass.Open));
        var (payment, got) = Assert.Single(presses, press => press.Item1 == Payment.Done);
        // Sorting by Rank makes the order of the rewards irrelevant. A type that Rank doesn't know
        // gets -1, moves to the front and fails the comparison, and so does a type that comes
        // twice.
        Assert.Equal(["goldCoins", "heroChest", "experience", "skin"], got.Select(reward => reward.type).Order(Comparer<string>.Create(static (a, b) => Rank(a) - Rank(b))));
        int coins = got.Find(reward => reward.type == "goldCoins")!.count;

        // The chest waits until he has chosen, also through the end of the game.
        await Again(device);
        Assert.Equal((1, coins, true), (Pass.CanClaimLevelRewardsCount(), Player.Coin, Player.unlockSkin["石墩_1"]));
        // The two choices compete for one chest, and the hero, asked for first, must win. The
        // unchanged coins after the next login show that the 3000 were not given as well.
        var choices = await Task.WhenAll(Pass.TakeChest(RewardHeroInfo.Of("悟空")!), Pass.TakeChest(RewardInfo.Coins(3000)));
        Assert.Equal(Payment.Done, choices[0]);
        await Again(device);
        Assert.Equal((0, coins, true), (Pass.CanClaimLevelRewardsCount(), Player.Coin, Player.unlockHero["悟空"]));
        Assert.Empty(Pass.Open);
        Assert.Equal(Payment.Already, await Pass.TakeChest(RewardInfo.Coins(3000)));
    }, isBadRoad);

    static int Rank(string type) => Array.IndexOf(["goldCoins", "heroChest", "experience", "skin"], type);

    [Fact]
    public void Neither_a_silent_server_nor_a_clock_that_is_months_ahead_writes_over_a_season() => Device.Play(async device =>
    {
        (Pass.isBuyElite, Pass.level) = (true, 40);
        await Pass.UpdateBattlePassData();
        // Signs out here instead of calling Again, because the loss must be set after the sign-out
        // and before the login.
        await device.SignIn.Out();
        device.Loses = "BattlePassForm";
        Assert.True(await device.Enter());
        Assert.Equal((true, 40), (Pass.isBuyElite, Pass.level));

        int season = Pass.seasonId;
        device.ServerTime = TimeProvider.System;
        // A season lasts three months, so a clock seven months ahead points at least two seasons
        // further, while the server keeps the real time.
        DateTimeUtil.Clock = new DateTimeTests.Fixed($"{DateTime.UtcNow.AddMonths(7):yyyy-MM-dd}T00:00Z");
        await Again(device);
        Assert.Equal((true, 40, season), (Pass.isBuyElite, Pass.level, Pass.seasonId));
        DateTimeUtil.Clock = TimeProvider.System;
        // The login with the right clock shows that the wrong one has left no trace in what was
        // stored.
        await Again(device);
        Assert.Equal((true, 40, season), (Pass.isBuyElite, Pass.level, Pass.seasonId));
    });

    /// <summary>The rest of a season that has ended is gone: a new one begins, with new tasks.</summary>
    [Fact]
    public void A_new_season_begins_at_level_1_and_each_day_of_it_counts_one_login() => Device.Play(async device =>
    {
        (Pass.isBuyElite, Pass.level, Pass.seasonEndTime) = (true, 40, Pass.seasonStartTime);
        // Its end now equals its start, so the stored season is already over when the next login
        // loads it.
        await Pass.UpdateBattlePassData();
        for (int login = 0; login < 2; login++) await Again(device);
        Assert.Equal((false, 1, 0), (Pass.isBuyElite, Pass.level, Pass.receivedLevels.Count));
        // Passes if the task is not among this week's tasks or has a progress of 1. It fails on
        // any other progress, such as 2 if both logins of the same day were counted.
        Assert.True(Pass.currentWeeklyTasks.taskInfos.Find(task => task.id == "bpt003") is not { progress: not 1 });
        Assert.All(Pass.currentSeasonAllTasks, week => Assert.Equal((6, 6), (week.taskInfos.Count, week.taskInfos.DistinctBy(task => task.id).Count())));
    });
}
