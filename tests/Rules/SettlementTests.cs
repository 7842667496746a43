/*
 * Checks what a finished match does to a player's data: rewards, rank, ladder score, credit,
 * statistics, daily tasks and staked tickets. NewMatch builds a match of three against three,
 * tests vary it, and Settle runs Settlement.Apply on it and returns the outcome. The account id
 * only selects whose part in the match is settled. The data belongs to the one test player in any
 * case, so the effects of successive calls add up, and tests compare single outcomes as well as
 * stored totals.
 */
using Velmora.Sim;

namespace Velmora.Rules.Tests;

public sealed class SettlementTests
{
    /// <summary>
    /// Credit of 90 is the base of later checks: 99 means that three matches have added 3 points
    /// each, and 90 that none has added any.
    /// </summary>
    readonly TestActionContext player = new() { [Credit.Class] = new { creditScore = 90 } };

    public SettlementTests() =>
        player.SetAll(RankLevel.Class, Enumerable.Range(1, 25)
            .Select(level => (object)new { level, maxStars = 3, maxIntegral = 100, protectIntegral = 60 }));

    /// <summary>
    /// A match of ten minutes that team 0 has won. "a" was the best of the winners, and "d" the best of the losers.
    /// </summary>
    static MatchResult NewMatch(MatchModeType mode, bool sawEnd = true, int stake = 0, int idleSeconds = 0,
        int seconds = 600)
    {
        string[] ids = ["a", "b", "c", "d", "e", "f"];
        // i / 3 puts a, b and c into team 0, and d, e and f into team 1. The kills fall from 6 to
        // 1, so a and d lead their teams, and the sums are the 15 and 6 passed below. All six
        // heroes get the same idle time.
        HeroResult[] heroes = [.. ids.Select((id, i) => new HeroResult(new(i, 1), i / 3, id, id, 0, 0, 1,
            new Score { HeroKills = 6 - i, HangUpTime = idleSeconds }, 0, 999, [], IsRemote: true))];
        MatchParticipant[] players = [.. ids.Select(id => new MatchParticipant(id, true, sawEnd, false, 0, stake))];
        return new("m", mode, seconds, 0, [15, 6], heroes, players);
    }

    /// <summary>
    /// A reward that the mode doesn't give is null and left out of the text, while a reward of 0
    /// would appear in it. The 30 keys of a winner include 15 for the first win of the day.
    /// </summary>
    [Theory]
    [InlineData(MatchModeType.Practice, "a", "")]
    [InlineData(MatchModeType.AIMatching, "a", "coin 76, xp 253")]
    [InlineData(MatchModeType.Matching, "a", "coin 76, xp 253, keys 30")]
    [InlineData(MatchModeType.Matching, "d", "coin 59, xp 180, keys 5")]
    [InlineData(MatchModeType.Qualifying, "a", "coin 76, xp 253, keys 30, cash 60")]
    [InlineData(MatchModeType.LadderMatching, "a", "coin 76, xp 253, keys 30, cash 200, ladder 3")]
    [InlineData(MatchModeType.LadderMatching, "d", "coin 59, xp 180, keys 5, cash 20, ladder -5")]
    public void Match_settlement_pays_the_rewards_of_the_mode(MatchModeType mode, string accountId, string gains)
    {
        var outcome = player.Apply(Settlement.Classes, context => Settlement.Apply(context, NewMatch(mode), accountId));
        (string Name, int? Amount)[] possibleGains =
        [
            ("coin", outcome.Coin), ("xp", outcome.Xp), ("keys", outcome.Keys), ("cash", outcome.Cash),
            ("ladder", outcome.LadderScore)
        ];
        var receivedGains = possibleGains.Where(static gain => gain.Amount != null);
        Assert.Equal(gains, string.Join(", ", receivedGains.Select(static gain => $"{gain.Name} {gain.Amount}")));
    }

