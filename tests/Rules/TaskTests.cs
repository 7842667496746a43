/*
 * Checks the rewards that belong to a day: daily tasks, the monthly card and the daily coins. A
 * day is a calendar day in Beijing, while player.Now is in UTC, so the day changes at 16:00 on
 * that clock. CompleteTasks saves progress, and ClaimTaskRewards names both the day and the tasks
 * to be paid, so the previous day can still be collected after midnight. The last test runs these
 * claims and the sign-in reward against a clock that jumps.
 */
namespace Velmora.Rules.Tests;

public sealed class TaskTests
{
    readonly TestActionContext player = new();

    public TaskTests() => player.Load(TaskCatalogue.Class, "tasks.json");

    /// <summary>
    /// Computed anew at each use. Tests that claim for an earlier day must store it before they
    /// move the clock.
    /// </summary>
    string Today => Beijing.FormatDay(Beijing.FromUtc(player.Now));

    static readonly string[] classes = DailyTasks.Classes;

    void CompleteTasks(params (string Action, int Count)[] actions) => player.Apply(classes, context =>
    {
        var tasks = DailyTasks.Get(context);
        foreach (var (action, count) in actions) tasks.AddProgress(action, count);
        DailyTasks.Save(context, tasks);
        return true;
    });

    [Fact]
    public void Daily_tasks_pay_once_and_are_replaced_at_midnight_in_Beijing()
    {
        // This is 23:59 in Beijing, one minute before the day changes.
        player.Now = new(2026, 12, 23, 15, 59, 0);
        CompleteTasks(("startMatch3", 2), ("killAssist30", 24));
        CompleteTasks(("startMatch3", 2), ("killAssist30", 5), ("purr", 1));
        // start_match is named twice but pays its 50 coins once. kill_assist stands at 24 + 5 = 29
        // and adds no coins.
        var rewards = player.Apply(
            new ClaimTaskRewards(Today, "start_match", "kill_assist", "start_match", "nothing"));
        Assert.Equal(new TaskRewards(50, 0, 100, 1), rewards);
        Assert.Equal(CloudError.AlreadyDone, player.GetRefusal(new ClaimTaskRewards(Today, "start_match")));
        Assert.Equal(50, player.Coins);
        CompleteTasks(("winMatch2", 2));
        string previousDay = Today;
        player.Now = player.Now.AddMinutes(1);
        Assert.Equal(CloudError.AlreadyDone, player.GetRefusal(new ClaimTaskRewards(Today, "win_match")));
        // After midnight, the client still shows the tasks of the previous day for a while.
        player.Apply(new ClaimTaskRewards(previousDay, "win_match"));
        Assert.Equal(CloudError.AlreadyDone, player.GetRefusal(new ClaimTaskRewards(previousDay, "win_match")));
        // This day lies before the previous one, and its rewards can no longer be claimed.
        Assert.Equal(CloudError.NotAvailable, player.GetRefusal(new ClaimTaskRewards("2026/12/01", "win_match")));
        int before = player.Coins;
        CompleteTasks(("startMatch3", 3));
        rewards = player.Apply(new ClaimTaskRewards(Today, "start_match"));
        Assert.Equal((50, before + 50), (rewards.Coins, player.Coins));
    }

    [Theory]
    [InlineData("2027-01-20T00:00:00", "", 30)]
    [InlineData("2027-01-20T00:00:00", "2027/01/01", 0)]
    [InlineData("2027-01-01T12:00:00", "", 0)]               // the card has expired
    public void Monthly_card_pays_each_day_until_it_expires(string end, string lastClaimDay, int vouchers)
    {
        player[MonthlyCard.Class] = new { endTime = DateTime.Parse(end), recentCollectionDate = lastClaimDay };
        if (vouchers > 0)
        {
            var rewards = player.Apply(new ClaimTaskRewards(Today, "monthly_card"));
            Assert.Equal(vouchers, rewards.Vouchers);
        }
        // An expired card gets the same answer as one that has already paid today.
        Assert.Equal(CloudError.AlreadyDone, player.GetRefusal(new ClaimTaskRewards(Today, "monthly_card")));
        Assert.Equal(vouchers, player.Get<Account>().voucher);
    }

