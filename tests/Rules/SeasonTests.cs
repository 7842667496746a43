/*
 * Checks the season pass: how dates map to seasons, how experience becomes levels, and what claims
 * and purchases pay or refuse. xUnit creates a new instance for each case, so each one starts with
 * a new player from the constructor. Tests set up the pass with SetPass or Change, move
 * player.Now, and then run a request with Apply or read the error of a refused one with
 * GetRefusal. Pass and SeasonId follow player.Now, so moving the clock changes what they return.
 */
namespace Velmora.Rules.Tests;

public sealed class SeasonTests
{
    readonly TestActionContext player = new();

    public SeasonTests() => player.Load(BattlePassRewardConfig.Class, "season.json");

    /// <summary>The player's pass for the current season.</summary>
    SeasonPass Pass => player.Get<SeasonPass>().UpdateTo(player.Now, player.Chance);
    /// <summary>Number of the current season.</summary>
    int SeasonId => Season.At(player.Now).Id;

    void Change(Action<SeasonPass> change) => player.Apply([SeasonPass.Class], context =>
    {
        change(SeasonPass.Of(context));
        return true;
    });

    /// <summary>
    /// Omitted arguments are written too: SetPass(5) also takes elite away and sets the vouchers to
    /// 0.
    /// </summary>
    void SetPass(int level, bool isElite = false, int vouchers = 0)
    {
        Change(pass =>
        {
            pass.level = level;
            pass.isBuyElite = isElite;
        });
        player[Account.Class] = new { voucher = vouchers };
    }

    /// <summary>
    /// The end is exclusive: noon on the end date of season 1 already belongs to season 2. Season
    /// 10 ends nine times three months after season 1.
    /// </summary>
    [Theory]
    [InlineData("2024-08-01", 1, "2024-11-15")]
    [InlineData("2024-11-15T12:00", 2, "2025-02-15")]
    [InlineData("2025-02-16", 3, "2025-05-15")]
    [InlineData("2026-12-23", 10, "2027-02-15")]
    public void Season_lasts_three_months(string date, int id, string end)
    {
        var season = Season.At(DateTime.Parse(date));
        Assert.Equal((id, DateTime.Parse(end)), (season.Id, season.End));
    }

    /// <summary>
    /// A level takes 2000 experience here. At level 119, 1500 + 3000 = 4500 pays for level 120 and
    /// leaves 2500. The last level uses up another 2000 without rising, so 500 remain.
    /// </summary>
    [Theory]
    [InlineData(95, 0, 2000, 96, 0)]
    [InlineData(119, 1500, 3000, 120, 500)]
    [InlineData(120, 1500, 2000, 120, 1500)]
    public void Season_pass_experience_starts_again_at_the_last_level(int level, int exp, int gained, int newLevel,
        int newExp) =>
        Assert.Equal((newLevel, newExp), new SeasonPass { level = level, exp = exp }.GetLevelAfter(gained));

    /// <summary>
    /// The player reaches the weekly limit of experience from tasks, and claims the free experience of each week.
    /// </summary>
    [Theory]
    [InlineData(false, 103)]
    [InlineData(true, 115)]
    public void Season_pass_reaches_the_expected_level_and_resets_with_the_next_season(bool isElite, int level)
    {
        player.Now = Pass.seasonStartTime.AddHours(1);
        SetPass(1, isElite);
        for (int week = 1; week <= 13; week++, player.Now = player.Now.AddDays(7))
        {
            Change(pass =>
            {
                for (int match = 0; match < 60; match++)
                    foreach (string action in (string[])["bpt001", "bpt002", "bpt003", "bpt004", "bpt0051",
                        "bpt0052", "bpt0053", "bpt0054", "bpt0055", "bpt101"])
                        pass.CountAction(action, 5);
            });
            // Only twelve weeks have free experience. In week 13 nothing is claimed here, so the
            // refusal below answers the first request of that week.
            if (week <= 12) player.Apply(new ClaimWeeklyExperience(SeasonId));
            Assert.Equal(CloudError.AlreadyDone, player.GetRefusal(new ClaimWeeklyExperience(SeasonId)));
        }
        Assert.Equal((level, 0), (Pass.level, Pass.exp));
        // The loop has left the clock 91 days and an hour after the start, still in the same
        // season. Seven more days lead into the next one.
        player.Now = player.Now.AddDays(7);
        Assert.Equal((1, false, 0), (Pass.level, Pass.isBuyElite, Pass.receivedLevels.Count));
        Assert.All(Pass.currentSeasonAllTasks,
            week => Assert.Equal((6, 6), (week.taskInfos.Count, week.taskInfos.DistinctBy(task => task.id).Count())));
    }