    [Fact]
    public void Match_settlement_saves_what_it_reports_and_adds_keys_for_the_first_win_of_a_day()
    {
        player[MatchStatistics.Class] = new { calledOff = 2 };
        player[Account.Class] = new { userName = "Mimi" };
        var firstOutcome = Settle(NewMatch(MatchModeType.Qualifying));
        var secondOutcome = Settle(NewMatch(MatchModeType.Qualifying));
        player.Now = player.Now.AddDays(1);
        var nextDayOutcome = Settle(NewMatch(MatchModeType.Qualifying));
        // The second win on the same day lacks the extra 15 keys. The inventory must hold the sum,
        // 30 + 15 + 30 = 75.
        Assert.Equal((30, 15, 30), (firstOutcome.Keys, secondOutcome.Keys, nextDayOutcome.Keys));
        Assert.Equal((3 * 76, 3 * 60), (player.Coins, player.Get<Account>().cash));
        Assert.Equal(75, player.Get<HeirloomInventory>().keyCount);
        // Three wins give 3 * 253 = 759 experience, of which 400 were used up on the way to level
        // 3.
        Assert.Equal((3, 359), (player.Get<Experience>().xpLevel, player.Get<Experience>().xpValue));
        var rank = player.Get<PlayerRank>().Rank;
        Assert.Equal((2, 1, 3), (rank.Level, rank.Stars, rank.ConsecutiveWins));
        Assert.Equal("Mimi", player.Get<PlayerRank>().userName);                     // the leaderboard shows it
        var statistics = player.Get<MatchStatistics>();
        Assert.Equal((3, 3, 0), (statistics.totalField, statistics.matchData.win, statistics.calledOff));
        Assert.Equal(99, player.Get<Credit>().creditScore);
    }

    /// <summary>
    /// Player a has 6 kills in each match, so the two long ones give 12. Progress isn't cut off at
    /// the required 11, and counting the short match would make it 18.
    /// </summary>
    [Fact]
    public void Daily_task_can_use_any_number_that_matches_count()
    {
        player[TaskCatalogue.Class] = new
        {
            challenges = new[] { new { actionId = nameof(Score.HeroKills), maxProgress = 11 } }
        };
        // The match of 120 seconds is too short to count.
        foreach (int seconds in (int[])[600, 120, 600]) Settle(NewMatch(MatchModeType.Matching, seconds: seconds));
        var task = player.Get<DailyTaskProgress>().challenges.Single();
        Assert.Equal((12, true), (task.progress, task.completed));
    }

    /// <summary>
    /// In editions without payments, players get their vouchers from this task. Team mates shouldn't have to compete
    /// for the last hit on a tower.
    /// </summary>
    [Theory, InlineData("a", 2), InlineData("f", 1)]
    public void Daily_tower_task_counts_for_the_whole_team(string accountId, int towers)
    {
        player[TaskCatalogue.Class] = new
        {
            challenges = new[] { new { actionId = TaskConstants.DAILY_TEAM_TOWERS, maxProgress = 2 } }
        };
        Settle(NewMatch(MatchModeType.Matching) with { Towers = [2, 1] }, accountId);
        Assert.Equal(towers, player.Get<DailyTaskProgress>().challenges.Single().progress);
    }

    [Fact]
    public void Match_settlement_gives_leavers_no_rewards_but_counts_the_defeat()
    {
        player[PlayerRank.Class] = new { level = 5, stars = 2, integral = 500, consecutiveWins = 2 };
        // Here sawEnd is false for all players. For d, on the losing side, this is a defeat after
        // leaving: it pays nothing but still costs a star, and ladder points in the match after
        // it.
        var rankedOutcome = Settle(NewMatch(MatchModeType.Qualifying, sawEnd: false), "d");
        Assert.Equal(new MatchOutcome(HasLeft: true), rankedOutcome);
        var ladderOutcome = Settle(NewMatch(MatchModeType.LadderMatching, sawEnd: false), "d");
        Assert.Equal(new MatchOutcome(LadderScore: -5, HasLeft: true), ladderOutcome);
        // all players of the winning team had left, so only bots have won
        foreach (var mode in (MatchModeType[])[MatchModeType.Qualifying, MatchModeType.LadderMatching])
        {
            // Settled for a, on the winning side. The outcome is empty and doesn't even report
            // HasLeft.
            var outcome = Settle(NewMatch(mode, sawEnd: false));
            Assert.Equal(new MatchOutcome(), outcome);
        }
        var rank = player.Get<PlayerRank>().Rank;
        // The one ranked defeat has cost a star and ended the series of wins. The 500 points
        // haven't changed, and the win of the bots had no effect.
        Assert.Equal((5, 1, 500, 0), (rank.Level, rank.Stars, rank.Integral, rank.ConsecutiveWins));
        Assert.Equal((0, 0), (player.Coins, player.Get<Experience>().xpValue));
        Assert.Equal(-5, player.Get<PlayerProfile>().score);
        Assert.Equal(90, player.Get<Credit>().creditScore);
        // This time b stayed, so the match is a win for a, who left. With the two defeats of d,
        // that makes three matches started. The two that bots won aren't included.
        Settle(NewMatch(MatchModeType.Matching, sawEnd: false) with
        {
            Seats = [new("a", true, false, false, 0, 0), new("b", true, true, false, 0, 0)]
        });
        var statistics = player.Get<MatchStatistics>().matchData;
        // The matches count as won or lost, but not as played.
        Assert.Equal((0, 1, 2, 1), (statistics.totalField, statistics.win, statistics.fail, statistics.winRepeatedly));
        Assert.Equal(3, player.Get<MatchStatistics>().MatchesStarted);
    }

