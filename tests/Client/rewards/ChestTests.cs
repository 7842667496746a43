using Velmora.Client.Rewards;
using Velmora.Client.Tests.Core;

namespace Velmora.Client.Tests.Rewards;

[Trait("Needs", "server")]
public sealed class ChestTests
{

    [Fact]
    public void What_came_out_stays_until_it_was_seen() => Device.Play(async device =>
    {
        await device.Have<Gear>(static gear => gear.keyCount = ChestStage.KeysOfChest);
        Panel.Of<TreasureChestView>(device.Screen.Scene).Open();
        device.Tap("openSmallTreasureChestBtn");
        await device.Until(() => device.IsShown("collectAllBtn"));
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
