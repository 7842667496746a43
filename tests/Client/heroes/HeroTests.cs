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
    static UserManager Player => UserManager.Instance;
    static HeroInfo Hero(string name) => GameData.Heroes.First(hero => hero.HeroName == name);

    static async Task SignIn(Device device, TestScene test) => Assert.True(await new LoginManager(device.SignIn, test.App.Preferences).Start());

    /// <summary>What is on the page now, and what it offers to do.</summary>
    static string Offered(Scene scene) =>
        string.Join(' ', ((string[])["unlockHeroObj", "wearBtn", "wearedTxt", "skinDescribe"]).Where(
            id => Panel.Of<HeroDetails>(scene).Widgets.Find(id).Visible));

    [Theory]
    [InlineData(false)]
    [InlineData(true)]
    public void A_cat_and_her_clothes_are_bought_worn_and_still_there_at_the_next_start(bool isBadRoad) => Device.Run(async device =>
    {
        using var test = new TestScene();
        await SignIn(device, test);
        await device.Have((Account account) => account.coin = 2000);
        await Cloud.Connection.Ask(new BuyOnTrial("Product4"));
        await TapCloud.Instance.CollectPaid();
        int vouchers = Player.Voucher;

        Panel.Of<HeroView>(test.Scene).Open();
        test.Run(.5f, .05f);
        var page = Panel.Of<HeroDetails>(test.Scene);
        page.Show(Hero("小胖"), Panel.Of<HeroView>(test.Scene));
        test.Run(.5f, .05f);
        Assert.Equal("unlockHeroObj", Offered(test.Scene));
        test.App.Stage.Tap("unlockHeroBtn");
        test.Run(.3f, .05f);
        test.App.Stage.Tap("coinBtn");
        await device.Until(() => Wardrobe.Has(Hero("小胖")));
        await device.Until(() => Offered(test.Scene) == "wearedTxt");

        page.Show(Hero("圣女"), Panel.Of<HeroView>(test.Scene));
        test.App.Stage.Lay();
        test.App.Stage.Tap(page.Widgets.Find("heroSkinContent").Kids.First(card => card.IsShown && card.Find<Widget>("nameTxt").Text == "丽丽"));
        test.Run(.5f, .05f);
        Assert.Equal("unlockHeroObj", Offered(test.Scene));
        test.App.Stage.Tap("unlockHeroBtn");
        test.Run(.3f, .05f);
        test.App.Stage.Tap("voucherBtn");
        await device.Until(() => Offered(test.Scene) == "wearBtn");
        test.App.Stage.Tap("wearBtn");
        Assert.Equal("wearedTxt", Offered(test.Scene));
        page.Close();
        Assert.True(Panel.Of<HeroView>(test.Scene).IsOpen);

        await TapDataStorage.Instance.Settled();
        await device.SignIn.Out();
        await SignIn(device, test);
        Assert.Equal((2000 - 1888, vouchers - 388, 1, true), (Player.Coin, Player.Voucher, Wardrobe.Worn(Hero("圣女")), Wardrobe.Has(Hero("小胖"))));
    }, isBadRoad);

    [Fact]
    public void Who_has_no_vouchers_buys_some_and_the_dress_with_them() => Till.Run(IapMode.easy, Manner.Prompt, async till =>
    {
        var (device, hero) = (till.Device, Hero("圣女"));
        var page = Panel.Of<HeroDetails>(device.Screen.Scene);
        page.Show(hero);
        device.Screen.Run(.5f, .05f);
        device.Screen.App.Stage.Tap(page.Widgets.Find("heroSkinContent").Kids.First(card => card.IsShown && card.Find<Widget>("nameTxt").Text == "丽丽"));
        foreach (string button in (string[])["unlockHeroBtn", "voucherBtn", "moneyBtn"])
        {
            device.Screen.Run(.5f, .05f);
            device.Tap(button);
        }
        await device.Until(() => Wardrobe.Has(hero, 1));
        Assert.Equal(420 - 388, Player.Voucher);
    });

    /// <summary>Every client of a match draws what stands in its frame.</summary>
    [Theory]
    [InlineData(true)]
    [InlineData(false)]
    public void All_in_a_match_see_what_he_wears_if_it_is_his(bool isOwned)
    {
        using var test = new TestScene();
        var hero = Hero("圣女");
        (Player.skinSelectedIndex["圣女"], Player.unlockSkin["圣女_1"]) = (1, isOwned);
        test.App.Scenes.Load(LocalMatch.Choose(MatchModeType.AIMatching, seed: 7));
        var records = new PlayerRecords(MatchSimulation.Session!, test.App.Preferences);
        records.SendFirst();
        test.Run(.3f, 1 / 60f);
        records.Choose(hero.Index, isLock: true);
        test.Run(.3f, 1 / 60f);
        Assert.Equal(isOwned ? hero.Skins[0].Prototype : hero.Prototype, MatchSimulation.Verified!.GetPlayerData(0)!.HeroPrototype);
    }

    [Theory]
    [InlineData(1, true, 1)]
    [InlineData(1, false, 0)]
    [InlineData(7, true, 0)]
    [InlineData(-1, true, 0)]
    public void A_stored_look_that_fits_nothing_is_none(int stored, bool isOwned, int worn)
    {
        using var test = new TestScene();
        Player.skinSelectedIndex["圣女"] = stored;
        Player.unlockSkin["圣女_" + stored] = isOwned;
        Assert.Equal(worn, Wardrobe.Worn(Hero("圣女")));
        Panel.Of<HeroDetails>(test.Scene).Show(Hero("圣女"));
        test.Run(.5f, .05f);
    }
}
