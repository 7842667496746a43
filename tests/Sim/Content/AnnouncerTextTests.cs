namespace Velmora.Sim.Tests;

public sealed class AnnouncerTextTests
{
    /// <summary>
    /// The announcer's lines are also shown as text, for players without sound. The notes of these texts say
    /// "announcer" and the name of the sound.
    /// </summary>
    [Fact]
    public void Announcer_texts_match_the_spoken_words()
    {
        const string note = "announcer ";
        var spokenLines = File.ReadLines(Path.Combine(ContentCheckTests.DataRoot, "../tools/sound/recipes/herald.txt"))
            .Select(static line => line.Split('|', StringSplitOptions.TrimEntries))
            .Where(static line => line.Length == 3)
            .ToDictionary(static line => line[0].Split(' ')[0], static line => (English: line[1], Chinese: line[2]));
        string[][] textRows = [.. File.ReadLines(Path.Combine(ContentCheckTests.DataRoot, "texts/game.tsv"))
            .Select(static line => line.Split('\t'))
            .Where(static row => row[^1].StartsWith(note, StringComparison.Ordinal))];
        Assert.NotEmpty(textRows);
        Assert.All(textRows, row =>
        {
            var line = spokenLines["announce_" + row[^1][note.Length..]];   // some spoken lines are longer
            Assert.StartsWith(row[0], line.Chinese);
            Assert.StartsWith(row[2], line.English);
        });
    }
}
