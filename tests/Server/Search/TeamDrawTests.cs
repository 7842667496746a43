/*
 * Checks the random decisions of a search: how long it lasts, which mode it gets and who plays in
 * which team. QuickStart works on a small configuration built in the test, and TeamDraw on players
 * whose ids are also their ranks. GetFirstTeam turns a draw into a string such as 136, so that
 * expected teams can be written as text. The random generators have fixed seeds, so a failure can
 * be repeated.
 */
namespace Velmora.Server.Tests;

/// <summary>The length of a search, and the division of its players into teams.</summary>
public sealed class TeamDrawTests
{
    [Fact]
    public void Search_wait_follows_the_configuration_and_survives_a_broken_one()
    {
        var config = new QuickMatchConfig
        {
            time = new()
            {
                quickModeTime =
                [
                    new() { maxMatchCount = 20, maxLevel = 1, minTime = 20, maxTime = 21, changeTime = [0, 0, 5, 1, 9] }
                ]
            },
            probability =
            [
                new()
                {
                    maxMatchCount = 20, changesPerGame = [-40],
                    initProbability = [new() { maxPlayerCount = 150, probability = [50, 50] }]
                }
            ]
        };
        var quickStart = new QuickStart(config, new Random(1));
        // 25 is minTime 20 plus 5, the third value of changeTime. The 29 below is 20 plus 9, its
        // fifth value.
        Assert.Equal(25, quickStart.DrawWaitSeconds(0, played: 5, rank: 3, players: 3, isTrio: false));
        Assert.Equal(29, quickStart.DrawWaitSeconds(0, 5, 3, 4, isTrio: true));
        Assert.Equal(60, quickStart.DrawWaitSeconds(0, 20, 1, 3, false));      // no entry applies to the player
        Assert.Equal(20, quickStart.DrawWaitSeconds(0, 5, 3, 9, false));       // no value for nine players
        // Two repetitions change the first weight to 50 - 2 * 40 = -30, so mode 1 is the only one
        // left to draw.
        Assert.All(Enumerable.Range(0, 50),
            _ => Assert.Equal(1, quickStart.DrawMode(5, 0, 10, repetitions: 2)));      // a negative weight counts as 0
        Assert.Equal(0, quickStart.DrawMode(5, 0, searcherCount: 150, 0));
        Assert.Equal(-1, new QuickStart(null, new Random(1)).DrawMode(5, 0, 10, 0));
    }

    /// <summary>Players "1" to "6", the best first.</summary>
    static RankedPlayer[] Players(int count) =>
        [.. Enumerable.Range(1, count).Select(rank => new RankedPlayer(rank.ToString(), 100 - rank))];

    /// <summary>
    /// Sorting makes the result independent of the dictionary's order. Joining the ids is
    /// unambiguous only while each has one digit.
    /// </summary>
    static string GetFirstTeam(Dictionary<string, int> teams) =>
        string.Concat(teams.Where(t => t.Value == 0).Select(t => t.Key).Order());

    [Fact]
    public void Team_draw_is_balanced_for_six_players_without_friends()
    {
        var random = new Random(7);
        var draws = Enumerable.Range(0, 10_000).Select(_ => GetFirstTeam(TeamDraw.DrawTeams(Players(6), [], random)))
            .CountBy(team => team).ToDictionary();
        // Each team has one player from each of the pairs 1-2, 3-4 and 5-6. That allows 8 teams,
        // but 135 and 246 must not occur, since one side would get the better player of each pair.
        // The other six share 10,000 draws, about 1667 each.
        Assert.Equal(["136", "145", "146", "235", "236", "245"], draws.Keys.Order());
        Assert.All(draws.Values, n => Assert.InRange(n, 1500, 1850));
        var ladderDraws = Enumerable.Range(0, 1000)
            .Select(_ => GetFirstTeam(TeamDraw.DrawLadderTeams(Players(6), random)));
        Assert.Equal(8, ladderDraws.Distinct().Count());
    }

    /// <summary>
    /// In the third case 1 and 2 are the stronger pair and get 6, which leaves 5 for 3 and 4. A
    /// group of three is a whole team.
    /// </summary>
    [Theory]
    [InlineData("34", "", "345")]
    [InlineData("16", "25", "146")]            // for equal pairs, the first gets the weaker of the other two
    [InlineData("12", "34", "126")]
    [InlineData("123", "", "123")]
    public void Team_draw_keeps_friends_together(string firstGroup, string secondGroup, string team)
    {
        // An empty second group is left out, so that the draw doesn't get a group without members.
        string[][] friends = secondGroup.Length == 0 ? [Ids(firstGroup)] : [Ids(firstGroup), Ids(secondGroup)];
        Assert.Equal(team, GetFirstTeam(TeamDraw.DrawTeams(Players(6), friends, new Random(3))));
        static string[] Ids(string ranks) => [.. ranks.Select(c => c.ToString())];
    }

    [Fact]
    public void Team_draw_is_balanced_for_fewer_than_six_players()
    {
        var random = new Random(5);
        for (int i = 0; i < 200; i++)
        {
            Assert.Equal(2, GetFirstTeam(TeamDraw.DrawTeams(Players(4), [], random)).Length);
            // The odd player goes to the second team here, while a ladder draw may put them in
            // either. Three players all land in the first team.
            Assert.Equal(2, GetFirstTeam(TeamDraw.DrawTeams(Players(5), [], random)).Length);
            Assert.InRange(GetFirstTeam(TeamDraw.DrawLadderTeams(Players(5), random)).Length, 2, 3);
            Assert.Equal("123", GetFirstTeam(TeamDraw.DrawTeams(Players(3), [], random)));
        }
    }
}
