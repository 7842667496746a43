/*
 * Checks without a server how Rankings merges loaded rows with the list of friends, and how the
 * leaderboard shows the local player. The constructor sets up the shared UserManager with the
 * player "own" and the friends a, b and c. The tests then put rows directly into the fields of
 * Rankings, where a server's answer would go, and read the entries or the panel.
 */
using Velmora.Client.Ranks;

namespace Velmora.Client.Tests.Ranks;

public sealed class RankingTests : IDisposable
{
    static UserManager Player => UserManager.Instance;

    /// <summary>
    /// xUnit creates a new instance of the class for each test, so every test has its own scene,
    /// and Dispose ends it.
    /// </summary>
    readonly TestScene test = new();
    readonly Rankings rankings;

    public RankingTests()
    {
        Player.ObjectId = "own";
        Player.UserName = "喵小侠";
        string[] friends = ["a", "b", "c"];
        Player.friendInfos =
            [.. friends.Select(id => new FriendRecord(new(id, "friend " + id, "", "", "", false), true, null))];
        rankings = Rankings.GetOrCreate(test.Scene);
    }

    public void Dispose() => test.Dispose();

    /// <summary>
    /// The old name differs from the player's current one, which shows whether an entry takes its
    /// name from the row or from UserManager.
    /// </summary>
    static PlayerRank CreateRank(string id, int level, int stars) =>
        new() { userId = id, userName = "old name", level = level, stars = stars };

    static RankingRow CreateLadderRow(string id, int rank, double score) =>
        new(rank, new(id, "old name", "", "", "", false), score, []);

    /// <summary>
    /// Writes rank, id, level, stars and score, such as "1 b 9:2:0".
    /// </summary>
    static string Format(IEnumerable<LeaderboardEntry> board) => string.Join(", ", board.Select(entry =>
        $"{entry.Rank} {entry.UserId} {entry.Level}:{entry.Stars}:{entry.Score}"));

    [Fact]
    public void Rankings_list_everybody_once_and_friends_without_a_rank_last()
    {
        rankings.friendsRankingInfos = [CreateRank("b", 9, 2), CreateRank("own", 9, 1)];
        rankings.friendsLadderInfos = [CreateLadderRow("c", 0, 37.9)];
        // At equal level 9, b's two stars beat the player's one. The friends a and c have no row,
        // so they follow with level 1 and one star.
        Assert.Equal("1 b 9:2:0, 2 own 9:1:0, 3 a 1:1:0, 4 c 1:1:0",
            Format(rankings.GetEntries(isLadder: false, isFriends: true)));
        // A ladder score is shown with 400 added and its fraction cut off: 37.9 becomes 437, not
        // 438.
        Assert.Equal("1 c 0:0:437, 2 own 0:0:0, 3 a 0:0:0, 4 b 0:0:0",
            Format(rankings.GetEntries(isLadder: true, isFriends: true)));
        Assert.Equal("喵小侠", rankings.GetOwnEntry(isLadder: false, isFriends: true).Name);
    }

    [Fact]
    public void Rankings_show_a_line_for_the_local_player_even_if_they_are_not_listed()
    {
        // Strangers fill all the places, so the player's own line can come only from the separate
        // owner fields.
        var places = Enumerable.Range(0, Rankings.MaxEntries);
        rankings.wholeRegionRankingInfos = [.. places.Select(i => CreateRank("cat " + i, 20, 1))];
        rankings.wholeRegionLadderInfos = [.. places.Select(i => CreateLadderRow("cat " + i, i, 500))];
        rankings.ownerRankingInfo = CreateRank("own", 3, 2);
        rankings.ownerLadderInfo = [CreateLadderRow("own", 249, 12)];
        foreach (bool isLadder in (bool[])[false, true])
        {
            var board = Panel.GetOrCreate<LeaderboardView>(test.Scene);
            board.OnChangeActive(isLadder ? 1 : 0);
            test.App.Stage.Tap("toggle0");
            test.Run(.3f);
            var line = board.Widgets.Find("wholeRegionItem");
            Assert.True(line.IsShown);
            Assert.Equal("未上榜", line.Find<Widget>("rank").Text);
            Assert.Equal("喵小侠", line.Find<Widget>("nickname").Text);
            if (isLadder) Assert.Equal("412", line.Find<Widget>("score").Text);
            else Assert.Equal("x 2", line.Find<Widget>("star").Text);
            board.Close();
        }
        // Index 149 is place 150. All rows have the same level and stars, so the player must keep
        // the position from the list.
        rankings.wholeRegionRankingInfos[149] = CreateRank("own", 20, 1);
        Assert.Equal(150, rankings.GetOwnEntry(isLadder: false, isFriends: false).Rank);
    }
}
