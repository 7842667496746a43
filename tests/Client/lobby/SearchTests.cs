using Velmora.Client.Lobby;
using Velmora.Client.Tests.Match;
using Velmora.Sim;

namespace Velmora.Client.Tests.Lobby;

/// <summary>Whom a search meets, how long it waits, and how players are divided.</summary>
public sealed class SearchTests
{
    const MatchModeType Quick = MatchModeType.Matching, Ranked = MatchModeType.Qualifying;

    [Theory]
    [InlineData(Quick, 2, false, 200, " C6 BETWEEN 1 AND 2  AND C0 = 0 AND C3 = '1.3.0' AND C4 = 0 AND C8 = 'false' ;C5 BETWEEN 2 AND 3 AND C0 = 0 AND C3 = '1.3.0' AND C4 = 0 AND C8 = 'false' ; C9 = 1 ")]
    [InlineData(Ranked, 2, false, 149, " C6 BETWEEN 1 AND 2  AND C0 = 4 AND C3 = '1.3.0' AND C4 = 0 AND C8 = 'false' ;C5 BETWEEN 2 AND 4 AND C0 = 4 AND C3 = '1.3.0' AND C4 = 0 AND C8 = 'false' ; C9 = 1 ")]
    [InlineData(Quick, 1, true, 200, " C6 BETWEEN 1 AND 2  AND C0 = 0 AND C3 = '1.3.0' AND C4 = 0 AND C7 < 2 AND C8 = 'false' ;C5 = 4 AND C0 = 0 AND C3 = '1.3.0' AND C4 = 0 AND C7 < 2  AND C8 = 'false' ; C9 = 1 ")]
    [InlineData(Quick, 3, false, 10, "C5 BETWEEN 2 AND 4 AND C0 = 0 AND C3 = '1.3.0' AND C4 = 0 AND C8 = 'false' ; C9 = 1 ")]
    [InlineData(Ranked, 4, true, 150, "C5 = 4 AND C0 = 4 AND C3 = '1.3.0' AND C4 = 0 AND C7 < 2 AND C8 = 'false' ; C9 = 1 ")]
    public void A_search_enters_rooms_of_like_experience(MatchModeType mode, int level, bool isTeam, int inLobby, string filter) =>
        Assert.Equal(filter, RoomFilters.Of(new(mode, level, isTeam, IsTrio: false, inLobby)));

    [Fact]
    public void Waiting_goes_by_the_configuration_and_survives_a_broken_one()
    {
        var config = new QuickMatchConfig
        {
            time = new() { quickModeTime = [new() { maxMatchCount = 20, maxLevel = 1, minTime = 20, maxTime = 21, changeTime = [0, 0, 5, 1, 9] }] },
            probability = [new() { maxMatchCount = 20, initProbability = [new() { maxPlayerCount = 150, probability = [50, 50] }], changesPerGame = [-40] }],
        };
        var quick = new QuickStart(config, new Random(1));
        Assert.Equal(25, quick.Time(0, played: 5, level: 3, players: 3, isTrio: false));
        Assert.Equal(29, quick.Time(0, 5, 3, 4, isTrio: true));
        Assert.Equal(60, quick.Time(0, 20, 1, 3, false));                    // no row is for him
        Assert.Equal(20, quick.Time(0, 5, 3, 9, false));                     // the row ends before so many
        Assert.All(Enumerable.Range(0, 50), _ => Assert.Equal(1, quick.Mode(5, 0, 10, inARow: 2)));      // a weight below 0 is none
        Assert.Equal(0, quick.Mode(5, 0, inLobby: 150, 0));
        Assert.Equal(-1, new QuickStart(null, new Random(1)).Mode(5, 0, 10, 0));
    }

