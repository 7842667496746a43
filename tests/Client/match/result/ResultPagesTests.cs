/*
 * Checks the pages that follow a match: the stakes, the overview with its reports, and the ways
 * back to the lobby or the room. EndMatch plays a TestMatch up to the moment when backButton is
 * shown; the tests tap it, give the page half a second and then read FinishView. One further test
 * asks only for the local team and needs no end.
 */
using Velmora.Client.Match;
using Velmora.Client.Social;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Tests.Match;

/// <summary>The pages between the end of a match and the main menu.</summary>
public sealed class ResultPagesTests
{
    [Fact]
    public void Ladder_results_show_the_stakes_first_and_then_tickets_or_report_buttons()
    {
        using var match = EndMatch(MatchModeType.LadderMatching);
        match.App.Stage.Tap("backButton");
        match.Run(.5f);
        // GetVisible keeps the order in which it was asked, so the expected ids follow the order
        // of the arguments.
        Assert.Equal(["cashview", "continueBtn"],
            GetVisible("cashview", "overview", "continueBtn", "backLobbyBtn", "overviewBtn"));
        // On the page of the stakes Escape leads on to the overview, not out of the results.
        match.App.Keys.PressKey(Key.Escape);
        match.Run(.5f);
        // bots can't be added as friends
        Assert.Equal(["overview", "backLobbyBtn", "accusationBtnBtn"],
            GetVisible("cashview", "overview", "continueBtn", "backLobbyBtn", "backRoomBtn", "accusationBtnBtn",
                "addFriendSwitch"));
        // One cashObj for each of the six players, and no button for reports until they are
        // switched on.
        Assert.Equal((6, 0), (Count("cashObj"), Count("accusationBtn")));
        match.App.Stage.Tap("accusationBtnBtn");
        Assert.Equal((0, 5), (Count("cashObj"), Count("accusationBtn")));             // players can't report themselves
        // The player's own row has its button hidden, so the first one that is shown belongs to
        // somebody else.
        var report = Results().Find("overview").FindAll<Widget>("accusationBtn").First(static button => button.IsShown);
        match.App.Stage.Tap(report);
        var dialog = Panel.GetOrCreate<AccusationView>(match.Scene);
        Assert.Contains("：", dialog.Widgets.Find("accusationView").Find<Widget>("titleTxt").Text);
        match.App.Stage.Tap(dialog.Widgets.Find<Widget>("accusationBtn"));
        match.Run(.1f);
        Assert.Equal((false, 4), (dialog.IsOpen, Count("accusationBtn")));      // each player can only be reported once
        match.App.Stage.Tap("accusationBtnBtn");
        // The same switch leads back from the reports to the stakes.
        Assert.Equal((6, 0), (Count("cashObj"), Count("accusationBtn")));

        string[] GetVisible(params string[] ids) => [.. ids.Where(id => Results().Find(id).IsShown)];
        int Count(string id) => Results().Find("overview").FindAll<Node>(id).Count(node => node.IsShown);
        // Fetched anew on each call, so the helpers read the page as it is at that moment.
        Node Results() => Panel.GetOrCreate<FinishView>(match.Scene).Widgets;
    }

    [Fact]
    public void Ladder_results_show_no_loss_for_a_player_who_was_far_better_than_the_team()
    {
        // Team 1 wins, so the local player in team 0 has lost. His 20 kills in 600 seconds are set
        // before the end is raised, as the results are made from them.
        using var match = EndMatch(MatchModeType.LadderMatching, winner: 1, static match =>
        {
            match.Frame.Global.GameTime = 600;
            match.Frame.Get<Score>(match.Me).HeroKills = 20;
        });
        match.App.Stage.Tap("backButton");
        match.Run(.5f);
        var ownRow = Panel.GetOrCreate<FinishView>(match.Scene).Widgets.Find("cashview").Children[0];
        // The number in brackets is the change, which must be 0 here and not a loss.
        Assert.Contains("(0)", ownRow.Find<Widget>("ladderPointsTxt").Text);
    }

    /// <summary>
    /// Without a response, the client shows no badge, and the player can leave the results. Esc leads back to the team
    /// room.
    /// </summary>
    [Fact]
    public void Ranked_match_shows_its_results_without_a_server()
    {
        using var match = EndMatch(MatchModeType.Qualifying);
        match.App.Stage.Tap("backButton");
        match.Run(.5f);
        var results = Panel.GetOrCreate<FinishView>(match.Scene);
        Assert.True(results.Widgets.Find("backRoomBtn").IsShown);
        // Stays null if Leave is never called, and Assert.True fails on null as well as on false.
        bool? hasReturnedToRoom = null;
        // Replaces the real way out, so the test sees the choice without changing the scene.
        results.Leave = returnsToRoom => hasReturnedToRoom = returnsToRoom;
        match.App.Keys.PressKey(Key.Escape);
        match.Run(.1f);
        Assert.True(hasReturnedToRoom);
    }

    /// <summary>Predicted ticks leave out units that are far from the camera, even the player's own hero.</summary>
    [Fact]
    public void Local_team_is_known_while_the_players_hero_is_not_predicted()
    {
        using var match = new TestMatch(team: 1);
        // The area reaches only 10 around the point (100, 5), so the player's hero lies outside
        // it.
        match.Frame.PredictionArea = (new(100, 5), 10);
        match.Frame.Step(new TickInput(), verified: false);
        // Makes sure that the hero really was left out; otherwise the next check would prove
        // nothing.
        Assert.True(match.Frame.IsCulled(match.Me));
        Assert.Equal(1, GameManager.GetLocalEntityTeamID());
    }

    static TestMatch EndMatch(MatchModeType mode, int winner = 0, Action<TestMatch>? prepare = null)
    {
        var match = new TestMatch(mode: mode);
        // Runs before the event, so that the results already take its changes into account.
        prepare?.Invoke(match);
        match.RaiseEvent(new EventGameEnded { VictoriousTeam = winner });
        // The button appears only some time after the event, and the tests can tap it as soon as
        // this returns.
        match.RunUntil(() => match.Scene.Root.FindOrNull("backButton") is { IsShown: true });
        return match;
    }
}
