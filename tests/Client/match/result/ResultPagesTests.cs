using Velmora.Client.Match;
using Velmora.Client.Social;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Tests.Match;

/// <summary>What lies between the last tower and the way home.</summary>
public sealed class ResultPagesTests
{
    [Fact]
    public void After_a_ladder_match_the_stakes_come_first_and_then_tickets_and_buttons_take_turns()
    {
        using var match = End(MatchModeType.LadderMatching);
        match.App.Stage.Tap("backButton");
        match.Run(.5f);
        Assert.Equal(["cashview", "continueBtn"], Shown("cashview", "overview", "continueBtn", "backLobbyBtn", "overviewBtn"));
        match.App.Keys.Down(Key.Escape);
        match.Run(.5f);
        // bots make no friends
        Assert.Equal(["overview", "backLobbyBtn", "accusationBtnBtn"],
            Shown("cashview", "overview", "continueBtn", "backLobbyBtn", "backRoomBtn", "accusationBtnBtn", "addFriendSwitch"));
        Assert.Equal((6, 0), (Count("cashObj"), Count("accusationBtn")));
        match.App.Stage.Tap("accusationBtnBtn");
        Assert.Equal((0, 5), (Count("cashObj"), Count("accusationBtn")));                 // nobody reports himself
        match.App.Stage.Tap(Numbers().Find("overview").FindAll<Widget>("accusationBtn").First(static button => button.IsShown));
        var dialog = Panel.Of<AccusationView>(match.Scene);
        Assert.Contains("：", dialog.Widgets.Find("accusationView").Find<Widget>("titleTxt").Text);
        match.App.Stage.Tap(dialog.Widgets.Find<Widget>("accusationBtn"));
        match.Run(.1f);
        Assert.Equal((false, 4), (dialog.IsOpen, Count("accusationBtn")));                // once is enough
        match.App.Stage.Tap("accusationBtnBtn");
        Assert.Equal((6, 0), (Count("cashObj"), Count("accusationBtn")));

        string[] Shown(params string[] ids) => [.. ids.Where(id => Numbers().Find(id).IsShown)];
        int Count(string id) => Numbers().Find("overview").FindAll<Node>(id).Count(node => node.IsShown);
        Node Numbers() => Panel.Of<FinishView>(match.Scene).Widgets;
    }

    [Fact]
    public void From_whom_the_ladder_takes_nothing_reads_no_loss_among_the_stakes()
    {
        using var match = End(MatchModeType.LadderMatching, winner: 1, static match =>
        {
            match.Frame.Global.GameTime = 600;
            match.Frame.Get<Score>(match.Me).HeroKills = 20;
        });
        match.App.Stage.Tap("backButton");
        match.Run(.5f);
        Assert.Contains("(0)", Panel.Of<FinishView>(match.Scene).Widgets.Find("cashview").Kids[0].Find<Widget>("ladderPointsTxt").Text);
    }

    /// <summary>Without an answer there is no badge to show, and nobody is held up.</summary>
    [Fact]
    public void A_ranked_match_without_a_server_leads_to_the_numbers()
    {
        using var match = End(MatchModeType.Qualifying);
        match.App.Stage.Tap("backButton");
        match.Run(.5f);
        Assert.True(Panel.Of<FinishView>(match.Scene).Widgets.Find("backRoomBtn").IsShown);
    }

    /// <summary>Predicted ticks leave out what is far from there, his own hero, too.</summary>
    [Fact]
    public void Who_looks_at_the_other_end_of_the_garden_when_it_is_over_still_knows_his_side()
    {
        using var match = new TestMatch(team: 1);
        match.Frame.PredictionArea = (new(100, 5), 10);
        match.Frame.Step(new TickInput(), verified: false);
        Assert.True(match.Frame.IsCulled(match.Me));
        Assert.Equal(1, GameManager.GetLocalEntityTeamID());
    }

    static TestMatch End(MatchModeType mode, int winner = 0, Action<TestMatch>? before = null)
    {
        var match = new TestMatch(mode: mode);
        before?.Invoke(match);
        match.Tell(new EventGameEnded { VictoriousTeam = winner });
        match.RunUntil(() => match.Scene.Root.Seek("backButton") is { IsShown: true });
        return match;
    }
}
