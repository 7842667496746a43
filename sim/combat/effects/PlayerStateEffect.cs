using Velmora.Simulation;

namespace Velmora.Sim;

/// <summary>Puts a unit into a state for a time.</summary>
public unsafe partial struct PlayerStateEffect
{
    public readonly void Apply(Frame frame, EntityRef target)
    {
        var unit = frame.Find<CharacterData>(target);
        if (unit == null || unit->Type is UnitType.Tower or UnitType.Base) return;
        switch (State)
        {
            case PlayerState.Silenced when unit->PlayerState != PlayerState.Normal:
                unit->PlayerStateTime.SilencedTime = PlayerStateTime;
                break;
            case PlayerState.Normal or PlayerState.Silenced:
                (unit->PlayerState, unit->StateTime) = (State, PlayerStateTime);
                break;
            case PlayerState.InjuryConvertedToTreatment:
                unit->PlayerStateTime.InjuryConvertedToTreatmentTime = PlayerStateTime;
                break;
            case PlayerState.DamageConvertedToTreatment:
                unit->PlayerStateTime.DamageConvertedToTreatmentTime = PlayerStateTime;
                break;
            default:
                (unit->PlayerState, unit->StateTime) = (State, FpMath.Max(unit->StateTime, PlayerStateTime));
                break;
        }
    }
}
