using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Puts a unit into a state for a time. Normal ends all control states instead.</summary>
public unsafe partial struct PlayerStateEffect
{
    public readonly void Apply(Frame frame, EntityRef target)
    {
        var unit = frame.Find<CharacterData>(target);
        if (unit == null || unit->Type is UnitType.Tower or UnitType.Base) return;
        switch (State)
        {
            case PlayerState.Normal:
                unit->EndControlStates();
                break;
            case PlayerState.InjuryConvertedToTreatment:
                unit->PlayerStateTime.InjuryConvertedToTreatmentTime = PlayerStateTime;
                break;
            case PlayerState.DamageConvertedToTreatment:
                unit->PlayerStateTime.DamageConvertedToTreatmentTime = PlayerStateTime;
                break;
            // Like pulls, these states count as magic control. A hero can be immune to them, for example during a dash.
            case PlayerState.Unmovable or PlayerState.Silenced or PlayerState.Stunned or PlayerState.Airborne
                when CrowdControl.FindControllable(frame, target, DamageType.Magic) == null:
                break;
            default:
                unit->EnterState(State, PlayerStateTime);
                break;
        }
    }
}
