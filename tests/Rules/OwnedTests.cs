namespace Velmora.Rules.Tests;

public sealed class OwnedTests
{
    /// <summary>By these names rows lie in the database. Who calls one otherwise takes it from everybody.</summary>
    [Theory]
    [InlineData(typeof(Gear), "InheritForm: userName infos inheritPageInfos keyCount chestIndex openChestCount")]
    [InlineData(typeof(SeasonPass), "BattlePassForm: seasonName level exp isBuyElite signinDate seasonStartTime seasonEndTime receivedLevels eliteReceivedLevels tasks others")]
    [InlineData(typeof(Account), "UserForm: userId userName userAvatar recordId changeNameCount freeChangeNameCount coin cash voucher unlockHero unlockSkins unlockEmoticon skinsIndex isfirstWeekRewards signInDay firstWeekRewardsSignInDay signInTime dailyGiftPackDate receivedRewardIds isCompletedNoviceGuidance isBuyNoviceGiftPack")]
    [InlineData(typeof(PetInfo), "PetForm: userName diamond goldfish silverfish homeLevel homeGrowthValue cats collections dicePosition draw")]
    public void Fields_keep_their_names(Type kind, string names) =>
        Assert.Equal(names, $"{kind.GetProperty("Class")!.GetValue(null)}: {string.Join(' ', CloudJson.Write(Activator.CreateInstance(kind)).EnumerateObject().Select(static field => field.Name))}");

    [Fact]
    public void Only_what_has_changed_is_written_and_what_nobody_knows_stays()
    {
        var row = new Row(new(Gear.Class, "1", 0, 0, CloudJson.Read<Dictionary<string, System.Text.Json.JsonElement>>(CloudJson.Write(new { keyCount = 2.5, chestIndex = "many", later = 7, infos = new[] { new { id = 101 } } }))));
        var gear = row.As<Gear>();
        Assert.Equal((2, 0, 101, 0), (gear.keyCount, gear.chestIndex, gear.infos[0].id, gear.inheritPageInfos.Count));
        Assert.Empty(row.Changed);
        gear.infos[0].level++;
        Assert.Equal(["infos"], row.Changed.Keys);
        Assert.Equal(7, row.Int("later"));
        Assert.Throws<InvalidOperationException>(() => row.Set("keyCount", 5));

        row = new(new(Gear.Class, "1", 0, 0, new Fields { ["infos"] = new object[] { new { id = 101 }, "odd" } }));
        row.As<Gear>().infos.Add(new());
        Assert.Throws<InvalidDataException>(() => row.Changed);
    }
}
