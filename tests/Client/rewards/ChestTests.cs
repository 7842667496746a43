using Velmora.Client.Rewards;
using Velmora.Client.Tests.Core;
using Velmora.Screen.Storage;
using Velmora.Screen.Tables;

namespace Velmora.Client.Tests.Rewards;

[Trait("Needs", "server")]
public sealed class ChestTests
{
    /// <summary>Not all are in sight at once.</summary>
    [Fact]
    public void Each_big_chest_of_the_way_has_its_pictures_and_its_name()
    {
        using var test = new TestScene();
        var art = new ScreenCheck(DataPath.Root, static (art, looks) => new Stills(art, looks));
        foreach (var big in ChestStage.Way)
        {
            foreach (bool isLarge in (bool[])[false, true]) Assert.True(art.Knows(TreasureChestView.PictureOf(big, isLarge)), $"{big} has no picture");
            Assert.NotEqual("", test.App.Texts.Find(TreasureChestInfo.Of(big).name));
        }
    }

    [Fact]
    public void A_big_chest_that_waits_calls_on_the_whole_way_there() => Device.Play(async device =>
    {
        await device.Have<Gear>(static gear => (gear.keyCount, gear.openChestCount) = (4, ChestStage.Of(gear).Need));
        device.Show(new Velmora.Client.Lobby.MainMenu());
        await device.Until(() => device.IsShown("chestWaits"));
        device.Tap("preparationBtn");
        var home = device.Screen.App.Scenes.All[^1];
        await device.Until(() => Panel.In(home, "gear")?.Widgets.Find("chest").Find("greenDot").IsShown == true);
    });

    [Fact]
    public void What_came_out_stays_until_it_was_seen() => Device.Play(async device =>
    {
        await device.Have<Gear>(static gear => gear.keyCount = ChestStage.KeysOfChest);
        Panel.Of<TreasureChestView>(device.Screen.Scene).Open();
        device.Tap("openSmallTreasureChestBtn");
        await device.Until(() => device.IsShown("chestLid"));                      // it opens first, and a second tap leads on at once
        Assert.False(device.IsShown("card"));
        Press(device, "chestLid");
        Assert.True(device.IsShown("collectAllBtn"));
        Press(device, "cardIcon");
        Assert.True(device.IsShown("collectAllBtn"));

        // The second press of a double one falls on what the first has opened.
        device.Tap("collectAllBtn");
        Press(device, "confirm");
        Assert.True(device.IsShown("confirm"));
        device.Screen.Run(1, .05f);
        Press(device, "confirm");
        Assert.False(device.IsShown("confirm"));

        Panel.Of<ClaimRewardsView>(device.Screen.Scene).ShowNew(RewardHeroInfo.Of("石墩")!);
        Press(device, "heroOrSkinNameText");
        Assert.True(device.IsShown("heroOrSkinNameText"));
        device.Screen.Run(1, .05f);
        Press(device, "heroOrSkinNameText");
        Assert.False(device.IsShown("heroOrSkinNameText"));
    });

    /// <summary>Where this is seen, whatever takes it.</summary>
    static void Press(Device device, string id)
    {
        var stage = device.Screen.App.Stage;
        stage.Lay();
        var seen = stage.Root.Find(id).Place.Middle * stage.K;
        foreach (var phase in (Phase[])[Phase.Down, Phase.Up]) stage.Pointer(0, phase, seen);
    }
}