    [Theory]
    [InlineData(20, 1, 0, true, 1, 1)]
    [InlineData(50, 2, 2, true, 3, 3)]
    [InlineData(301, 1, 0, false, 4, 0)]
    [InlineData(400, 4, 5, true, 4, 6)]
    public void Three_wins_in_a_row_lift_the_level_and_nothing_lowers_it(int played, int level, int row, bool isWon, int newLevel, int newRow)
    {
        var statistics = new Dictionary<string, int> { ["totalField"] = played, ["level"] = level, ["winRepeatedly"] = row };
        MatchLevel.Count(statistics, isWon);
        Assert.Equal((newLevel, newRow, 1), (statistics["level"], statistics["winRepeatedly"], statistics[isWon ? "win" : "fail"]));
    }

    /// <summary>Players "1" to "6", the best first.</summary>
    static Drawn[] Players(int count) => [.. Enumerable.Range(1, count).Select(rank => new Drawn(rank.ToString(), 100 - rank))];

    static string First(Dictionary<string, int> teams) => string.Concat(teams.Where(t => t.Value == 0).Select(t => t.Key).Order());

    [Fact]
    public void Six_without_friends_come_out_even()
    {
        var chance = new Random(7);
        var draws = Enumerable.Range(0, 10_000).Select(_ => First(TeamDraw.Match(Players(6), [], 6, chance))).CountBy(team => team).ToDictionary();
        Assert.Equal(["136", "145", "146", "235", "236", "245"], draws.Keys.Order());
        Assert.All(draws.Values, n => Assert.InRange(n, 1500, 1850));
        Assert.Equal(8, Enumerable.Range(0, 1000).Select(_ => First(TeamDraw.Ladder(Players(6), chance))).Distinct().Count());
    }

    [Theory]
    [InlineData("34", "", "345")]
    [InlineData("16", "25", "146")]            // equal pairs: the first takes the weaker of the rest
    [InlineData("12", "34", "126")]
    [InlineData("123", "", "123")]
    public void Friends_stay_together(string one, string two, string team)
    {
        string[][] friends = two.Length == 0 ? [Ids(one)] : [Ids(one), Ids(two)];
        Assert.Equal(team, First(TeamDraw.Match(Players(6), friends, 6, new Random(3))));
        static string[] Ids(string ranks) => [.. ranks.Select(c => c.ToString())];
    }

    [Fact]
    public void Fewer_players_never_leave_a_side_too_strong()
    {
        var chance = new Random(5);
        for (int i = 0; i < 200; i++)
        {
            Assert.Equal(2, First(TeamDraw.Match(Players(4), [], 4, chance)).Length);
            Assert.Equal(2, First(TeamDraw.Match(Players(5), [], 5, chance)).Length);
            Assert.InRange(First(TeamDraw.Ladder(Players(5), chance)).Length, 2, 3);
            Assert.Equal("123", First(TeamDraw.Match(Players(3), [], 3, chance)));
        }
    }

    /// <summary>Friends or not: who is still where they played, or on his way from there, may still come.</summary>
    [Fact]
    public void A_team_waits_for_those_who_may_still_come()
    {
        var team = GameLobby.Instance.Team;
        team.ComeFrom("match", ["ben", "a friend of his", "lily"], late: ["lily"]);
        FoundPlayer ben = new("ben", true, "match"), gone = new("a friend of his", true, "");
        team.Found([ben, gone]);
        Assert.Equal(["ben", "a friend of his"], team.previousMatchAllPlayerInfos);
        for (int i = 0; i < 5; i++) team.Found([ben, gone]);
        Assert.Equal(["ben"], team.previousMatchAllPlayerInfos);
    }

    [Theory]
    [InlineData("", "你", false)]                 // a room that players have opened tells no accounts
    [InlineData("", "Ben", true)]
    [InlineData("somebody", "你", true)]
    public void Who_has_a_hero_may_lock_him_and_nobody_else(string id, string name, bool isTaken)
    {
        using var match = new TestMatch();
        int hero = match.Frame.GetPlayerData(0)!.HeroIndex;
        Assert.Equal(isTaken, LobbySystem.IsTaken(match.Frame, RoomMessages.SlotOf(match.Frame, id, name), team: 0, hero));
    }
}