    /// <param name="hadCard">whether the player had a card until midnight</param>
    /// <param name="days">number of days after which the player buys a card</param>
    [Theory, InlineData(false, 1), InlineData(true, 1), InlineData(true, 4)]
    public void Monthly_card_bought_after_midnight_does_not_change_the_rewards_of_the_day_before(bool hadCard, int days)
    {
        string previousDay = Today;
        // This card covers 30 days and ends at the midnight that closes the current day.
        if (hadCard) player[MonthlyCard.Class] = new
        {
            startTime = Beijing.ParseDay(Today).AddDays(-29), endTime = Beijing.ParseDay(Today).AddDays(1)
        };
        CompleteTasks(("startMatch3", 3));
        player.Now = player.Now.AddDays(days);
        CompleteTasks(("startMatch3", 3));
        player.Apply([MonthlyCard.Class],
            static context => PurchaseDelivery.Deliver(context, Products.MonthlyCard, null, null));
        if (hadCard)
        {
            // This also works four days later: what counts as the previous day is the last one
            // with saved tasks, not yesterday.
            var previousDayRewards = player.Apply(new ClaimTaskRewards(previousDay, "monthly_card"));
            Assert.Equal(30, previousDayRewards.Vouchers);
        }
        // Refused in both cases: with the old card because it has just paid, and without one
        // because the new card doesn't reach back to that day.
        Assert.Equal(CloudError.AlreadyDone, player.GetRefusal(new ClaimTaskRewards(previousDay, "monthly_card")));
        var rewards = player.Apply(new ClaimTaskRewards(Today, "monthly_card"));
        Assert.Equal(30, rewards.Vouchers);
    }

    [Fact]
    public void Daily_gift_can_be_claimed_once_a_day()
    {
        int coins = player.Apply(new ClaimDailyCoins()).Count;
        Assert.Equal(coins, player.Coins);
        Assert.Equal(CloudError.AlreadyDone, player.GetRefusal(new ClaimDailyCoins()));
        player.Now = player.Now.AddDays(1);
        player.Apply(new ClaimDailyCoins());
    }

    /// <summary>A time server may correct the clock before or after players claim their rewards.</summary>
    /// <param name="days">
    /// the days that the clock shows, one after the other; + if the player then gets the rewards
    /// </param>
    [Theory]
    [InlineData("0+ 1+ 0 1 2+", false)]                       // the clock is corrected while the player is in the game
    [InlineData("0+ 1+ 0 1 2+", true)]
    [InlineData("365+ 0 1+ 365 2+ 3+", true)]                 // a year ahead, and once more on the next day
    [InlineData("365+ 0 1+ -6000 1 2+", true)]                // first ahead, then behind
    [InlineData("0+ -6000 0 1+ -6000 1 2+", true)]            // the computer forgets the time when it is switched off
    public void Rewards_of_a_day_are_given_once_although_the_clock_was_wrong(string days, bool signsIn)
    {
        var start = player.Now;
        // The card starts a year ahead, as if it had been bought while the clock was wrong. It
        // must pay on day 0 all the same, and it ends late enough to cover day 365 too.
        player[MonthlyCard.Class] = new { startTime = start.AddDays(365), endTime = start.AddDays(395) };
        foreach (string day in days.Split(' '))
        {
            // In "365+ 0 1+ 365 2+ 3+", the claim on day 365 also uses up day 0 after the
            // correction, but day 1 pays again. When the clock returns to day 365, that day has
            // already been paid.
            bool isNew = day.EndsWith('+');
            player.Now = start.AddDays(int.Parse(day.TrimEnd('+')));
            // Creating missing rows at sign-in must not reset the days of earlier claims, so the
            // same sequence has the same results with and without it.
            if (signsIn)
                player.Apply(InitialRows.Classes, context =>
                {
                    InitialRows.CreateMissing(context);
                    return true;
                });
            Claim(new ClaimDailyCoins());
            // Asks for the reward that is due next, so a refusal comes from the day and not from a
            // wrong number.
            Claim(new ClaimSignInReward(player.Get<Account>().signInDay));
            Claim(new ClaimTaskRewards(Today, "monthly_card"));

            void Claim<T>(PlayerAction<T> action)
            {
                if (isNew) player.Apply(action);
                else Assert.Equal(CloudError.AlreadyDone, player.GetRefusal(action));
            }
        }
    }
}
