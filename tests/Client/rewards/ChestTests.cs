/*
 * Checks treasure chests from the hints on the home screen to the rewards inside. One test needs
 * just the art and texts; the others give the player keys or opened chests and then use the
 * screen. Much of the code is about touches: Press hits a position, so a widget on top can take
 * the touch, as happens with the second half of a double tap. Several checks therefore press
 * twice, with and without a second in between.
 */
using Velmora.Client.Rewards;
using Velmora.Client.Tests.Core;
using Velmora.Screen.Storage;
using Velmora.Screen.Tables;

namespace Velmora.Client.Tests.Rewards;

[Trait("Needs", "server")]
public sealed class ChestTests
{
    /// <summary>
    /// The screen never shows all big chests at once, so tests of the screen don't find a missing image.
    /// </summary>
    [Fact]
    public void Every_big_chest_has_its_images_and_a_name()
    {
        using var test = new TestScene();
        var art = new ScreenCheck(DataPath.Root, static (art, looks) => new LookRenderer(art, looks));
        foreach (var chest in ChestStage.BigChests)
        {
            // Both picture sizes are checked, and a missing one is reported with the name of its
            // chest.
            foreach (bool isLarge in (bool[])[false, true])
                Assert.True(art.HasArtFor(TreasureChestView.PictureOf(chest, isLarge)), $"{chest} has no image");
            Assert.NotEqual("", test.App.Texts.Find(TreasureChestInfo.Of(chest).name));
        }
    }

    [Fact]
    public void Full_chest_is_announced_on_every_button_on_the_way_to_it() => TestDevice.Play(async device =>
    {
        await device.GivePlayer<HeirloomInventory>(static inventory =>
        {
            // The count of opened chests is set exactly to the number needed, the lowest value at
            // which the big chest is ready.
            inventory.openChestCount = ChestStage.Of(inventory).SmallChestsNeeded;
            inventory.keyCount = 4;
        });
        device.Show(new Velmora.Client.Lobby.MainMenu());
        await device.Until(() => device.IsShown("chestWaits"));
        device.Tap("preparationBtn");
        var home = device.Screen.App.Scenes.All[^1];
        // The gear panel may not exist yet. Null doesn't match the pattern, so the wait goes on
        // instead of failing.
        await device.Until(() =>
            Panel.FindOrNull(home, "gear")?.Widgets.Find("chest").Find("greenDot") is { IsShown: true });
    });

    [Fact]
    public void Contents_of_a_chest_stay_until_the_player_has_seen_them() => TestDevice.Play(async device =>
    {
        // The keys suffice for exactly one chest.
        await device.GivePlayer<HeirloomInventory>(static inventory => inventory.keyCount = ChestStage.KeysPerChest);
        Panel.GetOrCreate<TreasureChestView>(device.Screen.Scene).Open();
        device.Tap("openSmallTreasureChestBtn");
        await device.Until(() => device.IsShown("chestLid"));  // the chest opens first, unless the player taps it again
        Assert.False(device.IsShown("card"));
        // Pressing the lid cuts the opening short, so the contents are there without running
        // further frames.
        Press(device, "chestLid");
        Assert.True(device.IsShown("collectAllBtn"));
        // A press on a card must not dismiss the contents; that is left to the button.
        Press(device, "cardIcon");
        Assert.True(device.IsShown("collectAllBtn"));

        // The second press of a double tap hits what the first one has opened.
        device.Tap("collectAllBtn");
        // No frame runs between the tap and this press, so the new page must ignore it. After a
        // second, the same press closes the page.
        Press(device, "confirm");
        Assert.True(device.IsShown("confirm"));
        device.Screen.Run(1, .05f);
        Press(device, "confirm");
        Assert.False(device.IsShown("confirm"));

        // The page for a new hero follows the same rule: an immediate press is ignored, a later
        // one closes it.
        Panel.GetOrCreate<ClaimRewardsView>(device.Screen.Scene).ShowNew(RewardHeroInfo.Of("石墩")!);
        Press(device, "heroOrSkinNameText");
        Assert.True(device.IsShown("heroOrSkinNameText"));
        device.Screen.Run(1, .05f);
        Press(device, "heroOrSkinNameText");
        Assert.False(device.IsShown("heroOrSkinNameText"));
    });

    [Fact]
    public void Chest_screen_shows_the_content_of_all_chests_that_it_opens() => TestDevice.Play(async device =>
    {
        const int chestCount = 2;
        await device.GivePlayer<HeirloomInventory>(static inventory =>
            inventory.keyCount = chestCount * ChestStage.KeysPerChest);
        Panel.GetOrCreate<TreasureChestView>(device.Screen.Scene).Open();
        device.Screen.Run(.1f);
        // The expected range is that of two chests together, so a page that showed the content of
        // a single chest would fail.
        var tickets = TreasureChestInfo.Of(TreasureChestType.Common, chestCount).cashRange;
        Assert.Equal($"{tickets[0]}-{tickets[1]}", device.Screen.Scene.Root.Find<Widget>("cashCountTxt").Text);
    });

    /// <summary>Presses where this widget is, whichever widget takes the touch.</summary>
    static void Press(TestDevice device, string id)
    {
        var stage = device.Screen.App.Stage;
        // The bounds are valid only after a layout, and they are in units of the stage, while the
        // pointer needs pixels.
        stage.UpdateLayout();
        var position = stage.Root.Find(id).Bounds.Middle * stage.PixelsPerUnit;
        stage.HandlePointer(0, TouchPhase.Down, position);
        stage.HandlePointer(0, TouchPhase.Up, position);
    }
}
