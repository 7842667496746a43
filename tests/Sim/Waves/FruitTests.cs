/*
 * Checks the life of a fruit: it ripens, is eaten by a hurt hero who touches it, grows again, and
 * vanishes with a tower of its team. The base class provides the arena, its frame and the hero.
 */
using Velmora.Engine;

namespace Velmora.Sim.Tests.Waves;

public sealed class FruitTests : SkillObjectTestBase
{
    readonly List<FruitState> states = [];

    EntityRef AddFruit(int team)
    {
        var entity = Frame.Create();
        // The fruit lies right on the hero and reports contact for as long as it lasts, so only
        // ripeness and the hero's state decide whether it is eaten.
        Frame.Add(entity, new Transform2D { Position = PositionOf(Hero) });
        Frame.Add(entity, new PhysicsCollider2D
        {
            Radius = 1, Layer = 8, IsTrigger = true, Enabled = true, Reports = ContactReports.Stay
        });
        Frame.Add(entity, new Fruit
        {
            TeamID = team, CD = (Fp)0.5, Timed = (Fp)0.1, ProjectilePrototype = new(AssetId.Of("ball"))
        });
        return entity;
    }

    [Fact]
    public void Only_hurt_heroes_eat_a_ripe_fruit_and_the_fruit_grows_again()
    {
        Arena.Events.Subscribe<EventChangeFruitState>(this, e => states.Add(e.State));
        AddFruit(0);
        // 20 ticks are a third of a second, more than the 0.1 seconds until the fruit is ripe.
        Arena.Run(20);
        Assert.Equal([FruitState.Grow], states);
        Arena.Unit(Hero).BaseStats.Health.Value = 500;
        Arena.Run(2);
        var healingObject = Assert.Single(FindObjects());
        Assert.Equal((Hero, Hero, healingObject), (Item(healingObject).Target, Item(healingObject).Owner,
            Arena.Unit(Hero).RecoveryEntity));
        // With full health the hero leaves the next fruit alone, so the states end with Grow after
        // the 0.5 seconds of regrowth.
        Arena.Unit(Hero).BaseStats.Health.Value = 1000;
        Arena.Run(60);
        Assert.Equal([FruitState.Grow, FruitState.Shrink, FruitState.Grow], states);
    }

    [Fact]
    public void Dead_heroes_dont_eat_fruit()
    {
        EntityRef fruit = AddFruit(0);
        Arena.Hit(Hero, EntityRef.None, 5000);
        Arena.Run(20);
        // This proves that the fruit was ripe, so that the missing healing object is due to the
        // hero's death.
        Assert.True(Frame.Get<Fruit>(fruit).Timed <= 0);
        Assert.Empty(FindObjects());
    }

    [Fact]
    public void Team_that_loses_a_tower_loses_its_fruit()
    {
        EntityRef leftFruit = AddFruit(0), rightFruit = AddFruit(1), neutralFruit = AddFruit(-1);
        Frame.Global.TowersTeam1--;
        Arena.Run();
        Assert.Equal([true, false, true], [Frame.Exists(leftFruit), Frame.Exists(rightFruit),
            Frame.Exists(neutralFruit)]);
    }
}
