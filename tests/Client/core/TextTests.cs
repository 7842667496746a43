/*
 * Tests how texts are looked up, how numbers are abbreviated, and how names are put together from
 * translated parts. The constructor writes a small table and installs it with
 * LocalizationUtil.Use. MenuManager, the number formats and the player's names then all depend on
 * this one table and its language.
 */
using Velmora.Client.Heroes;
using Velmora.Running;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Tests.Core;

public sealed class TextTests : IDisposable
{
    readonly DirectoryInfo folder = Directory.CreateTempSubdirectory();

    public TextTests()
    {
        // The position decides the translation: the first term becomes "text0". A term inserted in
        // the middle would shift the texts that the test cases expect.
        string[] terms = ["购买", "摧毁敌方基地，获得胜利", " 协议 ", "公告", "注意！", "100%", "+5，好", "{0}天，"];
        // Each row has six fields like the header, the last one being an empty note. Only the
        // English column has real texts.
        File.WriteAllLines(Path.Combine(folder.FullName, "t.tsv"),
        [
            "term\tzh-TW\ten\tes\tpt\tnote",
            .. terms.Select((term, i) => $"{term}\t-\ttext{i}\t-\t-\t"),
            "钻石\t-\tdiamond\t-\t-\t",
            "ZS\t-\tD\t-\t-\t",
            "雪猿大圣\t-\tape\t-\t-\t"
        ]);
        LocalizationUtil.Use(new TextTable(folder.FullName) { Language = "en" });
    }

    public void Dispose() => folder.Delete(true);

    /// <summary>
    /// The table has " 协议 " with spaces but "公告" without, so for terms in 《》 each of the two
    /// methods finds just one. A space may stand for the comma in "摧毁敌方基地，获得胜利", but "+5 好" doesn't
    /// find "+5，好". A term that isn't found comes back with its punctuation.
    /// </summary>
    [Theory]
    [InlineData("购买", "text0", "text0")]
    [InlineData("摧毁敌方基地，获得胜利", "text1", "text1")]
    [InlineData("摧毁敌方基地 获得胜利", "text1", "text1")]
    [InlineData("《协议》", "text2", "《协议》")]           // MenuManager replaces 《》 by spaces, LocalizationUtil removes them
    [InlineData("《公告》", "《公告》", "text3")]
    [InlineData("注意！", "text4", "text4")]
    [InlineData("100%", "text5", "text5")]
    [InlineData("+5，好", "text6", "text6")]
    [InlineData("+5 好", "+5 好", "+5 好")]
    [InlineData("{0}天，", "text7", "text7")]
    [InlineData("《没有》！", "《没有》！", "《没有》！")]
    [InlineData("", "", "")]
    public void Texts_are_found_despite_punctuation_and_unknown_texts_stay_unchanged(string term, string menuText,
        string generalText) =>
        Assert.Equal((menuText, generalText), (MenuManager.Localization(term), LocalizationUtil.Localization(term)));

    /// <summary>
    /// Values keep at most one decimal, and the unit is chosen before rounding: 999999 is below a
    /// million, so 999.999 becomes "1000K" and not "1M".
    /// </summary>
    [Theory]
    [InlineData(-5, "-5")]
    [InlineData(999, "999")]
    [InlineData(1000, "1K")]
    [InlineData(1500, "1.5K")]
    [InlineData(999999, "1000K")]
    [InlineData(2500000, "2.5M")]
    [InlineData(int.MaxValue, "2.1B")]
    public void Large_numbers_are_abbreviated(int value, string text) =>
        Assert.Equal(text, NumberViewUtil.FormatValue(value));

    [Theory]
    [InlineData("en", "+0.2 2.5K")]
    [InlineData("pt", "+0,2 2,5K")]
    public void Decimals_are_formatted_for_the_players_language(string language, string text)
    {
        // The table is shared, so this changes the decimal separator for both formatting methods:
        // 2500 is "2.5K" in English and "2,5K" in Portuguese.
        LocalizationUtil.Table!.Language = language;
        string health = InheritAttributeItem.FormatValue(AttributeType.MaxHealth, (Fp).25);
        Assert.Equal(text, health + " " + NumberViewUtil.FormatValue(2500));
    }

    [Fact]
    public void Ranks_and_skins_are_named_in_the_players_language()
    {
        var player = UserManager.Instance;
        // Must come before Tiers is set: without tiers, the name is empty.
        Assert.Equal("", player.GetQualifyingLevelName(3, false));
        TapDataStorage.Instance.Tiers = [new() { levelName = "黄金钻石" }, new() { levelName = "新手" }];
        // Known parts of a name are translated and the rest stays: 黄金 isn't in the table, but 钻石
        // is "diamond". With true, the short form from the row ZS is used, "D".
        Assert.Equal("黄金diamond", player.GetQualifyingLevelName(0, false));
        Assert.Equal("黄金D", player.GetQualifyingLevelName(0, true));
        // A negative level counts as the first tier, whereas one past the last tier has an empty
        // name.
        Assert.Equal("黄金diamond", player.GetQualifyingLevelName(-4, false));
        Assert.Equal("新手", player.GetQualifyingLevelName(1, true));
        Assert.Equal("", player.GetQualifyingLevelName(2, true));
        Assert.Equal("圣女", player.GetLocalizationSkinName("圣女"));
        // The part before the dot is translated by itself, and "·wukong" is kept.
        Assert.Equal("ape·wukong", player.GetLocalizationSkinName("雪猿大圣·wukong"));
    }

    [Fact]
    public void Server_regions_have_names() =>
        Assert.Equal(("欧洲区", ""), (ServerUtil.ConvertRegionCodeToText("EU"), ServerUtil.ConvertRegionCodeToText("cn")));
}
