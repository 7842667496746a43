using Velmora.Engine;

namespace Velmora.Sim;

// Control states such as stuns and silences. A unit can have several at once, each with its own duration. Only the
// strongest state has an effect, while the durations of the others run, too.
public partial struct CharacterData
{
    const int Protection = 4;

    static int StrengthOf(PlayerState state) => state switch
    {
        PlayerState.Invincible or PlayerState.Disappear => Protection,
        PlayerState.Airborne or PlayerState.Stunned => 3,
        PlayerState.Unmovable => 2,
        PlayerState.Silenced => 1,
        _ => 0,         // display only
    };

    /// <summary>Puts the unit into a state. Returns false if it is protected from control.</summary>
    public bool Enter(PlayerState state, Fp time)
    {
        int lead = StrengthOf(state) - StrengthOf(PlayerState);
        if (lead < 0 && StrengthOf(PlayerState) == Protection) return false;
        if (state == PlayerState)
        {
            if (time > StateTime) Begin(state, time);
        }
        else if (lead < 0) Wait(state, time);
        else
        {
            Wait(PlayerState, StateTime);
            Begin(state, time);
        }
        return true;
    }

    void Begin(PlayerState state, Fp time)
    {
        PlayerState = state;
        StateTime = time;
        Held.Whole = time;
    }

    void Wait(PlayerState state, Fp time)
    {
        if (state == PlayerState.Airborne) Held.Airborne = FpMath.Max(Held.Airborne, time);
        else if (state == PlayerState.Stunned) Held.Stunned = FpMath.Max(Held.Stunned, time);
        else if (state == PlayerState.Unmovable) Held.Unmovable = FpMath.Max(Held.Unmovable, time);
        else if (state == PlayerState.Silenced)
            PlayerStateTime.SilencedTime = FpMath.Max(PlayerStateTime.SilencedTime, time);
    }

    /// <summary>Ends all control states. Protection stays.</summary>
    public void Free()
    {
        Held.Airborne = 0;
        Held.Stunned = 0;
        Held.Unmovable = 0;
        PlayerStateTime.SilencedTime = 0;
        Airborne = default;
        if (StrengthOf(PlayerState) is > 0 and < Protection) Begin(PlayerState.Normal, 0);
    }

    /// <summary>Makes the unit invincible for at least this time.</summary>
    public void MakeInvincible(Fp time)
    {
        IsInvincible = true;
        InvincibleTime = FpMath.Max(InvincibleTime, time);
    }

    void UpdateStates(Fp passed)
    {
        if (StateTime > 0) StateTime -= passed;
        else PlayerState = PlayerState.Normal;
        if (PlayerState == PlayerState.Normal)
        {
            if (Held.Airborne > 0) Begin(PlayerState.Airborne, Held.Airborne);
            else if (Held.Stunned > 0) Begin(PlayerState.Stunned, Held.Stunned);
            else if (Held.Unmovable > 0) Begin(PlayerState.Unmovable, Held.Unmovable);
            else if (PlayerStateTime.SilencedTime > 0) Begin(PlayerState.Silenced, PlayerStateTime.SilencedTime);
            else Begin(PlayerState.Normal, PlayerStateTime.SilencedTime);
        }
        CountDown(ref Held.Airborne, passed);
        CountDown(ref Held.Stunned, passed);
        CountDown(ref Held.Unmovable, passed);
        CountDown(ref PlayerStateTime.SilencedTime, passed);
        CountDown(ref PlayerStateTime.InjuryConvertedToTreatmentTime, passed);
        CountDown(ref PlayerStateTime.DamageConvertedToTreatmentTime, passed);
    }
}
