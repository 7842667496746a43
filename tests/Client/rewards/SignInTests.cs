/*
 * Checks the daily sign-in reward, both the claim itself and the moments at which the home screen
 * offers it. Claims go through TapDataStorage as ClaimSignInReward requests, which the tests
 * double, lose or cut off by a crash before they look at the player's coins and unlocks. The tests
 * of the offer show the main menu, open and close other panels, and watch whether SignInView
 * opens. SetDay moves the shared clock and has to come before the step that depends on the day.
 * WaitForOffers precedes most checks that no offer has appeared, as these would otherwise pass too
 * early.
 */
using Velmora.Client.Lobby;
using Velmora.Client.Ranks;
using Velmora.Client.Rewards;
using Velmora.Client.Tests.Core;

namespace Velmora.Client.Tests.Rewards;

[Trait("Needs", "server")]
public sealed class SignInTests
{
    static UserManager Player => UserManager.Instance;
    static TapDataStorage Store => TapDataStorage.Instance;

    /// <summary>Sets the clock to just after midnight in Beijing.</summary>
    internal static void SetDay(int day) =>
        DateTimeUtil.Clock = new DateTimeTests.FixedClock($"2027-01-{day:D2}T16:00:30Z");

    [Theory, Trait("Long", "")]
    [InlineData(false)]
    [InlineData(true)]
    public void Sign_in_rewards_can_be_claimed_once_a_day_and_repeat_after_the_first_week(bool isNetworkBad) =>
        TestDevice.Play(async device =>
    {
        // A null or 0 means that the day gives nothing of that kind. Unlocks exist for the first
        // seven days only, while the coins run on for 16 days: days 7 to 13 are the repeating
        // week, and days 14 and 15 start it again with 100 and 150.
        string?[] unlocks = ["虎妞", null, "圣女_1", null, null, null, "栗子_1"];
        int[] coins = [0, 300, 0, 500, 600, 800, 0, 100, 150, 200, 250, 300, 400, 600, 100, 150];
        int expectedCoins = 0;
        for (int day = 0; day < coins.Length; day++)
        {
            // SetDay(1) is 16:00:30 UTC on 1 January, which is 00:00:30 on 2 January in Beijing,
            // so each round begins a new day there.
            SetDay(day + 1);
            var days = SignInView.Progress!;
            // On day 9, for example, the first week is over, two rewards of the current week are
            // claimed and the next one has index 2.
            Assert.Equal((day < 7, day % 7, day % 7), (days.IsFirstWeek, days.ClaimedCount, days.NextReward));
            var firstClaim = Store.Execute(new ClaimSignInReward(day % 7));
            var secondClaim = Store.Execute(new ClaimSignInReward(day % 7));
            var claims = await Task.WhenAll(firstClaim, secondClaim);
            // Sorted because either claim may be answered first. What matters is that one is Done
            // and the other is told that it came too late.
            Assert.Equal([Outcome.Done, Outcome.AlreadyDone], claims.Select(claim => claim.Outcome).Order());
            // After the next sign-in, on this or another device, the player still has all rewards.
            await device.SignIn.SignOut();
            Assert.True(await device.Enter());
            expectedCoins += coins[day];
            // The coins are a running total, 4450 after the last day, so a reward paid twice or
            // lost shows up at once. NextReward is null until the day changes.
            Assert.Equal((expectedCoins, null), (Player.Coin, SignInView.Progress!.NextReward));
            // The length of unlocks requires the check of day. Names with an underscore are looked
            // up as skins, the others as heroes.
            if (day < 7 && unlocks[day] is { } unlock)
                Assert.True((unlock.Contains('_') ? Player.unlockSkin : Player.unlockHero)[unlock]);
        }
    }, isNetworkBad);

    [Fact]
    public void Sign_in_reward_can_be_previewed_and_is_kept_without_a_server() => TestDevice.Play(async device =>
    {
        SetDay(1);
        // The first day's reward is this hero. As the player already owns it, 500 coins are
        // expected in its place.
        await device.GivePlayer((Account account) => account.unlockHero = new() { ["虎妞"] = true });
        await Store.GetHeroPriceList();
        var reward = new ClaimSignInReward(0);
        var preview = Store.Preview(reward);
        Assert.Equal((Outcome.Done, 500), (preview.Outcome, preview.Result!.Count));

        device.IsOffline = true;
        var offlineClaim = await Store.Execute(reward);
        Assert.Equal(Outcome.Failed, offlineClaim.Outcome);

        device.IsOffline = false;
        device.Disruption = Disruption.Lose(nameof(ClaimSignInReward));
        // The tuple is evaluated from left to right, so the coins are read after the claim has
        // ended. The lost claim leaves 0, and the same claim sent again brings 500.
        Assert.Equal((Outcome.Failed, 0), ((await Store.Execute(new ClaimSignInReward(0))).Outcome, Player.Coin));
        Assert.Equal((Outcome.Done, 500), ((await Store.Execute(new ClaimSignInReward(0))).Outcome, Player.Coin));
        Assert.Equal(Outcome.AlreadyDone, Store.Preview(new ClaimSignInReward(0)).Outcome);
    });

