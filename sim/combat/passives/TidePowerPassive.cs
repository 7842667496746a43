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
        // 7 seconds at the first level, 4 at the last one
        Cooldown = 7 - Fp.FromRaw(level * 3 * Fp.RawOne / CharacterData.MaxLevel);
        Time = Cooldown;
        StateActive = false;
        frame.Destroy(Projectile);
    }
}
