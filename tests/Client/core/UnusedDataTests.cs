/*
 * Each test changes one place in a copy of the game's data and expects a single finding with its
 * file and line. UnusedTexts checks the texts and UnreadFields the JSON files. Because of
 * Assert.Single, the tests also fail if the real data has findings.
 */
using Velmora.Screen.Storage;
using Velmora.Sim.Tests;
using Velmora.Tools;

namespace Velmora.Client.Tests.Core;

public sealed class UnusedDataTests
{
    [Fact]
    public void Unused_text_is_reported_with_file_and_line()
    {
        using var copy = new DataCopy(DataPath.Root);
        // The new row goes in front of the row for 公告, which is put back unchanged. Replace
        // returns the line of the new row.
        int line = copy.Replace("texts/game.tsv", "公告\t", "没人说过\t沒人說過\tNever said\tNunca dicho\tNunca dito\t\n公告\t");
        Assert.StartsWith($"data/texts/game.tsv:{line}: \"没人说过\" isn't used",
            Assert.Single(UnusedTexts.Find(copy.Root)));
    }

    /// <summary>
    /// Some cases add a field, such as "prize", and others rename one, such as "if" to "iff". A
    /// renamed field must also give just one finding.
    /// </summary>
    [Theory]
    [InlineData("emoticons.json", "\"icon\"", "\"prize\": 9, \"icon\"")]
    [InlineData("bots/bots.json", "\"if\"", "\"iff\"")]
    [InlineData("online/rows.json", "\"originalPrice\"", "\"oldPrice\"")]
    [InlineData("online/edition.json", "\"LeastVersion\"", "\"Nonsense\": 1, \"LeastVersion\"")]
    [InlineData("pethome/pethome.json", "\"silverFish\"", "\"goldFish\": 1, \"silverFish\"")]
    [InlineData("art/puppets/rig.json", "\"sy\"", "\"sz\"")]
    [InlineData("heroes/huamulan/look.json", "\"tracks\"", "\"trax\": 1, \"tracks\"")]
    public void Unused_data_field_is_reported_with_file_and_line(string file, string oldText, string newText)
    {
        using var copy = new DataCopy(DataPath.Root);
        int line = copy.Replace(file, oldText, newText);
        Assert.StartsWith($"data/{file}:{line}: ", Assert.Single(UnreadFields.Find(copy.Root)));
    }

    [Fact]
    public void Unknown_data_file_is_reported()
    {
        using var copy = new DataCopy(DataPath.Root);
        File.Copy(Path.Combine(copy.Root, "emoticons.json"), copy.GetNewPath("online/offers.json"));
        Assert.StartsWith("data/online/offers.json:1: ", Assert.Single(UnreadFields.Find(copy.Root)));
    }
}