    /// <summary>
    /// The player leaves in the last second, and a friend stays until the team wins. New players only meet bots. If
    /// these matches didn't count, the player could rise to any rank and would still be a new player.
    /// </summary>
    [Fact]
    public void Match_settlement_counts_the_match_if_a_leaver_gains_a_rank()
    {
        player[MatchStatistics.Class] = new { calledOff = 2 };
        var match = NewMatch(MatchModeType.Qualifying, sawEnd: false) with
        {
            Seats = [new("a", true, false, false, 0, 0), new("b", true, true, false, 0, 0)]
        };
        // An unranked win of a leaver isn't counted as played, but each of these ranked wins is,
        // because it brings the player closer to level 2.
        for (int i = 0; i < 3; i++) Settle(match);
        var statistics = player.Get<MatchStatistics>();
        Assert.Equal((3, 3, 0, Beijing.FormatDay(player.Now)),
            (statistics.totalField, statistics.matchData.Played, statistics.calledOff, $"{statistics.letDown}"));
        Assert.Equal(2, player.Get<PlayerRank>().level);
    }

    [Fact]
    public void Match_settlement_gives_idle_players_no_coins_and_divides_the_stakes()
    {
        var idleOutcome = Settle(NewMatch(MatchModeType.Qualifying, idleSeconds: 300));
        Assert.Equal((0, null, 0), (idleOutcome.Coin, idleOutcome.Xp, idleOutcome.Cash));
        // Four curses withhold the credit for a match just as idling does, so it is still 90 after
        // three matches.
        Settle(NewMatch(MatchModeType.Matching) with { Seats = [new("a", true, true, false, Curses: 4, 0)] });
        Settle(NewMatch(MatchModeType.AIMatching, idleSeconds: 300));
        Assert.Equal(90, player.Get<Credit>().creditScore);
        // A ladder win pays 200 tickets without stakes, and 380 if each of the six players has
        // staked 200. The player's own stake is returned on top of that.
        var ladderOutcome = Settle(NewMatch(MatchModeType.LadderMatching, stake: 200));
        Assert.Equal(380, ladderOutcome.Cash);
        Assert.Equal(200 + 380, player.Get<Account>().cash);          // including the tickets that the player has added
    }

    /// <summary>
    /// One side gives up at once, or nobody moves. If such matches paid, six players could agree on them to collect
    /// stars and tickets.
    /// </summary>
    [Theory]
    [InlineData(180, 0)]
    [InlineData(600, 300)]
    public void Match_settlement_pays_nothing_for_matches_that_were_not_really_played(int seconds, int idleSeconds)
    {
        MatchResult NewUnplayedMatch(MatchModeType mode) =>
            NewMatch(mode, stake: 200, seconds: seconds, idleSeconds: idleSeconds);
        // This match has stakes of 200 as well, but a ranked match returns none. The balance below
        // is therefore 2 * 200, from the two ladder matches, whose refunds both reach the account
        // of the test player.
        var rankedOutcome = Settle(NewUnplayedMatch(MatchModeType.Qualifying));
        Assert.Null(rankedOutcome.Rank);
        Assert.Equal(0, rankedOutcome.Cash);
        foreach (string accountId in (string[])["a", "b"])
        {
            var ladderOutcome = Settle(NewUnplayedMatch(MatchModeType.LadderMatching), accountId);
            Assert.Equal(0, ladderOutcome.LadderScore ?? 0);
        }
        // Both players get back the tickets that they had added.
        Assert.Equal((2 * 200, 0), (player.Get<Account>().cash, player.Get<PlayerProfile>().score ?? 0));
        Settle(NewMatch(MatchModeType.Qualifying, sawEnd: false, seconds: seconds, idleSeconds: idleSeconds) with
        {
            Seats = [new("a", true, false, false, 0, 0), new("b", true, true, false, 0, 0)]
        });
        // A team mate has won the match without this player, who gets no star for it.
        Assert.Equal(new PlayerRank().stars, player.Get<PlayerRank>().stars);
        // The total of 6 consists of one ranked match, two ladder matches and these three. The
        // match that the player left isn't in it, and none of them raises Played.
        for (int i = 0; i < 3; i++) Settle(NewUnplayedMatch(MatchModeType.Matching));
        var statistics = player.Get<MatchStatistics>().matchData;
        // The player counts as a newcomer, no matter how many matches they win like this.
        Assert.Equal((6, 0, 1), (statistics.totalField, statistics.Played, statistics.level));
    }

