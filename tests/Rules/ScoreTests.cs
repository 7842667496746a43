/*
 * Builds finished matches from a few scores and checks what is calculated from them. CreateMatch
 * fills two teams of three, while tests of a single formula create their own heroes or call the
 * calculator directly. Many results depend on the local player, whom a test chooses by index. The
 * last test sends a match result through JSON and compares the scores seen by the same player
 * before and after.
 */
using Velmora.Engine;
using Velmora.Sim;

namespace Velmora.Rules.Tests;

/// <summary>The scores of the players in a match, and what depends on them: rewards, the pot and fair play.</summary>
public sealed class ScoreTests
{
    /// <summary>
    /// Returns a match that team 0 has won, with the given scores. Players a, b and c are in team 0, players d, e and
    /// f in team 1.
    /// </summary>
    static MatchScores CreateMatch(float[] scores, int localIndex = 0, int[]? raisedStakes = null, int[]? kills = null,
        Score localScore = default)
    {
        // i / 3 puts the first three players in team 0 and the others in team 1. Only the local
        // player gets the detailed score, the others keep an empty one.
        var heroes = scores.Select((_, i) =>
        {
            string id = "abcdef"[i].ToString();
            return TestHero.Create(i / 3, id, i == localIndex ? localScore : default, raisedStakes?[i] ?? 0);
        }).ToArray();
        var match = new MatchScores(heroes, 0, heroes[localIndex].Hero)
            { GameTime = 600, Kills = kills ?? [10, 10], Mode = MatchModeType.LadderMatching };
        for (int i = 0; i < scores.Length; i++) heroes[i].Score = scores[i];
        return match;
    }

    [Theory]
    [InlineData(0, 0, 0, 3, 0f)]               // never below 0
    [InlineData(20_000, 0, 0, 0, 1.8187f)]     // the share of the damage counts up to two thirds
    [InlineData(25_000, 0, 0, 0, 1.9009f)]
    [InlineData(10_000, 0, 0, 0, .7801f)]
    [InlineData(0, 5, 4, 2, 3.7916f)]
    public void Score_depends_on_kills_deaths_assists_and_the_share_of_the_teams_damage(int damage, int kills,
        int assists, int deaths, float score)
    {
        var hero = TestHero.Create(1, "a",
            new() { TotalDamage = damage, HeroKills = kills, HeroAssists = assists, Deaths = deaths });
        // Fills the team's damage up to 30,000, so 20,000 is exactly the share of two thirds.
        var teamMate = TestHero.Create(1, "b", new() { TotalDamage = 30_000 - damage });
        Assert.Equal(score, new MatchScores([hero, teamMate], 0, hero.Hero).GetLocalScore(), .0002f);
        float winnersScore = new MatchScores([hero, teamMate], 1, hero.Hero).GetLocalScore();
        // The same player in the winning team gets one point more. The score that is held at 0
        // stays there, because its three deaths weigh more than this point.
        Assert.Equal(score == 0 ? 0 : score + 1, winnersScore, .0002f);
    }

    [Fact]
    public void Equal_scores_share_a_rank_and_the_first_player_gets_the_medal()
    {
        var match = CreateMatch([9, 9, 0, 5, 7, 7]);
        // A player's rank is counted within the team. Two equal leaders are both first, and the
        // next player is third, not second.
        Assert.Equal([1, 1, 3, 3, 1, 1], match.Heroes.Select(match.GetScoreRanking));
        Assert.Equal(("a", "e"), (match.GetMvp(0)!.Nickname, match.GetMvp(1)!.Nickname));
        // A team in which nobody has scored has no best player.
        Assert.Null(CreateMatch([9, 9, 9, 0, 0, 0]).GetMvp(1));
    }

