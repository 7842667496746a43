using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Increases attack speed, and releases fire with every second basic attack.</summary>
public partial struct FirePouredOutPassive
{
    public void Update(Frame frame, EntityRef owner, ref CharacterData unit)
    {
        unit.BaseStats.AttackSpeedAddition.Modifier += AttackSpeedAddition;
        if (AttackNumber < 2) return;
        AttackNumber = 0;
        PassiveAbility.TryInstantiateProjectile(frame, owner, owner, ProjectilePrototype);
    }
}
