/*
 * Checks the panel of final statistics on a tree of nodes made by hand, and how a result line
 * writes its score. The tree must be complete before FinalStatisticsManager is attached, because
 * the manager hides the parts at that moment and shows some of them again when the match ends.
 */
using Velmora.Client.Match;
using Velmora.Sim;

namespace Velmora.Client.Tests.Match;

public sealed class FinalStatisticsTests
{
    [Fact]
    public void Final_statistics_show_one_banner_and_a_star_for_the_hero_with_kills()
    {
        using var match = new TestMatch();
        string[] places = ["A0", "A1", "A2", "B0", "B1", "B2"];
        string[] columns = ["name", "kills", "assists", "hero"];
        // Three stars for each team share one id and are told apart by their order, so index 1 of
        // StarsB belongs to place B1.
        string[] parts =
        [
            "BG", "TeamAVictory", "TeamBVictory", "TeamADefeat", "TeamBDefeat",
            "StarsA", "StarsA", "StarsA", "StarsB", "StarsB", "StarsB"
        ];
        var panel = match.Scene.Root.Add(new Node());
        foreach (string part in parts) panel.Add(new Widget { Ids = [part] });
        var teams = panel.Add(new Node { Ids = ["Teams"] });
        foreach (string place in places)
            foreach (string column in columns) teams.Add(new Widget { Ids = [column + place] });
        panel.Attach(new FinalStatisticsManager());
        Assert.DoesNotContain(panel.Children, part => part.Visible);

        var opponents = match.Heroes.Where(hero => match.Frame.Get<CharacterData>(hero).TeamID == 1).ToArray();
        // The second opponent belongs to place B1, where the texts and the star are checked below.
        match.Frame.Get<Score>(opponents[1]) = new() { HeroKills = 3, HeroAssists = 4 };
        match.RaiseEvent(new EventGameEnded { VictoriousTeam = 1 });
        match.Run(.1f);
        var shownParts = panel.Children.Where(part => part.Visible).Select(part => part.Name);
        Assert.Equal(["BG", "TeamBDefeat", "StarsB", "Teams"], shownParts);
        Assert.True(panel.FindAll<Node>("StarsB")[1].Visible);
        Assert.Equal(("3", "4"), (teams.Find<Widget>("killsB1").Text, teams.Find<Widget>("assistsB1").Text));
        panel.Visible = true;                                    // the usual end screen has hidden everything
        match.App.Keys.PressKey(Key.Space);
        match.Run(.1f);
        // Teams begins with the same letters and is taken out, which leaves the four banners of
        // victory and defeat.
        Assert.Equal(4, panel.Children.Count(part => part.Visible && part.Name.StartsWith("Team") && part != teams));
    }

    /// <summary>
    /// Rounding would turn 8.99 into 9.0. A whole number still gets its decimal.
    /// </summary>
    [Theory]
    [InlineData(8.9f, "8.9")]
    [InlineData(8.99f, "8.9")]
    [InlineData(12f, "12.0")]
    public void Score_is_truncated_to_one_decimal(float score, string text) =>
        Assert.Equal(text, new ResultLine(new() { score = score }, true, true, true).Score);
}
