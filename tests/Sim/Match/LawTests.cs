using Velmora.Trials;

namespace Velmora.Sim.Tests.Match;

[Trait("Long", "")]
public sealed class LawTests
{
    /// <summary>
    /// Finds laws that are broken in every tenth match or more often. `velmora laws` plays thousands of matches.
    /// </summary>
    [Fact]
    public void Random_matches_keep_the_laws()
    {
        var content = GameContent.Content;
        var violations = Enumerable.Range(1, 25).AsParallel().SelectMany(seed =>
        {
            var matchViolations = new List<Violation>();
            LawsCommand.PlayMatch(content, seed, LawsCommand.All, (_, violation) =>
            {
                matchViolations.Add(violation);
                return true;
            });
            return matchViolations;
        });
        Assert.Empty(violations.Select(violation =>
            $"{violation.Law.Name}: {violation.Details} (seed {violation.Seed}, tick {violation.Tick})"));
    }
}