    [Fact]
    public void Season_pass_levels_pay_once_and_players_choose_the_hero_of_the_hero_chest()
    {
        // Runs from -1 to 123 and so includes levels below 1 and above 120. The claim skips them
        // instead of failing.
        int[] allLevels = [.. Enumerable.Range(-1, 125)];
        SetPass(120, isElite: true);
        var rewards = player.Apply(new ClaimSeasonRewards(SeasonId, allLevels, allLevels));
        // Rewards of one kind are added up into a single entry. The hero chest isn't among them,
        // as it needs a choice.
        Assert.Equal([RewardKind.Coins, RewardKind.Xp, RewardKind.Skin], rewards.Select(reward => reward.Kind).Order());
        Assert.Equal(player.Coins, rewards.Single(reward => reward.Kind == RewardKind.Coins).Count);
        Assert.Equal(CloudError.AlreadyDone, player.GetRefusal(new ClaimSeasonRewards(SeasonId, allLevels, allLevels)));
        Assert.Equal(CloudError.BadRequest, player.GetRefusal(new ClaimHeroChest(SeasonId, "虎妞")));
        player.Apply(new ClaimHeroChest(SeasonId, "悟空"));
        Assert.True(player.Get<Account>().unlockHero.GetValueOrDefault("悟空"));
        Assert.Equal(CloudError.AlreadyDone, player.GetRefusal(new ClaimHeroChest(SeasonId, "")));
    }

    [Fact]
    public void Season_pass_needs_payment_for_elite_rewards_and_extra_levels()
    {
        SetPass(5, vouchers: 988 + 100);
        // Level 5 is below the free levels 6 and 120, and the second list needs elite, so there is
        // nothing to pay.
        Assert.Equal(CloudError.AlreadyDone, player.GetRefusal(new ClaimSeasonRewards(SeasonId, [6, 120], [1, 2])));
        Assert.Equal(CloudError.BadRequest, player.GetRefusal(new BuyElite(SeasonId, 0)));
        // This price includes 30 levels (5 + 30 = 35). It leaves 100 vouchers, enough for five
        // levels at 20 each.
        player.Apply(new BuyElite(SeasonId, 988));
        Assert.Equal((35, true), (Pass.level, Pass.isBuyElite));
        Assert.Equal(CloudError.AlreadyDone, player.GetRefusal(new BuyElite(SeasonId, 488)));
        (int, int, int)[] refusedPurchases =
        [
            (5, 40, CloudError.Changed), (35, 35, CloudError.BadRequest), (35, 30, CloudError.BadRequest),
            (35, 1000, CloudError.BadRequest), (35, 41, CloudError.InsufficientBalance)
        ];
        // The first number must be the current level, otherwise the answer is Changed. Six levels
        // would cost 120, more than the 100 vouchers left. The refusals must not alter level or
        // balance, because the purchase after the loop needs both.
        foreach (var (oldLevel, newLevel, reason) in refusedPurchases)
            Assert.Equal(reason, player.GetRefusal(new BuyLevels(SeasonId, oldLevel, newLevel,
                (newLevel - oldLevel) * SeasonPass.unitPrice)));
        player.Apply(new BuyLevels(SeasonId, 35, 40, 100));
        Assert.Equal((40, 0), (Pass.level, player.Get<Account>().voucher));
    }

