/*
 * Checks that heroes and skins can be bought, worn and stored, and that a match and the hero pages
 * respect ownership. The two purchase tests tap through the HeroDetails page and wait for each
 * result to arrive, while the other two write selection and ownership straight into the shared
 * UserManager instance. GetVisibleActions reduces the page to the actions on offer, and
 * FindSkinCard picks the card to tap. Skins are numbered from 1 in the stored selection, with 0
 * for the hero's own look, so selection 1 belongs to Skins[0].
 */
using Velmora.Client.Heroes;
using Velmora.Client.Lobby;
using Velmora.Client.Match;
using Velmora.Client.Shop;
using Velmora.Client.Tests.Core;
using Velmora.Client.Tests.Shop;
using Velmora.Sim;

namespace Velmora.Client.Tests.Heroes;

[Trait("Needs", "server")]
public sealed class HeroTests
{
    /// <summary>
    /// Looked up again at each use, so the checks after the second sign-in read the instance that
    /// is current then.
    /// </summary>
    static UserManager Player => UserManager.Instance;
    static HeroInfo Hero(string name) => GameData.Heroes.First(hero => hero.HeroName == name);

    static async Task SignIn(TestDevice device, TestScene test) =>
        Assert.True(await new LoginManager(device.SignIn, test.App.Preferences).Start());

    /// <summary>Returns the visible widgets that say what the player can do with the hero.</summary>
    static string GetVisibleActions(Scene scene)
    {
        // The array order fixes the order in the joined string. Comparing the result with a single
        // ID therefore also proves that the other three widgets are hidden.
        string[] widgets = ["unlockHeroObj", "wearBtn", "wearedTxt", "skinDescribe"];
        var page = Panel.GetOrCreate<HeroDetails>(scene);
        return string.Join(' ', widgets.Where(id => page.Widgets.Find(id).Visible));
    }

    /// <summary>
    /// Hidden cards are skipped, and First throws if no shown card carries the name, so a missing
    /// skin fails the test here.
    /// </summary>
    static Node FindSkinCard(HeroDetails page, string skin) => page.Widgets.Find("heroSkinContent").Children
        .First(card => card.IsShown && card.Find<Widget>("nameTxt").Text == skin);

    [Theory]
    [InlineData(false)]
    [InlineData(true)]
    public void Hero_and_skin_are_bought_worn_and_still_there_after_the_next_sign_in(bool isNetworkBad) =>
        TestDevice.Run(async device =>
    {
        using var test = new TestScene();
        await SignIn(device, test);
        await device.GivePlayer((Account account) => account.coin = 2000);
        await Cloud.Connection.Request(new BuyInTestShop("Product4"));
        await TapCloud.Instance.CollectPaidProducts();
        // Read only after the paid product is collected, because the final check subtracts the
        // skin's price from this amount.
        int vouchers = Player.Voucher;

        Panel.GetOrCreate<HeroView>(test.Scene).Open();
        test.Run(.5f, .05f);
        var page = Panel.GetOrCreate<HeroDetails>(test.Scene);
        page.Show(Hero("小胖"), Panel.GetOrCreate<HeroView>(test.Scene));
        test.Run(.5f, .05f);
        Assert.Equal("unlockHeroObj", GetVisibleActions(test.Scene));
        test.App.Stage.Tap("unlockHeroBtn");
        test.Run(.3f, .05f);
        test.App.Stage.Tap("coinBtn");
        await device.Until(() => HeroCollection.Owns(Hero("小胖")));
        // The hero bought with coins is worn without a further tap, whereas the skin below first
        // offers wearBtn and must be put on by hand.
        await device.Until(() => GetVisibleActions(test.Scene) == "wearedTxt");

        page.Show(Hero("圣女"), Panel.GetOrCreate<HeroView>(test.Scene));
        // No frames run between showing the other hero and tapping a card, so the layout is
        // brought up to date explicitly.
        test.App.Stage.UpdateLayout();
        test.App.Stage.Tap(FindSkinCard(page, "丽丽"));
        test.Run(.5f, .05f);
        Assert.Equal("unlockHeroObj", GetVisibleActions(test.Scene));
        test.App.Stage.Tap("unlockHeroBtn");
        test.Run(.3f, .05f);
        test.App.Stage.Tap("voucherBtn");
        await device.Until(() => GetVisibleActions(test.Scene) == "wearBtn");
        test.App.Stage.Tap("wearBtn");
        Assert.Equal("wearedTxt", GetVisibleActions(test.Scene));
        page.Close();
        Assert.True(Panel.GetOrCreate<HeroView>(test.Scene).IsOpen);

        // Signing out before the writes are finished could let the next sign-in load older data.
        await TapDataStorage.Instance.WaitForWrites();
        await device.SignIn.SignOut();
        await SignIn(device, test);
        Assert.Equal((2000 - Hero("小胖").Price!.Coins, vouchers - Hero("圣女").Skins[0].Vouchers, 1, true),
            (Player.Coin, Player.Voucher, HeroCollection.GetSelectedSkin(Hero("圣女")),
                HeroCollection.Owns(Hero("小胖"))));
    }, isNetworkBad);

