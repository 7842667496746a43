using Velmora.Simulation;

namespace Velmora.Sim;

/// <summary>The look up: what stands behind it is seen only a few times a second.</summary>
public sealed class CheckReactionTime : BotDecision
{
    /// <summary>In ticks; the upper bound is left out.</summary>
    public int MinReactionTim = 14, MaxReactionTim = 30;

    public override bool Decide(Frame frame, EntityRef entity) => AIUtils.CheckReactionTime(frame, entity, MinReactionTim, MaxReactionTim);
}

public sealed unsafe class NoEnemyHeroAround : BotDecision
{
    public Fp Radius = 3;

    public override bool Decide(Frame frame, EntityRef entity)
    {
        var unit = frame.Find<CharacterData>(entity);
        if (unit == null || AIUtils.IsHelpless(*unit)) return false;
        foreach (ref readonly var hit in Ability.Around(frame, entity, Radius))
            if (frame.Has<PlayerData>(hit.Entity) && frame.Find<CharacterData>(hit.Entity) is var other && other != null && other->TeamID != unit->TeamID)
                return false;
        return true;
    }
}

public sealed unsafe class HasEnemyInSight : BotDecision
{
    public override bool Decide(Frame frame, EntityRef entity)
    {
        var unit = frame.Find<CharacterData>(entity);
        if (unit == null || AIUtils.IsHelpless(*unit)) return false;
        foreach (ref readonly var hit in Ability.Around(frame, entity, AIUtils.Sight))
            if (AIUtils.IsVisibleFoe(frame, entity, hit.Entity, out _)) return true;
        return false;
    }
}

/// <summary>The foes near are worth much more than the friends near.</summary>
public sealed unsafe class HasDanger : BotDecision
{
    static readonly Fp Weight = Fp.FromRaw(19880), Ratio = Fp.FromRaw(39321);

    public Fp Range = 7;

    public override bool Decide(Frame frame, EntityRef entity)
    {
        if (!frame.Has<CharacterData>(entity) || !frame.Has<AiConfig>(entity)) return false;
        ref var unit = ref frame.Get<CharacterData>(entity);
        if (AIUtils.IsHelpless(unit) || frame.Assets.Find(frame.Get<AiConfig>(entity).AiHeroConfig) is not { } table) return false;
        Fp friends = 0, foes = 0;
        foreach (ref readonly var hit in Ability.Around(frame, entity, Range))
        {
            var other = frame.Find<CharacterData>(hit.Entity);
            if (other == null || other->IsDead || other->Invisible.IsInvisible || !frame.Has<PlayerData>(hit.Entity)) continue;
            Fp worth = AIUtils.FightDamage(frame, hit.Entity, table, onlyLearned: false) * Weight
                * Fp.SafeDiv(other->BaseStats.Health.Value, other->BaseStats.Health.MaxValue);
            if (other->TeamID == unit.TeamID) friends += worth;
            else foes += worth;
        }
        return friends < foes * Ratio;
    }
}
