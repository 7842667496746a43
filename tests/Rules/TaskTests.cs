namespace Velmora.Rules.Tests;

public sealed class TaskTests
{
    readonly TestBooks player = new();

    public TaskTests() => player.Load(TaskCatalogue.Class, "tasks.json");

    string Today => Beijing.Day(Beijing.Time(player.Now));

    static readonly string[] classes = DailyTasks.Classes;

    void Act(params (string Action, int Count)[] done) => player.Do(classes, books =>
    {
        var tasks = DailyTasks.Of(books);
        foreach (var (action, count) in done) tasks.Act(action, count);
        DailyTasks.Write(books, tasks);
        return true;
    });

    [Fact]
    public void Daily_tasks_pay_once_and_are_replaced_at_midnight_in_Beijing()
    {
        player.Now = new(2026, 12, 23, 15, 59, 0);
        Act(("startMatch3", 2), ("killAssist30", 24));
        Act(("startMatch3", 2), ("killAssist30", 5), ("purr", 1));
        Assert.Equal(new TaskGain(50, 0, 100, 1), player.Do(new TakeTasks(Today, "start_match", "kill_assist", "start_match", "nothing")));
        Assert.Equal((Refused.Already, 50), (player.Refuses(new TakeTasks(Today, "start_match")), player.Coins));
        Act(("winMatch2", 2));
        string over = Today;
        player.Now = player.Now.AddMinutes(1);
        Assert.Equal(Refused.Already, player.Refuses(new TakeTasks(Today, "win_match")));
        player.Do(new TakeTasks(over, "win_match"));                    // the player's client still shows yesterday's tasks
        Assert.Equal((Refused.Already, Refused.NotAvailable),
            (player.Refuses(new TakeTasks(over, "win_match")), player.Refuses(new TakeTasks("2026/12/01", "win_match"))));
        int had = player.Coins;
        Act(("startMatch3", 3));
        Assert.Equal((50, had + 50), (player.Do(new TakeTasks(Today, "start_match")).Coins, player.Coins));
    }

    [Theory]
    [InlineData("2027-01-20T00:00:00", "", 30)]
    [InlineData("2027-01-20T00:00:00", "2027/01/01", 0)]
    [InlineData("2027-01-01T12:00:00", "", 0)]               // the card has expired
    public void Monthly_card_pays_each_day_until_it_expires(string end, string collected, int vouchers)
    {
        player[MonthlyCard.Class] = new { endTime = DateTime.Parse(end), recentCollectionDate = collected };
        if (vouchers == 0) Assert.Equal(Refused.Already, player.Refuses(new TakeTasks(Today, "monthly_card")));
        else
            Assert.Equal((vouchers, Refused.Already),
                (player.Do(new TakeTasks(Today, "monthly_card")).Vouchers, player.Refuses(new TakeTasks(Today, "monthly_card"))));
        Assert.Equal(vouchers, player.Own<Account>().voucher);
    }

    /// <param name="old">whether the player had a card until that midnight</param>
    /// <param name="days">how many days later the player buys the next one</param>
    [Theory, InlineData(false, 1), InlineData(true, 1), InlineData(true, 4)]
    public void Monthly_card_bought_after_midnight_does_not_change_the_day_before(bool old, int days)
    {
        string before = Today;
        if (old) player[MonthlyCard.Class] = new { startTime = Beijing.Date(Today).AddDays(-29), endTime = Beijing.Date(Today).AddDays(1) };
        Act(("startMatch3", 3));
        player.Now = player.Now.AddDays(days);
        Act(("startMatch3", 3));
        player.Do([MonthlyCard.Class], static books => PaidGoods.Hand(books, Products.MonthlyCard, null, null));
        if (old) Assert.Equal(30, player.Do(new TakeTasks(before, "monthly_card")).Vouchers);
        Assert.Equal(Refused.Already, player.Refuses(new TakeTasks(before, "monthly_card")));
        Assert.Equal(30, player.Do(new TakeTasks(Today, "monthly_card")).Vouchers);
    }

    [Fact]
    public void Daily_gift_can_be_claimed_once_a_day()
    {
        int coins = player.Do(new TakeDailyGift()).Count;
        Assert.Equal((coins, Refused.Already), (player.Coins, player.Refuses(new TakeDailyGift())));
        player.Now = player.Now.AddDays(1);
        player.Do(new TakeDailyGift());
    }
}