    [Fact]
    public void Sign_in_reward_is_offered_once_more_after_the_rank_page() => TestDevice.Play(async device =>
    {
        SetDay(1);
        // Without this, the client would notice the new day later and offer the reward once more.
        await TapDataStorage.Instance.LoadAll();
        Player.isCompletedNoviceGuidance = true;
        device.Show(new MainMenu());
        // The menu just shown is the last scene in the list, and its panels are the ones to watch.
        var home = device.Screen.App.Scenes.All[^1];
        var signInPage = Panel.GetOrCreate<SignInView>(home);
        var ranks = Panel.GetOrCreate<QualifyingView>(home);
        await device.Until(() => signInPage.IsOpen);
        signInPage.Close();
        ranks.Open();
        device.Screen.Run(.5f, .05f);
        ranks.Close();
        await device.Until(() => signInPage.IsOpen);
        device.Screen.Run(.5f, .05f);
        signInPage.Close();
        // Read before the restart, so that the refresh that follows the new connection cannot be
        // missed.
        int refreshCount = DataRefresher.Instance.RefreshCount;
        await device.Server.Restart();                              // breaks the connection, which is then restored
        await device.Until(() => DataRefresher.Instance.RefreshCount > refreshCount);
        await WaitForOffers(device);
        // The reward is still unclaimed, but it has been offered twice by now, and a refreshed
        // connection is no reason for a third time.
        Assert.False(signInPage.IsOpen);
    });

    [Fact]
    public void Sign_in_reward_is_offered_after_the_news() => TestDevice.Play(async device =>
    {
        SetDay(1);
        Player.isCompletedNoviceGuidance = true;
        device.Screen.App.Preferences.SetInt(NoticeView.Key, 0);
        device.Show(new MainMenu());
        var home = device.Screen.App.Scenes.All[^1];
        await device.Until(() => device.IsShown("notice"));
        // While the news is open, the offer has to wait. Without this time the next check would
        // prove nothing.
        await WaitForOffers(device);
        Assert.False(Panel.GetOrCreate<SignInView>(home).IsOpen);
        home.Root.GetComponent<NoticeView>()!.ClosePopup();
        await device.Until(() => Panel.GetOrCreate<SignInView>(home).IsOpen);
    });

    [Fact]
    public void Sign_in_reward_is_offered_when_other_panels_are_closed() => TestDevice.Play(async device =>
    {
        SetDay(1);
        Player.isCompletedNoviceGuidance = true;
        device.Show(new MainMenu());
        var home = device.Screen.App.Scenes.All[^1];
        await device.Until(() => Panel.GetOrCreate<SignInView>(home).IsOpen);
        Panel.GetOrCreate<SignInView>(home).Close();
        Panel.GetOrCreate(home, "tasks")!.Open();
        // A late response would set the clock back to the day before.
        await device.Until(static () => Cloud.Connection.PendingRequests == 0);
        // The day changes while the tasks are open: the new offer must neither cover them nor get
        // lost, but come once they are closed.
        SetDay(2);
        await WaitForOffers(device);
        Assert.False(Panel.GetOrCreate<SignInView>(home).IsOpen);
        Panel.GetOrCreate(home, "tasks")!.Close();
        await device.Until(() => Panel.GetOrCreate<SignInView>(home).IsOpen);
    });

    [Fact]
    public void Sign_in_reward_is_offered_once_and_its_claim_survives_a_crash() => TestDevice.Play(async device =>
    {
        SetDay(1);
        Player.isCompletedNoviceGuidance = true;
        device.Show(new MainMenu());
        await device.Until(() => device.IsShown("receiveBtn"));
        device.CrashAt(nameof(ClaimSignInReward));
        device.Tap("receiveBtn");
        // The crash has happened once the device is offline. Restoring the connection earlier
        // would let the claim go through undisturbed.
        await device.Until(() => device.IsOffline);
        device.RestoreConnection();

        await device.SignIn.SignOut();
        Assert.True(await device.Enter());
        Assert.True(Player.unlockHero["虎妞"]);
        Player.isCompletedNoviceGuidance = true;
        device.Show(new MainMenu());
        // Shows that the home screen is ready, so that the missing button below means a missing
        // offer and not an unfinished screen.
        await device.Until(() => device.IsShown("firstWeekRewardsBtn"));
        await WaitForOffers(device);
        Assert.False(device.IsShown("receiveBtn"));
    });

    /// <summary>
    /// Gives the home screen time to offer a reward, and waits until its requests have got their responses.
    /// </summary>
    static async Task WaitForOffers(TestDevice device)
    {
        // One round is not enough if a response leads to another request. Each round runs the
        // screen first, so that it can send requests, and then waits for a request of its own.
        for (int i = 0; i < 3; i++)
        {
            device.Screen.Run(.5f, .05f);
            await Store.GetTotalField(Player.ObjectId);
        }
    }
}
