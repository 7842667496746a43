/*
 * Checks what signing in does to a player's rows: it creates missing ones, keeps existing content
 * and repairs some values. LoadPlayer stands for one sign-in and can run repeatedly on the same
 * TestActionContext. The tests store a row, sometimes move the clock in player.Now, call
 * LoadPlayer and read the row again.
 */
namespace Velmora.Rules.Tests;

public sealed class NewAccountTests
{
    readonly TestActionContext player = new();

    void LoadPlayer() => player.Apply(InitialRows.Classes, context =>
    {
        InitialRows.CreateMissing(context);
        return true;
    });

    [Fact]
    public void First_sign_in_creates_the_account_rows_and_later_ones_keep_them()
    {
        LoadPlayer();
        Assert.Equal((1, 100), (player.Get<Experience>().xpLevel, player.Get<Credit>().creditScore));
        Assert.Equal(1, player.Get<MatchStatistics>().matchData.level);
        player[HeirloomInventory.Class] = new HeirloomInventory
        {
            infos = [new() { id = 7, level = 3 }], inheritPageInfos = [new() { name = "mine", ids = [7] }]
        };
        LoadPlayer();
        var inventory = player.Get<HeirloomInventory>();
        Assert.Equal((7, "mine"), (inventory.infos.Single().id, inventory.inheritPageInfos[0].name));
        var removedHeirloom = new InheritInfo { id = 1000, level = 3 };         // an heirloom that the game has removed
        // This row has no pages either. Sign-in drops the unknown heirloom and fills the pages up
        // to three.
        player[HeirloomInventory.Class] = new HeirloomInventory { infos = [removedHeirloom] };
        LoadPlayer();
        inventory = player.Get<HeirloomInventory>();
        Assert.Equal((0, 3), (inventory.infos.Count, inventory.inheritPageInfos.Count));
    }

    /// <summary>Otherwise players whose server had a wrong clock would wait until that day.</summary>
    [Fact]
    public void Every_last_day_in_the_future_becomes_today_at_sign_in()
    {
        // Reflection finds the LastDay fields of all row types in the assembly, so a new one is
        // tested without a change here.
        var rowTypes = typeof(LastDay).Assembly.GetTypes().Where(static type => type.IsAssignableTo(typeof(IRow)));
        foreach (var field in rowTypes.SelectMany(static type => type.GetFields())
            .Where(static field => field.FieldType == typeof(LastDay)))
        {
            string name = (string)field.DeclaringType!.GetProperty(nameof(IRow.Class))!.GetValue(null)!;
            player[name] = new Dictionary<string, object>
            {
                [field.Name] = "2099/01/31",
                [nameof(SeasonPass.seasonEndTime)] = Season.At(player.Now).End      // so that no new season begins
            };
            LoadPlayer();
            // The stored value holds the day of sign-in and, after the ampersand, the future day
            // that was found.
            Assert.Equal("2027/01/01&2099/01/31", $"{player.Row(name).GetValue(field.Name)}");
        }
    }

    /// <summary>
    /// Two full hours restore one point: 3 hours turn 40 into 41. The limit of 90 stops the rise
    /// from 85, but does not lower 95.
    /// </summary>
    [Theory]
    [InlineData(40, 20, 50)]
    [InlineData(40, 1, 40)]
    [InlineData(40, 3, 41)]
    [InlineData(40, -9000, 40)]                 // the clock was ahead when the credit was lost
    [InlineData(85, 72, 90)]
    [InlineData(95, 72, 95)]
    public void Credit_score_recovers_with_time_up_to_90(int score, int hours, int expected)
    {
        player[Credit.Class] = new { creditScore = score, quietSince = player.Now };
        player.Now = player.Now.AddHours(hours);
        Assert.Equal(expected, player.Get<Credit>().ScoreAt(player.Now));
        LoadPlayer();
        Assert.Equal(expected, player.Get<Credit>().creditScore);
        // Sign-in must not count the same hours twice. After 3 hours the score is 41, and 2 more
        // must give 42; counting all 5 hours again on top of 41 would give 43.
        if (expected < 90) Assert.Equal(expected + 1, player.Get<Credit>().ScoreAt(player.Now.AddHours(2)));
    }
}
