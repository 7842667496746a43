using Velmora.Client.Lobby;
using Velmora.Client.Tests.Core;
using Velmora.Server.Tests;
using Velmora.Sim;

namespace Velmora.Client.Tests.Lobby;

/// <summary>Match levels, the number of players during a search, and the saved match of each window.</summary>
[Trait("Needs", "server")]
public sealed class SearchTests
{
    [Theory]
    [InlineData(20, 1, 0, true, 1, 1)]
    [InlineData(50, 2, 2, true, 3, 3)]
    [InlineData(301, 1, 0, false, 4, 0)]
    [InlineData(400, 4, 5, true, 4, 6)]
    public void Match_level_rises_after_three_wins_in_a_row_and_never_falls(int matchCount, int level, int winsInRow,
        bool isWon, int newLevel, int newWinsInRow)
    {
        var statistics = new MatchData { totalField = matchCount, level = level, winRepeatedly = winsInRow };
        MatchLevel.AddMatch(statistics, isWon);
        Assert.Equal((newLevel, newWinsInRow), (statistics.level, statistics.winRepeatedly));
        Assert.Equal(1, isWon ? statistics.win : statistics.fail);
    }

    [Fact]
    public void Search_shows_the_current_number_of_players_in_the_lobby() => TestDevice.Play(async device =>
    {
        device.Show(new MainMenu());
        MenuManager.Instance!.PlayGame((int)MatchModeType.AIMatching);
        await device.Until(() => device.IsShown("tipTxt_0"));
        await device.Until(() =>
        {
            IRoomListener lobby = GameLobby.Instance;
            lobby.OnLobbyStatisticsUpdate([new("", SearchProgress.MaxHiddenPlayerCount + 1, 1)]);
            return device.Screen.App.Stage.Root.Find<Widget>("tipTxt_0").Text.EndsWith("151", StringComparison.Ordinal);
        }, "the number of players is shown");
    });

    /// <summary>Players can return to a team for a minute. Times are in hours, compared with the right time.</summary>
    /// <param name="savedDevice">what the device's clock showed when the team was saved</param>
    /// <param name="device">what the device's clock shows afterwards</param>
    /// <param name="server">what the server's clock shows afterwards</param>
    [Theory]
    [InlineData(0, 0, 5, 10, true)]
    [InlineData(0, 5, 0, 10, true)]
    [InlineData(-5, -5, 0, 10, true)]
    [InlineData(-5, -5, 0, 100, false)]
    [InlineData(5, 0, 0, 100, false)]
    [InlineData(0, 0, -5, 100, false)]
    public void Team_is_remembered_for_a_minute_although_a_clock_is_wrong(int savedDevice, int device, int server,
        int secondsPassed, bool isRemembered)
    {
        using var test = new TestScene();
        UserManager.Instance.ObjectId = "mia";
        var clock = new Clock();
        var time = clock.GetUtcNow().UtcDateTime;
        clock.Offset = TimeSpan.FromHours(savedDevice);
        DateTimeUtil.Clock = clock;
        DateTimeUtil.UseServerTime(time);
        var team = new LobbyState.Team(MatchModeType.Matching, "room");
        RoomNavigator.Save(test.App.Preferences, new(team, new(team.Key, team.Room)));
        clock.Offset = TimeSpan.FromHours(device);
        clock.ElapsedTime = TimeSpan.FromSeconds(secondsPassed);
        DateTimeUtil.UseServerTime(time.AddSeconds(secondsPassed).AddHours(server));
        Assert.Equal(isRemembered, RoomNavigator.ReadSavedState(test.App.Preferences) != null);
    }

    /// <summary>
    /// The windows of one device belong to different players. A window that is opened again knows its player's match
    /// and team, even if the account takes long to load.
    /// </summary>
    [Fact]
    public void Each_window_remembers_its_own_match_and_team()
    {
        using var test = new TestScene();
        var currentUser = UserManager.Instance;
        foreach (string player in (string[])["mia", "ben"])
        {
            currentUser.ObjectId = player;
            var team = new LobbyState.Team(MatchModeType.Matching, "room of " + player);
            var match = new RoomActivity(team.Mode, team.Room, [player, "lily"], player, Search: 1, "match");
            RoomNavigator.Save(test.App.Preferences, new(team, new(team.Key, team.Room, Activity: match)));
        }
        GameLobby.Instance.Open(test.App);
        foreach (string player in (string[])["mia", "ben"])
        {
            currentUser.ObjectId = player;
            test.Run(11, step: .5f);
            var match = (LobbyState.Match)RoomNavigator.ReadSavedState(test.App.Preferences)!.GetState(player);
            Assert.Equal("room of " + player, match.Activity.Room);
            Assert.Equal([player, "lily"], match.Activity.Players);
        }
        currentUser.ObjectId = "somebody new";
        Assert.Null(RoomNavigator.ReadSavedState(test.App.Preferences));
        // Written by an earlier version, which the player has updated during a match.
        test.App.Preferences.SetText("lobby/somebody new", $$"""
            {"State":{"$type":"match","Mode":0,"Where":"team x","Party":{"Room":"x","All":["mia"],"Leader":"mia"},
            "Side":0},"Here":{"For":"team x","Room":"x","IsKept":true},"When":{{DateTimeUtil.GetSecondsTimestamp()}}}
            """);
        Assert.Null(RoomNavigator.ReadSavedState(test.App.Preferences));
    }
}