    /// <summary>
    /// Player d is the local one and belongs to the losing team. A score of 9 is protected beside 5
    /// and 6, but not beside 6 and 7.
    /// </summary>
    [Theory]
    [InlineData(9, 5, 6, true)]
    [InlineData(9, 6, 7, false)]
    [InlineData(5, 6, 7, false)]
    public void Ladder_takes_no_score_from_a_loser_who_played_far_better_than_the_team(float ownScore,
        float teamMateScore, float otherScore, bool keepsScore) =>
        Assert.Equal(keepsScore, CreateMatch([8, 8, 8, ownScore, teamMateScore, otherScore], localIndex: 3)
            .IsScoreImpunity());

    [Theory]
    [InlineData("0 0 0 0 0 0", "100 90 90 -80 -100 -100")]
    // Winners at most double their stake, and the rest is paid back.
    [InlineData("0 0 0 0 500 0", "100 100 100 -20 -240 -40")]
    [InlineData("200 0 0 0 0 0", "180 50 50 -80 -100 -100")]
    public void Ladder_pot_is_split_by_the_stakes(string raisedStakes, string incomes)
    {
        var match = CreateMatch([10, 9, 8, 7, 6, 5], raisedStakes: [.. raisedStakes.Split(' ').Select(int.Parse)]);
        // What the winners receive is exactly what the losers pay, for example 180 + 50 + 50 = 80
        // + 100 + 100.
        Assert.Equal(incomes, string.Join(' ', match.Heroes.Select(match.GetCashIncome)));
    }

    /// <summary>
    /// No experience isn't the same as 0: a match of 59 seconds gives 0 and still some coins, while
    /// a player who was idle too long gets null and no coins. 60 idle seconds are accepted in 120,
    /// but not in 121.
    /// </summary>
    [Theory]
    [InlineData(600, true, 0, 8f, 84, 280)]
    [InlineData(600, false, 0, 5f, 65, 200)]
    [InlineData(59, true, 0, 3f, 9, 0)]
    [InlineData(900, true, 0, .25f, 91, 92)]
    [InlineData(899, false, 0, .45f, 71, 228)]
    [InlineData(1200, true, 91, 9f, 0, null)]
    [InlineData(120, true, 60, 1f, 15, 50)]
    [InlineData(121, true, 60, 1f, 0, null)]
    public void Match_coins_and_experience_depend_on_time_and_score(int seconds, bool isWin, int idleSeconds,
        float score, int coin, int? xp) =>
        Assert.Equal((coin, xp), RewardCalculator.GetCoinsAndXp(seconds, isWin, idleSeconds, score));

    /// <summary>
    /// Every ordered comparison with NaN is false, so the row without a usable mean shows that the
    /// result is still a definite number.
    /// </summary>
    [Theory]
    [InlineData(true, 8.5f, 1, 0f, 0f, true, 34)]
    [InlineData(true, 13f, 2, 0f, 0f, false, 19)]
    [InlineData(false, 7f, 1, 3.75f, 3f, false, 15)]
    [InlineData(false, 5.9f, 1, 0f, 0f, false, 5)]
    [InlineData(false, 9f, 1, float.NaN, 10f, false, 7)]
    public void Match_keys_depend_on_the_players_performance(bool isWin, float score, int rank, float meanScore,
        float minScore, bool isFirstWin, int keys) =>
        Assert.Equal(keys, RewardCalculator.GetChestKeys(isWin, score, rank, meanScore, minScore, isFirstWin));

    /// <summary>
    /// At level 12 a defeat pays half of what a victory does.
    /// </summary>
    [Theory]
    [InlineData(12, true, 90)]
    [InlineData(12, false, 45)]
    [InlineData(0, true, 60)]
    [InlineData(25, true, 120)]
    public void Ranked_tickets_depend_on_level_and_result(int level, bool isWin, int tickets) =>
        Assert.Equal(tickets, RewardCalculator.GetRankedTickets(level, isWin));

