/*
 * Checks the way from a raw text to placed letters. RichText.Read turns tags into letters with a
 * colour, TextBlock.Set shrinks and breaks the text and places the letters, and FontFace provides
 * widths, glyphs and outlines. Most layout tests read the result back from the letters. Other
 * tests cover parsed colours, translated terms and the choice of the language.
 */
using System.Text;
using Velmora.Running;
using Velmora.Screen.Drawing;
using Velmora.Screen.Text;

namespace Velmora.Screen.Tests.Text;

public class TextTests
{
    /// <summary>
    /// A rune is a whole code point, which can take two chars in a string.
    /// </summary>
    static string GetText(List<Letter> letters) => string.Concat(letters.Select(l => char.ConvertFromUtf32(l.Rune)));

    /// <summary>
    /// A closing tag without an opening one disappears, but unknown or unfinished tags stay
    /// visible. In the last case the text comes from Escape, so its tag must be shown, and only the
    /// two characters before it are coloured.
    /// </summary>
    [Theory]
    [InlineData("<color=#FF0000>猫</color>：hi", "猫：hi", 1)]
    [InlineData("a<b and </s>", "a<b and </s>", 0)]
    [InlineData("</color>x<color=", "x<color=", 0)]
    [InlineData("<color=nonsense>x", "<color=nonsense>x", 0)]
    [InlineData("<color=red><size=40>x</size></color>y", "xy", 1)]
    [InlineData("<color=red>A：</color>", "A：<size=90>x</size>", 2, "<size=90>x</size>")]
    public void Rich_text_parses_known_tags_and_shows_everything_else_as_written(string text, string shownText,
        int colouredCount, string escapedText = "")
    {
        var letters = new List<Letter>();
        RichText.Read(text + RichText.Escape(escapedText), 20, letters);
        Assert.Equal(shownText, GetText(letters));
        Assert.Equal(colouredCount, letters.Count(l => l.Colour != null));
    }

    [Fact]
    public void Half_a_surrogate_pair_is_shown_as_a_replacement_character()
    {
        var letters = new List<Letter>();
        // The first half of a pair, followed by an ordinary letter. It has to be replaced while
        // reading, as a lone surrogate is no valid code point and ConvertFromUtf32 would throw.
        RichText.Read("\uD83Dx", 20, letters);
        Assert.Equal("\uFFFDx", GetText(letters));
    }

    /// <summary>
    /// At size 40 a Chinese character is about 40 wide. Five of them need about 200, so they shrink
    /// to fit into 160; nine need about 360, and take two lines in a width of 200.
    /// </summary>
    [Theory]
    [InlineData("开始", 200, 50, 1, true)]                                  // has room
    [InlineData("开始游戏吧", 160, 50, 1, true)]                            // shrinks
    [InlineData("物理攻击和法术攻击", 200, 120, 2, true)]                    // breaks where there is room for two lines
    [InlineData("<color=red>小鱼干</color>：我马上就来", 200, 120, 2, true)]   // also right after a tag
    [InlineData("物理攻击和法术攻击", 100, 40, 3, false)]
    public void Text_shrinks_first_and_then_breaks_into_lines(string text, float width, float height, int lines,
        bool fits)
    {
        var block = new TextBlock();
        block.Set(text, new(40, Color.White), new(width, height));
        Assert.Equal((lines, fits), (block.LineCount, block.Fits));
        // Allows for a little rounding and line spacing. Text that doesn't fit may be larger than
        // its box, so it isn't measured.
        if (fits) Assert.True(block.Size.X <= width + 1 && block.Size.Y <= height + 12, block.Size.ToString());
    }

    /// <summary>
    /// The expected texts list the letters from left to right as they are drawn. Hebrew and Arabic
    /// words therefore appear reversed, while the digits keep their order.
    /// </summary>
    [Theory]
    [InlineData("Tom: שלום חבר!", "Tom: רבח םולש!")]
    [InlineData("שלום", "םולש")]
    [InlineData("عام ٢٠٢٧", "ماع ٢٠٢٧")]
    [InlineData("猫 and dog", "猫 and dog")]
    public void Hebrew_and_Arabic_words_run_from_right_to_left(string text, string expected)
    {
        var block = new TextBlock();
        block.Set(text, new(40, Color.White), new(2000, 50));
        // Sorting by X gives the order on the screen, whatever the order in the list.
        Assert.Equal(expected, GetText([.. block.Letters.OrderBy(l => l.X)]));
    }

