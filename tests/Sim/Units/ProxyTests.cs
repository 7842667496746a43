/*
 * Checks how CharacterProxy tells kinds of units apart by their components and team, and how
 * FormatFP writes fixed-point numbers.
 */
using System.Text;
using Velmora.Engine;

namespace Velmora.Sim.Tests.Units;

public class ProxyTests
{
    [Fact]
    public void Proxy_type_follows_from_the_components_of_a_unit()
    {
        using var arena = new Arena();
        var frame = arena.Frame;
        EntityRef hero = arena.AddHero(0), neutralTower = arena.AddTower(-1), passiveTower = arena.AddTower(-1);
        // A hero stays a hero even with the component of a minion. A neutral tower (team -1) is an
        // NPC with Abilities, and a base without them.
        frame.Add<MinionAI>(hero);
        frame.Remove<Abilities>(passiveTower);
        EntityRef[] units = [hero, arena.AddMinion(0), arena.AddTower(1), neutralTower, passiveTower];
        Assert.Equal([ProxyType.Hero, ProxyType.Minion, ProxyType.Tower, ProxyType.NPC, ProxyType.Base],
            units.Select(unit => CharacterProxy.Resolve(frame, unit).Type));
    }

    [Theory]
    [InlineData(1.05001, "1.05")]
    [InlineData(12.5, "12.50")]
    [InlineData(0, "0.00")]
    [InlineData(3.999, "3.99")]
    public void Fixed_point_numbers_are_written_with_two_decimals(double value, string expected)
    {
        var text = new StringBuilder();
        ((Fp)value).FormatFP(text);
        // Further digits are cut, not rounded: 3.999 becomes 3.99. Hence the input 1.05001, as a
        // fixed-point value just below 1.05 would give 1.04.
        Assert.Equal(expected, text.ToString());
    }
}
