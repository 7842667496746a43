using Velmora.Tools;

namespace Velmora.Sim.Tests;

public sealed class WholeMatchTests
{
    /// <summary>Whatever is tuned: `velmora balance` looks at many more of them.</summary>
    [Fact]
    public void Bots_play_to_the_end_and_nobody_stands_about()
    {
        var match = WatchedMatch.Play(Content.Load(ContentCheckTests.Data), seed: 7, heroes: [0, 3, 6, 9, 12, 15], mostMinutes: 30);
        Assert.InRange(match.Winner, 0, 1);
        Assert.Equal(6, match.Heroes.Count);
        Assert.All(match.Heroes, hero => Assert.True(hero.Level > 0 && hero.Pieces > 0 && hero.Score.TotalDamage > 1000 && hero.Idle < 15, $"hero {hero.Index} idled for {hero.Idle} s"));
        Assert.Contains(match.Heroes, hero => hero.Recalls > 0);
    }
}