    [Theory]
    [InlineData("بب", 2)]                                        // the first letter has a different shape than the last
    [InlineData("لا", 1)]                                        // these two letters share one shape
    [InlineData("aa", 0)]
    public void Arabic_letters_have_the_shapes_for_their_position_in_the_word(string word, int shapes)
    {
        var block = new TextBlock();
        block.Set(word, new(40, Color.White), new(2000, 50));
        // Latin letters have the shape 0 and aren't counted, so "aa" gives 0.
        Assert.Equal(shapes, block.Letters.Where(l => l.Shape != 0).Select(l => l.Shape).Distinct().Count());
        Assert.InRange(block.Size.X, 10, 100);
    }

    [Fact]
    public void Fonts_have_characters_of_all_scripts_in_which_players_write()
    {
        foreach (var letter in "猫кяλאبकไமব".EnumerateRunes())
        {
            using var font = FontFace.Regular.CreateFont(40, letter.Value);
            // Glyph 0 is what a font returns for characters it doesn't have. The font is chosen
            // for each character, so the scripts needn't share one.
            Assert.True(font.GetGlyph(letter.Value) != 0, $"{letter} is in no font");
        }
    }

    [Theory]
    [InlineData('g', true, false)]
    [InlineData('\uAA00', true, true)]                // a letter of the Cham script, which few fonts have
    [InlineData('\u2800', true, true)]
    [InlineData('\uFE0F', false, false)]
    [InlineData(' ', false, false)]
    public void Character_that_no_font_has_is_drawn_as_a_box(char letter, bool isVisible, bool isDrawnAsBox)
    {
        using var font = FontFace.Regular.CreateFont(40, letter);
        using var outline = FontFace.Regular.GetOutline(letter, font, out bool isBox);
        // A missing outline counts as invisible, just like an empty one, so a space or a variation
        // selector must not be drawn as a box.
        Assert.Equal((isVisible, isDrawnAsBox), (outline is { IsEmpty: false }, isBox));
    }

    [Fact]
    public void Lines_never_break_within_words_or_before_closing_marks()
    {
        var block = new TextBlock();
        block.Set("hello world", new(40, Color.White), new(130, 200), shrinks: false);
        // The width has room for one word but not for both. Exactly two lines show that the break
        // is at the space and nowhere else.
        Assert.Equal(2, block.LineCount);
        // GetWidth is relative to the font size, so it is multiplied by 40.
        float widthOfFour = FontFace.Regular.GetWidth('猫') * 40 * 4;
        block.Set("猫猫猫猫，猫", new(40, Color.White), new(widthOfFour + 2, 200), shrinks: false);
        Assert.True(block.Size.X < widthOfFour - 1, "the comma should take the character before it to the next line");
    }

    /// <summary>
    /// The width is given in characters, and "|" marks a break. In the first case 10 would fit, but
    /// the line ends after the comma, at 7. In the last one the 13 characters after the comma need
    /// two lines of 8 themselves, so a break there would make three lines instead of two.
    /// </summary>
    [Theory]
    [InlineData("今天天气很好，我们去花园玩吧", 10, false, "今天天气很好，|我们去花园玩吧")]
    [InlineData("今天天气很好，我们去花园玩吧", 13, true, "今天天气很好，|我们去花园玩吧")]
    [InlineData("鱼。今天天气很好我们去花园", 12, true, "鱼。|今天天气很好我们去花园")]           // lines of equal length would tear a word apart
    [InlineData("线团花园开门了。每天都有几只猫免费上场，带上朋友来试试", 11.5f, false, "线团花园开门了。|每天都有几只猫免费上场，|带上朋友来试试")]
    [InlineData("好，我们一起去花园玩", 8, false, "好，|我们一起去花园玩")]                     // with one more line, because there is room
    [InlineData("好，我们一起去花园里的秋千上玩", 8, false, "好，我们一起去花|园里的秋千上玩")]           // another line wouldn't help here
    public void Chinese_lines_end_with_a_clause_if_there_is_room_for_that(string text, float width, bool isBalanced,
        string lines)
    {
        var block = new TextBlock();
        block.Set(text, new(40, Color.White), new(FontFace.Regular.GetWidth('猫') * 40 * width + 1, 300), shrinks: false,
            isBalanced: isBalanced);
        // A letter at X = 0 that isn't the first one begins a new line.
        var shownText = block.Letters.Select(static (letter, i) =>
            (i > 0 && letter.X == 0 ? "|" : "") + new Rune(letter.Rune));
        Assert.Equal(lines, string.Concat(shownText));
    }