    /// <summary>
    /// From season 10 on the list is used in turn: 10 takes the first skin, 11 the second, 12 the
    /// first again. Season 9 still takes the single skin.
    /// </summary>
    [Theory]
    [InlineData(9, "old_1")]
    [InlineData(10, "first_1"), InlineData(11, "second_1"), InlineData(12, "first_1")]
    public void Season_skins_take_turns_from_the_tenth_season_on(int season, string skin)
    {
        var config = new BattlePassRewardConfig { skin = "old_1", skins = ["first_1", "second_1"] };
        var reward = config.GetReward(new(1, "skin", 1, true), season);
        Assert.Equal(Reward.HeroOrSkin(skin), reward);
    }

    /// <summary>The client hasn't noticed yet that the season has ended, and sends requests for it.</summary>
    [Fact]
    public void Season_pass_requests_after_the_end_apply_to_the_old_season_or_fail()
    {
        SetPass(3, vouchers: 488);
        int endedSeason = SeasonId;
        var end = Pass.seasonEndTime;
        player.Now = end.AddMinutes(-1);
        player.Apply(new ClaimWeeklyExperience(endedSeason));
        player.Now = end.AddMinutes(1);
        Assert.Equal(CloudError.AlreadyDone, player.GetRefusal(new ClaimWeeklyExperience(endedSeason)));
        player.Apply(new ClaimSeasonRewards(endedSeason, [1, 2], []));
        // Elite bought late belongs to the ended pass: it opens elite level 2 there, while the
        // current pass stays at level 1 without elite.
        player.Apply(new BuyElite(endedSeason, 488));
        player.Apply(new ClaimSeasonRewards(endedSeason, [3], [2]));
        Assert.Equal((1, false), (Pass.level, Pass.isBuyElite));
        Assert.Equal(CloudError.AlreadyDone, player.GetRefusal(new ClaimSeasonRewards(endedSeason + 1, [2], [])));
        // With seasons of three months, the ended season is now two seasons back, which is too old
        // to claim from.
        player.Now = end.AddMonths(4);
        Change(static _ => { });
        Assert.Equal(CloudError.NotAvailable, player.GetRefusal(new ClaimSeasonRewards(endedSeason, [1], [1])));
    }

    /// <summary>
    /// The player claims each skin after the end of its season. If they got the new season's skin instead, they would
    /// only get coins when they reach the same level in the new season.
    /// </summary>
    [Fact]
    public void Season_pass_gives_the_skin_of_its_season_even_if_claimed_late()
    {
        player.Now = Season.At(new(2026, 12, 30)).Start;
        var skins = new List<string>();
        for (int i = 0; i < 3; i++)
        {
            int season = SeasonId;
            SetPass(40, isElite: true);
            player.Now = Pass.seasonEndTime.AddMinutes(1);
            skins.Add(player.Apply(new ClaimSeasonRewards(season, [], [40])).Single().Key);
        }
        Assert.Equal(["石墩_1", "霜糖_1", "花木兰_1"], skins);
    }

    [Theory]
    [InlineData(12)]
    [InlineData(-600)]
    public void Season_pass_survives_a_clock_that_was_wrong_for_a_while(int months)
    {
        SetPass(60, isElite: true);
        var correctTime = player.Now;
        string tasks = CloudJson.Write(Pass.currentSeasonAllTasks).GetRawText();
        player.Now = correctTime.AddMonths(months);
        // Changes the pass that belongs to the wrong time. The one with level 60 must survive this
        // and come back with the correct time.
        Change(static pass => pass.level = 7);
        Assert.Equal((7, false), (Pass.level, Pass.isBuyElite));
        player.Now = correctTime;
        Change(static _ => { });
        Assert.Equal((60, true), (Pass.level, Pass.isBuyElite));
        Assert.Equal(tasks, CloudJson.Write(Pass.currentSeasonAllTasks).GetRawText());
    }
}
