using Velmora.Client.Profile;
using Velmora.Client.Ranks;
using Velmora.Client.Tests.Core;
using Velmora.Client.Tests.Match;

namespace Velmora.Client.Tests.Ranks;

public sealed class RankTests(Xunit.Abstractions.ITestOutputHelper output)
{
    /// <summary>Returns how many stars and points a rank level requires on the server.</summary>
    static RankLevel GetTier(int level) => level switch
    {
        <= 3 => CreateTier(3, 100, 60),
        <= 6 => CreateTier(3, 120, 70),
        <= 14 => CreateTier(4, 150, 90),
        _ => CreateTier(5, 210, 130)
    };

    static RankLevel CreateTier(int stars, int pointsForStar, int pointsToKeepStar) =>
        new() { maxStars = stars, maxIntegral = pointsForStar, protectIntegral = pointsToKeepStar };

    /// <param name="match">W or L, followed by the points that the match earns</param>
    static RankChange ApplyMatch(Rank rank, string match) =>
        RankRules.AfterMatch(rank, GetTier(rank.Level), match[0] == 'W', _ => int.Parse(match[1..]));

    [Theory]
    [InlineData(5, 2, 50, "W10", 5, 3, 60, QualifyingAnimType.AddStarAnim)]
    [InlineData(5, 3, 50, "W10", 6, 1, 60, QualifyingAnimType.UpgradeTheAnim)]
    [InlineData(5, 1, 110, "W11", 5, 3, 1, QualifyingAnimType.AddStarAnim)]           // points are exchanged for a star
    [InlineData(5, 2, 110, "W11", 6, 1, 1, QualifyingAnimType.UpgradeTheAnim)]
    [InlineData(5, 1, 110, "W10", 5, 2, 120, QualifyingAnimType.AddStarAnim)]
    [InlineData(5, 1, 65, "L6", 5, 1, 1, QualifyingAnimType.AddStarAnim)]                // points save a star
    [InlineData(5, 1, 65, "L5", 5, 0, 70, QualifyingAnimType.StarReductionAnim)]
    [InlineData(5, 0, 0, "L5", 4, 2, 5, QualifyingAnimType.DemoteAnim)]
    [InlineData(10, 0, 0, "L5", 9, 3, 5, QualifyingAnimType.DemoteAnim)]
    [InlineData(16, 0, 0, "L5", 15, 4, 5, QualifyingAnimType.DemoteAnim)]
    [InlineData(1, 1, 30, "L5", 1, 1, 30, QualifyingAnimType.AddStarAnim)]
    [InlineData(1, 2, 30, "L5", 1, 1, 35, QualifyingAnimType.StarReductionAnim)]
    public void Ranked_match_changes_stars_level_and_points(int level, int stars, int points, string match,
        int newLevel, int newStars, int newPoints, QualifyingAnimType kind)
    {
        var change = ApplyMatch(new(level, stars, points, 2, level), match);
        Assert.Equal((newLevel, newStars, newPoints),
            (change.After.Level, change.After.Stars, change.After.Integral));
        Assert.Equal(kind, change.Kind);
        int winsAfterLoss = change.Earned == null ? 2 : 0;
        Assert.Equal(match[0] == 'W' ? 3 : winsAfterLoss, change.After.ConsecutiveWins);
        Assert.Equal(Math.Max(level, newLevel), change.After.MaxLevel);
    }

    [Fact]
    public void Wins_lead_to_level_eight_and_losses_back_to_level_one()
    {
        var rank = Rank.Initial;
        var history = new List<string>();
        for (int i = 0; rank.Level < 8; i++) PlayMatch("W20");
        int winCount = history.Count;
        while (rank is not { Level: 1, Stars: 1 }) PlayMatch("L8");
        output.WriteLine("level.stars/points after each match: " + string.Join(' ', history));
        Assert.Equal("1.2/20 1.3/40 2.1/60 2.2/80 2.3/100 3.1/20", string.Join(' ', history.Take(6)));
        Assert.Equal("8.1/", history[winCount - 1][..4]);
        Assert.InRange(winCount, 18, 24);
        Assert.Equal(("1.1", 8), (history[^1][..3], rank.MaxLevel));
        Assert.InRange(history.Count - winCount, 18, 30);

        void PlayMatch(string match)
        {
            rank = ApplyMatch(rank, match).After;
            history.Add($"{rank.Level}.{rank.Stars}/{rank.Integral}");
        }
    }

