using Velmora.Sim;

namespace Velmora.Client.Tests.Match;

public sealed class HeroSizeTests
{
    [Fact]
    public void Growing_hero_is_drawn_larger_but_giants_at_half_the_rate()
    {
        using var match = new TestMatch("shidun");
        float Size() => match.View(match.Me).LookScale / .3f;
        int layers = (int)match.Frame.Get<CharacterData>(match.Me).BaseStats.Health.MaxValue / 100;
        Assert.Equal(1 + layers * .01f, Size(), .01f);
        match.Frame.Get<CharacterData>(match.Me).BaseStats.Health.MaxValue = 17000;
        match.Run(.1f);
        Assert.Equal(2.85f, Size(), .01f);
    }
}
