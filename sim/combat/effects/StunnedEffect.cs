/*
 * Stuns a controllable unit for a time shortened by its toughness, then reports the stun.
 */
using Velmora.Engine;

namespace Velmora.Sim;

public unsafe partial struct StunnedEffect
{
    public void Apply(Frame frame, EntityRef target, EntityRef owner)
    {
        var unit = CrowdControl.FindControllable(frame, target, DamageType);
        if (unit == null || IsTriggerOnlyOnce && Applied) return;
        Applied = true;

        // Toughness works as a share: 0.25 turns a StunnedTime of 2 into 1.5.
        var time = (1 - unit->BaseStats.Toughness.ModifiedViewValue) * StunnedTime;
        if (!unit->EnterState(PlayerState.Stunned, time)) return;
        frame.Events.Stunned(target, time);
        CrowdControl.AddControlTime(frame, unit, owner, time);
    }
}