    /// <summary>Players have no rank on the server before their first ranked match.</summary>
    [Fact, Trait("Needs", "server")]
    public void Rankings_show_the_first_star_of_a_new_player() => TestDevice.Play(async device =>
    {
        var rankings = Rankings.GetOrCreate(device.Screen.Scene);
        await device.Until(() => rankings.friendsRankingInfos != null);
        Panel.GetOrCreate<QualifyingView>(device.Screen.Scene).Open();
        await device.Until(() => rankings.GetOwnEntry(isLadder: false, isFriends: true).Stars == 1);
    });

    [Fact, Trait("Needs", "server")]
    public void Rankings_are_requested_again_only_after_the_first_ranked_match() => TestDevice.Play(async device =>
    {
        var rankings = Rankings.GetOrCreate(device.Screen.Scene);
        await device.Until(() => rankings.AreLoaded && Cloud.Connection.PendingRequests == 0);
        var oldEntries = rankings.friendsRankingInfos;
        var page = Panel.GetOrCreate<QualifyingView>(device.Screen.Scene);
        page.Open();
        await device.Until(() => device.IsShown("playBtn"));
        await device.Until(static () => Cloud.Connection.PendingRequests == 0);
        device.Screen.Run(1, .05f);
        Assert.Same(oldEntries, rankings.friendsRankingInfos);
        page.Close();
        device.Screen.Run(.1f, .05f);
        await device.GivePlayer<PlayerRank>(static rank => rank.level = 7);
        page.Open();
        await device.Until(() => !ReferenceEquals(oldEntries, rankings.friendsRankingInfos));
    });

    [Fact, Trait("Needs", "server")]
    public void Rankings_drop_a_former_friend_when_they_open_again() => TestDevice.Play(async device =>
    {
        var (_, friend) = await device.AddFriend();
        await device.Server.ChangeRow(friend.Id, static (PlayerRank rank) =>
        {
            rank.userName = "Mimi";
            rank.level = 9;
            rank.stars = 1;
        });
        var page = Panel.GetOrCreate<LeaderboardView>(device.Screen.Scene);
        var rankings = Rankings.GetOrCreate(device.Screen.Scene);
        foreach (bool isFriend in (bool[])[true, false])
        {
            if (!isFriend) await TapFriendsAPI.Instance.DeleteFriend(friend.Id);
            page.OnChangeActive(0);
            await device.Until(() =>
            {
                var entries = rankings.GetEntries(isLadder: false, isFriends: true);
                return rankings.AreCurrent && isFriend == entries.Exists(entry => entry.UserId == friend.Id);
            }, $"the rankings are current, and the friend is listed: {isFriend}");
            page.Close();
            device.Screen.Run(.1f, .05f);            // a player can't close and open it within one frame
        }
    });

    [Fact, Trait("Needs", "server")]
    public void Ladder_page_opens_the_rankings_of_the_ladder() => TestDevice.Play(async device =>
    {
        await Qualifying.EnsureTiersLoaded();
        var page = Panel.GetOrCreate<QualifyingView>(device.Screen.Scene);
        var board = Panel.GetOrCreate<LeaderboardView>(device.Screen.Scene);
        foreach (var (open, title) in ((Action, string)[])[(page.OpenLadder, "好友天梯榜"), (page.Open, "好友排位榜")])
        {
            open();
            page.Widgets.Find<Widget>("rankings").Click();
            device.Screen.Run(.1f, .05f);
            Assert.Equal(MenuManager.Localization(title), board.Widgets.Find<Widget>("title").Text);
            board.Close();
            page.Close();
            device.Screen.Run(.1f, .05f);
        }
    });

