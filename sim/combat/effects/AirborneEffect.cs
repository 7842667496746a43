using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Knocks a unit up.</summary>
public unsafe partial struct AirborneEffect
{
    public readonly void Apply(Frame frame, EntityRef target, EntityRef owner)
    {
        var unit = CrowdControl.FindControllable(frame, target, DamageType);
        if (unit == null || unit->PlayerState == PlayerState.Airborne) return;

        var time = GetStateTime(frame);
        if (!unit->EnterState(PlayerState.Airborne, time)) return;

        ref var motion = ref unit->Airborne;
        if (!motion.IsEnabled && HasDownwardGravity)
        {
            motion.IsEnabled = true;
            motion.AirborneGravity = AirborneGravity;
            motion.AirbornePower = AirbornePower;
            motion.AirborneTime = (1 - unit->BaseStats.Toughness.ModifiedViewValue) * AirborneTime;
        }
        CrowdControl.AddControlTime(frame, unit, owner, time);
    }

    /// <summary>
    /// Whether gravity points down. If it doesn't, the unit stays on the ground, because it would never land.
    /// </summary>
    readonly bool HasDownwardGravity => AirborneGravity < 0;

    /// <summary>Returns the seconds until the unit lands.</summary>
    readonly Fp GetStateTime(Frame frame)
    {
        var dt = frame.DeltaTime;
        Fp speed = AirbornePower;
        Fp height = speed * dt;
        Fp flight = 0;
        if (height <= 0 || !HasDownwardGravity) return AirborneTime;
        do
        {
            height += speed * dt;
            speed += AirborneGravity * dt;
            flight += dt;
        }
        while (height > 0);
        return flight + AirborneTime;
    }
}
