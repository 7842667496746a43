/*
 * Sets the timer of the target's ability of the given Type to zero, and does nothing if the target
 * lacks that ability.
 */
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Ends the cooldown of an ability.</summary>
public unsafe partial struct ResetCDEffect
{
    public readonly void Apply(Frame frame, EntityRef target)
    {
        var abilities = frame.Find<Abilities>(target);
        var ability = abilities == null ? null : abilities->GetAbility(frame, Type);
        if (ability != null) ability->TimeControl.Time = 0;
    }
}
