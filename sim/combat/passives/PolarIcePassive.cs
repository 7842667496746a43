using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Keeps an object on the hero for as long as he lives.</summary>
public partial struct PolarIcePassive
{
    public void Update(Frame frame, EntityRef owner)
    {
        if (!frame.Exists(Projectile)) Projectile = PassiveAbility.TryInstantiateProjectile(frame, owner, owner, ProjectilePrototype);
    }
}
