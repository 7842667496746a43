using Velmora.Client.Heroes;
using Velmora.Client.Rewards;
using Velmora.Client.Tests.Core;
using Velmora.Sim;

namespace Velmora.Client.Tests.Rewards;

[Trait("Needs", "server")]
public sealed class ChestTests
{
    static UserManager Player => UserManager.Instance;

    static (int Keys, int Stage, int Opened) Track => (Player.keyCount, Player.chestIndex, Player.openChestCount);

    public static IEnumerable<object[]> Chests =>
        [.. from count in Enumerable.Range(1, 8) select new object[] { TreasureChestType.Common, count }, .. from type in Enum.GetValues<TreasureChestType>() where type != TreasureChestType.Common select new object[] { type, 1 }];

    [Theory, MemberData(nameof(Chests))]
    public void Ten_thousand_chests_hold_what_their_table_says_and_every_piece_turns_up(TreasureChestType type, int count)
    {
        var (chest, info, seen) = (new TreasureChest(new Random(7)), TreasureChestInfo.Of(type, count), new HashSet<int>());
        for (int i = 0; i < 10_000; i++)
            foreach (var quality in chest.Roll(info).GroupBy(static part => (int)part.quality - 1))
            {
                Assert.Equal((info.cardCounts[quality.Key], info.cardStacks[quality.Key]), (quality.Sum(static part => part.count), quality.Select(static part => part.id).Distinct().Count()));
                var (least, most) = info.countRange[quality.Key];
                foreach (var part in quality)
                {
                    seen.Add(part.id);
                    if (part.count < least || part.count > most) Assert.Fail($"{part.count} of {part.name}");
                }
            }
        Assert.Equal(Enumerable.Range(0, 3).Where(i => info.cardCounts[i] > 0).SelectMany(static i => GearPage.PiecesOf((InheritQuality)(i + 1))).Select(static piece => piece.PieceId).Order(), seen.Order());
    }

    [Theory]
    [InlineData(false)]
    [InlineData(true)]
    public void Keys_open_what_they_and_the_stage_allow_once_and_nothing_is_lost(bool isBadRoad) => Device.Play(async device =>
    {
        var chest = new TreasureChest(new Random(7));
        (Player.keyCount, Player.chestIndex, Player.openChestCount) = (95, 1, 2);
        await TapDataStorage.Instance.UpdateChestData();
        device.Loses = "openChestCount";
        Assert.Null(await chest.Open());
        Assert.Equal((95, 1, 2), Track);

        var presses = await Task.WhenAll(chest.Open(), chest.Open(), new TreasureChest(new Random(8)).Open());
        Assert.Equal((35, 1, 4), Track);
        // Another window opens the big chest: it sees that the stage is full.
        int tickets = presses.Sum(got => got?[0].count ?? 0), parts = presses.Sum(got => got?.Skip(1).Sum(static part => part.count) ?? 0);
        Assert.Equal((tickets, parts), (Player.Cash, Player.inheritInfos.Sum(static own => own.debris)));

        device.EndsAt = "openChestCount";
        Assert.Null(await chest.Open());
        await device.SignIn.Out();
        Assert.True(await device.Enter());
        Assert.Equal((35, 2, 0), Track);
        Assert.Equal(parts + 20, Player.inheritInfos.Sum(static own => own.debris));
        Assert.True(Player.Cash >= tickets + 40);
    }, isBadRoad);

    [Fact]
    public void What_came_out_stays_until_it_was_seen() => Device.Play(async device =>
    {
        Player.keyCount = TreasureChest.KeysOfChest;
        await TapDataStorage.Instance.UpdateChestData();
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
