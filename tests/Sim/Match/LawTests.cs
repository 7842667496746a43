using Velmora.Trials;

namespace Velmora.Sim.Tests.Match;

[Trait("Long", "")]
public sealed class LawTests
{
    /// <summary>What breaks in every tenth match or more often is seen here; thousands of others are for the command.</summary>
    [Fact]
    public void Random_matches_keep_the_laws()
    {
        var content = Shipped.Content;
        var breaches = Enumerable.Range(1, 25).AsParallel().SelectMany(seed =>
        {
            var broken = new List<Breach>();
            LawsCommand.Watch(content, seed, LawsCommand.All, (_, breach) =>
            {
                broken.Add(breach);
                return true;
            });
            return broken;
        });
        Assert.Empty(breaches.Select(breach => $"{breach.Law.Name}: {breach.What} (seed {breach.Seed}, tick {breach.Tick})"));
    }
}
