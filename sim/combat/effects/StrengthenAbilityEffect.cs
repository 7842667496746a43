/*
 * Sets the modifier of the matching strengthen stat to 1 and prepares the ability's strengthened
 * form, if the target has both stats and abilities.
 */
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Replaces an ability of the unit with its strengthened form.</summary>
public unsafe partial struct StrengthenAbilityEffect
{
    public void Apply(Frame frame, EntityRef target)
    {
        var unit = frame.Find<CharacterData>(target);
        var abilities = frame.Find<Abilities>(target);
        if (unit == null || abilities == null) return;

        ref var stats = ref unit->BaseStats;
        // The modifier is set on each call, even when IsApply is already true or the strengthened
        // form is missing. Other types end here and change nothing.
        switch (Type)
        {
            case AbilityType.Attack: stats.StrengthenAttack.Modifier = 1; break;
            case AbilityType.Skill_1: stats.StrengthenSkill1.Modifier = 1; break;
            case AbilityType.Skill_2: stats.StrengthenSkill2.Modifier = 1; break;
            case AbilityType.Skill_3: stats.StrengthenSkill3.Modifier = 1; break;
            default: return;
        }
        var ability = abilities->GetAbility(frame, Type.StrengthenedForm);
        if (ability == null || IsApply) return;
        // Later calls stop above, so the two flags are written only once per effect.
        IsApply = true;
        ability->IsApplyStrengtheningAbility = false;
        ability->IsManyTimesStrengtheningAbility = IsManyTimesStrengtheningAbility;
    }
}
