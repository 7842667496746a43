/*
 * Checks what treasure chests contain and how opening them changes a player's rows. The first test
 * takes parts straight from OpenChests.DrawParts and compares them with the tables in
 * TreasureChestInfo. The second sends OpenChests actions through a TestActionContext. Each action
 * there builds on the rows that the one before has left, so their order matters.
 */
namespace Velmora.Rules.Tests;

public sealed class ChestTests
{
    readonly TestActionContext player = new();

    public static TheoryData<TreasureChestType, int> Chests
    {
        get
        {
            var chests = new TheoryData<TreasureChestType, int>();
            for (int count = 1; count <= 8; count++) chests.Add(TreasureChestType.Common, count);
            // GetValues sorts by value, so the range leaves out the lowest one.
            foreach (var type in Enum.GetValues<TreasureChestType>()[1..]) chests.Add(type, 1);
            return chests;
        }
    }

    [Theory, MemberData(nameof(Chests))]
    public void Chests_contain_what_their_table_says_and_every_heirloom_can_be_found(TreasureChestType type, int count)
    {
        var random = new Random(7);
        var info = TreasureChestInfo.Of(type, count);
        var foundIds = new HashSet<int>();
        // The last two digits of an id are the quality counted from 1, while the tables count from
        // 0: part 203 belongs to index 2.
        for (int i = 0; i < 10_000; i++)
            foreach (var quality in OpenChests.DrawParts(info, random).GroupBy(static part => part.Id % 100 - 1))
            {
                Assert.Equal(info.cardCounts[quality.Key], quality.Sum(static part => part.Count));
                Assert.Equal(info.cardStacks[quality.Key], quality.DistinctBy(static part => part.Id).Count());
                var (min, max) = info.countRange[quality.Key];
                foreach (var part in quality)
                {
                    foundIds.Add(part.Id);
                    if (part.Count < min || part.Count > max) Assert.Fail($"{part.Count} of {part.Id}");
                }
            }
        var possibleIds = Enumerable.Range(0, 3).Where(i => info.cardCounts[i] > 0)
            .SelectMany(static i => Heirlooms.GetIdsOfQuality(i + 1));
        // Equal sets rule out both an heirloom that never drops and one that should not. The many
        // draws give rare ones a chance to appear.
        Assert.Equal(possibleIds.Order(), foundIds.Order());
    }

    [Fact]
    public void Each_chest_opens_once_and_needs_enough_keys()
    {
        player[HeirloomInventory.Class] = new HeirloomInventory { keyCount = 95, chestIndex = 1, openChestCount = 2 };
        var contents = player.Apply(new OpenChests(1, 2));
        // 95 keys less 60 leave 35, and the count goes from 2 to 4. The action names the stage it
        // starts from, so the same one is refused afterwards.
        Assert.Equal(new ChestStage(35, 1, 4), ChestStage.Of(player.Get<HeirloomInventory>()));
        Assert.Equal(CloudError.AlreadyDone, player.GetRefusal(new OpenChests(1, 2)));
        var bigChest = player.Apply(new OpenChests(1, 4));
        Assert.Equal(new ChestStage(35, 2, 0), ChestStage.Of(player.Get<HeirloomInventory>()));
        Assert.Equal(contents.Tickets + bigChest.Tickets, player.Get<Account>().cash);
        // This has to run before the next chest opens, whose parts are in neither result.
        Assert.Equal(contents.Parts.Concat(bigChest.Parts).Sum(static part => part.Count),
            player.Get<HeirloomInventory>().infos.Sum(static heirloom => heirloom.debris));
        player.Apply(new OpenChests(2, 0));
        Assert.Equal(CloudError.InsufficientBalance, player.GetRefusal(new OpenChests(2, 1)));
    }
}
