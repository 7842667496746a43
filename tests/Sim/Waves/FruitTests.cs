using Velmora.Engine;

namespace Velmora.Sim.Tests.Waves;

public sealed class FruitTests : SkillObjectTestBase
{
    readonly List<FruitState> states = [];

    EntityRef Plant(int team)
    {
        var entity = Frame.Create();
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
    public void Only_hurt_heroes_eat_a_ripe_fruit_and_it_grows_again()
    {
        Arena.Events.Subscribe<EventChangeFruitState>(this, e => states.Add(e.State));
        Plant(0);
        Arena.Run(20);
        Assert.Equal([FruitState.Grow], states);
        Arena.Unit(Hero).BaseStats.Health.Value = 500;
        Arena.Run(2);
        var meal = Assert.Single(FindObjects());
        Assert.Equal((Hero, Hero, meal), (Item(meal).Target, Item(meal).Owner, Arena.Unit(Hero).RecoveryEntity));
        Arena.Unit(Hero).BaseStats.Health.Value = 1000;
        Arena.Run(60);
        Assert.Equal([FruitState.Grow, FruitState.Shrink, FruitState.Grow], states);
    }

    [Fact]
    public void Dead_heroes_dont_eat_fruit()
    {
        EntityRef fruit = Plant(0);
        Arena.Hit(Hero, EntityRef.None, 5000);
        Arena.Run(20);
        Assert.True(Frame.Get<Fruit>(fruit).Timed <= 0);
        Assert.Empty(FindObjects());
    }

    [Fact]
    public void Team_that_loses_a_tower_loses_its_fruit()
    {
        EntityRef left = Plant(0), right = Plant(1), wild = Plant(-1);
        Frame.Global.TowersTeam1--;
        Arena.Run();
        Assert.Equal([true, false, true], [Frame.Exists(left), Frame.Exists(right), Frame.Exists(wild)]);
    }
}
