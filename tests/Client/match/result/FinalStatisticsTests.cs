using Velmora.Client.Match;
using Velmora.Sim;

namespace Velmora.Client.Tests.Match;

public sealed class FinalStatisticsTests
{
    [Fact]
    public void Final_statistics_show_one_banner_and_a_star_for_the_hero_with_kills()
    {
        using var match = new TestMatch();
        string[] cells = [.. from side in (string[])["A",
            "B"] from place in (int[])[0, 1, 2] from what in (string[])["name", "kills", "assists",
                "hero"] select what + side + place];
        string[] parts = ["BG", "TeamAVictory", "TeamBVictory", "TeamADefeat", "TeamBDefeat", "StarsA", "StarsA",
            "StarsA", "StarsB", "StarsB", "StarsB"];
        var panel = match.Scene.Root.Add(new Node());
        foreach (string part in parts) panel.Add(new Widget { Ids = [part] });
        var teams = panel.Add(new Node { Ids = ["Teams"] });
        foreach (string cell in cells) teams.Add(new Widget { Ids = [cell] });
        panel.Attach(new FinalStatisticsManager());
        Assert.DoesNotContain(panel.Children, part => part.Visible);

        var opponents = match.Heroes.Where(hero => match.Frame.Get<CharacterData>(hero).TeamID == 1).ToArray();
        match.Frame.Get<Score>(opponents[1]) = new() { HeroKills = 3, HeroAssists = 4 };
        match.RaiseEvent(new EventGameEnded { VictoriousTeam = 1 });
        match.Run(.1f);
        Assert.Equal(["BG", "TeamBDefeat", "StarsB", "Teams"], panel.Children.Where(part => part.Visible)
            .Select(part => part.Name));
        Assert.True(panel.FindAll<Node>("StarsB")[1].Visible);
        Assert.Equal(("3", "4"), (teams.Find<Widget>("killsB1").Text, teams.Find<Widget>("assistsB1").Text));
        panel.Visible = true;                                    // the usual end screen has hidden everything
        match.App.Keys.Down(Key.Space);
        match.Run(.1f);
        Assert.Equal(4, panel.Children.Count(part => part.Visible && part.Name.StartsWith("Team") && part != teams));
    }
}
