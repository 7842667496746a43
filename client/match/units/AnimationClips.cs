using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>Decides whether a clip may interrupt the current clip, and how fast it plays.</summary>
public sealed unsafe partial class AnimationSystem
{
    /// <summary>Attacks that take no longer than this many seconds play no clip.</summary>
    static readonly Fp MinAttackTime = Fp.FromRaw(654);   // 0.01

    /// <summary>Returns whether the unit's drawing has this clip.</summary>
    public bool IsContains(string name) => Clip.HasClip(name);

    /// <summary>
    /// Starts a clip, unless a more important one is playing. In order of importance: death and the fall of a
    /// palace, being airborne, clips that play once, walking and standing.
    /// </summary>
    /// <param name="time">seconds for which the clip blocks less important ones; 0 for the usual time</param>
    public void PlayAnim(string name, Fp time, bool isLoop)
    {
        var clip = Clip;
        if (!IsContains(name)) return;
        // The walk clip always follows the unit's speed.
        if (clip.ClipName == "walk") clip.Rate = moveAnimSpeed.ToFloat();
        if (IsRefused(name, time)) return;

        animationTime = GetAnimationTime(name, out Fp startFrame, out Fp speed);
        bool loops = name is "idle" or "walk" || isLoop;
        clip.Play(name, (int)startFrame, loops);
        clip.Rate = name switch
        {
            "idle" => rateScale,
            "walk" => moveAnimSpeed.ToFloat(),
            // The clip becomes faster by half of the bonus.
            _ => (speed == 0 ? rateScale : speed.ToFloat()) * (1 + Fp.FromRaw(reductionFactor.Raw / 2).ToFloat()),
        };
        if (time != 0) animationTime = time;
        if (Screen.Trace.IsOn && name is not ("idle" or "walk"))
            Screen.Trace.WriteLine($"clip {clip.Puppet.Name} {name}");
    }

    bool IsRefused(string name, Fp time)
    {
        var clip = Clip;
        if (isDead && name is not ("death_explosion" or "broken_loop")) return true;
        if (clip.ClipName == name && name != "attack") return true;
        // These clips interrupt all others. A tower, for example, usually falls while its attack clip is playing.
        bool interrupts = name is "death" or "skill_3_loop_death" or "airborne" or "explosion" or "death_loop";
        if (isAirborne && !interrupts) return true;
        // A wind-up only prevents the unit from standing and walking. Any other clip must end first.
        bool isResting = name is "idle" or "walk";
        if (isPlayPreAnim && isResting && animationTime > 0) return true;
        if (!isPlayPreAnim && !interrupts && animationTime > frameTime) return true;
        if (clip.ClipName == "attack" && name == "idle" && !IsOnLastFrame && !clip.IsEnded) return true;
        return name is "attack" or "skill_1" or "skill_2" or "skill_3" or "Skill_1" or "Skill_2" or "Skill_3"
            && time <= MinAttackTime;
    }

    bool IsOnLastFrame => (int)Clip.Frame >= Clip.FrameCount - 1;

    /// <summary>
    /// Returns for how many seconds an ability plays this clip; 0 if the clip belongs to no ability.
    /// </summary>
    /// <param name="speed">rate of the clip; 0 for the normal rate</param>
    Fp GetAnimationTime(string name, out Fp startFrame, out Fp speed)
    {
        startFrame = 0;
        speed = 0;
        var type = name switch
        {
            "attack" or "attack_2" => AbilityType.Attack,
            "skill_1" or "Skill_1" or "skill_1_variation" => AbilityType.Skill_1,
            "skill_2" or "Skill_2" => AbilityType.Skill_2,
            "skill_3" or "Skill_3" or "skill_3_start" => AbilityType.Skill_3,
            "attack_strengthen" or "skill_3_loop_attack" => AbilityType.Attack_Strengthen,
            "skill_3_loop_skill_1" => AbilityType.Skill_1_Strengthen,
            "skill_3_loop_skill_2" => AbilityType.Skill_2_Strengthen,
            _ => AbilityType.None,
        };
        if (type == AbilityType.None || View.Frame is not { } frame) return 0;
        var abilities = frame.Find<Abilities>(View.Entity);
        var ability = abilities == null ? null : abilities->GetAbility(frame, type);
        if (ability == null) return 0;
        startFrame = ability->AnimationStartFrame;
        speed = ability->AnimationSpeed;
        return ability->AnimationPlayTime;
    }

    /// <summary>
    /// Returns the frame from which the walk clip must continue, if a skill that was used while walking is playing.
    /// Returns −1 during any other clip.
    /// </summary>
    int GetCurrentFrame()
    {
        const string walkingSkill = "skill_1_walk";
        string name = Clip.ClipName;
        if (!name.StartsWith(walkingSkill, StringComparison.Ordinal)) return -1;
        return name.Length == walkingSkill.Length ? 1 : name[^1] - '0' + 1;
    }

    /// <summary>Makes the unit visible if an ability has hidden it.</summary>
    public void ShowHeroImage()
    {
        if (Clip.Alpha < 1) Clip.Alpha = 1;
        isHide = false;
    }
}
