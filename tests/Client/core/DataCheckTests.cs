using Velmora.Screen.Storage;
using Velmora.Sim.Tests;

namespace Velmora.Client.Tests.Core;

/// <summary>What heroes, equipment and garden need is tried where they are read; here is the rest.</summary>
public sealed class DataCheckTests
{
    [Fact]
    public void Finds_nothing_wrong_with_the_game() => Assert.Empty(DataCheck.Run());

    [Theory]
    // files that nobody can read
    [InlineData("screens/surrender.json", "\"widgets\": [", "\"widgets\": ]", "']'")]
    [InlineData("screens/parts.json", "\"styles\": {", "\"styles\": { {", "'{'")]
    [InlineData("tutorials/NoviceGuidance.json", "\"tutorial_steps\": [", "\"tutorial_steps\" [", "'['")]
    [InlineData("art/puppets/rig.json", "{", "{ ]", "']'")]
    // what the tables of screens name
    [InlineData("screens/surrender.json", "\"look\": \"flag\"", "\"look\": \"flak\"", "no look \"flak\"")]
    [InlineData("screens/parts.json", "\"look\": \"btn_nav\"", "\"look\": \"btn_nave\"", "no look \"btn_nave\"")]
    [InlineData("screens/surrender.json", "\"row\": \"vote\"", "\"row\": \"veto\"", "no part \"veto\"")]
    [InlineData("screens/surrender.json", "\"initiate\": false", "\"imitate\": false", "no widget \"imitate\"")]
    [InlineData("screens/surrender.json", "\"继续战斗\"", "\"继续打架\"", "the words for \"继续打架\"")]
    [InlineData("screens/room.json", "\"style\": \"name\"", "\"style\": \"nam\"", "no style \"nam\"")]
    [InlineData("screens/room.json", "{ \"use\": \"far\" },\n", "{ \"use\": \"far\" },", "check --tidy")]
    // what the game begins with
    [InlineData("tutorials/NoviceGuidance.json", "\"isClickable\"", "\"isClicked\"", "isClickable")]
    [InlineData("online/edition.json", "\"Payment\"", "\"Paiment\"", "5: unknown setting Paiment")]
    [InlineData("online/edition.json", "\"Payment\": \"empty\"", "\"Payment\": \"purse\"", "there is no Payment purse")]
    [InlineData("online/edition.json", "\"Server\": \"\"", "\"Server\": \"cats.example\"", "https://")]
    [InlineData("online/tasks.json", "\"winMatch2\"", "\"sleepAllDay\"", "nobody reports \"sleepAllDay\"")]
    // numbers of the rules
    [InlineData("texts/game.tsv", "Not enough vouchers", "Not enough vouchers for 99", "whose number is this?")]
    // what would leave players of the pet home stuck
    [InlineData("pethome/pethome.json", "\"duration\": 4, \"price\": 0", "\"duration\": 0, \"price\": 0", "lasts an hour")]
    [InlineData("pethome/pethome.json", "{\"id\": 3, \"name\": \"逗猫棒\"", "{\"id\": 9, \"name\": \"逗猫棒\"", "its id is its place")]
    [InlineData("pethome/pethome.json", "\"silverFish\": -20", "\"silverFish\": -21", "it may empty her purse")]
    [InlineData("pethome/pethome.json", "\"harbour_boat\"", "\"harbour_ship\"", "outing_harbour_ship.svg is missing")]
    [InlineData("pethome/collections.json", "\"漂流瓶\"", "\"漂流的瓶\"", "the words for \"漂流的瓶\"")]
    public void Names_file_line_and_fault(string file, string right, string wrong, string fault)
    {
        using var copy = new DataCopy(DataPath.Root);
        int line = copy.Replace(file, right, wrong);
        string told = Assert.Single(DataCheck.Run(copy.Root));
        Assert.StartsWith($"data/{file}:", told);
        Assert.Contains(fault, told);
        if (file != "online/edition.json") Assert.StartsWith($"data/{file}:{line}:", told);      // what a field says has none
    }
}
