/*
 * Guards the stored form of the rows that belong to players and to the game. The first test
 * compares the names that each type writes with a fixed list. The second follows a Row through its
 * life: it is built from stored fields, read as a typed object with As, changed through that
 * object and asked for its Changed fields. Together they make sure that a save touches only what
 * was altered and that stored data which the types do not know survives.
 */
namespace Velmora.Rules.Tests;

/// <summary>
/// Fields_keep_their_names creates an empty object of each type, writes it with CloudJson and joins
/// the property names in the order written. The part before the colon is the static Class property.
/// A field that is renamed, moved, added or left out when empty therefore fails the test, and so
/// does a type without a parameterless constructor.
/// </summary>
public sealed class OwnedTests
{
    /// <summary>By these names rows lie in the database. Who calls one otherwise takes it from everybody.</summary>
    [Theory]
    [InlineData(typeof(Gear), "InheritForm: userName infos inheritPageInfos keyCount chestIndex openChestCount")]
    [InlineData(typeof(SeasonPass),
        "BattlePassForm: seasonName level exp isBuyElite signinDate seasonStartTime seasonEndTime receivedLevels eliteReceivedLevels tasks others")]
    [InlineData(typeof(Account),
        "UserForm: userId userName userAvatar recordId changeNameCount freeChangeNameCount coin cash voucher "
        + "unlockHero unlockSkins unlockEmoticon skinsIndex isfirstWeekRewards signInDay firstWeekRewardsSignInDay signInTime dailyGiftPackDate "
        + "receivedRewardIds isCompletedNoviceGuidance isBuyNoviceGiftPack packAttempt packAttemptTime")]
    [InlineData(typeof(PetInfo), "PetForm: userName diamond goldfish silverfish homeLevel homeGrowthValue cats collections dicePosition draw")]
    [InlineData(typeof(Experience), "PlayerXpForm: userName xpLevel xpValue")]
    [InlineData(typeof(Credit), "CreditScoreForm: userName creditScore deducted quietSince")]
    [InlineData(typeof(Battles), "BattleData: totalField matchData lastWin")]
    [InlineData(typeof(TodaysTasks), "TaskForm: day challenges lastDay lastChallenges")]
    [InlineData(typeof(MonthlyCard), "MonthlyCardForm: startTime endTime recentCollectionDate")]
    [InlineData(typeof(PlayerRank), "QualifyingForm: userId userName userAvatar seasonCompetition level stars integral consecutiveWins maxLevel")]
    [InlineData(typeof(Person), "_User: nickname avatar shortId username isAnonymous score win fail")]
    [InlineData(typeof(Suspension), "SuspensionForm: userName endSuspensionTime suspensionCount")]
    [InlineData(typeof(Mute), "ChatBannedForm: endTime")]
    [InlineData(typeof(Custom), "CustomForm: preparation customLayout internalSetting")]
    [InlineData(typeof(LastSearch), "MatchingForm: teamingRoomName isTeamMatching matchAllPlayerInfo modeType")]
    [InlineData(typeof(Permissions), "UserCustomPermissions: hideRecord")]
    [InlineData(typeof(Community), "ShareForm: userName joinDiscord")]
    [InlineData(typeof(PlayerMail),
        "MailForm: title content type rewardType rewardContent isReceive key gameMode accusationType targetName deductScore deductTotalScore")]
    [InlineData(typeof(HandoutForPlayer), "RewardsPersonalForm: isReceive title describe rewardType rewardContent")]
    [InlineData(typeof(HandoutForEverybody), "RewardsEveryoneForm: title describe rewardType rewardContent")]
    [InlineData(typeof(PlayedMatch),
        "CompetitionRecordForm: userName competitionInfoId heroGuid type teamId gameDuration isFinish isWin isMvp kda equipmentId score")]
    [InlineData(typeof(FinishedMatch), "CompetitionInfoForm: totalScore TeamA TeamB winTeam gameDuration")]
    [InlineData(typeof(Purchase), "RechargeOrderForm: userName channel product productPrice productName state rechargeAmount thirdPartyOrderNumber")]
    [InlineData(typeof(Prices), "HeroPriceList: heroPrice heroVoucher limitedHeroExemption roomHeroExemption discounts skins emoticonPacks")]
    [InlineData(typeof(Tier), "RankData: level maxStars levelName maxIntegral protectIntegral")]
    [InlineData(typeof(SignInRewards), "SignInData: firstWeekRewards dayOne dayTwo dayThree dayFourth dayFive daySix daySeven")]
    [InlineData(typeof(BattlePassRewardConfig), "SeasonRewards: skin ordinary elite")]
    [InlineData(typeof(TaskCatalogue), "DailyTasks: challenges")]
    [InlineData(typeof(Helpers), "ChatManageForm: administrators")]
    [InlineData(typeof(Testers), "TestUserForm: testUsers anchors")]
    public void Fields_keep_their_names(Type kind, string names) =>
        Assert.Equal(names, $"{kind.GetProperty("Class")!.GetValue(null)}: "
            + $"{string.Join(' ', CloudJson.Write(Activator.CreateInstance(kind)).EnumerateObject().Select(static field => field.Name))}");

    [Fact]
    public void Only_what_has_changed_is_written_and_what_nobody_knows_stays()
    {
        // The stored fields deliberately fit Gear badly: a fraction and a text where whole numbers
        // belong, a name that Gear lacks, and no inheritPageInfos at all.
        var row = new Row(new(Gear.Class, "1", 0, 0,
            CloudJson.Read<Dictionary<string, System.Text.Json.JsonElement>>(
                CloudJson.Write(new { keyCount = 2.5, chestIndex = "many", later = 7, infos = new[] { new { id = 101 } } }))));
        var gear = row.As<Gear>();
        // Reading copes with this: 2.5 is cut to 2, the text becomes 0, and the missing list is
        // empty rather than null.
        Assert.Equal((2, 0, 101, 0), (gear.keyCount, gear.chestIndex, gear.infos[0].id, gear.inheritPageInfos.Count));
        // Reading alone is no change, even though keyCount now differs from the stored 2.5.
        Assert.Empty(row.Changed);
        gear.infos[0].level++;
        // The row notices a change deep inside the object that As returned and reports the whole
        // top-level field. The stored keyCount and chestIndex stay out of it, so a save does not
        // replace them with 2 and 0.
        Assert.Equal(["infos"], row.Changed.Keys);
        Assert.Equal(7, row.Find("later")?.GetInt32());
        // The row has already been read as Gear at this point, and Lay then refuses to set one of
        // its fields directly.
        Assert.Throws<InvalidOperationException>(() => row.Lay("keyCount", CloudJson.Write(5)));

        // The second element is a text and not an object, so it cannot become an entry of infos.
        row = new(new(Gear.Class, "1", 0, 0, new Fields { ["infos"] = new object[] { new { id = 101 }, "odd" } }));
        row.As<Gear>().infos.Add(new());
        // Reading and adding to the list above still work. Only asking for the changes throws, so
        // no list is handed out for saving that might lack the odd element.
        Assert.Throws<InvalidDataException>(() => row.Changed);
    }
}