    /// <summary>Two friends let each other win in matches of one minute.</summary>
    [Theory]
    [InlineData(MatchModeType.Solo, 2)]
    [InlineData(MatchModeType.CreateRoom, 6)]
    public void Match_settlement_pays_no_more_for_ten_short_matches_than_for_a_long_one(MatchModeType mode, int players)
    {
        var longOutcome = Play(600);
        var shortOutcome = Play(60);
        // The lower bound of 1 ensures that short matches still pay something. Without it, a
        // reward of 0 would pass.
        Assert.InRange(10 * shortOutcome.Coin!.Value, 1,
            longOutcome.Coin!.Value * 1.1);                 // allows for rounding
        Assert.InRange(10 * shortOutcome.Xp!.Value, 1, longOutcome.Xp!.Value * 1.1);

        MatchOutcome Play(int seconds)
        {
            var match = NewMatch(mode, seconds: seconds);
            // With two players the step is 3, which keeps a and d, one from each team. With six
            // the step is 1, and all heroes stay.
            return Settle(match with { Heroes = [.. match.Heroes.Where((_, i) => i % (6 / players) == 0)] });
        }
    }

    [Fact]
    public void Match_settlement_refunds_tickets_if_the_match_does_not_count()
    {
        var match = NewMatch(MatchModeType.LadderMatching, stake: 200);
        // Without f the teams are unequal, so the match gives an empty outcome. The stake is paid
        // back all the same, although the outcome doesn't mention it.
        var outcome = Settle(match with { Heroes = match.Heroes[..5] });               // three players against two
        Assert.Equal(new(), outcome);
        // A match of 100 seconds is too short to count, so even a leaver gets the stake back. The
        // same defeat after 600 seconds forfeits it, and the balance stays at 400.
        Settle(NewMatch(MatchModeType.LadderMatching, sawEnd: false, stake: 200, seconds: 100), "d");
        Assert.Equal(2 * 200, player.Get<Account>().cash);
        Settle(NewMatch(MatchModeType.LadderMatching, sawEnd: false, stake: 200), "d");
        Assert.Equal(2 * 200, player.Get<Account>().cash);
    }

    MatchOutcome Settle(MatchResult match, string accountId = "a") =>
        player.Apply(Settlement.Classes, context => Settlement.Apply(context, match, accountId));

    /// <summary>
    /// The pairs 8.99 and 9, and 5.99 and 6, lie on both sides of a step at which the change rises
    /// by 1. Being the best adds a point to a win: 8.99 gives 4 instead of 3. A better performance
    /// also makes a defeat cheaper, here from -5 down to -1.
    /// </summary>
    [Theory]
    [InlineData(8.99f, false, true, 3)]
    [InlineData(8.99f, true, true, 4)]
    [InlineData(9f, false, true, 4)]
    [InlineData(13f, true, true, 7)]
    [InlineData(5.99f, true, false, -5)]
    [InlineData(6f, true, false, -4)]
    [InlineData(11f, true, false, -1)]
    public void Ladder_score_depends_on_the_performance(float score, bool isBest, bool isWin, int change) =>
        Assert.Equal(change, RewardCalculator.GetLadderScoreChange(score, isBest, isWin));
}
