using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Keeps a skill object on the hero while it is alive.</summary>
public partial struct PolarIcePassive
{
    public void Update(Frame frame, EntityRef owner)
    {
        if (frame.Exists(Projectile)) return;
        Projectile = PassiveAbility.TryInstantiateProjectile(frame, owner, owner, ProjectilePrototype);
    }
}
