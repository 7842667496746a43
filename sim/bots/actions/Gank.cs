using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Attacks the enemy that the team has chosen, or another one nearby.</summary>
public sealed unsafe class Gank : BotAction
{
    /// <summary>The ability to use.</summary>
    public AbilityType AbilityType = AbilityType.Attack;

    public override void Update(Frame frame, EntityRef entity)
    {
        if (!frame.Has<Transform2D>(entity) || !frame.Has<Abilities>(entity) || !frame.Has<AiConfig>(entity)) return;
        var target = BotBrain.Target(frame, entity);
        if (target.IsNone) return;
        var place = frame.Get<Transform2D>(entity).Position;
        var unit = frame.Find<CharacterData>(target);
        bool isLost = unit == null || unit->IsDead
            || FpVec2.Distance(place, frame.Get<Transform2D>(target).Position) > AIUtils.Sight;
        if (isLost && !GetTarget(frame, entity, out target)) return;

        var offset = frame.Get<Transform2D>(target).Position - place;
        var ability = frame.Get<Abilities>(entity).GetAbility(frame, AbilityType);
        ref var bot = ref frame.Get<AiConfig>(entity);
        bot.Input.Clear();
        if (ability != null && (ability->Drift.Distance != 0 || IsInReach(frame, entity, *ability, offset.Length)))
            AIUtils.Cast(ref bot.Input, AbilityType, offset);
        else AIUtils.Walk(frame, entity, ref bot, AIUtils.GetDirectionTo(frame, entity, place + offset));
    }

    /// <summary>
    /// Whether the bot is close enough. It comes closer than necessary, so that it doesn't lose the target with its
    /// next step.
    /// </summary>
    static bool IsInReach(Frame frame, EntityRef hero, in Ability ability, Fp distance)
    {
        if (!ability.TimeControl.Enabled) return AIUtils.HasArrived(frame, hero, distance, ability.Reach - 1);
        Fp margin = frame.Get<Abilities>(hero).IsPathFinding(frame, hero) ? 0 : Fp.Half;
        return distance <= AIUtils.RangeOf(ability) - margin;
    }

    /// <summary>Finds the nearest enemy hero.</summary>
    public static bool GetTarget(Frame frame, EntityRef hero, out EntityRef target)
    {
        target = default;
        foreach (ref readonly var hit in Ability.FindAround(frame, hero, AIUtils.Sight))
            if (AIUtils.IsVisibleOpponent(frame, hero, hit.Entity, out var opponent) && opponent->Type == UnitType.Hero)
            {
                target = hit.Entity;
                return true;
            }
        return false;
    }
}
