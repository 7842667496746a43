using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Every third basic attack readies a strengthened one.</summary>
public partial struct DoubleStrikePassive
{
    public void Update(Frame frame, EntityRef owner)
    {
        if (AttackNumber < 3) return;
        AttackNumber = 0;
        Projectile = PassiveAbility.TryInstantiateProjectile(frame, owner, owner, ProjectilePrototype);
    }
}
