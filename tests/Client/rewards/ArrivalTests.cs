/*
 * Checks on a device with a server that rewards and new levels appear at the right moment on the
 * home screen. The account changes on the server at once, but the purse must wait until the coins
 * have arrived there. A new level waits until no panel is open, and a balance that is merely
 * loaded must not ring. Time passes in steps of frames, so the tests can look at the middle of an
 * animation.
 */
using Velmora.Client.Lobby;
using Velmora.Client.Rewards;
using Velmora.Client.Tests.Core;

namespace Velmora.Client.Tests.Rewards;

[Trait("Needs", "server")]
public sealed class ArrivalTests
{
    static UserManager Player => UserManager.Instance;

    [Fact]
    public void Coins_leap_out_of_their_box_and_are_counted_when_they_reach_the_purse() => Device.Play(async device =>
    {
        await device.Have((Account account) => account.coin = 100);
        device.Show(new MainMenu());
        device.Screen.Run(.5f, .05f);
        var home = device.Screen.App.Scenes.All[^1];
        var purse = home.Root.Find<Widget>("coinTxt");
        Assert.Equal("100", purse.Text);
        Flight.Unwrap(home, RewardInfo.Coins(50), home.Root.Place.Middle);
        // The account already has 150, yet after one second the purse still shows 100 and the
        // coins are wrapped. After 3.5 seconds they have landed.
        await device.Have((Account account) => account.coin = 150);
        device.Screen.Run(1, .05f);
        Assert.Equal(("100", true), (purse.Text, device.IsShown("wrapped")));
        device.Screen.Run(2.5f, .05f);
        Assert.Equal(("150", false), (purse.Text, device.IsShown("wrapped")));

        Panel.Of<ClaimRewardsView>(home).Show(RewardInfo.Coins(30));
        await device.Have((Account account) => account.coin = 180);
        device.Screen.Run(2, .05f);
        Assert.Equal("150", purse.Text);                                    // he is still looking at them
        device.Tap("confirm");
        device.Screen.Run(2, .05f);
        Assert.Equal("180", purse.Text);
    });

    [Fact]
    public void Who_has_risen_a_level_sees_it_once_as_soon_as_he_is_at_home_with_nothing_before_it() => Device.Play(async device =>
    {
        Player.isCompletedNoviceGuidance = true;
        device.Show(new MainMenu());
        var present = Panel.Of<SignInView>(device.Screen.App.Scenes.All[^1]);
        // The sign-in page opens by itself. The level must rise while it is open, or nothing would
        // hold back the animation.
        await device.Until(() => present.IsOpen);
        await device.Have((Experience experience) => experience.xpLevel = 4);
        device.Screen.Run(1, .05f);
        Assert.False(device.IsShown("newLevel"));
        present.Close();
        await device.Until(() => device.IsShown("newLevel"));
        Assert.Equal("4", device.Screen.App.Scenes.All[^1].Root.Find<Widget>("number").Text);
        await device.Until(() => !device.IsShown("newLevel"));

        // A second home screen must not repeat a level that has been shown.
        device.Show(new MainMenu());
        device.Screen.Run(3, .05f);
        Assert.False(device.IsShown("newLevel"));
    });

    [Fact]
    public void What_he_had_before_does_not_ring_when_the_game_has_just_begun() => Device.Play(async device =>
    {
        await device.Have((Account account) => account.coin = 100);
        await device.Again(async next =>
        {
            next.Show(new MainMenu());
            var purse = next.Screen.App.Scenes.All[^1].Root.Find<Widget>("coinTxt");
            bool rings = false;
            // The connection has to return before the press on "try again", so that this attempt
            // can load the account.
            next.IsCutOff = false;
            await next.Press("confirmLabel");                               // "try again"
            // A scale above 1 shows that the purse rings. The flag keeps that even if the scale
            // has returned to 1 when 100 appears.
            await next.Until(() => (rings |= purse.Scale > 1) || purse.Text == "100");
            Assert.False(rings);
        }, isCutOff: true);
    });
}
