/*
 * Follows reward animations on the home screen of a device with a server. GivePlayer changes the
 * player's rows right away, while RewardFlight and ClaimRewardsView delay what the balance shows
 * until the coins land. The level animation must wait for open panels, stay below a page opened
 * later, and play once. The last test restarts the device offline, to tell a balance that loads
 * from one that grows.
 */
using Velmora.Client.Lobby;
using Velmora.Client.Ranks;
using Velmora.Client.Rewards;
using Velmora.Client.Tests.Core;

namespace Velmora.Client.Tests.Rewards;

[Trait("Needs", "server")]
public sealed class RewardAnimationTests
{
    static UserManager Player => UserManager.Instance;

    [Fact]
    public void Coins_from_a_gift_are_counted_when_they_reach_the_balance() => TestDevice.Play(async device =>
    {
        await device.GivePlayer((Account account) => account.coin = 100);
        device.Show(new MainMenu());
        device.Screen.Run(.5f, .05f);
        var home = device.Screen.App.Scenes.All[^1];
        var balance = home.Root.Find<Widget>("coinTxt");
        Assert.Equal("100", balance.Text);
        // The flight starts before the account changes. The balance then stays at 100 although the
        // server has 150, and follows when the coins land.
        RewardFlight.Unwrap(home, RewardInfo.Coins(50), home.Root.Bounds.Middle);
        await device.GivePlayer((Account account) => account.coin = 150);
        device.Screen.Run(1, .05f);
        Assert.Equal(("100", true), (balance.Text, device.IsShown("wrapped")));
        device.Screen.Run(2.5f, .05f);
        Assert.Equal(("150", false), (balance.Text, device.IsShown("wrapped")));

        Panel.GetOrCreate<ClaimRewardsView>(home).Show(RewardInfo.Coins(30));
        await device.GivePlayer((Account account) => account.coin = 180);
        device.Screen.Run(2, .05f);
        Assert.Equal("150", balance.Text);                    // the player is still looking at the reward
        device.Tap("confirm");
        // The coins set off after the confirmation and need up to two seconds to raise the balance
        // from 150 to 180.
        device.Screen.Run(2, .05f);
        Assert.Equal("180", balance.Text);
    });

    [Fact]
    public void New_level_is_celebrated_once_when_no_panel_covers_the_home_screen() => TestDevice.Play(async device =>
    {
        Player.isCompletedNoviceGuidance = true;
        device.Show(new MainMenu());
        var signInPage = Panel.GetOrCreate<SignInView>(device.Screen.App.Scenes.All[^1]);
        await device.Until(() => signInPage.IsOpen);
        // The level rises while the sign-in page is open, so the animation has a reason to wait.
        await device.GivePlayer((Experience experience) => experience.xpLevel = 4);
        device.Screen.Run(1, .05f);
        Assert.False(device.IsShown("newLevel"));
        signInPage.Close();
        await device.Until(() => device.IsShown("newLevel"));
        var home = device.Screen.App.Scenes.All[^1];
        Assert.Equal("4", home.Root.Find<Widget>("number").Text);
        var page = Panel.GetOrCreate<QualifyingView>(home);
        page.Open();                                                  // the page covers the animation for the new level
        // Later children lie above earlier ones. SkipWhile drops those before the animation, so
        // finding the page in the rest proves that it is on top.
        Assert.Contains(page.Widgets, home.Root.Children.SkipWhile(static child => child.Name != "newLevel"));
        page.Close();
        await device.Until(() => !device.IsShown("newLevel"));

        // A new home screen runs for three seconds, long enough for a repeated animation to show
        // itself.
        device.Show(new MainMenu());
        device.Screen.Run(3, .05f);
        Assert.False(device.IsShown("newLevel"));
    });

    [Fact]
    public void Balance_that_loads_at_the_start_plays_no_sound() => TestDevice.Play(async device =>
    {
        await device.GivePlayer((Account account) => account.coin = 100);
        await device.Restart(async nextDevice =>
        {
            nextDevice.Show(new MainMenu());
            var balance = nextDevice.Screen.App.Scenes.All[^1].Root.Find<Widget>("coinTxt");
            bool hasPlayedSound = false;
            // The device must be online before "try again" is pressed, or this attempt would fail
            // as well.
            nextDevice.IsOffline = false;
            await nextDevice.Press("confirmLabel");                               // the button "try again"
            await nextDevice.Until(() =>
            {
                // The balance grows beyond its normal size when its sound plays, so the scale
                // stands in for the sound. The wait ends at the first sign of it or at 100.
                hasPlayedSound |= balance.Scale > 1;
                return hasPlayedSound || balance.Text == "100";
            }, "the balance has loaded");
            Assert.False(hasPlayedSound);
        }, isOffline: true);
    });
}
