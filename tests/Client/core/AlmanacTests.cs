/*
 * Plays a client against a server and checks what the player sees when a season ends, the
 * connection breaks or the device's clock is turned. The first three tests act through the device
 * and then wait with Until, because the state follows a change of clock or server only after a
 * while. Player holds the account's present state, Pass the season on the screen, and the two may
 * differ for a time. Three of the tests replace the static DateTimeUtil.Clock.
 */
using Velmora.Client.Lobby;
using Velmora.Client.Rewards;
using Velmora.Sim;
using Velmora.Sim.Tests;

namespace Velmora.Client.Tests.Core;

public sealed class AlmanacTests
{
    static UserManager Player => UserManager.Instance;
    static BattlePassManager Pass => BattlePassManager.Instance;

    [Fact]
    public void A_season_that_ends_while_he_is_here_stays_until_he_has_taken_what_it_had_for_him() => Device.Play(async device =>
    {
        device.Show(new MainMenu());
        await device.Have<SeasonPass>(static season => season.level = 3);
        // Kept before the clock moves, because Pass.Season becomes the next season once the
        // rewards are claimed.
        int over = Pass.Season.seasonId;
        DateTimeUtil.Clock = new DateTimeTests.Fixed($"{Pass.Season.seasonEndTime.AddMinutes(1):O}");
        await device.Until(() => Player.Season.seasonId == over + 1);
        // The account is already in the new season at level 1, while Pass still offers levels 1 to
        // 3 of the old one.
        Assert.Equal((over, 3, 1), (Pass.Season.seasonId, Pass.CanClaimLevelRewardsCount(), Player.Season.level));
        Panel.Of(device.Screen.App.Scenes.All[^1], "pass")!.Open();
        await device.Press("eliteLock");                                                   // nothing more is sold for it
        await device.Until(() => device.IsShown("messages"));
        Assert.Equal((false, false), (device.IsShown("buyElitePassView"), device.IsShown("buyLevels")));
        // Taking the rewards is what moves Pass on to the new season.
        Assert.Equal(Outcome.Done, (await Pass.ClaimRewards(Pass.Open)).Item1);
        Assert.Equal((over + 1, 1), (Pass.Season.seasonId, Pass.Season.level));
    });

    /// <summary>He has taken all that everybody gets, and buys the elite pass for the rest of it.</summary>
    [Fact]
    public void What_he_is_about_to_buy_for_a_season_is_for_that_one() => Device.Play(async device =>
    {
        device.Show(new MainMenu());
        // With the free rewards of all three levels taken, the 3 that can be claimed at the end
        // must come from the elite pass.
        await device.Have<SeasonPass>(static season => (season.level, season.receivedLevels) = (3, [1, 2, 3]));
        await device.Have<Account>(static account => account.voucher = 488);
        int over = Pass.Season.seasonId;
        Panel.Of(device.Screen.App.Scenes.All[^1], "pass")!.Open();
        await device.Press("eliteLock");
        await device.Until(() => device.IsShown("buyElitePassView"));
        // The season ends while the purchase view is already open, so the next press buys for a
        // season that is over.
        DateTimeUtil.Clock = new DateTimeTests.Fixed($"{Pass.Season.seasonEndTime.AddMinutes(1):O}");
        await device.Until(() => Player.Season.seasonId == over + 1);
        await device.Press("elite");
        await device.Until(() => Player.Voucher == 0);
        Assert.Equal((over, true, 3, false), (Pass.Season.seasonId, Pass.Season.isBuyElite, Pass.CanClaimLevelRewardsCount(), Player.Season.isBuyElite));
    });

    /// <summary>
    /// The server was updated while he was at home, before home was there, or while its last answer was on its way: now it has other prices, and
    /// letters for him.
    /// </summary>
    [Theory, InlineData("at home"), InlineData("before it"), InlineData("coming in")]
    public void After_a_line_that_was_away_he_knows_what_holds_now(string when) => Device.Run(async device =>
    {
        TaskCompletionSource answered = new(), isBack = new();
        // TrySetResult succeeds only once, so only the first ComeIn answer is held back, and only
        // when "coming in".
        device.Late = envelope => envelope.Name == nameof(ComeIn) && answered.TrySetResult() && when == "coming in" ? isBack.Task : Task.CompletedTask;
        var entering = device.Enter();
        // Waiting for entering would hang when "coming in", as its answer is held until the
        // connection resumes.
        await (when == "coming in" ? answered.Task : entering);
        if (when == "at home") device.Show(new MainMenu());
        using var data = new DataCopy(DataFolder.Find());
        data.Replace("heroes/dianmao/hero.json", "2888", "1888");
        // Subscribed before the restart, so that the event can't be missed.
        Cloud.Connection.Resumed += () => isBack.TrySetResult();
        await device.Server.Restart(data: data.Root);
        await isBack.Task;
        Assert.True(await entering);
        if (when != "at home") device.Show(new MainMenu());
        await device.Until(static () => Player.herosPrice["电猫"] == 1888);
    });

    [Fact]
    public void His_own_clock_may_say_what_it_likes() => Device.Play(device =>
    {
        var clock = new Turned();
        DateTimeUtil.Clock = clock;
        DateTimeUtil.Follow(new(2027, 3, 1, 12, 0, 0));
        (clock.Ahead, clock.Slept) = (TimeSpan.FromDays(400), TimeSpan.FromHours(3));
        // 12:00 plus the 3 hours slept; the 400 days must not count.
        Assert.Equal(new(2027, 3, 1, 15, 0, 0), DateTimeUtil.GetWorldTime());
        return Task.CompletedTask;
    });

    /// <summary>
    /// Ahead moves only the wall clock, while Slept moves the timestamp too, as real time would.
    /// </summary>
    sealed class Turned : TimeProvider
    {
        public TimeSpan Ahead, Slept;
        public override DateTimeOffset GetUtcNow() => DateTimeOffset.UnixEpoch + Ahead + Slept;
        public override long GetTimestamp() => (long)(Slept.TotalSeconds * TimestampFrequency);
    }
}
