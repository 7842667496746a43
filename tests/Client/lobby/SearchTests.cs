using Velmora.Client.Lobby;
using Velmora.Client.Tests.Core;
using Velmora.Sim;

namespace Velmora.Client.Tests.Lobby;

/// <summary>Match levels, searches, and what the lobby remembers of a player's friends.</summary>
public sealed class SearchTests
{
    [Theory]
    [InlineData(20, 1, 0, true, 1, 1)]
    [InlineData(50, 2, 2, true, 3, 3)]
    [InlineData(301, 1, 0, false, 4, 0)]
    [InlineData(400, 4, 5, true, 4, 6)]
    public void Match_level_rises_after_three_wins_in_a_row_and_never_falls(int played, int level, int row, bool isWon,
        int newLevel, int newRow)
    {
        var statistics = new MatchData { totalField = played, level = level, winRepeatedly = row };
        MatchLevel.AddMatch(statistics, isWon);
        Assert.Equal((newLevel, newRow, 1), (statistics.level, statistics.winRepeatedly,
            isWon ? statistics.win : statistics.fail));
    }

    [Fact]
    public void Search_shows_the_current_number_of_players_in_the_lobby() => TestDevice.Play(async device =>
    {
        device.Show(new MainMenu());
        MenuManager.Instance!.PlayGame((int)MatchModeType.AIMatching);
        await device.Until(() => device.IsShown("tipTxt_0"));
        await device.Until(() =>
        {
            ((IRoomListener)GameLobby.Instance).OnLobbyStatisticsUpdate([new("",
                SearchProgress.MaxHiddenPlayerCount + 1, 1)]);
            return device.Screen.App.Stage.Root.Find<Widget>("tipTxt_0").Text.EndsWith("151", StringComparison.Ordinal);
        });
    });

    /// <summary>
    /// A member who is still in the match's room, or is between two rooms, may still return. They needn't be the
    /// player's own friend.
    /// </summary>
    [Fact]
    public void Team_waits_for_members_who_may_still_return_from_the_match()
    {
        var team = GameLobby.Instance.Team;
        team.SetPreviousRoom("match", ["ben", "a friend of his", "lily"], late: ["lily"]);
        FoundPlayer ben = new("ben", true, "match"), gone = new("a friend of his", true, "");
        team.OnPlayersFound([ben, gone]);
        Assert.Equal(["ben", "a friend of his"], team.previousMatchAllPlayerInfos);
        for (int i = 0; i < 5; i++) team.OnPlayersFound([ben, gone]);
        Assert.Equal(["ben"], team.previousMatchAllPlayerInfos);
    }

    /// <summary>The player can also get home without closing the team room, after a lost connection.</summary>
    [Fact]
    public void Team_room_doesnt_wait_for_the_last_team_after_the_player_was_at_home()
    {
        var lobby = GameLobby.Instance;
        lobby.Handle(new PlaceChosen(new LobbyState.Team(MatchModeType.Matching, "room")));
        lobby.Team.SetPreviousRoom("match", ["ben"], late: []);
        lobby.GoHome();
        Assert.Empty(lobby.Team.previousMatchAllPlayerInfos);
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
            new RoomNavigator(() => MatchOf(player), null!, null!,
                null!) { Here = new(MatchOf(player).DestinationKey, "room of " + player) }.Save(test.App.Preferences,
                MatchOf(player));
        }
        GameLobby.Instance.Open(test.App);
        foreach (string player in (string[])["mia", "ben"])
        {
            currentUser.ObjectId = player;
            test.Run(11, step: .5f);
            var (state, here) = RoomNavigator.Recall(test.App.Preferences)!.Value;
            Assert.Equal("room of " + player, here.Room);
            Assert.Equal([player, "lily"], ((LobbyState.Match)state).Party!.All);
        }
        currentUser.ObjectId = "somebody new";
        Assert.Null(RoomNavigator.Recall(test.App.Preferences));

        static LobbyState.Match MatchOf(string player) =>
            new(MatchModeType.Matching, "search of " + player, new("home", [player, "lily"], player), Side: 0);
    }
}
