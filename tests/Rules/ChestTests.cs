namespace Velmora.Rules.Tests;

public sealed class ChestTests
{
    readonly TestBooks player = new();

    public static TheoryData<TreasureChestType, int> Chests
    {
        get
        {
            var all = new TheoryData<TreasureChestType, int>();
            for (int count = 1; count <= 8; count++) all.Add(TreasureChestType.Common, count);
            foreach (var type in Enum.GetValues<TreasureChestType>()[1..]) all.Add(type, 1);
            return all;
        }
    }

    [Theory, MemberData(nameof(Chests))]
    public void Chests_keep_to_their_table_and_every_piece_can_be_found(TreasureChestType type, int count)
    {
        var (chance, info, seen) = (new Random(7), TreasureChestInfo.Of(type, count), new HashSet<int>());
        for (int i = 0; i < 10_000; i++)
            foreach (var quality in OpenChests.Roll(info, chance).GroupBy(static part => part.Id % 100 - 1))
            {
                Assert.Equal((info.cardCounts[quality.Key], info.cardStacks[quality.Key]),
                    (quality.Sum(static part => part.Count), quality.Select(static part => part.Id).Distinct().Count()));
                var (least, most) = info.countRange[quality.Key];
                foreach (var part in quality)
                {
                    seen.Add(part.Id);
                    if (part.Count < least || part.Count > most) Assert.Fail($"{part.Count} of {part.Id}");
                }
            }
        Assert.Equal(Enumerable.Range(0, 3).Where(i => info.cardCounts[i] > 0).SelectMany(static i => Heirlooms.OfQuality(i + 1)).Order(), seen.Order());
    }

    [Fact]
    public void Chests_open_once_and_only_as_far_as_keys_and_stage_allow()
    {
        player[Gear.Class] = new Gear { keyCount = 95, chestIndex = 1, openChestCount = 2 };
        var got = player.Do(new OpenChests(1, 2));
        Assert.Equal(new ChestStage(35, 1, 4), ChestStage.Of(player.Own<Gear>()));
        Assert.Equal(Refused.Already, player.Refuses(new OpenChests(1, 2)));
        var big = player.Do(new OpenChests(1, 4));
        Assert.Equal(new ChestStage(35, 2, 0), ChestStage.Of(player.Own<Gear>()));
        Assert.Equal((got.Tickets + big.Tickets, got.Parts.Concat(big.Parts).Sum(part => part.Count)),
            (player.Own<Account>().cash, player.Own<Gear>().infos.Sum(own => own.debris)));
        player.Do(new OpenChests(2, 0));
        Assert.Equal(Refused.TooLittle, player.Refuses(new OpenChests(2, 1)));
    }
}
