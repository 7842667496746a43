using Velmora.Sim;

namespace Velmora.Rules.Tests;

public sealed class BadWordTests
{
    static string Data => DataFolder.Find();
    static readonly BadWords words = BadWords.Read(Data);

    [Theory]
    [InlineData("minions hit tower")]
    [InlineData("who recalled?")]
    [InlineData("a bit cheap")]
    [InlineData("mi computadora")]
    [InlineData("disputa, reputación, emputar no")]
    [InlineData("já foi enviado")]
    [InlineData("体操你会吗")]
    [InlineData("打这个外卖号码")]
    [InlineData("gg * wp * 😺")]
    [InlineData("**** stars ****")]
    [InlineData("Shiitake, Scunthorpe, cocktail")]
    [InlineData("")]
    public void Everyday_sentences_pass(string text) => Assert.Equal([], words.Find(text));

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
    public void Insults_are_found_however_they_are_written(string text, string insult)
    {
        Assert.True(words.IsInsult(text));
        Assert.Contains(insult, words.Find(text).Select(found => text.Substring(found.Start, found.Length)));
    }

    [Fact]
    public void Who_sells_something_is_stopped_and_insults_nobody() => Assert.Equal((true, false), (words.AreIn("便宜代练"), words.IsInsult("便宜代练")));

    /// <summary>A player may quote whatever the game says.</summary>
    [Fact]
    public void All_texts_of_the_game_pass()
    {
        var refused = Directory.EnumerateFiles(Data, "*.tsv", SearchOption.AllDirectories).SelectMany(File.ReadLines)
            .SelectMany(static line => line.Split('\t')).Where(words.AreIn);
        Assert.Equal([], refused);
    }
}
