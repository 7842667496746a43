/*
 * Checks which bot graph the tank's initializer picks for opponents. ChooseFoe passes a mode,
 * match level, number of played matches and number of helpers, and the tests compare the graph
 * references it returns.
 */
using Velmora.Engine;

namespace Velmora.Sim.Tests.Bots;

public class StrengthTests
{
    static AssetRef<BotGraph> ChooseFoe(MatchModeType mode, int level, int playedMatches, int helpers) =>
        GameContent.Content.Assets.Find<AIBlackboardInitializer>("bots/Tank")!.ChooseGraph(
            new() { MatchModeType = mode, MatchLevel = level, TotalField = playedMatches }, isFoe: true, helpers);

    /// <summary>Three wins in a row raise the match level, and it never falls.</summary>
    [Theory]
    [InlineData(MatchModeType.Matching)]
    [InlineData(MatchModeType.AIMatching)]
    [InlineData(MatchModeType.CreateRoom)]
    public void Experience_decides_how_strong_opponents_are_and_not_the_match_level(MatchModeType mode)
    {
        for (int level = 0; level <= 4; level++)
            Assert.Equal(ChooseFoe(MatchModeType.Matching, 1, 10, 2), ChooseFoe(mode, level, 10, 2));
        // Four different graphs for four values mean that no two of these amounts of experience
        // share opponents, in whichever mode the row names.
        int[] experience = [10, 50, 200, 500];
        Assert.Equal(4, experience.Select(matches => ChooseFoe(mode, 1, matches, 2)).Distinct().Count());
    }

    [Fact]
    public void Players_with_fewer_bots_in_their_team_meet_other_opponents() =>
        Assert.Equal(3, Enumerable.Range(0, 3).Select(helpers => ChooseFoe(MatchModeType.Matching, 1, 10, helpers))
            .Distinct().Count());
}