    [Fact, Trait("Needs", "server")]
    public void Profile_shows_the_current_rank_each_time_it_opens() => TestDevice.Play(async device =>
    {
        await Qualifying.EnsureTiersLoaded();
        var (_, friend) = await device.AddFriend();
        var page = Panel.GetOrCreate<PlayerView>(device.Screen.Scene);
        foreach (int level in (int[])[5, 9])
        {
            await device.Server.ChangeRow(friend.Id, (PlayerRank rank) => rank.level = level);
            page.Show(friend.Id, "", friend.Nickname);
            string name = UserManager.Instance.GetQualifyingLevelName(level - 1, isHomePage: false);
            await device.Until(() => page.Widgets.Find<Widget>("rankTxt").Text == name);
            page.Close();
            device.Screen.Run(.1f, .05f);
        }
    });

    /// <summary>The player has more friends than a single request can load.</summary>
    [Fact, Trait("Needs", "server")]
    public void Rankings_include_all_friends_however_many_there_are() => TestDevice.Play(async device =>
    {
        const int friendCount = 600;
        await device.Server.InsertRow(Enumerable.Range(0, friendCount).SelectMany(static i => Friend("friend" + i, i)));
        await TapFriendsAPI.Instance.InitFriendInfos();
        var rankings = await Rankings.GetOrCreate(device.Screen.Scene).GetOrLoad();
        foreach (bool isLadder in (bool[])[false, true])
        {
            int count = rankings!.GetEntries(isLadder, isFriends: true)
                .Count(static entry => entry.IsOwn || entry.Level + entry.Score > 0);
            Assert.Equal((isLadder, friendCount + 1), (isLadder, count));
        }

        static (string, string, object, string?)[] Friend(string id, int number) =>
        [
            (PlayerProfile.Class, id, new { nickname = id, score = number }, id),
            (PlayerRank.Class, id, new { userId = id, userName = id, level = 1 + number % 9, stars = 1 }, null),
            (Server.Friendship.Class, UserManager.Instance.ObjectId, new { other = id }, null)
        ];
    });

    [Theory]
    [InlineData(5, 3, true, 6, 0)]
    [InlineData(8, 0, false, 7, 3)]
    [InlineData(1, 1, false, 1, 1)]
    [InlineData(1, 2, false, 1, 1)]
    public void Abandoned_match_changes_the_stars_but_not_the_points(int level, int stars, bool isWin, int newLevel,
        int newStars)
    {
        var newRank = RankRules.AfterLeaving(new(level, stars, 500, 3, level), isWin, GetTier);
        Assert.Equal((newLevel, newStars, 500), (newRank.Level, newRank.Stars, newRank.Integral));
    }

    [Theory]
    [InlineData(true, 3, 600, 0, "12.5 12.5 12.5", 33)]
    [InlineData(false, 0, 600, 0, "16 1 10", 100)]
    [InlineData(false, 0, 600, 0, "20 1 1", 110)]
    [InlineData(true, 1, 600, 121, "9 9 9", 0)]
    [InlineData(true, 0, 181, 59, "9 9 9", 10)]
    [InlineData(true, 0, 181, 61, "9 9 9", 0)]
    [InlineData(true, 0, 180, 0, "9 9 9", 0)]
    public void Rank_points_depend_on_result_streak_duration_and_score(bool isWin, int streak, int seconds,
        int idleSeconds, string scores, int points)
    {
        string[] players = ["a", "b", "c"];
        var heroes = players.Select(id => ScoreTests.CreateHero(0, id, new() { HangUpTime = idleSeconds })).ToArray();
        var match = new MatchScores(heroes, isWin ? 0 : 1, heroes[0].Hero) { GameTime = seconds };
        foreach (var (hero, score) in heroes.Zip(scores.Split(' ')))
            hero.Score = float.Parse(score, System.Globalization.CultureInfo.InvariantCulture);
        Assert.Equal(points, RankRules.GetIntegral(match, streak));
    }
}
