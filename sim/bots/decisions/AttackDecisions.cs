using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Whether the bot is near its team's foremost minions or, if there are none, its foremost tower.</summary>
public sealed class IsAtFront : BotDecision
{
    public override bool Decide(Frame frame, EntityRef entity) => AIUtils.IsAtFront(frame, entity);
}

/// <summary>Whether the bot is at the front and has an enemy in range of an ability that is ready.</summary>
public sealed unsafe class HasAttackTarget : BotDecision
{
    /// <summary>The abilities that count.</summary>
    public AbilityType[] abilityTypes =
        [AbilityType.Skill_1, AbilityType.Skill_2, AbilityType.Skill_3, AbilityType.Attack];

    public override bool Decide(Frame frame, EntityRef entity)
    {
        if (!frame.Has<CharacterData>(entity) || !frame.Has<Abilities>(entity)) return false;
        ref var unit = ref frame.Get<CharacterData>(entity);
        if (AIUtils.IsHelpless(unit)) return false;
        Fp range = GetMaxAttackRange(frame, entity, unit, frame.Get<Abilities>(entity), out Fp attackRange);
        if (!AIUtils.IsAtFront(frame, entity)) return false;
        foreach (ref readonly var hit in Ability.FindAround(frame, entity, range))
            if (AIUtils.IsVisibleOpponent(frame, entity, hit.Entity, out var opponent)
                && (opponent->Type is not (UnitType.Tower or UnitType.Base) || hit.Distance < attackRange)) return true;
        return false;
    }

    /// <summary>Returns the longest range of the abilities that are ready.</summary>
    /// <param name="attackRange">range of the basic attack</param>
    public Fp GetMaxAttackRange(Frame frame, EntityRef entity, in CharacterData unit, in Abilities abilities,
        out Fp attackRange)
    {
        Fp max = 0;
        attackRange = 0;
        foreach (var type in abilityTypes)
        {
            var ability = abilities.GetAbility(frame, type);
            if (ability == null || AIUtils.SkillLevel(unit, type) < 1) continue;
            if (type != AbilityType.Attack && !AIUtils.IsReady(*ability)) continue;
            Fp range = AIUtils.RangeOf(ability);
            max = FpMath.Max(max, range);
            if (type == AbilityType.Attack) attackRange = range;
        }
        return max;
    }
}

/// <summary>
/// Whether an ability is ready and has an enemy in range. While the third skill can be cast a second time, only this
/// second cast counts.
/// </summary>
public sealed unsafe class HasSkillAttackTarget : BotDecision
{
    /// <summary>The ability to check.</summary>
    public AbilityType AbilityType = AbilityType.Attack;

    public override bool Decide(Frame frame, EntityRef entity)
    {
        if (!frame.Has<CharacterData>(entity) || !frame.Has<Abilities>(entity)) return false;
        ref var unit = ref frame.Get<CharacterData>(entity);
        ref var abilities = ref frame.Get<Abilities>(entity);
        var skill3 = abilities.GetAbility(frame, AbilityType.Skill_3);
        bool canCastAgain = skill3 != null && skill3->IsStrengthen
            && AIUtils.IsReady(frame, entity, AbilityType.Skill_3_Strengthen);
        bool isForSecondCast = AbilityType == AbilityType.Skill_3_Strengthen;
        if (canCastAgain != isForSecondCast) return false;
        if (canCastAgain) return true;

        if (AIUtils.IsHelpless(unit) || AIUtils.SkillLevel(unit, AbilityType) < 1) return false;
        var ability = abilities.GetAbility(frame, AbilityType);
        if (ability == null || !AIUtils.IsReady(*ability)) return false;
        foreach (ref readonly var hit in Ability.FindAround(frame, entity, AIUtils.RangeOf(ability)))
        {
            if (!AIUtils.IsVisibleOpponent(frame, entity, hit.Entity, out var opponent)) continue;
            if (opponent->Type is not (UnitType.Tower or UnitType.Base) || AbilityType == AbilityType.Attack)
                return true;
        }
        return false;
    }
}

/// <summary>Whether the bot has hit something during the last seconds.</summary>
public sealed unsafe class HasHit : BotDecision
{
    /// <summary>Seconds for which a hit counts.</summary>
    public Fp Seconds = 2;

    public override bool Decide(Frame frame, EntityRef entity)
    {
        var unit = frame.Find<CharacterData>(entity);
        return unit != null && frame.Tick - unit->AttackingFrame <= frame.TicksOf(Seconds);
    }
}

/// <summary>Whether a dash is ready that needs no target.</summary>
public sealed class HasDrift : BotDecision
{
    public override bool Decide(Frame frame, EntityRef entity) =>
        AIUtils.FindEscapeSkill(frame, entity) != AbilityType.None;
}
