using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Readies a strengthened attack after every third basic attack.</summary>
public partial struct DoubleStrikePassive
{
    public void Update(Frame frame, EntityRef owner)
    {
        if (AttackNumber < 3) return;
        AttackNumber = 0;
        Projectile = PassiveAbility.TryInstantiateProjectile(frame, owner, owner, ProjectilePrototype);
    }
}
