using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Every second basic attack pours out fire.</summary>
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
