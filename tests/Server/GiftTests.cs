/*
 * Checks that Goods finds a gift by its key or its name in several languages, that it suggests
 * similar names for an unknown one, and that a gift for everybody arrives as a letter with the
 * right content.
 */
using Velmora.Sim;

namespace Velmora.Server.Tests;

public sealed class GiftTests
{
    static string Find(string name) => new Goods(new(DataFolder.Find())).Find(name);

    [Theory]
    [InlineData("圣女", "圣女")]
    [InlineData("聖女", "圣女")]
    [InlineData("lady halo", "圣女")]
    [InlineData("Dama Halo", "圣女")]
    [InlineData("圣女_1", "圣女_1")]
    [InlineData("聖女 麗麗", "圣女_1")]
    [InlineData("Lady Halo Lily", "圣女_1")]
    [InlineData("Dama Halo Lírio", "圣女_1")]
    public void Cats_and_clothes_go_by_the_names_that_players_read(string name, string key) => Assert.Equal(key, Find(name));

    [Fact]
    public async Task A_letter_brings_what_was_named()
    {
        await using var server = await TestServer.Start();
        await server.Operate("give", "everybody", "Lady Halo Lily", "Happy new year");
        var letter = (await server.Sql<Stored>($"{Stored.Where} data->>'title' = 'Happy new year'")).Single().As<HandoutForEverybody>();
        // The operator named the skin in English, and the letter must contain its key and a count
        // of 1.
        Assert.Equal(new(GiftKind.Skin, 1, "圣女_1"), TakeLetter.GiftIn(letter.ToMail()));
    }

    /// <summary>
    /// The suggestions follow a colon and are separated by commas, and one whole item must equal
    /// the expected name.
    /// </summary>
    [Theory]
    [InlineData("Ladi Halo", "Lady Halo")]
    [InlineData("lily", "Lady Halo Lily")]
    [InlineData("圣士", "圣女")]
    public void Who_mistakes_a_name_hears_what_is_near_it(string name, string meant) =>
        Assert.Contains(meant, Assert.Throws<FormatException>(() => Find(name)).Message.Split(": ")[1].Split(", "));
}