    /// <summary>
    /// The penalty needs more than half of the opponents' kills: 7 of 10 and 8 of 14 count, 9 of 18
    /// don't. 6 of 8 is a larger share and is penalized, but six deaths aren't enough to count as
    /// feeding.
    /// </summary>
    [Theory]
    [InlineData(7, 10, -10, -6, true)]
    [InlineData(8, 14, -5, -3, true)]
    [InlineData(9, 18, 0, 0, false)]
    [InlineData(6, 8, -8, -5, false)]
    public void Fair_play_penalty_depends_on_the_players_share_of_the_opponents_kills(int deaths, int kills,
        int penalty, int reducedPenalty, bool hasFedOpponents)
    {
        // The local player a is in team 0, so the second number of kills belongs to the opponents.
        var match = CreateMatch([9, 9, 9, 9, 9, 9], kills: [5, kills], localScore: new() { Deaths = deaths });
        Assert.Equal(penalty, FairPlay.GetMultipleDeathsScore(match, match.LocalHero!, true));
        Assert.Equal(reducedPenalty, FairPlay.GetMultipleDeathsScore(match, match.LocalHero!, false));
        Assert.Equal(hasFedOpponents, FairPlay.Assess(match, new Dictionary<string, int>())[0].FedOpponents);
    }

    [Fact]
    public void Fair_play_reports_only_count_if_the_match_confirms_them()
    {
        var match = CreateMatch([9, 8, 4, 5, 5, 5]);
        // Four reports confirm an insult, three don't. Player c counts as playing badly with 4
        // beside 9 and 8, whereas three equal scores of 5 accuse nobody.
        var offences = FairPlay.Assess(match, new Dictionary<string, int> { ["a"] = 4, ["b"] = 3 });
        Assert.Equal([false, false, true, false, false, false], offences.Select(static s => s.PlayedBadly));
        Assert.Equal((true, false), (offences[0].InsultedOthers, offences[1].InsultedOthers));
        Assert.Equal([(FairPlay.Reasons[1], 12)], FairPlay.GetProvenPenalties(match, offences[2], isSingle: true));
        // A copy with two more offences. Bad play then costs 6 instead of the 12 that it costs as
        // a single offence.
        var severalOffences = offences[2] with { WasIdle = true, InsultedOthers = true };
        Assert.Equal([(FairPlay.Reasons[0], 4), (FairPlay.Reasons[1], 6), (FairPlay.Reasons[2], 2)],
            FairPlay.GetProvenPenalties(match, severalOffences, isSingle: false));
    }

    [Fact]
    public void Match_result_is_unchanged_by_serialization()
    {
        // An odd number of 27 bits, more than a float can hold exactly, so a detour through float
        // would show up as a different score.
        Score score = new() { TotalDamage = Fp.FromRaw(123_456_789), HeroKills = 3, HangUpTime = (Fp)1.5 };
        HeroResult[] heroes =
            [TestHero.Create(0, "a", score), TestHero.Create(1, "b", new() { TotalSufferDamage = 7, Deaths = 2 },
                raisedStake: 40)];
        var result = new MatchResult("m", MatchModeType.Solo, (Fp)700.3, 1, [3, 0], heroes,
            [new("b", true, false, true, 2, 40)]);
        var copy = CloudJson.Read<MatchResult>(CloudJson.Write(result));
        Assert.Equal((result.GameTime, result.IsFull, result.Seats[0]),
            (copy.GameTime, copy.IsFull, copy.FindSeat("b")));
        // Both sides calculate the scores anew for player a, so the copy must contain everything
        // that these calculations need.
        var before = result.GetScoresFor("a");
        var after = copy.GetScoresFor("a");
        Assert.Equal(before.GetLocalScore(), after.GetLocalScore());
        Assert.Equal((before.LocalHero!.Did, "a"), (after.LocalHero!.Did, after.LocalHero.UserId));
        Assert.Equal(before.GetCashIncome(heroes[1]), after.GetCashIncome(after.Heroes[1]));
    }
}
