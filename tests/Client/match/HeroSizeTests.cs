using Velmora.Sim;

namespace Velmora.Client.Tests.Match;

public sealed class HeroSizeTests
{
    [Fact]
    public void Growing_hero_is_drawn_larger_but_very_large_heroes_grow_half_as_fast()
    {
        using var match = new TestMatch("shidun");
        float GetSize() => match.View(match.Me).LookScale / .3f;
        int healthHundreds = (int)match.Frame.Get<CharacterData>(match.Me).BaseStats.Health.MaxValue / 100;
        Assert.Equal(1 + healthHundreds * .01f, GetSize(), .01f);
        match.Frame.Get<CharacterData>(match.Me).BaseStats.Health.MaxValue = 17000;
        match.Run(.1f);
        Assert.Equal(2.85f, GetSize(), .01f);
    }
}
