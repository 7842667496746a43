using Velmora.Client.Lobby;
using Velmora.Client.Tests.Core;
using Velmora.Sim;

namespace Velmora.Client.Tests.Lobby;

/// <summary>What a player's level is, for whom his team waits, and who has which hero.</summary>
public sealed class SearchTests
{
    [Theory]
    [InlineData(20, 1, 0, true, 1, 1)]
    [InlineData(50, 2, 2, true, 3, 3)]
    [InlineData(301, 1, 0, false, 4, 0)]
    [InlineData(400, 4, 5, true, 4, 6)]
    public void Three_wins_in_a_row_lift_the_level_and_nothing_lowers_it(int played, int level, int row, bool isWon, int newLevel, int newRow)
    {
        var statistics = new MatchData { totalField = played, level = level, winRepeatedly = row };
        MatchLevel.AddMatch(statistics, isWon);
        Assert.Equal((newLevel, newRow, 1), (statistics.level, statistics.winRepeatedly, isWon ? statistics.win : statistics.fail));
    }

    [Fact]
    public void Who_waits_reads_how_many_players_are_about_by_now() => TestDevice.Play(async device =>
    {
        device.Show(new MainMenu());
        MenuManager.Instance!.PlayGame((int)MatchModeType.AIMatching);
        await device.Until(() => device.IsShown("tipTxt_0"));
        await device.Until(() =>
        {
            ((IRoomListener)GameLobby.Instance).OnLobbyStatisticsUpdate([new("", SearchProgress.MaxHiddenPlayerCount + 1, 1)]);
            return device.Screen.App.Stage.Root.Find<Widget>("tipTxt_0").Text.EndsWith("151", StringComparison.Ordinal);
        });
    });

    /// <summary>Friends or not: who is still where they played, or on his way from there, may still come.</summary>
    [Fact]
    public void A_team_waits_for_those_who_may_still_come()
    {
        var team = GameLobby.Instance.Team;
        team.SetPreviousRoom("match", ["ben", "a friend of his", "lily"], late: ["lily"]);
        FoundPlayer ben = new("ben", true, "match"), gone = new("a friend of his", true, "");
        team.OnPlayersFound([ben, gone]);
        Assert.Equal(["ben", "a friend of his"], team.previousMatchAllPlayerInfos);
        for (int i = 0; i < 5; i++) team.OnPlayersFound([ben, gone]);
        Assert.Equal(["ben"], team.previousMatchAllPlayerInfos);
    }

    /// <summary>Also whom a broken line has led home, and who has never closed his room.</summary>
    [Fact]
    public void Who_was_at_home_waits_for_nobody_of_his_last_room()
    {
        var lobby = GameLobby.Instance;
        lobby.Handle(new PlaceChosen(new LobbyState.Team(MatchModeType.Matching, "room")));
        lobby.Team.SetPreviousRoom("match", ["ben"], late: []);
        lobby.GoHome();
        Assert.Empty(lobby.Team.previousMatchAllPlayerInfos);
    }

    /// <summary>
    /// Windows of one device are different players. Whoever opens his again still knows with whom he came, and hears them, however
    /// long the menu waits for his record.
    /// </summary>
    [Fact]
    public void A_window_remembers_its_own_match_and_friends()
    {
        using var test = new TestScene();
        var own = UserManager.Instance;
        foreach (string player in (string[])["mia", "ben"])
        {
            own.ObjectId = player;
            new RoomNavigator(() => MatchOf(player), null!, null!,
                null!) { Here = new(MatchOf(player).DestinationKey, "room of " + player) }.Save(test.App.Preferences,
                MatchOf(player));
        }
        GameLobby.Instance.Open(test.App);
        foreach (string player in (string[])["mia", "ben"])
        {
            own.ObjectId = player;
            test.Run(11, step: .5f);
            var (state, here) = RoomNavigator.Recall(test.App.Preferences)!.Value;
            Assert.Equal("room of " + player, here.Room);
            Assert.Equal([player, "lily"], ((LobbyState.Match)state).Party!.All);
        }
        own.ObjectId = "somebody new";
        Assert.Null(RoomNavigator.Recall(test.App.Preferences));

        static LobbyState.Match MatchOf(string player) => new(MatchModeType.Matching, "search of " + player, new("home", [player, "lily"], player), Side: 0);
    }
}
