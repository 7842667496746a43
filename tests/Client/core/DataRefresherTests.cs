/*
 * Checks how the client's copy of server data follows a season change, a server restart and a
 * changed device clock. Tests prepare the account with GivePlayer, trigger the change, and poll
 * with Until before they assert, since updates arrive asynchronously. UserManager has the
 * account's current season, whereas BattlePassManager keeps the season on display until its
 * rewards are claimed. Tests that end a season put a fixed time into the static
 * DateTimeUtil.Clock.
 */
using Velmora.Client.Lobby;
using Velmora.Client.Rewards;
using Velmora.Sim;
using Velmora.Sim.Tests;

namespace Velmora.Client.Tests.Core;

/// <summary>
/// The trait lets a test run include or leave out these tests by filter.
/// </summary>
[Trait("Needs", "server")]
public sealed class DataRefresherTests
{
    static UserManager Player => UserManager.Instance;
    static BattlePassManager Pass => BattlePassManager.Instance;

    [Fact]
    public void Season_that_has_ended_stays_open_until_the_player_claims_its_rewards() =>
        TestDevice.Play(async device =>
    {
        device.Show(new MainMenu());
        await device.GivePlayer<SeasonPass>(static season => season.level = 3);
        int endedSeason = Pass.Season.seasonId;
        // The end time is read from the season on display, so this must come before that season is
        // replaced.
        DateTimeUtil.Clock = new DateTimeTests.FixedClock($"{Pass.Season.seasonEndTime.AddMinutes(1):O}");
        await device.Until(() => Player.Season.seasonId == endedSeason + 1);
        // Level 3 with nothing received leaves three claims in the ended season, although the
        // account has moved on.
        Assert.Equal((endedSeason, 3), (Pass.Season.seasonId, Pass.CanClaimLevelRewardsCount()));
        Assert.Equal(1, Player.Season.level);
        Panel.GetOrCreate(device.Screen.App.Scenes.All[^1], "pass")!.Open();
        await device.Press("eliteLock");                      // the elite pass of a season that is over can't be bought
        await device.Until(() => device.IsShown("messages"));
        Assert.Equal((false, false), (device.IsShown("buyElitePassView"), device.IsShown("buyLevels")));
        var (outcome, _) = await Pass.ClaimRewards(Pass.ClaimableRewards);
        Assert.Equal(Outcome.Done, outcome);
        // The displayed season changes only after the claim, and starts at level 1.
        Assert.Equal((endedSeason + 1, 1), (Pass.Season.seasonId, Pass.Season.level));
    });

    /// <summary>
    /// The player has claimed all free rewards, and buys the elite pass to get the remaining rewards.
    /// </summary>
    [Fact]
    public void Elite_pass_is_bought_for_the_season_on_the_screen_even_if_it_has_just_ended() =>
        TestDevice.Play(async device =>
    {
        device.Show(new MainMenu());
        await device.GivePlayer<SeasonPass>(static season =>
        {
            season.level = 3;
            season.receivedLevels = [1, 2, 3];
        });
        // The purchase must use up this balance exactly, or the wait for zero vouchers below never
        // ends.
        await device.GivePlayer<Account>(static account => account.voucher = 488);
        int endedSeason = Pass.Season.seasonId;
        Panel.GetOrCreate(device.Screen.App.Scenes.All[^1], "pass")!.Open();
        await device.Press("eliteLock");
        await device.Until(() => device.IsShown("buyElitePassView"));
        DateTimeUtil.Clock = new DateTimeTests.FixedClock($"{Pass.Season.seasonEndTime.AddMinutes(1):O}");
        await device.Until(() => Player.Season.seasonId == endedSeason + 1);
        await device.Press("elite");
        await device.Until(() => Player.Voucher == 0);
        Assert.Equal((endedSeason, true), (Pass.Season.seasonId, Pass.Season.isBuyElite));
        // Levels 1 to 3 were already received for free, so these three claims are the elite
        // rewards.
        Assert.Equal(3, Pass.CanClaimLevelRewardsCount());
        Assert.False(Player.Season.isBuyElite);
    });

    /// <summary>The server is restarted with new prices at one of three moments.</summary>
    [Theory, InlineData("home screen is open"), InlineData("account has loaded"), InlineData("account is loading")]
    public void Client_loads_new_prices_when_it_reconnects_to_an_updated_server(string moment) =>
        TestDevice.Run(async device =>
    {
        var reconnection = new TaskCompletionSource();
        // Null for the other two moments, where nothing is held back and the test waits until the
        // client has entered.
        var delay = moment == "account is loading" ? Disruption.DelayResponse(nameof(LoadPlayer), times: 1) : null;
        device.Disruption = delay;
        var entering = device.Enter();
        await (delay?.WaitForRequest() ?? entering);
        if (moment == "home screen is open") device.Show(new MainMenu());
        using var data = new DataCopy(DataFolder.Find());
        // Read from the game data, so that the test still holds when the price is changed there.
        int price = GameData.Heroes.First(static hero => hero.HeroName == "电猫").Price!.Coins;
        // Only the copy is edited, and the server is restarted with it.
        data.Replace("heroes/dianmao/hero.json", $"{price}", $"{price + 1}");
        // The handler must be in place before the restart; TrySetResult tolerates a second
        // reconnection.
        Cloud.Connection.Reconnected += () => reconnection.TrySetResult();
        await device.Server.Restart(data: data.Root);
        await Wait.For(reconnection.Task);
        // The held response is released only after the reconnection, so loading finishes on a
        // client that has already reconnected.
        if (delay != null) await delay.End();
        Assert.True(await entering);
        if (moment != "home screen is open") device.Show(new MainMenu());
        await device.Until(() => Player.herosPrice["电猫"] == price + 1);
    });

    [Fact]
    public void World_time_ignores_changes_to_the_device_clock() => TestDevice.Play(device =>
    {
        var clock = new AdjustedClock();
        DateTimeUtil.Clock = clock;
        DateTimeUtil.UseServerTime(new(2027, 3, 1, 12, 0, 0));
        clock.Adjustment = TimeSpan.FromDays(400);
        clock.Elapsed = TimeSpan.FromHours(3);
        // Server time 12:00 plus 3 elapsed hours gives 15:00, so world time must be measured with
        // GetTimestamp and not GetUtcNow.
        Assert.Equal(new(2027, 3, 1, 15, 0, 0), DateTimeUtil.GetWorldTime());
        return Task.CompletedTask;
    });

    /// <summary>
    /// Adjustment changes only GetUtcNow, like a user who sets the clock; Elapsed changes both
    /// values, like time that passes.
    /// </summary>
    sealed class AdjustedClock : TimeProvider
    {
        public TimeSpan Adjustment, Elapsed;
        public override DateTimeOffset GetUtcNow() => DateTimeOffset.UnixEpoch + Adjustment + Elapsed;
        public override long GetTimestamp() => (long)(Elapsed.TotalSeconds * TimestampFrequency);
    }
}
