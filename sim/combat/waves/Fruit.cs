using Velmora.Engine;

namespace Velmora.Sim;

// A fruit in the garden. A hero with less than full health eats a ripe fruit by touching it. When a team loses a tower,
// the fruits in its half disappear.
public unsafe partial struct Fruit
{
    public void Update(Frame frame, EntityRef entity)
    {
        ref var match = ref frame.Global;
        int towers = frame.LanePaths.TowerCount;
        if (TeamID is 0 or 1 && match.Towers(TeamID) < towers)
        {
            frame.Destroy(entity);
            return;
        }
        // When the fruit is ripe, its timer stays one tick below zero.
        if (Timed <= -frame.DeltaTime) return;
        Timed -= frame.DeltaTime;
        if (Timed > 0) return;
        Timed = -frame.DeltaTime;
        frame.Events.ChangeFruitState(entity, FruitState.Grow);
    }

    public void Pick(Frame frame, EntityRef entity, EntityRef eater)
    {
        var hero = frame.Find<CharacterData>(eater);
        if (Timed > 0 || hero == null || hero->Type != UnitType.Hero || hero->IsDead) return;
        ref var health = ref hero->BaseStats.Health;
        if (health.Value == health.MaxValue) return;

        Timed = CD;
        frame.Events.ChangeFruitState(entity, FruitState.Shrink);
        hero->RecoveryEntity = new SkillObject { Target = eater, Owner = eater }.Spawn(frame, ProjectilePrototype);
    }
}
