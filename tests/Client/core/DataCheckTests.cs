using Velmora.Screen.Storage;
using Velmora.Sim.Tests;

namespace Velmora.Client.Tests.Core;

/// <summary>
/// Tests the checks of all data except heroes, equipment and the map. These three are checked when they are loaded, and
/// have their own tests.
/// </summary>
public sealed class DataCheckTests
{
    [Fact]
    public void Data_check_finds_no_errors_in_the_shipped_data() => Assert.Empty(DataCheck.Run());

    [Theory]
    // files that can't be parsed
    [InlineData("screens/surrender.json", "\"widgets\": [", "\"widgets\": ]", "']'")]
    [InlineData("screens/parts.json", "\"styles\": {", "\"styles\": { {", "'{'")]
    [InlineData("tutorials/NoviceGuidance.json", "\"tutorial_steps\": [", "\"tutorial_steps\" [", "'['")]
    [InlineData("art/puppets/rig.json", "{", "{ ]", "']'")]
    // names in the tables of screens
    [InlineData("screens/surrender.json", "\"look\": \"flag\"", "\"look\": \"flak\"", "no look \"flak\"")]
    [InlineData("screens/parts.json", "\"look\": \"btn_nav\"", "\"look\": \"btn_nave\"", "no look \"btn_nave\"")]
    [InlineData("screens/surrender.json", "\"row\": \"vote\"", "\"row\": \"veto\"", "no part \"veto\"")]
    [InlineData("screens/surrender.json", "\"initiate\": false", "\"imitate\": false", "no widget \"imitate\"")]
    [InlineData("screens/surrender.json", "\"继续战斗\"", "\"继续打架\"", "the words for \"继续打架\"")]
    [InlineData("screens/room.json", "\"style\": \"name\"", "\"style\": \"nam\"", "no style \"nam\"")]
    [InlineData("screens/room.json", "{ \"use\": \"far\" },\n", "{ \"use\": \"far\" },", "check --tidy")]
    // files that are needed at the start
    [InlineData("tutorials/NoviceGuidance.json", "\"isClickable\"", "\"isClicked\"", "isClickable")]
    [InlineData("online/edition.json", "\"Payment\"", "\"Paiment\"", "5: unknown setting Paiment")]
    [InlineData("online/edition.json", "\"Payment\": \"empty\"", "\"Payment\": \"purse\"", "unknown Payment purse")]
    [InlineData("online/edition.json", "\"Server\": \"\"", "\"Server\": \"cats.example\"", "https://")]
    [InlineData("online/tasks.json", "\"winMatch2\"", "\"sleepAllDay\"", "nothing reports \"sleepAllDay\"")]
    // texts that repeat a number of the rules instead of referring to it by name
    [InlineData("texts/game.tsv", "Not enough vouchers", "Not enough vouchers for 99",
        "where does this number come from?")]
    // values that would block players in the pet home
    [InlineData("pethome/pethome.json", "\"duration\": 4, \"price\": 0", "\"duration\": 0, \"price\": 0",
        "duration must")]
    [InlineData("pethome/pethome.json", "{\"id\": 3, \"name\": \"逗猫棒\"", "{\"id\": 9, \"name\": \"逗猫棒\"",
        "the id must be 3")]
    [InlineData("pethome/pethome.json", "\"silverFish\": -20", "\"silverFish\": -21",
        "may leave the cat without money")]
    [InlineData("pethome/pethome.json", "\"harbour_boat\"", "\"harbour_ship\"", "outing_harbour_ship.svg is missing")]
    [InlineData("pethome/collections.json", "\"漂流瓶\"", "\"漂流的瓶\"", "the words for \"漂流的瓶\"")]
    public void Data_check_reports_file_line_and_error(string file, string correctText, string wrongText, string error)
    {
        using var copy = new DataCopy(DataPath.Root);
        int line = copy.Replace(file, correctText, wrongText);
        string reported = Assert.Single(DataCheck.Run(copy.Root));
        Assert.StartsWith($"data/{file}:", reported);
        Assert.Contains(error, reported);
        // Errors about invalid values in this file contain no line number.
        if (file != "online/edition.json") Assert.StartsWith($"data/{file}:{line}:", reported);
    }
}
