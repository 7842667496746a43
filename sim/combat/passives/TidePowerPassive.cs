using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Charges a strengthened attack over time. While the attack is ready, the hero carries an object.</summary>
public partial struct TidePowerPassive
{
    public void Update(Frame frame, EntityRef owner)
    {
        if (Time > 0)
        {
            Time -= frame.DeltaTime;
        }
        else if (!StateActive)
        {
            Projectile = PassiveAbility.TryInstantiateProjectile(frame, owner, owner, ProjectilePrototype);
            StateActive = true;
        }
    }

    /// <summary>Uses up the charge. At higher levels, the next charge is ready sooner.</summary>
    internal void Discharge(Frame frame, int level)
    {
        Cooldown = 7 + Fp.FromRaw(level * 196608L / -14);
        Time = Cooldown;
        StateActive = false;
        frame.Destroy(Projectile);
    }
}