    [Fact]
    public void Link_shows_its_text_and_is_found_at_the_position_of_that_text()
    {
        const string url = "https://example.com/garden/news?day=3";
        var block = new TextBlock();
        block.Set($"猫<link={url}>猫猫</link>猫", new(40, Color.White), new(400, 60));
        // The four characters are centred in a block 400 wide: if each is 40 wide, they begin at
        // (400 - 160) / 2 = 120.
        float characterWidth = FontFace.Regular.GetWidth('猫') * 40, left = (400 - 4 * characterWidth) / 2;
        // Tests the middle of each character; only the second and third belong to the link.
        Assert.Equal([null, url, url, null], Enumerable.Range(0, 4)
            .Select(i => block.FindLink(new(left + (i + .5f) * characterWidth, 30), 'c', isAtTop: false)));
        // The same X as a linked character, but below the block, which is 60 high.
        Assert.Null(block.FindLink(new(left + 1.5f * characterWidth, 90), 'c', isAtTop: false));
    }

    [Fact]
    public void Parsed_colour_has_premultiplied_alpha()
    {
        // The last two digits are alpha, 0x80 = 128. Red becomes 255 * 128 / 255 = 128, and blue
        // 128 * 128 / 255, about 64.
        Assert.Equal(new Color(128, 0, 64, 128), Colours.Parse("#FF008080"));
        Assert.Throws<FormatException>(() => Colours.Parse("red"));
    }

    [Fact]
    public void Terms_are_translated_into_the_current_language()
    {
        var folder = Directory.CreateTempSubdirectory();
        File.WriteAllText(Path.Combine(folder.FullName, "a.tsv"),
            "term\tzh-TW\ten\tes\tpt\tnote\n购买\t購買\tBuy\tComprar\tComprar\tbutton\n"
            + "综合1\t綜合\tAll\tTodos\tTodos\tchat = 综合\n{0}天\t{0}天\t{0} days\t{0} días\t{0} dias\t\n");
        var texts = new TextTable(folder.FullName);
        // Deleted before the first lookup, so the table must have read all it needs in its
        // constructor.
        folder.Delete(true);
        Assert.Equal("综合", texts.Format("综合1"));
        texts.Language = "en";
        // The parts between "|" are joined: the one in brackets is taken as written, the other is
        // looked up.
        Assert.Equal("1410 Buy", texts.Format("[1410 ]|购买"));
        Assert.Equal("3 days", texts.Format("{0}天", "3"));
        Assert.Equal("", texts.Find("没有"));
    }

    /// <summary>
    /// The expected language comes first, then the locales in order of preference. German isn't
    /// available, so the next one, pt_BR, is chosen before en_US. Hong Kong and Hant lead to
    /// traditional characters, Singapore to simplified ones, and "C_" or an empty list to English.
    /// </summary>
    [Theory]
    [InlineData("es", "es_MX")]
    [InlineData("pt", "de_DE", "pt_BR", "en_US")]
    [InlineData("zh-TW", "zh_HK")]
    [InlineData("zh-TW", "zh-Hant_")]
    [InlineData("zh-CN", "zh_SG")]
    [InlineData("en", "C_")]
    [InlineData("en")]
    public void Default_language_is_that_of_the_system_or_English(string language, params string[] locales) =>
        Assert.Equal(language, Velmora.Screen.Window.SystemLanguage.ChooseLanguage(locales));
}