    [Fact]
    public void Player_without_enough_vouchers_buys_vouchers_and_gets_the_skin() =>
        PaymentTester.Run(IapMode.easy, SimulatorBehaviour.Prompt, async tester =>
    {
        var device = tester.Device;
        var hero = Hero("圣女");
        var page = Panel.GetOrCreate<HeroDetails>(device.Screen.Scene);
        page.Show(hero);
        device.Screen.Run(.5f, .05f);
        device.Screen.App.Stage.Tap(FindSkinCard(page, "丽丽"));
        foreach (string button in (string[])["unlockHeroBtn", "voucherBtn", "moneyBtn"])
        {
            // Half a second passes before each tap, so that what the previous tap opened is ready
            // for the next button.
            device.Screen.Run(.5f, .05f);
            device.Tap(button);
        }
        await device.Until(() => HeroCollection.Owns(hero, 1));
        Assert.Equal(420 - 388, Player.Voucher);
    });

    /// <summary>The skin is part of the match, so all players see the same one.</summary>
    [Theory]
    [InlineData(true)]
    [InlineData(false)]
    public void Match_shows_the_worn_skin_only_if_the_player_owns_it(bool isOwned)
    {
        using var test = new TestScene();
        var hero = Hero("圣女");
        Player.skinSelectedIndex["圣女"] = 1;
        // The key joins hero name and skin number. The selection stays at 1 in both cases, so
        // ownership alone decides the outcome.
        Player.unlockSkin["圣女_1"] = isOwned;
        test.App.Scenes.Load(LocalMatch.CreateHeroSelection(MatchModeType.AIMatching, seed: 7));
        var records = new PlayerRecords(MatchSimulation.Session!, test.App.Preferences);
        // The profile is sent and simulated for .3 seconds before the hero is locked, so that the
        // choice meets a player whose skin data is already known.
        records.SendProfile();
        test.Run(.3f, 1 / 60f);
        records.Choose(hero.Index, isLock: true);
        test.Run(.3f, 1 / 60f);
        Assert.Equal(isOwned ? hero.Skins[0].Prototype : hero.Prototype,
            MatchSimulation.Verified!.GetPlayerData(0)!.HeroPrototype);
    }

    /// <summary>
    /// Numbers 7 and -1 are marked as owned and still give 0, so the ownership flag alone isn't
    /// enough: the number must also belong to one of the hero's skins.
    /// </summary>
    [Theory]
    [InlineData(1, true, 1)]
    [InlineData(1, false, 0)]
    [InlineData(7, true, 0)]
    [InlineData(-1, true, 0)]
    public void Stored_skin_that_is_invalid_or_not_owned_is_ignored(int storedSkin, bool isOwned, int wornSkin)
    {
        using var test = new TestScene();
        Player.skinSelectedIndex["圣女"] = storedSkin;
        Player.unlockSkin["圣女_" + storedSkin] = isOwned;
        Assert.Equal(wornSkin, HeroCollection.GetSelectedSkin(Hero("圣女")));
        Panel.GetOrCreate<HeroDetails>(test.Scene).Show(Hero("圣女"));
        // Nothing is asserted after this. The page only has to open and run with the stored value
        // without an exception.
        test.Run(.5f, .05f);
    }
}
