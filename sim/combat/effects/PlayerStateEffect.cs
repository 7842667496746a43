using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Puts a unit into a state for a time. The normal state frees it from whatever holds it.</summary>
public unsafe partial struct PlayerStateEffect
{
    public readonly void Apply(Frame frame, EntityRef target)
    {
        var unit = frame.Find<CharacterData>(target);
        if (unit == null || unit->Type is UnitType.Tower or UnitType.Base) return;
        switch (State)
        {
            case PlayerState.Normal:
                unit->Free();
                break;
            case PlayerState.InjuryConvertedToTreatment:
                unit->PlayerStateTime.InjuryConvertedToTreatmentTime = PlayerStateTime;
                break;
            case PlayerState.DamageConvertedToTreatment:
                unit->PlayerStateTime.DamageConvertedToTreatmentTime = PlayerStateTime;
                break;
            // As a pull: who dashes can't be rooted or silenced, either.
            case PlayerState.Unmovable or PlayerState.Silenced or PlayerState.Stunned or PlayerState.Airborne
                when Control.Seize(frame, target, DamageType.Magic) == null:
                break;
            default:
                unit->Enter(State, PlayerStateTime);
                break;
        }
    }
}
