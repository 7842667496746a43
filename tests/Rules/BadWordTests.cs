/*
 * Checks ProfanityFilter with the word list of the data folder from both sides: what it must let
 * through and what it must find. Find returns the places of banned words, HasBannedWord answers
 * yes or no, and IsInsult separates insults from advertisements. The tests share one filter, which
 * is read once. The last two measure how its memory use grows with the text and run it over the
 * game's own data.
 */
using Velmora.Sim;

namespace Velmora.Rules.Tests;

public sealed class BadWordTests
{
    static string DataRoot => DataFolder.Find();
    static readonly ProfanityFilter filter = ProfanityFilter.ReadList(DataRoot);

    /// <summary>
    /// Some sentences hold a blocked phrase in a harmless setting: 牆外掛著 contains the 外掛 of 賣外掛,
    /// which the advertisement test expects to be blocked.
    /// </summary>
    [Theory]
    [InlineData("minions hit tower")]
    [InlineData("who recalled?")]
    [InlineData("a bit cheap")]
    [InlineData("mi computadora")]
    [InlineData("disputa, reputación, emputar no")]
    [InlineData("já foi enviado")]
    [InlineData("体操你会吗")]
    [InlineData("體操你會嗎")]
    [InlineData("眼保健操你做了吗")]
    [InlineData("打这个外卖号码")]
    [InlineData("外卖号是多少")]
    [InlineData("窗外挂着月亮")]
    [InlineData("牆外掛著一幅畫")]
    [InlineData("时代充满希望")]
    [InlineData("无私服务")]
    [InlineData("别给狗东西吃")]
    [InlineData("电脑残血了，快上")]
    [InlineData("他更加赖皮")]
    [InlineData("火候增加微量就好")]
    [InlineData("他在外，挂了")]
    [InlineData("我人在外 挂机一会")]
    [InlineData("我们在外ADC挂了")]
    [InlineData("他真傻，逼我认输")]
    [InlineData("做完早操，你来吗？")]
    [InlineData("先买1号装备，再买 2号")]
    [InlineData("先加Q，再加W")]
    [InlineData("加Q还要 300 金币")]
    [InlineData("加我，Q他")]
    [InlineData("加我 Queenie 一起玩")]
    [InlineData("gg * wp * 😺")]
    [InlineData("**** stars ****")]
    [InlineData("Shiitake, Scunthorpe, cocktail")]
    [InlineData("")]
    public void Profanity_filter_accepts_everyday_sentences(string text) => Assert.Equal([], filter.Find(text));

    [Theory]
    [InlineData("Shit", "Shit")]
    [InlineData("you BITCH!", "BITCH")]
    [InlineData("PUTA madre", "PUTA")]
    [InlineData("Mierda.", "Mierda")]
    [InlineData("CABRON", "CABRON")]
    [InlineData("es un hijo de puta", "hijo de puta")]
    [InlineData("f u c k", "f u c k")]
    [InlineData("fu_ck", "fu_ck")]
    [InlineData("sh😀it", "sh😀it")]
    [InlineData("ｆｕｃｋ", "ｆｕｃｋ")]
    [InlineData("你这傻*逼啊", "傻*逼")]
    [InlineData("你这傻 逼啊", "傻 逼")]
    [InlineData("傻.逼", "傻.逼")]
    [InlineData("你个傻1a逼玩意", "傻1a逼")]
    [InlineData("傻，逼", "傻，逼")]
    [InlineData("草-泥-马", "草-泥-马")]
    [InlineData("你腦殘嗎", "腦殘")]
    [InlineData("狗東西，滾蛋吧", "狗東西")]
    public void Profanity_filter_finds_insults_in_any_spelling(string text, string insult)
    {
        Assert.True(filter.IsInsult(text));
        // Start and Length refer to the text as sent, fillers included, and count UTF-16 units:
        // the match in sh😀it is six long, since the emoji takes two.
        Assert.Contains(insult, filter.Find(text).Select(found => text.Substring(found.Start, found.Length)));
    }

    [Theory]
    [InlineData("便宜代练")]
    [InlineData("賣外掛")]
    [InlineData("卖外 挂")]
    [InlineData("便宜代1练便宜")]
    [InlineData("加 Q群")]
    [InlineData("加 QQQ群")]
    [InlineData("加我QQ")]
    [InlineData("加我Q 10203040")]
    [InlineData("要皮肤加qq：10203040")]
    public void Profanity_filter_blocks_advertisements_without_counting_them_as_insults(string text) =>
        Assert.Equal((true, false), (filter.HasBannedWord(text), filter.IsInsult(text)));

    /// <summary>Players can send texts of any length, and a match waits until the filter has checked them.</summary>
    [Theory]
    [InlineData("a ")]
    [InlineData("f u c k ")]
    [InlineData("操你")]
    [InlineData("hijo de ")]
    [InlineData("操你的心")]
    public void Profanity_filter_work_stays_proportional_to_the_length_of_the_text(string part)
    {
        long CountAllocatedBytes(int length)
        {
            string text = string.Concat(Enumerable.Repeat(part, length / part.Length));
            // The counter covers only this thread, so tests that run in parallel add nothing to
            // it. It is read after the text is built, so that the text itself does not count.
            long before = GC.GetAllocatedBytesForCurrentThread();
            filter.Find(text);
            return GC.GetAllocatedBytesForCurrentThread() - before;
        }
        // This run keeps one-time allocations of the first call out of the comparison below.
        CountAllocatedBytes(1000);
        // Four times the text may cost up to six times the memory. Linear work gives about four,
        // while quadratic work gives about sixteen and fails.
        Assert.InRange(CountAllocatedBytes(4000), 0, 6 * CountAllocatedBytes(1000));
    }

    /// <summary>Players can quote any text of the game.</summary>
    [Fact]
    public void Profanity_filter_accepts_all_texts_of_the_game()
    {
        // Each cell between tabs is checked by itself, so words in neighbouring cells cannot
        // combine into a match.
        var blockedTexts = Directory.EnumerateFiles(DataRoot, "*.tsv", SearchOption.AllDirectories)
            .SelectMany(File.ReadLines)
            .SelectMany(static line => line.Split('\t')).Where(filter.HasBannedWord);
        Assert.Equal([], blockedTexts);
    }
}
