using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Charges an object that a strengthened attack uses up.</summary>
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

    /// <summary>The charge comes back sooner at higher levels.</summary>
    internal void Discharge(Frame frame, int level)
    {
        Cooldown = 7 + Fp.FromRaw(level * 196608L / -14);
        Time = Cooldown;
        StateActive = false;
        frame.Destroy(Projectile);
    }
}
