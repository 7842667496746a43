using Velmora.Engine;

namespace Velmora.Sim;

// Control states such as stuns and silences. A unit can be in several states at the same time, and each has its own
// duration. Only the strongest state has an effect.
public partial struct CharacterData
{
    /// <summary>Strength of states that protect the unit from weaker ones.</summary>
    const int ProtectionStrength = 4;

    static int StrengthOf(PlayerState state) => state switch
    {
        PlayerState.Invincible or PlayerState.Disappear => ProtectionStrength,
        PlayerState.Airborne or PlayerState.Stunned => 3,
        PlayerState.Unmovable => 2,
        PlayerState.Silenced => 1,
        _ => 0,         // display only
    };

    /// <summary>Puts the unit into a state. Returns false if it is protected from control.</summary>
    public bool EnterState(PlayerState state, Fp time)
    {
        int strengthDifference = StrengthOf(state) - StrengthOf(PlayerState);
        if (strengthDifference < 0 && StrengthOf(PlayerState) == ProtectionStrength) return false;
        if (state == PlayerState)
        {
            if (time > StateTime) BeginState(state, time);
        }
        else if (strengthDifference < 0) StoreState(state, time);
        else
        {
            StoreState(PlayerState, StateTime);
            BeginState(state, time);
        }
        return true;
    }

    void BeginState(PlayerState state, Fp time)
    {
        PlayerState = state;
        StateTime = time;
        ControlTimes.FullDuration = time;
    }

    /// <summary>Remembers the duration of a state while a stronger state covers it.</summary>
    void StoreState(PlayerState state, Fp time)
    {
        if (state == PlayerState.Airborne) ControlTimes.Airborne = FpMath.Max(ControlTimes.Airborne, time);
        else if (state == PlayerState.Stunned) ControlTimes.Stunned = FpMath.Max(ControlTimes.Stunned, time);
        else if (state == PlayerState.Unmovable) ControlTimes.Unmovable = FpMath.Max(ControlTimes.Unmovable, time);
        else if (state == PlayerState.Silenced)
            PlayerStateTime.SilencedTime = FpMath.Max(PlayerStateTime.SilencedTime, time);
    }

    /// <summary>Ends all control states, but not the states that protect the unit.</summary>
    public void EndControlStates()
    {
        ControlTimes.Airborne = 0;
        ControlTimes.Stunned = 0;
        ControlTimes.Unmovable = 0;
        PlayerStateTime.SilencedTime = 0;
        Airborne = default;
        if (StrengthOf(PlayerState) is > 0 and < ProtectionStrength) BeginState(PlayerState.Normal, 0);
    }

    /// <summary>Makes the unit invincible for at least this time.</summary>
    public void MakeInvincible(Fp time)
    {
        IsInvincible = true;
        InvincibleTime = FpMath.Max(InvincibleTime, time);
    }

    void UpdateStates(Fp deltaTime)
    {
        if (StateTime > 0) StateTime -= deltaTime;
        else PlayerState = PlayerState.Normal;
        if (PlayerState == PlayerState.Normal)
        {
            if (ControlTimes.Airborne > 0) BeginState(PlayerState.Airborne, ControlTimes.Airborne);
            else if (ControlTimes.Stunned > 0) BeginState(PlayerState.Stunned, ControlTimes.Stunned);
            else if (ControlTimes.Unmovable > 0) BeginState(PlayerState.Unmovable, ControlTimes.Unmovable);
            else if (PlayerStateTime.SilencedTime > 0) BeginState(PlayerState.Silenced, PlayerStateTime.SilencedTime);
            // SilencedTime is 0 or slightly less here. With 0 in its place, checksums would change.
            else BeginState(PlayerState.Normal, PlayerStateTime.SilencedTime);
        }
        CountDown(ref ControlTimes.Airborne, deltaTime);
        CountDown(ref ControlTimes.Stunned, deltaTime);
        CountDown(ref ControlTimes.Unmovable, deltaTime);
        CountDown(ref PlayerStateTime.SilencedTime, deltaTime);
        CountDown(ref PlayerStateTime.InjuryConvertedToTreatmentTime, deltaTime);
        CountDown(ref PlayerStateTime.DamageConvertedToTreatmentTime, deltaTime);
    }
}
